// Makes an invoice of hours. It is a draft, which its owner looks over before it counts.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { termsOfNewInvoice } from '../../../sales/browser/invoices/payment-terms.ts';
import type { BilledHours, ListedTimeEntry } from '../../common/time-entries.ts';

/** True when the hours stand on an invoice now. */
export async function billHours(entries: readonly ListedTimeEntry[]): Promise<boolean> {
  const customers = new Set(entries.map((entry) => entry.customer_id));
  const [customerId] = customers;
  if (customers.size > 1 || !customerId) {
    showNotice('An invoice is for one customer. Please tick the hours of one customer only.', 'warning');
    return false;
  }
  const invoice_date = todayLocal();
  const billed = await send({
    customer_id: customerId,
    invoice_date,
    ...(await termsOfNewInvoice(invoice_date)),
    time_entry_ids: entries.map(({ id }) => id),
    request_key: newRequestKey(),
  });
  if (!billed) return false;
  showNotice(billed.message, 'success');
  const { editInvoice } = await import('../../../sales/browser/invoices/invoice-form.ts');
  void editInvoice(billed.invoice_id);
  return true;
}

/** Hours without a rate would be given away: the user is asked first. A lost answer is asked for once more. */
async function send(body: Record<string, unknown>, isRepeated = false): Promise<BilledHours | null> {
  try {
    return await request<BilledHours>('POST', '/api/time-entries/create-invoice', body);
  } catch (error) {
    const isAsked = error instanceof RequestError && error.body?.missingRates;
    if (!isAsked) {
      if (!(error instanceof RequestError) && !isRepeated) return send(body, true);
      showFailure(error);
      return null;
    }
    const agrees = await confirmDialog({
      title: 'Hours without a rate',
      message: `${error.message}\n\nYou can give them a rate first, or enter prices on the invoice.`,
      confirmText: 'Create the invoice',
    });
    return agrees ? send({ ...body, allow_missing_rates: true }) : null;
  }
}

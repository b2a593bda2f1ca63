// Taking a credit back, from the list and from its own view.
import { appPrompt, confirmDialog } from '../../../frame/browser/dialogs.ts';
import { newRequestKey } from '../../../frame/browser/request.ts';
import type { CustomerCredit } from '../../common/credits.ts';
import { takeBack } from '../take-back.ts';

/** Voids a credit after asking. True when it was done. */
export async function voidCustomerCredit(credit: CustomerCredit): Promise<boolean> {
  const { id, customer_id: customer, credit_number: number } = credit;
  const agrees = await confirmDialog({
    title: 'Void credit',
    message: `Void credit ${number}?\n\nThis cancels the credit, reverses it in the general ledger, and restores the balance due on any invoice it was applied to. The credit stays on record showing it was voided.`,
    confirmText: 'Void',
    danger: true,
  });
  if (!agrees) return false;
  const void_reason = (await appPrompt('Why is this credit being voided? (optional)')) || null;
  const path = `/api/customers/${customer}/credits/${id}/void`;
  return takeBack({ verb: 'void', path, body: { void_reason, request_key: newRequestKey() } });
}

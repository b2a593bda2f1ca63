// One vendor credit: what it came from, which bills it pays, and what the vendor has paid back.
import { DocumentDialog } from '../../../documents/browser/document-dialog.ts';
import { type DocumentAction, factList } from '../../../documents/browser/document-view.ts';
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, priceLine, toCents } from '../../../frame/common/money.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { VendorCreditDetail } from '../../common/vendor-credits.ts';
import { applyVendorCredit, deleteVendorCredit, openVendorRefundModal } from './credit-uses.ts';

/**
 * The template and the actions are function declarations further down, so they can be named here
 * before their text. They in turn use the view only when a credit is drawn, and by then this
 * constant is set.
 */
const view = new DocumentDialog<VendorCreditDetail>({
  id: 'vendorCreditDetailModal',
  title: 'Vendor credit',
  size: 'medium',
  // The credit is read from the server by its id. That is why opening the same id again is enough
  // to show what a change has done to it.
  read: (id) => request('GET', `/api/vendor-credits/${id}`),
  name: (credit) => `Vendor credit ${credit.credit_number ?? ''}`,
  body: viewTemplate,
  actions: actionsOf,
});

/** Shows a credit, or the one in the view as it is now. */
export const viewVendorCredit = (creditId: number): Promise<void> => view.open(creditId);

/**
 * A credit can be deleted whatever is left of it, but refunded or applied only while something
 * remains. An action that doesn't apply leaves false in the array, which the return type allows
 * for.
 */
function actionsOf({ id, remaining_amount: remaining }: VendorCreditDetail): (DocumentAction | false)[] {
  // The amount is turned into a number before it is compared. A text such as "0.00" would count as
  // true by itself, and a used-up credit would still offer its actions.
  const isOpen = Number(remaining) > 0;
  return [
    {
      text: 'Delete',
      icon: 'delete',
      look: 'btn-quiet',
      run: view.thenClose(() => deleteVendorCredit(id)),
    },
    isOpen && { text: 'Record a refund', icon: 'refund', run: view.leaveFor(() => openVendorRefundModal(id)) },
    isOpen && {
      text: 'Apply to a bill',
      icon: 'done',
      look: 'btn-primary',
      run: view.leaveFor(() => applyVendorCredit(id)),
    },
  ];
}

/**
 * Applications and refunds are brought into one shape first, so that a single table can list them
 * and a single function can take either back.
 */
function viewTemplate(credit: VendorCreditDetail): Content {
  const { items, applications, refunds } = credit;
  // The base for taking back a use. Application 5 of credit 12 is deleted at
  // /api/vendor-credits/12/applications/5, a refund under /refunds/ in the same way.
  const path = `/api/vendor-credits/${credit.id}`;
  // Applications come first and refunds after them, each in the order the server sent; they aren't
  // sorted together by date. The rest of an application is spread in unchanged, so its date and
  // amount must already bear those names.
  const uses = [
    ...applications.map(({ id, bill_number: number, ...use }) => ({
      ...use,
      text: `Bill ${number ?? ''}`,
      path: `${path}/applications/${id}`,
      question: 'Take this credit off the bill? The bill owes the amount again.',
    })),
    ...refunds.map(({ id, refund_date: date, amount, deposit_account_name: account, transaction_id }) => ({
      date,
      amount,
      transaction_id,
      text: `Refund into ${account ?? 'an account'}`,
      path: `${path}/refunds/${id}`,
      question: 'Remove this refund? Its entry is deleted.',
    })),
  ];
  // The tax is given as false when there is none, so no zero is written. A returned line has no
  // stored amount here and is priced anew: 3 pieces at 2.50 come to 7.50. Sections without rows
  // are left out with their headings.
  return html`<dl class="figures">${figure('Credit', leadingAmount(credit.amount))}
      ${figure('Remaining', leadingAmount(credit.remaining_amount))}</dl>
    ${factList([
      ['Vendor', html`<strong>${credit.vendor_name}</strong>`],
      ['Date', formatDateDisplay(credit.credit_date)],
      ['Lowers', credit.account_name],
      ['Tax in it', Number(credit.tax_amount) > 0 && formatMoney(toCents(credit.tax_amount) ?? 0)],
      ['Reason', credit.reason],
    ])}
    ${
      items.length > 0
        ? html`<section><h3>Returned</h3><div class="table-wrap"><table class="table"><tbody>${items.map(
            (
              item,
            ) => html`<tr><td>${item.description ?? item.product_name}</td><td class="amount">${Number(item.quantity)}</td>
              <td class="amount">${formatMoney(priceLine(item.quantity, item.unit_cost) ?? 0, '')}</td></tr>`,
          )}</tbody></table></div></section>`
        : nothing
    }
    ${
      uses.length > 0
        ? html`<section><h3>Used for</h3><div class="table-wrap"><table class="table"><tbody>${uses.map((use) =>
            useRow(use, () => takeBackUse(credit.id, use)),
          )}</tbody></table></div></section>`
        : nothing
    }`;
}

/**
 * The common shape of an application and a refund. Date, text and amount fill the row, while path
 * and question are kept for taking the use back.
 */
interface CreditUse {
  date: string;
  text: string;
  amount: string;
  path: string;
  question: string;
  /** Of a refund, which a statement may have proved. */
  transaction_id?: number | null;
}

/**
 * The row only calls what it is given and knows nothing of requests. The button shows just an
 * icon, so its label names the use; otherwise a screen reader would read the same words in each
 * row.
 */
function useRow({ date, text, amount }: CreditUse, remove: () => unknown): Content {
  return html`<tr><td class="col-date">${formatDateDisplay(date)}</td><td>${text}</td>
    <td class="amount">${formatMoney(toCents(amount) ?? 0, '')}</td>
    <td class="row-actions"><button type="button" class="row-button delete writes" title="Take back" aria-label="Take back: ${text}"
      @click=${remove}>${icon('delete')}</button></td></tr>`;
}

/**
 * Takes an application or a refund back after asking. Both kinds go through the same request,
 * since their difference lies in the path, the question and the transaction.
 */
async function takeBackUse(creditId: number, { question, path, transaction_id }: CreditUse): Promise<void> {
  const isDone = await askAndSend({
    title: 'Take back',
    message: question,
    confirmText: 'Take back',
    danger: true,
    method: 'DELETE',
    path,
    send: toBooks('delete', transaction_id),
    done: 'Taken back',
  });
  // The view is read again because the remaining amount, and with it the actions on offer, may
  // have changed. If the change wasn't made, the view stays as it is.
  if (isDone) await viewVendorCredit(creditId);
}

// One bill as it stands: what was bought, what pays it, the documents that came with it, and what can be done with it.
import { DocumentDialog } from '../../../documents/browser/document-dialog.ts';
import { type DocumentAction, factList, linesTable, totalsTable } from '../../../documents/browser/document-view.ts';
import { formatCents, formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import type { StoredLine } from '../../../documents/common/documents.ts';
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import type { AttachedReceipt, BillDetail, CreditOfBill, PaymentOfBill } from '../../common/bills.ts';
import { followOpenTransfers } from '../payments/open-transfers.ts';
import { removeBillPaymentFromBill } from '../payments/payment-actions.ts';
import { loadBillUnappliedPayments } from '../payments/unapplied-payments.ts';
import { type BillReceipts, billReceipts, memorizeBill } from '../places.ts';
import { deleteBill } from './bill-actions.ts';
import { balanceCents, getBillStatusBadge, isPayable, isVoid } from './bill-status.ts';

/**
 * Reads one bill into a dialog, draws it from small templates and ties its buttons to the modules
 * that change it. The dialog reads the bill, and its name, body and actions are all made from that
 * one object; onShown then starts two lookups that may finish after the user has moved on. The
 * templates keep no state of their own: what is on screen is view.shown, and fresh figures come
 * from opening the bill again. Forms and the views of other records are imported only when their
 * button is pressed.
 */
const view = new DocumentDialog<BillDetail>({
  id: 'billDetailModal',
  title: 'Bill',
  read: (id) => request('GET', `/api/bills/${id}`),
  name: (bill) => html`Bill ${bill.bill_number} ${getBillStatusBadge(bill)}`,
  body: viewTemplate,
  actions: actionsOf,
  onShown(bill) {
    // Compares the object, not the id: once another bill is shown, or this one has been read anew,
    // late answers for the old object no longer count.
    const isShown = () => view.shown === bill;
    void followOpenTransfers(bill.vendor_id).then((isChanged) => {
      // Reads the bill again because its payments may have changed with the transfers. Without
      // isOpen, an answer that arrives after closing could bring the dialog back.
      if (isChanged && isShown() && view.isOpen()) void view.open(bill.id);
    });
    // Gets isShown along, so that it can tell after its own wait whether this bill is still the
    // one on screen.
    void loadBillUnappliedPayments(bill, isShown);
  },
  failure: 'Failed to load bill details',
});
// Hands over a function instead of the value, since view.shown changes with each bill that is
// opened.
publishValue('currentBillDetail', () => view.shown);

/** Shows a bill, or the one in the view as it is now. */
export const viewBillDetail = (billId: number | string): Promise<void> => view.open(billId);

/**
 * Total and paid are shown as stored, while the balance is worked out in cents by balanceCents.
 * The empty div has to keep its id, by which code outside this template can find it.
 */
function viewTemplate(bill: BillDetail): Content {
  const { currency, payments, credits, attached_receipts: receipts, notes } = bill;
  return html`<dl class="figures">
      ${figure('Total', formatCurrencyWithSymbol(bill.total_amount, currency))}
      ${figure('Paid', formatCurrencyWithSymbol(bill.amount_paid, currency))}
      ${figure('Balance due', formatCents(balanceCents(bill), currency))}</dl>
    <div class="document-columns">${vendorFacts(bill)}${dateFacts(bill)}</div>
    ${linesTable(bill, { title: 'Account', show: accountOf })}${totalsTable(bill)}
    ${notes && html`<section><h3>Notes</h3><div class="lines">${notes}</div></section>`}
    ${payments.length + credits.length > 0 ? paidBy(bill) : nothing}
    <div id="billDetailUnappliedPayments"></div>
    ${receiptSection(bill, receipts)}`;
}

/**
 * Joins only what is there: 6100 and Supplies give "6100 - Supplies", a name alone stands without
 * the dash, and neither gives an empty text.
 */
const accountOf = ({ account_number: number, account_name: name }: StoredLine) =>
  [number, name].filter(Boolean).join(' - ');

function vendorFacts(bill: BillDetail): Content {
  return factList([
    ['Vendor', html`<strong>${bill.vendor_name ?? 'Unknown'}</strong>`],
    ['Business', bill.vendor_company],
    ['Address', bill.vendor_address],
    ['Email', bill.vendor_email],
  ]);
}

function dateFacts(bill: BillDetail): Content {
  const { currency, exchange_rate: rate, base_currency_total: dollars } = bill;
  // A bill without a currency counts as one in USD, so it gets no line about conversion.
  const isForeign = currency && currency !== 'USD';
  const tags = bill.tracking_assignments.map(({ value_name: name }) => name).filter(Boolean);
  // The rate is units of the bill's currency for one dollar. Number drops trailing zeros, so a
  // rate of "0.920000" in EUR reads "at 0.92 EUR for 1 USD".
  return factList([
    ['Bill date', formatDateDisplay(bill.bill_date)],
    ['Due date', bill.due_date && formatDateDisplay(bill.due_date)],
    ['Terms', bill.payment_terms],
    ['Tracked by', tags.join(', ')],
    ['In your books', isForeign && `${formatCurrencyWithSymbol(dollars)} at ${Number(rate)} ${currency} for 1 USD`],
  ]);
}

/**
 * Payments come before credits in one table, so paymentRow and creditRow must keep the same four
 * columns.
 */
function paidBy(bill: BillDetail): Content {
  return html`<section><h3>Paid by</h3><div class="table-wrap"><table class="table"><tbody>
    ${bill.payments.map((payment) => paymentRow(bill, payment))}${bill.credits.map((credit) => creditRow(bill, credit))}
  </tbody></table></div></section>`;
}

/**
 * A payment can be moved only if it has a transaction_id and its bill is in USD; removing it is
 * offered either way.
 */
function paymentRow(bill: BillDetail, payment: PaymentOfBill): Content {
  const { id, payment_method: method, reference_number: reference, payment_account_name: account } = payment;
  const further = [reference, account].filter(Boolean).join(' · ');
  // A payment in another currency belongs to its bill for good.
  const isMovable = payment.transaction_id !== null && (bill.currency || 'USD') === 'USD';
  const move = async () => (await import('../payments/payment-move.ts')).openMoveBillPaymentModal(id, bill.id);
  return html`<tr><td class="col-date">${formatDateDisplay(payment.payment_date)}</td>
    <td>${method || '—'} ${further && html`<small class="text-muted">(${further})</small>`}</td>
    <td class="amount">${formatCurrencyWithSymbol(payment.amount, bill.currency)}</td>
    <td class="col-actions row-actions stays">${
      isMovable
        ? rowButton(
            'Move this payment to another bill, or leave it unapplied on the vendor. The check stays in the bank register.',
            'Move payment',
            'transfer',
            move,
          )
        : nothing
    }${rowButton('Remove this payment from the bill', 'Remove payment', 'delete', () => removeBillPaymentFromBill(id, bill.id))}</td></tr>`;
}

/**
 * A credit is only opened from here, not moved or removed. The empty last cell fills the column in
 * which payments have their buttons.
 */
function creditRow(
  bill: BillDetail,
  { credit_id: id, credit_number: number, credit_date: date, amount }: CreditOfBill,
) {
  const open = async () => (await import('../credits/credit-detail.ts')).viewVendorCredit(id);
  return html`<tr><td class="col-date">${formatDateDisplay(date)}</td>
    <td><button type="button" class="btn-link" @click=${open}>Credit ${number}</button></td>
    <td class="amount">${formatCurrencyWithSymbol(amount, bill.currency)}</td><td></td></tr>`;
}

function receiptSection(bill: BillDetail, receipts: readonly AttachedReceipt[]): Content {
  // Looked up at each drawing. While nothing is registered there, the whole section is left out,
  // even for a bill that has receipts.
  const documents = billReceipts.content;
  if (!documents) return '';
  return html`<section><h3>Documents</h3>${receipts.map((each) => receiptRow(bill, each, documents))}
    <button type="button" class="btn btn-small writes" @click=${() => documents.attach(bill.id)}>${icon('attach')}Attach a document</button>
  </section>`;
}

/**
 * The view taken from the last parameter shows a file and hides the dialog of the same name within
 * this function.
 */
function receiptRow(bill: BillDetail, receipt: AttachedReceipt, { view, detach }: BillReceipts): Content {
  const { id, original_filename: name, receipt_type: type, file_size: size } = receipt;
  // A size of 0 or null drops out of the line. Others are rounded to whole KB: 1536 bytes show as
  // 2 KB, 400 bytes as 0 KB.
  const about = [
    type === 'vendor_invoice' ? 'Vendor Invoice' : 'Receipt',
    size && `${Math.round(size / 1024)} KB`,
    new Date(receipt.created_at).toLocaleDateString(),
  ];
  return html`<div class="document-file">${icon(isPicture(receipt) ? 'eye' : 'attach')}<span>${name || 'Receipt'}
      <small class="text-muted">${about.filter(Boolean).join(' • ')}</small></span>
    ${rowButton('Preview file', 'View document', 'window', () => view(id, name))}
    ${rowButton('Remove attachment', 'Remove attachment', 'delete', () => detach(id, bill.id))}</div>`;
}

/**
 * Decides only which icon is drawn. The ending of the name counts when the type is missing or says
 * something else, so "scan.JPG" without a type is a picture.
 */
function isPicture({ file_type: type, original_filename: name }: AttachedReceipt): boolean {
  return type?.startsWith('image/') === true || /\.(png|jpe?g|webp|gif)$/i.test(name ?? '');
}

/**
 * The button shows nothing but an icon, so the label is what a screen reader says, while the hint
 * may explain at length. The sign "delete" also sets the class of that name.
 */
function rowButton(hint: string, label: string, sign: IconName, run: () => unknown): Content {
  const look = sign === 'delete' ? 'delete' : '';
  return html`<button type="button" class="row-button writes ${look}" title=${hint} aria-label=${label} @click=${run}>${icon(sign)}</button>`;
}

/**
 * Entries that don't apply stay in the list as false or null, which the return type allows. A void
 * bill loses Edit but keeps Delete and Copy. Delete goes through thenClose with the boolean of
 * deleteBill, true once the bill is gone; the actions that open a form go through leaveFor.
 */
function actionsOf(bill: BillDetail): (DocumentAction | false | null)[] {
  const { id, vendor_id: vendorId } = bill;
  // Read when the buttons are made, so Memorize appears only if something is registered by then.
  const memorize = memorizeBill.content;
  return [
    {
      text: 'Delete',
      icon: 'delete',
      look: 'btn-quiet',
      run: view.thenClose(() => deleteBill(id, bill.bill_number)),
    },
    memorize ? { text: 'Memorize', icon: 'repeat', run: () => memorize(bill) } : null,
    { text: 'Copy', icon: 'copy', run: view.leaveFor(async () => (await import('./bill-form.ts')).copyBill(id)) },
    !isVoid(bill) && {
      text: 'Edit',
      icon: 'edit',
      run: view.leaveFor(async () => (await import('./bill-form.ts')).openEditBillModal(id)),
    },
    isPayable(bill) && {
      text: 'Pay',
      icon: 'payment',
      look: 'btn-primary',
      run: view.leaveFor(async () =>
        (await import('../payments/payment-form.ts')).openRecordBillPaymentModal(vendorId, id),
      ),
    },
  ];
}

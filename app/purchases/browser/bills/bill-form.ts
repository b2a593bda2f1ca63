// The form in which a bill is entered, corrected or copied.

import { DocumentForm, type FormContent } from '../../../documents/browser/document-form.ts';
import type { DocumentLine } from '../../../documents/browser/document-lines.ts';
import { html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { field, readForm } from '../../../frame/browser/form.ts';
import type { Account, Vendor } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { confirmDialog, saveModal } from '../../../frame/browser/modal.ts';
import { publish, publishValue } from '../../../frame/browser/publish.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { receivedNotBilled } from '../../../inventory/common/stock.ts';
import { advanceTemplate, forgetTemplate } from '../../../ledger/browser/journal/template-origin.ts';
import { fillTerms, followTerms } from '../../../sales/browser/invoices/payment-terms.ts';
import type { BillDetail, BillOfSameNumber, SavedBill } from '../../common/bills.ts';
import { isExpense } from '../expense-choice.ts';
import { releasingMoney } from './bill-actions.ts';

const modalId = 'newBillModal';

interface BillContent extends FormContent<BillDetail> {
  /** The day of the bill that was entered before this one. */
  date?: string;
  /** Hears of the bill that comes of it. */
  onSaved?(billId: number): unknown;
}

/** What a document that came on paper says. */
export interface BillDraft {
  vendor_id: number | null;
  bill_number: string | null;
  bill_date: string | null;
  due_date: string | null;
  items: DocumentLine[];
}

const form: DocumentForm<BillDetail, SavedBill, BillContent> = new DocumentForm<BillDetail, SavedBill, BillContent>({
  prefix: 'bill',
  type: 'bill',
  path: '/api/bills',
  party: 'vendor',
  posts: true,
  isTagged: true,
  ids: { modal: modalId, form: 'newBillForm' },
  totals: { taxCodes: true, discount: true, currency: true },
  classes: {
    product: 'bill-product',
    description: 'bill-description',
    account: 'bill-account-select',
    quantity: 'bill-quantity',
    price: 'bill-unit-price',
    tax: 'bill-tax',
    amount: 'bill-amount',
    foreignPrice: 'bill-price-foreign',
    foreignAmount: 'bill-amount-foreign',
  },
  head: html`<input type="hidden" id="billMemorizedId">
    <label class="field"><span>Terms</span><select class="form-select" id="billTerms" name="payment_terms"></select></label>
    <label class="field"><span>Due date</span><input class="form-input" type="date" id="billDueDate" name="due_date"></label>`,
  besideTotals: html`<label class="checkbox">
    <input type="checkbox" id="billShowAllAccounts" data-unguarded> Offer all accounts</label>`,
  saveButtons: html`<button type="button" class="btn" id="billSaveAndNew" title="Ctrl+Shift+Enter" @click=${saveAndNew}>Save and new</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  lines: {
    accounts: (account) => isExpense(account) || (account.is_active !== false && isFurther(account)),
    onTotals: numberLines,
  },
  endsOn: 'billDueDate',
  onOpen: fill,
  onVendor: takeTerms,
  check() {
    // "Save" means only that again when this save is refused.
    [isOneOfMany, opensNext] = [opensNext, false];
    return true;
  },
  send: (send) => releasingMoney(() => sendOnce(send)),
  async onSaved(saved) {
    await hearsOfBill?.(saved.id);
    const date = terms.invoiceDate.value;
    const memorizedId = field('billMemorizedId').value;
    if (memorizedId) form.modal.dataset.memorizedId = memorizedId;
    await advanceTemplate(form.modal, { id: saved.id, date });
    if (isOneOfMany) form.next = () => form.open({ date });
  },
  show: showBill,
});
const terms = {
  terms: document.getElementById('billTerms') as HTMLSelectElement,
  invoiceDate: field('billDate'),
  dueDate: field('billDueDate'),
};
// By this name other screens find the lines.
form.lines.container.id = 'billItemsTable';

let hearsOfBill: BillContent['onSaved'];
/** Whether the button or the keys pressed last ask for the next bill afterwards, and whether the save under way does. */
let opensNext = false;
let isOneOfMany = false;

followTerms(terms);
form.modal.addEventListener('keydown', followSaveKeys, { capture: true });
publish({ setBillVendorPicker: form.party.vendor!.set });
publishValue('billItems', () => form.lines.lines().map(readForm));

/** Opens the form for a new bill and resolves once it can be filled. */
export function openNewBillModal(vendorId?: number | string | null): Promise<boolean> {
  return form.open({ partyId: Number(vendorId) || null });
}

export const openBillModal = openNewBillModal;

/** Opens the form with what a document says, for people to check. `onSaved` hears of the bill that comes of it. */
export async function openDraftedBill(draft: BillDraft, onSaved: (billId: number) => unknown): Promise<void> {
  const { vendor_id: partyId, bill_date: date, due_date: dueDate, bill_number: number, items } = draft;
  if (!(await form.open({ partyId, date: date ?? undefined, onSaved }))) return;
  if (number) field('billNumber').value = number;
  if (dueDate) terms.dueDate.value = dueDate;
  form.lines.fill(items);
}

/** What a template says of its next bill. */
export interface PreparedBill extends Partial<Omit<BillDetail, 'items'>> {
  bill_date: string;
  due_date: string;
  items: DocumentLine[];
}

/** Opens the form for a new bill that a template fills. */
export async function openPreparedBill(bill: PreparedBill): Promise<boolean> {
  if (!(await form.open({ copied: bill as BillDetail, date: bill.bill_date }))) return false;
  terms.dueDate.value = bill.due_date;
  terms.dueDate.dispatchEvent(new Event('change'));
  return true;
}

/** The bill as it stands in the form, in the columns that it would be saved with. */
export const readBillForm = (): Record<string, unknown> => form.body();

/** Whether the form holds a new bill instead of a stored one. */
export const isNewBill = (): boolean => form.edited === null;

export const openEditBillModal = (id: number): Promise<boolean> => form.edit(id);

/** Opens the form for a new bill of today with the vendor, terms and lines of this one. */
export const copyBill = (id: number): Promise<boolean> => form.copy(id);

/** Saves what stands in the form, and closes it when that worked. */
export const saveBill = () => saveModal(modalId);

/** Writes into a line on behalf of another screen. */
export function updateBillItem(
  index: number,
  name: 'description' | 'account_id' | 'quantity' | 'unit_price',
  value: unknown,
) {
  const line = form.lines.lines()[index];
  const target = line?.querySelector<HTMLInputElement>(`[name="${name}"]`);
  if (!target) return;
  target.value = String(value ?? '');
  form.lines.changed();
}

/** Goods that came in ahead of their bill are on no expense account. */
const isFurther = ({ account_name: name }: Account): boolean =>
  name === receivedNotBilled || field('billShowAllAccounts').checked;

async function showBill(id: number): Promise<void> {
  await findOwner('bill')?.(id);
}

function fill({ stored, copied, date, onSaved }: BillContent): void {
  opensNext = false;
  hearsOfBill = onSaved;
  field('billMemorizedId').value = '';
  forgetTemplate(form.modal);
  if (stored) form.element.dataset.billId = String(stored.id);
  else delete form.element.dataset.billId;
  document.getElementById('billSaveAndNew')!.classList.toggle('hidden', stored !== undefined);
  if (date) terms.invoiceDate.value = date;
  terms.dueDate.value = stored?.due_date ?? '';
  const source = stored ?? copied;
  if (source) fillTerms(terms, source.payment_terms);
  if (copied) terms.terms.dispatchEvent(new Event('change'));
  // What was paid belongs to one vendor and is counted in one currency.
  const isPaid = stored !== undefined && Number(stored.amount_paid) !== 0;
  form.party.vendor!.allowChange(!isPaid);
  for (const id of ['billCurrency', 'billExchangeRate', 'billRefreshRate']) field(id).disabled = isPaid;
}

/** A new bill is due by the vendor's usual terms. */
function takeTerms(chosen: Vendor | undefined): void {
  if (form.edited) return;
  fillTerms(terms, chosen?.payment_terms || 'Net 30');
  terms.terms.dispatchEvent(new Event('change'));
}

/** Other screens count the lines from 0. */
function numberLines(): void {
  for (const [index, line] of form.lines.lines().entries()) line.dataset.itemIndex = String(index);
}

function saveAndNew(): void {
  opensNext = true;
  void saveModal(modalId);
}

/** Ctrl+Enter saves, with Shift it goes on to the next bill. */
function followSaveKeys({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): void {
  if (key === 'Enter' && (ctrlKey || metaKey)) opensNext = shiftKey && form.edited === null;
}

/** A number that the vendor has used before most likely is the same bill once more, so the user decides. */
async function sendOnce(send: (further?: object) => Promise<SavedBill | null>): Promise<SavedBill | null> {
  try {
    return await send();
  } catch (error) {
    const same: BillOfSameNumber | undefined = error instanceof RequestError && error.body?.sameNumber;
    if (!same) throw error;
    const agrees = await confirmDialog({
      title: 'Entered before?',
      message: `Bill ${same.bill_number} of ${formatDateDisplay(same.bill_date)} over ${formatMoney(toCents(same.total_amount) ?? 0, '')} is from the same vendor. Entered twice, it is paid twice.`,
      confirmText: 'Save all the same',
      danger: true,
      unasked: true,
    });
    return agrees ? send({ allow_same_number: true }) : null;
  }
}

// The form in which a bill is entered, corrected or copied.
import { DocumentCurrency } from '../../../documents/browser/document-currency.ts';
import { DocumentLines, documentSheet, figureOf, type LineClasses } from '../../../documents/browser/document-lines.ts';
import { totalsFields } from '../../../documents/browser/document-totals.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import type { Account, Vendor } from '../../../frame/browser/lists.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import {
  closeModal,
  confirmDialog,
  isModalOpen,
  mountModal,
  openModal,
  saveModal,
} from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { publish, publishValue } from '../../../frame/browser/publish.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import {
  fillTrackingFields,
  readTrackingFields,
  trackingFields,
} from '../../../ledger/browser/dimensions/dimension-pickers.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { readVendor } from '../../../parties/browser/party-choice.ts';
import { fillTerms, followTerms } from '../../../sales/browser/invoices/payment-terms.ts';
import { fillTaxFields } from '../../../tax/browser/tax-codes.ts';
import type { BillDetail, BillOfSameNumber, SavedBill } from '../../common/bills.ts';
import { releasingMoney } from './bill-actions.ts';
import { vendorField, wireVendorField } from './vendor-field.ts';

const modalId = 'newBillModal';
const classes: LineClasses = {
  product: 'bill-product',
  description: 'bill-description',
  account: 'bill-account-select',
  quantity: 'bill-quantity',
  price: 'bill-unit-price',
  tax: 'bill-tax',
  amount: 'bill-amount',
  foreignPrice: 'bill-price-foreign',
  foreignAmount: 'bill-amount-foreign',
};

interface FormContent {
  /** A stored bill to be changed. */
  bill?: BillDetail;
  /** One whose vendor, terms and lines begin a new bill. */
  copied?: BillDetail;
  vendor?: Vendor | null;
  /** The day of the bill that was entered before this one. */
  date?: string;
}

const modal = mountModal({
  id: modalId,
  formId: 'newBillForm',
  title: 'New bill',
  size: 'full',
  body: html`<input type="hidden" id="billMemorizedId">
    <div class="form-head">
      ${vendorField('bill')}
      <label class="field"><span>Bill number</span>
        <input class="form-input" id="billNumber" name="bill_number" maxlength="50" autocomplete="off"></label>
      <label class="field"><span>Bill date</span>
        <input class="form-input" type="date" id="billDate" name="bill_date" required></label>
      <label class="field"><span>Terms</span><select class="form-select" id="billTerms" name="payment_terms"></select></label>
      <label class="field"><span>Due date</span><input class="form-input" type="date" id="billDueDate" name="due_date"></label>
    </div>
    ${trackingFields('bill')}
    ${documentSheet('bill', classes)}
    <div class="form-end">
      <div class="stack">
        <label class="field"><span>Notes</span>
          <textarea class="form-textarea" id="billNotes" name="notes" rows="2"></textarea></label>
        <label class="checkbox"><input type="checkbox" id="billShowAllAccounts" data-unguarded> Offer all accounts</label>
      </div>
      ${totalsFields('bill', { taxCodes: 'bill', discount: true, currency: true })}
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${() => lines.focusNext()}>${icon('add')}Add line</button>
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="button" class="btn" id="billSaveAndNew" title="Ctrl+Shift+Enter" @click=${saveAndNew}>Save and new</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save,
  openSaved: showBill,
  onClose: () => {
    const next = afterClose;
    afterClose = null;
    void next?.();
  },
});

const form = document.getElementById('newBillForm') as HTMLFormElement;
const vendor = wireVendorField('bill', takeTerms);
const terms = {
  terms: document.getElementById('billTerms') as HTMLSelectElement,
  invoiceDate: field('billDate'),
  dueDate: field('billDueDate'),
};
const lines = new DocumentLines({
  prefix: 'bill',
  classes,
  accounts: isOffered,
  isPurchase: true,
  onTotals: numberLines,
});
// By this name other screens find the lines.
lines.container.id = 'billItemsTable';
const currency: DocumentCurrency = new DocumentCurrency({
  prefix: 'bill',
  document: 'bill',
  onCurrency: (code) => lines.foreign!.show(code),
  onRate: (isOtherCurrency) => (isOtherCurrency ? lines.foreign!.convertFromDollars() : lines.foreign!.followRate()),
});

/** The bill that is being changed; null while a new one is entered. */
let edited: BillDetail | null = null;
let opensNext = false;
let afterClose: (() => unknown) | null = null;

followTerms(terms);
modal.addEventListener('keydown', followSaveKeys, { capture: true });
saveByCtrlEnter(modal);
publish({ calculateBillTotals: () => lines.changed(), setBillVendorPicker: vendor.set });
publishValue('billItems', () => lines.lines().map(readForm));

/** Opens the form for a new bill and resolves once it can be filled. */
export async function openNewBillModal(vendorId?: number | string | null): Promise<boolean> {
  const id = Number(vendorId);
  return openForm({ vendor: id ? await readVendor(id) : null });
}

export const openBillModal = openNewBillModal;

export async function openEditBillModal(id: number): Promise<boolean> {
  return openForm({ bill: await readBill(id) });
}

/** Opens the form for a new bill of today with the vendor, terms and lines of this one. */
export async function copyBill(id: number): Promise<boolean> {
  return openForm({ copied: await readBill(id) });
}

/** Saves what stands in the form, and closes it when that worked. */
export const saveBill = () => saveModal(modalId);

/** Writes into a line on behalf of another screen. */
export function updateBillItem(
  index: number,
  name: 'description' | 'account_id' | 'quantity' | 'unit_price',
  value: unknown,
) {
  const line = lines.lines()[index];
  const target = line?.querySelector<HTMLInputElement>(`[name="${name}"]`);
  if (!target) return;
  target.value = String(value ?? '');
  lines.changed();
}

async function showBill(id: number): Promise<void> {
  await (await import('./bill-detail.ts')).viewBillDetail(id);
}

function readBill(id: number): Promise<BillDetail> {
  return request('GET', `/api/bills/${Number(id)}`);
}

async function openForm(content: FormContent): Promise<boolean> {
  if (!requireCompanySelection('bills')) return false;
  if (isModalOpen(modalId) && !(await closeModal(modalId))) return false;
  return openModal(modalId, content);
}

async function fill({ bill, copied, vendor: given, date }: FormContent = {}): Promise<void> {
  const source = bill ?? copied;
  edited = bill ?? null;
  opensNext = false;
  form.reset();
  field('billMemorizedId').value = '';
  if (bill) form.dataset.billId = String(bill.id);
  else delete form.dataset.billId;
  modal.querySelector('.modal-title')!.textContent = bill ? `Bill ${bill.bill_number}` : 'New bill';
  document.getElementById('billSaveAndNew')!.classList.toggle('hidden', bill !== undefined);
  terms.invoiceDate.value = bill?.bill_date ?? date ?? todayLocal();
  terms.dueDate.value = bill?.due_date ?? '';
  field('billNotes').value = source?.notes ?? '';
  writeAmountField(field('billDiscount'), toCents(source?.discount_amount) || null);
  fillVendor(source, given ?? null);
  await Promise.all([
    fillNumber(bill),
    fillTaxFields('bill', source ?? { tax_rate: null, tax_code_id: null }),
    currency.fill(source),
    fillTrackingFields('bill', source),
  ]);
  lines.fill(copied ? copied.items.map((line) => ({ ...line, id: undefined })) : bill?.items);
  // Where the vendor is known, the work begins further down.
  if (source || given) field('billNumber').focus();
}

/** What was paid belongs to one vendor and is counted in one currency. */
function fillVendor(source: BillDetail | undefined, given: FormContent['vendor']): void {
  const isPaid = edited !== null && Number(edited.amount_paid) !== 0;
  vendor.set(source?.vendor_id ?? given?.id ?? null, source?.vendor_name ?? given?.vendor_name);
  vendor.allowChange(!isPaid);
  for (const id of ['billCurrency', 'billExchangeRate', 'billRefreshRate']) field(id).disabled = isPaid;
  if (source) fillTerms(terms, source.payment_terms);
  else takeTerms(given);
  if (!edited) terms.terms.dispatchEvent(new Event('change'));
}

/** A new bill is due by the vendor's usual terms. */
function takeTerms(chosen: Vendor | null | undefined): void {
  if (edited) return;
  fillTerms(terms, chosen?.payment_terms || 'Net 30');
  terms.terms.dispatchEvent(new Event('change'));
}

/** Most vendors number their bills. The one shown is what a bill without a number gets. */
async function fillNumber(bill: BillDetail | undefined): Promise<void> {
  const number = field('billNumber');
  number.value = bill?.bill_number ?? '';
  number.placeholder = '';
  if (bill) return;
  const answer = await request('GET', '/api/bills/next-number').catch(() => null);
  number.placeholder = answer?.nextNumber ?? '';
}

/** Other screens count the lines from 0. */
function numberLines(): void {
  for (const [index, line] of lines.lines().entries()) line.dataset.itemIndex = String(index);
}

function saveAndNew(): void {
  opensNext = true;
  void saveModal(modalId);
}

/** Ctrl+Enter saves, with Shift it goes on to the next bill. */
function followSaveKeys({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): void {
  if (key === 'Enter' && (ctrlKey || metaKey)) opensNext = shiftKey && edited === null;
}

async function save(requestKey: string): Promise<boolean> {
  const { invoiceDate: billDate, dueDate } = terms;
  const isOneOfMany = opensNext;
  // "Save" means only that again when this save is refused.
  opensNext = false;
  if (dueDate.value !== '' && dueDate.value < billDate.value)
    return complainAbout(dueDate, 'Lies before the bill date');
  if (!lines.isComplete() || !(await currency.isCertain())) return false;
  const body = { ...readBody(), request_key: requestKey, updated_at: edited?.updated_at };
  const saved = await releasingMoney(() => send(body));
  if (!saved) return false;
  showNotice(`Bill ${saved.bill_number} saved`, 'success');
  if (saved.inventory_warning) showNotice(saved.inventory_warning, 'warning', null, 10_000);
  await advanceTemplate(billDate.value);
  const date = billDate.value;
  if (isOneOfMany) afterClose = () => openForm({ date });
  return true;
}

type Body = ReturnType<typeof readBody> & { request_key: string; updated_at?: string; allow_same_number?: true };

/** A number that the vendor has used before most likely is the same bill once more, so the user decides. */
async function send(body: Body): Promise<SavedBill | null> {
  try {
    return edited
      ? await saveToBooks<SavedBill>('PUT', `/api/bills/${edited.id}`, body)
      : await saveToBooks<SavedBill>('POST', '/api/bills', body);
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
    return agrees ? send({ ...body, allow_same_number: true }) : null;
  }
}

function readBody() {
  return {
    vendor_id: vendor.id(),
    bill_number: field('billNumber').value.trim(),
    bill_date: terms.invoiceDate.value,
    due_date: terms.dueDate.value,
    payment_terms: terms.terms.value,
    notes: field('billNotes').value,
    tax_code_id: Number(field('billTaxCode').value) || null,
    tax_rate: figureOf(field('billTaxRate')),
    discount_amount: field('billDiscount').value,
    ...currency.read(),
    ...readTrackingFields('bill'),
    items: lines.items(),
  };
}

/** A memorized template that filled the form moves on once its bill is saved. */
async function advanceTemplate(billDate: string): Promise<void> {
  const templateId = field('billMemorizedId').value;
  if (!templateId) return;
  try {
    const path = `/api/memorized-transactions/${templateId}/advance-next-date`;
    await request('POST', path, { transaction_date: billDate });
  } catch (error) {
    showFailure(error, 'The bill is saved, but its template was not moved on: ');
  }
}

function isOffered({ account_type: type, is_active: isActive }: Account): boolean {
  return isActive !== false && (/expense|cost of goods|cogs/i.test(type) || field('billShowAllAccounts').checked);
}

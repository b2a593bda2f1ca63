// The form in which an invoice is written, corrected or copied. It offers to keep it as a draft or to put it into the books.
import { currencyOf, type DocumentCurrency } from '../../../documents/browser/document-currency.ts';
import {
  type DocumentLine,
  DocumentLines,
  documentSheet,
  figureOf,
  type LineClasses,
  lineButtons,
} from '../../../documents/browser/document-lines.ts';
import { totalsFields } from '../../../documents/browser/document-totals.ts';
import { fillReceivableChoice } from '../../../documents/browser/receivable-choice.ts';
import { addStyles, type Content, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import type { Account } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, isModalOpen, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { publish, publishedFunction, publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { type Company, state } from '../../../frame/browser/state.ts';
import { toCents } from '../../../frame/common/money.ts';
import {
  renderCustomFieldsForEntity,
  saveCustomFieldValues,
} from '../../../ledger/browser/dimensions/custom-fields.ts';
import {
  fillTrackingFields,
  readTrackingFields,
  trackingFields,
} from '../../../ledger/browser/dimensions/dimension-pickers.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { dpPopulateSalesRepDropdown } from '../../../parties/browser/sales-rep-picker.ts';
import { fillTaxFields } from '../../../tax/browser/tax-codes.ts';
import type { InvoiceDetail, SavedInvoice } from '../../common/invoices.ts';
import { customerChoice, customerSelect, fillCustomerChoice, showChosenCustomer } from '../customer-choice.ts';
import { fillDocumentNumber } from '../document-number.ts';
import styles from './invoice-form.css' with { type: 'text' };
import {
  fillPaymentOptions,
  followTotals,
  paymentOptionFields,
  readPaymentOptions,
  showCustomerDefaults,
} from './payment-options.ts';
import { fillTerms, followTerms, rememberTerms } from './payment-terms.ts';
import { attachTimerCaption } from './timer-caption.ts';

addStyles(styles);

const modalId = 'newInvoiceModal';
const classes: LineClasses = {
  product: 'item-product',
  description: 'item-description',
  account: 'item-account',
  quantity: 'item-quantity',
  price: 'item-price-usd',
  tax: 'item-tax',
  amount: 'item-amount-usd',
  foreignPrice: 'item-price-foreign',
  foreignAmount: 'item-amount-foreign',
};

type Status = 'draft' | 'sent';

interface FormContent {
  /** A stored invoice to be changed. */
  invoice?: InvoiceDetail;
  /** One whose customer, terms and lines begin a new invoice. */
  copied?: InvoiceDetail;
  customerId?: number | null;
  /** A memorized template fills the form, and moves on when it is saved. */
  isFromTemplate?: boolean;
}

const modal = mountModal({
  id: modalId,
  formId: 'newInvoiceForm',
  title: 'New invoice',
  size: 'full',
  body: html`
    <div class="form-head">
      <div class="field wide"><label class="field-label" for="invoiceCustomer">Customer</label>
        ${customerSelect('invoiceCustomer', 'customerId')}<span class="field-hint" id="invoiceCustomerAddress"></span></div>
      <label class="field"><span>Invoice number</span>
        <input class="form-input" id="invoiceNumber" name="invoiceNumber" maxlength="50" autocomplete="off"></label>
      <label class="field"><span>Invoice date</span>
        <input class="form-input" type="date" id="invoiceDate" name="invoiceDate" required></label>
      <label class="field"><span>Terms</span><select class="form-select" id="paymentTerms" name="paymentTerms"></select></label>
      <label class="field"><span>Due date</span><input class="form-input" type="date" id="dueDate" name="dueDate"></label>
    </div>
    <div class="form-grid invoice-facts">
      <label class="field dp-sales-rep-row hidden"><span>Sales rep</span>
        <select class="form-select" id="invoiceSalesRep"></select></label>
      <label class="field hidden" id="invoiceArAccountRow"><span>Receivable account</span>
        <select class="form-select" id="invoiceArAccountId"></select></label>
      <label class="field tpl-selector-row hidden" style="display: none"><span>Template</span>
        <select class="form-select" id="invoiceTemplateId"
          @change=${() => publishedFunction('onInvoiceTemplateChange')?.()}></select></label>
    </div>
    ${trackingFields('invoice')}
    <div id="invoiceCustomFieldInputs"></div>
    ${documentSheet('invoice', classes)}
    <div class="form-end">
      <div class="stack">
        <label class="field"><span>Message to the customer</span>
          <textarea class="form-textarea" id="invoiceNotes" name="notes" rows="2"></textarea></label>
        ${paymentOptionFields()}
        <div class="hidden" id="invoiceCustomFields"></div>
      </div>
      ${totalsFields('invoice', { taxCodes: 'invoice', discount: true, currency: true })}
    </div>`,
  footer: html`${lineButtons(() => lines)}
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <span class="toolbar" id="invoiceSaveButtons"></span>`,
  onOpen: fill,
  save,
  openSaved: showInvoice,
  onClose: () => {
    const next = afterClose;
    afterClose = null;
    void next?.();
  },
});

const form = document.getElementById('newInvoiceForm') as HTMLFormElement;
const customer = document.getElementById('invoiceCustomer') as HTMLSelectElement;
const terms = {
  terms: document.getElementById('paymentTerms') as HTMLSelectElement,
  invoiceDate: field('invoiceDate'),
  dueDate: field('dueDate'),
};
const lines = new DocumentLines({
  prefix: 'invoice',
  classes,
  accounts: isOffered,
  onProduct: (item) => publishedFunction('pcApplyClassFromProduct')?.(item),
  onTotals: (totals) => followTotals(totals, currency.code),
  onLine: attachTimerCaption,
});
const currency: DocumentCurrency = currencyOf('invoice', lines);

/** The invoice that is being changed; null while a new one is written. */
let edited: InvoiceDetail | null = null;
/** Which of the buttons saves; without one it is what Enter takes. */
let pressed: { status?: Status; copies?: boolean } = {};
let afterClose: (() => unknown) | null = null;

customerChoice(customer);
customer.addEventListener('change', showCustomer);
followTerms(terms);
saveByCtrlEnter(modal);
publish({ calculateInvoiceTotals: () => lines.changed() });
publishValue('_invoiceEditingCustomFields', () => edited?.custom_fields ?? null);

/** Opens the form for a new invoice and resolves once it can be filled. */
export function openNewInvoiceModal(customerId?: number | null, isFromTemplate = false): Promise<boolean> {
  return openForm({ customerId: Number(customerId) || null, isFromTemplate });
}

/** Opens a stored invoice to be changed. Whoever comes from its view is led back there. */
export async function editInvoice(id: number, isFromView = false): Promise<boolean> {
  const isOpen = await openForm({ invoice: await readInvoice(id) });
  if (isOpen && isFromView) afterClose = () => showInvoice(id);
  return isOpen;
}

/** Opens the form for a new invoice of today with the customer, terms and lines of this one. */
export async function copyInvoice(id: number): Promise<boolean> {
  return openForm({ copied: await readInvoice(id) });
}

async function showInvoice(id: number): Promise<void> {
  await (await import('./invoice-detail.ts')).openInvoiceDetailModal(id);
}

function readInvoice(id: number): Promise<InvoiceDetail> {
  return request('GET', `/api/invoices/${id}`);
}

async function openForm(content: FormContent): Promise<boolean> {
  if (!requireCompanySelection('invoices')) return false;
  if (isModalOpen(modalId) && !(await closeModal(modalId))) return false;
  return openModal(modalId, content);
}

async function fill({ invoice, copied, customerId, isFromTemplate }: FormContent = {}): Promise<void> {
  const source = invoice ?? copied;
  edited = invoice ?? null;
  pressed = {};
  form.reset();
  delete modal.dataset.memorizedId;
  if (invoice) form.dataset.invoiceId = String(invoice.id);
  else delete form.dataset.invoiceId;
  modal.querySelector('.modal-title')!.textContent = invoice ? `Invoice ${invoice.invoice_number}` : 'New invoice';
  drawSaveButtons(invoice, isFromTemplate);
  terms.invoiceDate.value = invoice?.invoice_date ?? todayLocal();
  terms.dueDate.value = invoice?.due_date ?? '';
  fillTerms(terms, source ? source.payment_terms : undefined);
  if (copied) terms.terms.dispatchEvent(new Event('change'));
  field('invoiceNotes').value = source?.notes ?? '';
  writeAmountField(field('invoiceDiscount'), toCents(source?.discount_amount) || null);
  fillPaymentOptions(source);
  await Promise.all([
    fillCustomer(source?.customer_id ?? customerId ?? null, source?.customer_name),
    fillNumber(invoice),
    fillTax(source),
    // The default template may choose the receivable account of a new invoice.
    fillReceivable(invoice).then(() => fillTemplate(invoice)),
    currency.fill(source),
    dpPopulateSalesRepDropdown('invoiceSalesRep', source?.sales_rep_id ?? null),
    fillTrackingFields('invoice', source),
    renderCustomFieldsForEntity('invoiceCustomFields', 'invoice', invoice?.id),
  ]);
  if (copied) lines.fill(copied.items.map((line) => ({ ...line, id: undefined, time_entry_id: null })));
  else lines.fill(invoice && (await withTimes(invoice)));
  // Where the customer is known, the work begins further down.
  if (invoice) terms.invoiceDate.focus();
  else if (customer.value !== '') lines.focusNext();
}

/** Lines that bill measured time know when it was measured. */
async function withTimes({ id, items }: InvoiceDetail): Promise<DocumentLine[]> {
  if (!items.some((line) => line.time_entry_id)) return items;
  type Entry = { invoice_item_id: number | null; timer_start: string | null; timer_end: string | null };
  const { entries } = await request<{ entries: Entry[] }>('GET', `/api/invoices/${id}/billing-detail`);
  return items.map((line) => ({ ...entries.find((entry) => entry.invoice_item_id === line.id), ...line }));
}

function drawSaveButtons(invoice: InvoiceDetail | undefined, isFromTemplate = false): void {
  const place = document.getElementById('invoiceSaveButtons')!;
  if (invoice && invoice.status !== 'draft') {
    draw(place, saveButton('Save', {}, true));
    return;
  }
  const isDraft = usualStatus() === 'draft';
  const draftButton = saveButton('Save draft', { status: 'draft' }, isDraft);
  draw(place, [
    invoice || isFromTemplate ? undefined : saveButton('Save & Copy', { copies: true }),
    state.company?.allow_draft_invoices === false ? undefined : draftButton,
    saveButton('Save and finalize', { status: 'sent' }, !isDraft),
  ]);
}

/** The one that Enter takes is filled. */
function saveButton(text: string, choice: typeof pressed, isUsual = false): Content {
  const save = () => {
    pressed = choice;
    void saveModal(modalId);
  };
  return isUsual
    ? html`<button type="submit" class="btn btn-primary" @click=${() => (pressed = choice)}>${text}</button>`
    : html`<button type="button" class="btn ${choice.copies ? 'btn-quiet' : ''}" @click=${save}>${text}</button>`;
}

/** What the company wants new invoices to be. */
function usualStatus(): Status {
  const { allow_draft_invoices: allowsDrafts, default_invoice_status: status } =
    state.company ?? ({} as Partial<Company>);
  return allowsDrafts !== false && (status || 'draft') === 'draft' ? 'draft' : 'sent';
}

async function fillCustomer(id: number | null, name: string | null | undefined): Promise<void> {
  await fillCustomerChoice(customer, id, name);
  void showCustomer();
}

/** Where the invoice goes, and how its customer pays. */
async function showCustomer(): Promise<void> {
  showCustomerDefaults(await showChosenCustomer(customer, 'invoiceCustomerAddress'));
}

function fillNumber(invoice: InvoiceDetail | undefined): Promise<void> {
  return fillDocumentNumber('invoice', invoice?.invoice_number);
}

function fillTax(invoice: InvoiceDetail | undefined): Promise<void> {
  return fillTaxFields('invoice', invoice);
}

/** Where there is a choice, the invoice says on which account its customer owes it. */
async function fillReceivable(invoice: InvoiceDetail | undefined): Promise<void> {
  const select = document.getElementById('invoiceArAccountId') as HTMLSelectElement;
  const offered = await fillReceivableChoice(select, invoice?.ar_account_id);
  document.getElementById('invoiceArAccountRow')!.classList.toggle('hidden', offered < 2);
}

/** Templates come with the settings of papers; without them the invoice has none. */
async function fillTemplate(invoice: InvoiceDetail | undefined): Promise<void> {
  const populate = publishedFunction('populateTemplateDropdown');
  if (!populate) return;
  await populate('invoiceTemplateId', 'invoice', invoice?.template_id ?? null);
  await publishedFunction('onInvoiceTemplateChange')?.();
}

async function save(requestKey: string): Promise<boolean> {
  const isPosted = edited !== null && edited.status !== 'draft';
  const { status = isPosted ? undefined : usualStatus(), copies } = pressed;
  // Enter means the usual button again when this save is refused.
  pressed = {};
  const { invoiceDate, dueDate } = terms;
  if (dueDate.value !== '' && dueDate.value < invoiceDate.value)
    return complainAbout(dueDate, 'Lies before the invoice date');
  if (!lines.isComplete() || !(await currency.isCertain())) return false;
  const body = { ...readBody(), status, request_key: requestKey, updated_at: edited?.updated_at };
  const saved = edited
    ? await saveToBooks<SavedInvoice>('PUT', `/api/invoices/${edited.id}`, body)
    : await saveToBooks<SavedInvoice>('POST', '/api/invoices', body);
  if (!saved) return false;
  await saveCustomFieldValues('invoiceCustomFields', 'invoice', saved.id);
  rememberTerms(terms.terms.value);
  announce(saved);
  await advanceTemplate(invoiceDate.value);
  const isJustFinalized = saved.status === 'sent' && edited?.status !== 'sent';
  if (copies) afterClose = () => copyInvoice(saved.id);
  else if (isJustFinalized) afterClose = () => showInvoice(saved.id);
  return true;
}

function readBody() {
  const number = field('invoiceNumber').value.trim();
  const collect = publishedFunction('collectCustomFieldValues');
  return {
    customer_id: Number(customer.value),
    invoice_number: number && number !== edited?.invoice_number ? number : undefined,
    invoice_date: terms.invoiceDate.value,
    due_date: terms.dueDate.value,
    payment_terms: terms.terms.value,
    notes: field('invoiceNotes').value,
    tax_code_id: Number(field('invoiceTaxCode').value) || null,
    tax_rate: figureOf(field('invoiceTaxRate')),
    discount_amount: field('invoiceDiscount').value,
    sales_rep_id: Number(field('invoiceSalesRep').value) || null,
    ar_account_id: Number(field('invoiceArAccountId').value) || null,
    template_id: collect ? Number(field('invoiceTemplateId').value) || null : undefined,
    custom_fields: collect?.('invoiceCustomFieldInputs'),
    ...currency.read(),
    ...readPaymentOptions(),
    ...readTrackingFields('invoice'),
    items: lines.items(),
  };
}

function announce({ invoice_number: number, status, inventory_warning: warning }: SavedInvoice): void {
  const done = status === 'draft' ? 'saved as a draft' : edited && edited.status !== 'draft' ? 'saved' : 'finalized';
  showNotice(`Invoice ${number} ${done}`, 'success');
  if (warning) showNotice(warning, 'warning', null, 10_000);
}

async function advanceTemplate(invoiceDate: string): Promise<void> {
  const { memorizedId } = modal.dataset;
  if (!memorizedId) return;
  try {
    await request('POST', `/api/memorized-transactions/${memorizedId}/advance-next-date`, {
      transaction_date: invoiceDate,
    });
  } catch (error) {
    showFailure(error, 'The invoice is saved, but its template was not moved on: ');
  }
}

function isOffered({ account_type: type, is_active: isActive }: Account): boolean {
  return isActive !== false && (/income$/i.test(type) || field('invoiceShowAllAccounts').checked);
}

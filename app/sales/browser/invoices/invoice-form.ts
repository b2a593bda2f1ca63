// The form in which an invoice is written, corrected or copied. It offers to keep it as a draft or to put it into the books.

import { DocumentForm, type FormContent } from '../../../documents/browser/document-form.ts';
import type { DocumentLine } from '../../../documents/browser/document-lines.ts';
import { fillReceivableChoice } from '../../../documents/browser/receivable-choice.ts';
import {
  collectCustomFieldValues,
  onInvoiceTemplateChange,
  populateTemplateDropdown,
} from '../../../documents/browser/templates/templates.ts';
import { addStyles, type Content, draw, html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { field } from '../../../frame/browser/form.ts';
import type { Account } from '../../../frame/browser/lists.ts';
import { saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { type Company, state } from '../../../frame/browser/state.ts';
import { pcApplyClassFromProduct } from '../../../inventory/browser/categories.ts';
import {
  renderCustomFieldsForEntity,
  saveCustomFieldValues,
} from '../../../ledger/browser/dimensions/custom-fields.ts';
import { advanceTemplate, forgetTemplate } from '../../../ledger/browser/journal/template-origin.ts';
import { dpPopulateSalesRepDropdown } from '../../../parties/browser/sales-rep-picker.ts';
import type { InvoiceDetail, SavedInvoice } from '../../common/invoices.ts';
import { memorizeWrittenInvoice } from '../places.ts';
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

type Status = 'draft' | 'sent';

interface Choice {
  status?: Status;
  copies?: boolean;
}

interface InvoiceContent extends FormContent<InvoiceDetail> {
  /** A memorized template fills the form, and moves on when it is saved. */
  isFromTemplate?: boolean;
  /** Whoever opens it would take a draft for an invoice that counts. */
  isFinal?: true;
}

const form: DocumentForm<InvoiceDetail, SavedInvoice, InvoiceContent> = new DocumentForm<
  InvoiceDetail,
  SavedInvoice,
  InvoiceContent
>({
  prefix: 'invoice',
  type: 'invoice',
  path: '/api/invoices',
  party: 'customer',
  posts: true,
  isTagged: true,
  ids: { modal: 'newInvoiceModal', form: 'newInvoiceForm' },
  names: { customer: 'customerId', number: 'invoiceNumber', date: 'invoiceDate' },
  totals: { taxCodes: true, discount: true, currency: true },
  classes: {
    product: 'item-product',
    description: 'item-description',
    account: 'item-account',
    quantity: 'item-quantity',
    price: 'item-price-usd',
    tax: 'item-tax',
    amount: 'item-amount-usd',
    foreignPrice: 'item-price-foreign',
    foreignAmount: 'item-amount-foreign',
  },
  head: html`<label class="field"><span>Terms</span>
      <select class="form-select" id="paymentTerms" name="paymentTerms"></select></label>
    <label class="field"><span>Due date</span><input class="form-input" type="date" id="dueDate" name="dueDate"></label>`,
  besideTags: html`<label class="field dp-sales-rep-row hidden"><span>Sales rep</span>
    <select class="form-select" id="invoiceSalesRep"></select></label>`,
  aboveLines: html`<div class="form-grid invoice-facts">
      <label class="field hidden" id="invoiceArAccountRow"><span>Receivable account</span>
        <select class="form-select" id="invoiceArAccountId"></select></label>
      <label class="field tpl-selector-row hidden" style="display: none"><span>Template</span>
        <select class="form-select" id="invoiceTemplateId"
          @change=${onInvoiceTemplateChange}></select></label>
    </div>
    <div id="invoiceCustomFieldInputs"></div>`,
  notesTitle: 'Message to the customer',
  besideTotals: html`${paymentOptionFields()}<div class="hidden" id="invoiceCustomFields"></div>`,
  saveButtons: html`<span class="toolbar" id="invoiceSaveButtons"></span>`,
  lines: {
    accounts: isOffered,
    onProduct: pcApplyClassFromProduct,
    onTotals: (totals) => followTotals(totals, form.currency!.code),
    onLine: attachTimerCaption,
  },
  endsOn: 'dueDate',
  onOpen: fill,
  linesOf: withTimes,
  // How its customer pays.
  onCustomer: showCustomerDefaults,
  check() {
    // Enter means the usual button again when this save is refused.
    [chosen, pressed] = [pressed, {}];
    return true;
  },
  readMore,
  announce,
  onSaved: finish,
  show: showInvoice,
});
const terms = {
  terms: document.getElementById('paymentTerms') as HTMLSelectElement,
  invoiceDate: field('invoiceDate'),
  dueDate: field('dueDate'),
};

/** Which of the buttons was pressed last; without one it is what Enter takes. */
let pressed: Choice = {};
/** The one by which the form is being saved. */
let chosen: Choice = {};
let usuallyFinal = false;
/** What the invoice, or the template that fills the form, says in the fields of its paper. */
let customFields: InvoiceDetail['custom_fields'] | null = null;

followTerms(terms);
publishValue('_invoiceEditingCustomFields', () => customFields);

/** Opens the form for a new invoice and resolves once it can be filled. */
export function openNewInvoiceModal(customerId?: number | null, isFromTemplate = false): Promise<boolean> {
  return form.open({ partyId: Number(customerId) || null, isFromTemplate });
}

/** Opens the form for people who don't know drafts: what they save is owed from then on. */
export const openFinalInvoiceModal = (): Promise<boolean> => form.open({ isFinal: true });

/** What a template says of its next invoice. */
export interface PreparedInvoice extends Partial<Omit<InvoiceDetail, 'items'>> {
  invoice_date: string;
  due_date: string;
  items: DocumentLine[];
}

/** Opens the form for a new invoice that a template fills. */
export async function openPreparedInvoice(invoice: PreparedInvoice): Promise<boolean> {
  if (!(await form.open({ copied: invoice as InvoiceDetail, isFromTemplate: true }))) return false;
  terms.invoiceDate.value = invoice.invoice_date;
  terms.dueDate.value = invoice.due_date;
  terms.dueDate.dispatchEvent(new Event('change'));
  if (invoice.ar_account_id) field('invoiceArAccountId').value = String(invoice.ar_account_id);
  return true;
}

/** Opens a stored invoice to be changed. Whoever comes from its view is led back there. */
export async function editInvoice(id: number, isFromView = false): Promise<boolean> {
  const isOpen = await form.edit(id);
  if (isOpen && isFromView) form.next = () => showInvoice(id);
  return isOpen;
}

/** Opens the form for a new invoice of today with the customer, terms and lines of this one. */
export const copyInvoice = (id: number): Promise<boolean> => form.copy(id);

/** The invoice as it stands in the form, for a template of it. */
export const readInvoiceForm = (): Record<string, unknown> => form.body();

/** Whether the form holds a new invoice instead of a stored one. */
export const isNewInvoice = (): boolean => form.edited === null;

async function showInvoice(id: number): Promise<void> {
  await findOwner('invoice')?.(id);
}

async function fill({ stored, copied, isFromTemplate, isFinal }: InvoiceContent): Promise<void> {
  const source = stored ?? copied;
  customFields = source?.custom_fields ?? null;
  pressed = {};
  usuallyFinal = isFinal === true;
  forgetTemplate(form.modal);
  if (stored) form.element.dataset.invoiceId = String(stored.id);
  else delete form.element.dataset.invoiceId;
  drawSaveButtons(stored, isFromTemplate);
  terms.dueDate.value = stored?.due_date ?? '';
  fillTerms(terms, source ? source.payment_terms : undefined);
  if (copied) terms.terms.dispatchEvent(new Event('change'));
  fillPaymentOptions(source);
  await Promise.all([
    // The default template may choose the receivable account of a new invoice.
    fillReceivable(stored).then(() => fillTemplate(source)),
    dpPopulateSalesRepDropdown('invoiceSalesRep', source?.sales_rep_id ?? null),
    renderCustomFieldsForEntity('invoiceCustomFields', 'invoice', stored?.id),
  ]);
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
  const finalButton = saveButton('Save and finalize', { status: 'sent' }, !isDraft);
  draw(place, [
    invoice || isFromTemplate ? undefined : memorizeButton(),
    invoice || isFromTemplate ? undefined : saveButton('Save & Copy', { copies: true }),
    // The filled one, which Enter means, stands last.
    isDraft ? finalButton : undefined,
    state.company?.allow_draft_invoices === false ? undefined : draftButton,
    isDraft ? undefined : finalButton,
  ]);
}

/** Keeps the invoice as a template, where there is something that keeps them. */
function memorizeButton(): Content {
  const memorize = memorizeWrittenInvoice.content;
  return memorize && html`<button type="button" class="btn btn-quiet" @click=${() => memorize()}>Memorize</button>`;
}

/** The one that Enter takes is filled. */
function saveButton(text: string, choice: Choice, isUsual = false): Content {
  const save = () => {
    pressed = choice;
    void saveModal(form.modal.id);
  };
  return isUsual
    ? html`<button type="submit" class="btn btn-primary" @click=${() => (pressed = choice)}>${text}</button>`
    : html`<button type="button" class="btn ${choice.copies ? 'btn-quiet' : ''}" @click=${save}>${text}</button>`;
}

/** What the company wants new invoices to be. */
function usualStatus(): Status {
  if (usuallyFinal) return 'sent';
  const { allow_draft_invoices: allowsDrafts, default_invoice_status: status } =
    state.company ?? ({} as Partial<Company>);
  return allowsDrafts !== false && (status || 'draft') === 'draft' ? 'draft' : 'sent';
}

/** Where there is a choice, the invoice says on which account its customer owes it. */
async function fillReceivable(invoice: InvoiceDetail | undefined): Promise<void> {
  const select = document.getElementById('invoiceArAccountId') as HTMLSelectElement;
  const offered = await fillReceivableChoice(select, invoice?.ar_account_id);
  document.getElementById('invoiceArAccountRow')!.classList.toggle('hidden', offered < 2);
}

async function fillTemplate(invoice: InvoiceDetail | undefined): Promise<void> {
  await populateTemplateDropdown('invoiceTemplateId', 'invoice', invoice?.template_id ?? null);
  await onInvoiceTemplateChange();
}

function readMore() {
  return {
    // What stands in the books stays there.
    status: form.edited && form.edited.status !== 'draft' ? chosen.status : (chosen.status ?? usualStatus()),
    due_date: terms.dueDate.value,
    payment_terms: terms.terms.value,
    sales_rep_id: Number(field('invoiceSalesRep').value) || null,
    ar_account_id: Number(field('invoiceArAccountId').value) || null,
    template_id: Number(field('invoiceTemplateId').value) || null,
    custom_fields: collectCustomFieldValues('invoiceCustomFieldInputs'),
    ...readPaymentOptions(),
  };
}

function announce({ invoice_number: number, status, inventory_warning: warning }: SavedInvoice): void {
  const { edited } = form;
  const done = status === 'draft' ? 'saved as a draft' : edited && edited.status !== 'draft' ? 'saved' : 'finalized';
  showNotice(`Invoice ${number} ${done}`, 'success');
  if (warning) showNotice(warning, 'warning', null, 10_000);
}

async function finish({ id, status }: SavedInvoice): Promise<void> {
  await saveCustomFieldValues('invoiceCustomFields', 'invoice', id);
  rememberTerms(terms.terms.value);
  await advanceTemplate(form.modal, { id, date: terms.invoiceDate.value });
  const isJustFinalized = status === 'sent' && form.edited?.status !== 'sent';
  if (chosen.copies) form.next = () => copyInvoice(id);
  else if (isJustFinalized) form.next = () => showInvoice(id);
}

function isOffered({ account_type: type, is_active: isActive }: Account): boolean {
  return isActive !== false && (/income$/i.test(type) || field('invoiceShowAllAccounts').checked);
}

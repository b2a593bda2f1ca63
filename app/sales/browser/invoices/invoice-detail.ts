// One invoice as it stands: what was sold, what is still owed, what was noted, and what can be done with it.
import { DocumentDialog } from '../../../documents/browser/document-dialog.ts';
import {
  customerFacts,
  type DocumentAction,
  factList,
  linesTable,
  totalsTable,
} from '../../../documents/browser/document-view.ts';
import { formatCents, formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { openDialogs } from '../../../frame/browser/modal-stack.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import { renderCustomFieldValuesReadOnly } from '../../../ledger/browser/dimensions/custom-fields.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { depositCents, type InvoiceDetail, type InvoiceLine } from '../../common/invoices.ts';
import { memorizeInvoice, offerPaymentLink, receiveInvoicePayment, showInvoicePayments } from '../places.ts';
import { loadScheduleForDetailView } from '../schedule/schedule-view.ts';
import { deleteInvoice, emailInvoice, finalizeInvoice, offerToSend } from './invoice-actions.ts';
import { attachmentsTemplate, loadInvoiceAttachments } from './invoice-attachments.ts';
import styles from './invoice-detail.css' with { type: 'text' };
import { getInvoiceStatusBadge } from './invoice-status.ts';

addStyles(styles);

const isVoid = ({ status }: InvoiceDetail) => ['void', 'voided', 'cancelled'].includes(status);

type Note = 'notes' | 'internal_notes';

const view = new DocumentDialog<InvoiceDetail>({
  id: 'invoiceDetailModal',
  title: 'Invoice',
  read: (id) => request('GET', `/api/invoices/${id}`),
  name: (invoice) => html`Invoice ${invoice.invoice_number} ${getInvoiceStatusBadge(invoice)}`,
  body: viewTemplate,
  actions: actionsOf,
  onShown(invoice) {
    const { id } = invoice;
    void loadScheduleForDetailView('invoice', id);
    void showInvoicePayments.content?.(invoice);
    void renderCustomFieldValuesReadOnly('invoiceDetailCustomFields', 'invoice', id);
    void loadInvoiceAttachments(id);
  },
  failure: 'Failed to load invoice details',
});
publishValue('currentInvoiceDetail', () => view.shown);
onJournalChanged(() => {
  // A dialog above the view has taken a payment or given a refund. What is being written in a note stays.
  const isBelow = view.isOpen() && openDialogs().at(-1) !== view.modal;
  if (isBelow && !view.modal.querySelector('textarea')) void view.open(view.shown!.id);
});

/** Shows an invoice, or the one in the view as it is now. */
export const openInvoiceDetailModal = (invoiceId: number | string): Promise<void> => view.open(invoiceId);
export const viewInvoice = openInvoiceDetailModal;

function viewTemplate(invoice: InvoiceDetail): Content {
  const { id, currency } = invoice;
  const money = (amount: string) => formatCurrencyWithSymbol(amount, currency);
  const isOwed = !isVoid(invoice) && Number(invoice.balance_due) !== 0;
  return html`<dl class="figures">
      ${figure('Total', money(invoice.total_amount))}${figure('Paid', money(invoice.amount_paid))}
      ${figure('Balance due', isOwed ? money(invoice.balance_due) : money('0'))}
      ${invoice.deposit_type ? figure('Deposit asked for', depositText(invoice)) : nothing}</dl>
    <div class="document-columns">${customerFacts(invoice)}${dateFacts(invoice)}</div>
    ${linesTable(invoice, { title: 'Income account', show: (line) => accountCell(invoice, line) })}
    ${totalsTable(invoice)}
    <div class="hidden" id="invoiceDetailCustomFields"></div>
    <div class="document-columns">${noteTemplate(invoice, 'notes')}${noteTemplate(invoice, 'internal_notes')}</div>
    <div id="scheduleView-invoice-${id}"></div>
    <div class="stack" id="invoicePayments-${id}"></div>
    <div id="refundHistory-${id}"></div>
    ${attachmentsTemplate(id)}`;
}

function depositText({ total_amount, deposit_type, deposit_value, currency }: InvoiceDetail): string {
  return formatCents(depositCents(toCents(total_amount) ?? 0, deposit_type!, deposit_value), currency);
}

function dateFacts(invoice: InvoiceDetail): Content {
  const { currency, exchange_rate: rate, base_currency_total: dollars } = invoice;
  const isForeign = currency && currency !== 'USD';
  return factList([
    ['Invoice date', formatDateDisplay(invoice.invoice_date)],
    ['Due date', formatDateDisplay(invoice.due_date)],
    ['Terms', invoice.payment_terms],
    ['In your books', isForeign && `${formatCurrencyWithSymbol(dollars)} at ${Number(rate)} ${currency} for 1 USD`],
  ]);
}

function accountCell(invoice: InvoiceDetail, line: InvoiceLine): Content {
  const account = [line.account_number, line.account_name].filter(Boolean).join(' - ');
  const change = async () => (await import('./line-account.ts')).editInvoiceItemAccount(line.id, invoice);
  return html`${account || html`<span class="text-warning">Not assigned</span>`}
    <button type="button" class="row-button writes" title="Change account" aria-label="Change account" @click=${change}>${icon('edit')}</button>`;
}

const noteTitles: Record<Note, string> = { notes: 'Message to the customer', internal_notes: 'Internal notes' };
const noteIds: Record<Note, string> = { notes: 'invoiceNotesDisplay', internal_notes: 'invoiceInternalNotesDisplay' };

function noteTemplate(invoice: InvoiceDetail, name: Note): Content {
  return html`<section><h3>${noteTitles[name]}
      <button type="button" class="row-button writes" title="Edit" aria-label="Edit ${noteTitles[name].toLowerCase()}"
        @click=${() => editInvoiceNotes(invoice.id, name)}>${icon('edit')}</button></h3>
    <div class="lines" id="${noteIds[name]}-${invoice.id}">${invoice[name] || html`<span class="text-muted">None</span>`}</div></section>`;
}

function editInvoiceNotes(invoiceId: number, name: Note): void {
  const display = document.getElementById(`${noteIds[name]}-${invoiceId}`);
  if (!display) return;
  draw(
    display,
    html`<textarea class="form-textarea" rows="4" aria-label=${noteTitles[name]} .value=${view.shown?.[name] ?? ''}></textarea>
      <span class="toolbar"><button type="button" class="btn btn-small" @click=${() => openInvoiceDetailModal(invoiceId)}>Cancel</button>
        <button type="button" class="btn btn-small" @click=${() => saveInvoiceNotes(invoiceId, name)}>Save</button></span>`,
  );
  display.querySelector('textarea')!.focus();
}

/** Each editor sends its own note, so that both can be open at once. */
async function saveInvoiceNotes(invoiceId: number, name: Note): Promise<void> {
  const text = document.querySelector<HTMLTextAreaElement>(`#${noteIds[name]}-${invoiceId} textarea`)!.value.trim();
  try {
    await request('PATCH', `/api/invoices/${invoiceId}/notes`, { [name]: text });
  } catch (error) {
    showFailure(error, '', 'Error saving notes');
    return;
  }
  showNotice('Notes updated', 'success');
  const other: Note = name === 'notes' ? 'internal_notes' : 'notes';
  const typed = document.querySelector<HTMLTextAreaElement>(`#${noteIds[other]}-${invoiceId} textarea`)?.value;
  await openInvoiceDetailModal(invoiceId);
  if (typed === undefined) return;
  // What is being written in the other note goes on.
  editInvoiceNotes(invoiceId, other);
  document.querySelector<HTMLTextAreaElement>(`#${noteIds[other]}-${invoiceId} textarea`)!.value = typed;
}

function actionsOf(invoice: InvoiceDetail): (DocumentAction | false | null)[] {
  const { id } = invoice;
  const isDraft = invoice.status === 'draft';
  const [memorize, receivePayment] = [memorizeInvoice.content, receiveInvoicePayment.content];
  const makeLink = offerPaymentLink.content;
  const print = () => import('./invoice-print.ts');
  return [
    {
      text: 'Delete',
      icon: 'delete',
      look: 'btn-quiet',
      run: view.thenClose(() => deleteInvoice(id)),
    },
    memorize ? { text: 'Memorize', icon: 'repeat', run: () => memorize(invoice) } : null,
    invoice.items.some((line) => line.time_entry_id) && {
      text: 'Billing detail',
      icon: 'clock',
      reads: true,
      run: async () => (await import('./billing-detail.ts')).openBillingDetail(id),
    },
    { text: 'Copy', icon: 'copy', run: () => leaveFor((form) => form.copyInvoice(id)) },
    !isVoid(invoice) && { text: 'Edit', icon: 'edit', run: () => leaveFor((form) => form.editInvoice(id, true)) },
    !isDraft &&
      !isVoid(invoice) &&
      Number(invoice.balance_due) > 0 &&
      receivePayment !== undefined && {
        text: 'Receive payment',
        icon: 'deposit',
        run: () => receivePayment(invoice.customer_id, id),
      },
    makeLink ? { text: 'Payment link', icon: 'link', run: () => makeLink(id) } : null,
    { text: 'Print', icon: 'print', reads: true, run: async () => (await print()).printInvoice(id) },
    { text: 'PDF', icon: 'download', reads: true, run: async () => (await print()).downloadInvoicePDF(id) },
    isDraft
      ? { text: 'Finalize', icon: 'complete', look: 'btn-primary', run: () => finalize(invoice) }
      : !isVoid(invoice) && { text: 'Email', icon: 'mail', look: 'btn-primary', run: () => emailInvoice(id) },
  ];
}

async function finalize(invoice: InvoiceDetail): Promise<void> {
  if (!(await finalizeInvoice(invoice))) return;
  await view.close();
  await offerToSend(invoice);
}

async function leaveFor(open: (form: typeof import('./invoice-form.ts')) => unknown): Promise<void> {
  const form = await import('./invoice-form.ts');
  await view.leaveFor(() => open(form))();
}

// One estimate as it stands: what is offered, what the customer has said to it, how far it is billed, and what comes next.
import { DocumentDialog } from '../../../documents/browser/document-dialog.ts';
import {
  customerFacts,
  type DocumentAction,
  factList,
  linesTable,
  totalsTable,
} from '../../../documents/browser/document-view.ts';
import { formatCents, formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { dollarCents } from '../../../documents/common/totals.ts';
import { addStyles, type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import { renderCustomFieldValuesReadOnly } from '../../../ledger/browser/dimensions/custom-fields.ts';
import type { AcceptanceEvent } from '../../common/acceptance.ts';
import type { EstimateProgress, EstimateStatus, StoredEstimate } from '../../common/estimates.ts';
import { getInvoiceStatusBadge } from '../invoices/invoice-status.ts';
import { showSchedule } from '../schedule/schedule-view.ts';
import { answerTemplate, historyTemplate } from './customer-answer.ts';
import {
  convertEstimateToInvoice,
  deleteEstimate,
  downloadEstimatePDF,
  emailEstimate,
  printEstimate,
  sendEstimate,
  updateEstimateStatus,
} from './estimate-actions.ts';
import { estimateStatusBadge } from './estimate-status.ts';
import styles from './estimate-view.css' with { type: 'text' };
import { checkEstimateAcceptances, onEstimatesAnswered, sendForAcceptance } from './signatures.ts';

// Shows one estimate in a dialog and offers the steps that fit its state. The dialog's read
// fetches the estimate, its billing progress and its acceptance history together, and that one
// record feeds the title, the body, the buttons and the menu. The steps table names candidates for
// each status, stepActions turns them into actions or false, and offered keeps the usable ones in
// the table's order. After a change the estimate is opened again under its id, which reads
// everything anew.
addStyles(styles);

/**
 * What one reading of the dialog yields. The three parts are fetched together, so figures and
 * buttons rest on the same load.
 */
export interface ShownEstimate {
  estimate: StoredEstimate;
  progress: EstimateProgress;
  events: AcceptanceEvent[];
}

const view = new DocumentDialog<ShownEstimate>({
  id: 'estimateDetailModal',
  title: 'Estimate',
  async read(id) {
    const path = `/api/estimates/${id}`;
    // The requests run at once, and if one fails the whole read fails, so the dialog is never
    // drawn from part of the data.
    const [estimate, progress, { events }] = await Promise.all([
      request<StoredEstimate>('GET', path),
      request<EstimateProgress>('GET', `${path}/progress`),
      request<{ events: AcceptanceEvent[] }>('GET', `${path}/acceptance-events`),
    ]);
    return { estimate, progress, events };
  },
  name: ({ estimate }) => html`Estimate ${estimate.estimate_number} ${estimateStatusBadge(estimate)}`,
  body: viewTemplate,
  // The menu takes its candidates from the status as stored. The badge in the title may differ: an
  // estimate billed whole in parts reads as converted there while its status is still accepted.
  more: (shown) => offered(shown, steps[shown.estimate.status].more),
  actions: actionsOf,
  // Fills in what the body template leaves open. The custom fields go into its empty
  // estimateDetailCustomFields element, so the body has to be drawn first; they are not awaited.
  onShown({ estimate: { id, scheduleItems, currency } }) {
    showSchedule(id, scheduleItems, currency);
    void renderCustomFieldValuesReadOnly('estimateDetailCustomFields', 'estimate', id);
  },
  failure: 'Failed to load estimate details',
});

onEstimatesAnswered((news) => {
  // Undefined while nothing has been shown, and then no news matches. An answer to another
  // estimate, or one that comes while the dialog is closed, causes no reload.
  const id = view.shown?.estimate.id;
  if (view.isOpen() && news.some((each) => each.estimate_id === id)) void view.open(id!);
});

/** Shows an estimate, or the one in the view as it is now. */
export const openEstimateDetailModal = (estimateId: number | string): Promise<void> => view.open(estimateId);

/**
 * Puts the body together from the loaded record alone. Billed figures and the invoice table appear
 * once there is at least one invoice, whatever its status, and retainage only when its percentage
 * is not zero.
 */
function viewTemplate({ estimate, progress, events }: ShownEstimate): Content {
  const { id, currency, notes, total_amount } = estimate;
  const money = (amount: string | number) => formatCurrencyWithSymbol(amount, currency);
  const isBilled = progress.invoices.length > 0;
  return html`<dl class="figures">${figure('Total', money(total_amount))}
      ${isBilled ? [figure('Billed', money(progress.total_invoiced)), figure('Left to bill', money(progress.remaining))] : nothing}
      ${progress.retainage_percent ? figure('Retainage', `${progress.retainage_percent} %`) : nothing}</dl>
    ${linkTemplate(estimate)}${answerTemplate(estimate)}
    <div class="document-columns">${customerFacts(estimate)}${dateFacts(estimate)}</div>
    ${linesTable(estimate)}
    ${totalsTable(estimate)}
    <div class="hidden" id="estimateDetailCustomFields"></div>
    ${notes ? html`<section><h3>Message to the customer</h3><div class="lines">${notes}</div></section>` : nothing}
    <div id="scheduleView-estimate-${id}"></div>
    ${isBilled ? invoicesTemplate(progress, currency) : nothing}
    ${historyTemplate(estimate, events)}`;
}

function dateFacts(estimate: StoredEstimate): Content {
  const { currency, exchange_rate: rate, total_amount } = estimate;
  // The rate counts units of the estimate's currency for one dollar, as the text below says. At a
  // rate of 1.25, a total of 1,250.00 comes to 1,000.00 dollars. For an estimate in USD or without
  // a currency the row gets false in place of text.
  const dollars = formatCents(dollarCents(toCents(total_amount) ?? 0, rate));
  return factList([
    ['Date', formatDateDisplay(estimate.estimate_date)],
    ['Expires', formatDateDisplay(estimate.expiration_date)],
    ['In US dollars', currency !== null && currency !== 'USD' && `${dollars} at ${Number(rate)} ${currency} for 1 USD`],
  ]);
}

/** While the customer can sign, or could have. */
function linkTemplate({ has_link, acceptance_token_expires_at: end, status }: StoredEstimate): Content {
  // A link matters only while the estimate is sent or a draft; once it is accepted, rejected or
  // converted nothing is said about it.
  if (!has_link || (status !== 'sent' && status !== 'draft')) return null;
  // The end is a moment in time, so it is turned into the user's local date for display. Without
  // an end, day stays empty and the message names no date.
  const day = end && formatDateDisplay(localDateStr(new Date(end)));
  // Compares exact moments, so a link can be reported as expired on the very day it names.
  if (end && new Date(end) < new Date())
    return html`<div class="message message-warning">The link to sign has expired on ${day}. Send it again.</div>`;
  return html`<div class="message signature-link">The customer has a link to sign${day ? ` until ${day}` : ''}.
    <button type="button" class="btn btn-small writes" id="checkSignatureBtn" @click=${checkEstimateSignature}>Check for a signature</button></div>`;
}

/**
 * currentTarget is taken from the event before the first await, because the browser clears it once
 * the event has been handled.
 */
async function checkEstimateSignature({ currentTarget }: Event): Promise<void> {
  const button = currentTarget as HTMLButtonElement;
  const text = button.textContent;
  button.disabled = true;
  button.textContent = 'Checking…';
  // Asks about this estimate only. An empty list means no news and brings the notice below; a
  // found answer is not announced here.
  const { updated } = await checkEstimateAcceptances(view.shown!.estimate.id);
  button.disabled = false;
  button.textContent = text;
  if (updated.length === 0) showNotice("No signature yet — the customer hasn't signed this estimate.", 'info');
}

function invoicesTemplate({ invoices }: EstimateProgress, currency: string | null): Content {
  const open = async (id: number) => (await import('../invoices/invoice-detail.ts')).openInvoiceDetailModal(id);
  // The badge expects the field names of an invoice, so the names used in the progress record are
  // mapped onto them.
  const statusOf = ({ invoice_status: status, invoice_total: total_amount, amount_paid }: (typeof invoices)[number]) =>
    getInvoiceStatusBadge({ status, total_amount, amount_paid });
  return html`<section><h3>Invoices</h3><div class="table-wrap"><table class="table">
    <thead><tr><th>Number</th><th class="col-status">Status</th><th class="col-amount amount">Total</th></tr></thead>
    <tbody>${invoices.map(
      (
        invoice,
      ) => html`<tr><td><button type="button" class="btn-link" @click=${() => open(invoice.invoice_id)}>${invoice.invoice_number}</button></td>
        <td>${statusOf(invoice)}</td>
        <td class="amount">${formatCurrencyWithSymbol(invoice.invoice_total, currency)}</td></tr>`,
    )}</tbody></table></div></section>`;
}

/**
 * Names of the steps. stepActions must have an entry for each, which its Record type enforces.
 */
type Step =
  | 'accept'
  | 'billDraws'
  | 'billPart'
  | 'convert'
  | 'delete'
  | 'edit'
  | 'email'
  | 'markSent'
  | 'reject'
  | 'send'
  | 'sign'
  | 'toDraft';

/** What usually comes next stands in sight, the likeliest last. The rest is in the menu. */
const steps: Record<EstimateStatus, { next: Step[]; more: Step[] }> = {
  draft: {
    next: ['edit', 'sign', 'send'],
    more: ['email', 'markSent', 'accept', 'reject', 'billDraws', 'billPart', 'convert', 'delete'],
  },
  sent: {
    next: ['edit', 'accept', 'convert'],
    more: ['sign', 'send', 'email', 'reject', 'toDraft', 'billDraws', 'billPart', 'delete'],
  },
  accepted: { next: ['toDraft', 'billDraws', 'billPart', 'convert'], more: ['edit', 'email', 'delete'] },
  rejected: { next: ['toDraft', 'edit'], more: ['sign', 'send', 'email', 'accept', 'delete'] },
  converted: { next: [], more: ['email'] },
};

/**
 * Builds the action for every step, or false where the billing so far rules it out. The status
 * plays no part here; that choice is made in the steps table. With 1,000.00 offered and 300.00
 * invoiced, billing a part is possible but converting is not.
 */
function stepActions({ estimate, progress }: ShownEstimate): Record<Step, DocumentAction | false> {
  const { id, scheduleItems } = estimate;
  // Gives back a function, so the status changes when the action is run and not while the buttons
  // are built.
  const mark = (status: EstimateStatus) => () => updateEstimateStatus(id, status);
  const isLeft = progress.remaining > 0;
  // The billing module mounts its two dialogs when it loads, so they come into the page on first
  // use. The opener is picked by name from the module and gets the data already on show.
  const bill = async (how: 'openProgressInvoice' | 'openDrawInvoice') =>
    (await import('./estimate-billing.ts'))[how](estimate, progress);
  return {
    accept: { text: 'Mark as accepted', icon: 'complete', run: mark('accepted') },
    billDraws: isLeft &&
      scheduleItems.some((each) => each.invoice_id === null) && {
        text: 'Bill draws',
        icon: 'calendar',
        run: () => bill('openDrawInvoice'),
      },
    billPart: isLeft && { text: 'Bill a part', icon: 'split', run: () => bill('openProgressInvoice') },
    convert: progress.total_invoiced === 0 && {
      text: 'Convert to invoice',
      icon: 'invoice',
      // Converting bills the whole estimate, so it is offered only while nothing at all has been
      // invoiced.
      run: () => convertEstimateToInvoice(id),
    },
    delete: {
      text: 'Delete',
      icon: 'delete',
      run: view.thenClose(() => deleteEstimate(id)),
    },
    edit: {
      text: 'Edit',
      icon: 'edit',
      // The form module is loaded before the view is left. Passing true makes the form lead back
      // to this view afterwards. leaveFor returns a function, hence the second pair of brackets.
      run: async () => {
        const { editEstimate } = await import('./estimate-form.ts');
        await view.leaveFor(() => editEstimate(id, true))();
      },
    },
    email: { text: 'Email a copy', icon: 'mail', run: () => emailEstimate(estimate) },
    markSent: { text: 'Mark as sent', icon: 'forward', run: mark('sent') },
    reject: { text: 'Mark as rejected', icon: 'void', run: mark('rejected') },
    send: { text: 'Send', icon: 'mail', run: () => sendEstimate(estimate) },
    sign: {
      text: 'Send for acceptance',
      icon: 'link',
      // Shows the estimate afresh only if the sending reports success; otherwise the view stays as
      // it was.
      run: async () => (await sendForAcceptance(estimate)) && openEstimateDetailModal(id),
    },
    toDraft: { text: 'Back to draft', icon: 'undo', run: mark('draft') },
  };
}

/**
 * Keeps the order of the names, which decides both the order of the buttons and which one stands
 * out.
 */
const offered = (shown: ShownEstimate, names: readonly Step[]) => {
  const actions = stepActions(shown);
  return names.map((name) => actions[name]).filter((action) => action !== false);
};

/**
 * Print and PDF come first for any status, followed by the next steps, of which at most one is
 * highlighted. A sent estimate with nothing invoiced highlights converting; once a part is billed
 * that step drops out and accepting takes its place. An accepted one with nothing left to bill
 * highlights none.
 */
function actionsOf(shown: ShownEstimate): DocumentAction[] {
  const { id, status } = shown.estimate;
  const { next } = steps[status];
  // Going back is no next step.
  const filled = offered(
    shown,
    next.filter((name) => name !== 'toDraft'),
  ).at(-1);
  // The highlighted step is matched by its text because each call of offered builds new objects,
  // so comparing the objects themselves would never match.
  return [
    { text: 'Print', icon: 'print', reads: true, run: () => printEstimate(id) },
    { text: 'PDF', icon: 'download', reads: true, run: () => downloadEstimatePDF(id) },
    ...offered(shown, next).map((action) => ({ ...action, look: action.text === filled?.text ? 'btn-primary' : '' })),
  ];
}

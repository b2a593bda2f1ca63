// One matter: what the client has in trust for it, what waits to be billed, and all that happened.

import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, toLocalDateStr } from '../../../frame/browser/local-dates.ts';
import { factList, recordPart } from '../../../frame/browser/record-parts.ts';
import { request } from '../../../frame/browser/request.ts';
import { mountView, nameRecord, registerView, showContent, whileShown } from '../../../frame/browser/view.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import { openInvoiceDetailModal } from '../../../sales/browser/invoices/invoice-detail.ts';
import type { ListedRecovery, MatterCost } from '../../common/billing.ts';
import { billingMethods, type MatterDetail } from '../../common/matters.ts';
import { onMattersChanged } from '../changes.ts';
import { inWords, statusBadge } from '../kit.ts';
import { entryTypeLabels } from '../trust/entry-types.ts';
import { deleteSettlement, lfOpenDistribute, lfOpenSettlement, lfOpenTagCost, untagCost } from './cost-forms.ts';
import { lfBillWip, lfChangeStatus, lfQuickTime } from './matter-forms.ts';

const view = 'matter';
/**
 * The matter last read in full, null until then. The buttons in the header act on it, changes
 * elsewhere read it again, and opening the view without an id falls back to it.
 */
let shown: MatterDetail | null = null;
/**
 * Wraps an action into a click handler that looks up the matter at the click. The buttons are
 * built once, when the module loads and no matter is known yet, so they can't hold an id
 * themselves. As long as nothing was read, a click does nothing.
 */
const withMatter = (work: (matter: MatterDetail) => unknown) => () => shown && work(shown);

/**
 * Mounted once, with empty places for the figures, the body and the aside. Each read fills these
 * same places again, whichever matter it is for.
 */
const section = mountView(view, {
  parent: 'law-firm',
  actions: html`<button type="button" class="btn btn-quiet writes" @click=${withMatter(({ id, status }) => lfChangeStatus(id, status))}>${icon('edit')}Change status</button>
    <button type="button" class="btn writes" @click=${withMatter(({ id }) => lfOpenTagCost(id))}>${icon('bill')}Add cost</button>
    <button type="button" class="btn writes" @click=${withMatter(({ id }) => lfQuickTime(id))}>${icon('clock')}Add time</button>
    <button type="button" class="btn btn-primary writes" @click=${withMatter(({ id }) => lfBillWip(id))}>${icon('invoice')}Bill unbilled work</button>`,
  figures: html`<div></div>`,
  body: html`<div id="lfMatterDetail" class="stack"></div>`,
  aside: html`<section></section>`,
});

registerView(view, {
  // An id handed over directly wins, then the one in the address, then the matter shown last. The
  // address holds text, so "42" becomes 42. With none of them Number gives NaN, which read treats
  // as no matter.
  onShow: (options: { id?: number } = {}, place: Place = {}) => read(options.id ?? Number(place.id ?? shown?.id)),
});
// A change to the matters or to the journal reads the same matter again, so its figures and lists
// are all drawn from new answers. Before the first read there is nothing to refresh.
for (const follow of [onMattersChanged, onJournalChanged]) follow(whileShown(view, () => shown && read(shown.id)));

/**
 * Only the id travels through showContent to onShow, which does the reading; nothing is passed on
 * from the list row or the form.
 */
export const lfOpenMatterDetail = (id: number): Promise<void> => showContent(view, { id });

/**
 * Loads a matter and redraws the whole page from the answers. An id of 0 or NaN counts as none and
 * leads back to the list.
 */
async function read(id: number): Promise<void> {
  // Nobody came here from a matter: the list has them all.
  if (!id) return showContent('law-firm');
  // The three requests run side by side and count as one answer. If one of them fails the whole
  // read fails, before shown or the page has changed.
  const answers = await latest(
    section,
    Promise.all([
      request<MatterDetail>('GET', `/api/matters/${id}`),
      request<MatterCost[]>('GET', `/api/matters/${id}/costs`),
      request<ListedRecovery[]>('GET', `/api/contingency-recoveries?matter_id=${id}`),
    ]),
  );
  // Without answers the page and shown stay as they are, so the header buttons keep acting on the
  // matter that is drawn.
  if (!answers) return;
  const [matter, costs, recoveries] = answers;
  // Set before the drawing and only from a complete answer, never from the id that was asked for.
  shown = matter;
  // Puts the id into the address as text; onShow turns it back into a number.
  notePlace(view, { id: String(id) });
  const cleared = matter.conflict_check_cleared
    ? nothing
    : html` <span class="text-warning">${icon('warning')}Conflict check not cleared</span>`;
  nameRecord(view, matter.matter_name, html`${matter.matter_number} • ${matter.customer_name}${cleared}`);
  // Adds up what can still be passed on. A cost drops out when it is marked not billable, stands
  // on an invoice or was repaid from a settlement. Only an explicit false counts as not billable;
  // a missing mark counts as billable. With 100 open, 50 invoiced and 30 not billable the sum is
  // 100.
  const openCosts = costs
    .filter((cost) => cost.billable !== false && !cost.billed_on_invoice_id && !cost.reimbursed_by_recovery_id)
    .reduce((sum, cost) => sum + cost.billable_amount, 0);
  draw(section.querySelector('.figures')!, [
    figure('In trust', leadingAmount(matter.trust_balance)),
    figure(`Unbilled time (${matter.wip.hours} h)`, leadingAmount(matter.wip.amount)),
    figure('Unbilled costs', leadingAmount(openCosts)),
  ]);
  // Settlements come first, and only for the methods that share in a recovery. For other matters
  // the recoveries were read too but are not drawn.
  draw(document.getElementById('lfMatterDetail')!, [
    ...(isSettled(matter) ? [settlements(matter, recoveries)] : []),
    costList(costs),
    invoiceList(matter),
    trustList(matter),
  ]);
  draw(section.querySelector('.aside')!, facts(matter));
}

/**
 * Goes by the way of billing and not by the status: a flat-fee matter with the status settled
 * gives false, an active contingency matter gives true.
 */
const isSettled = ({ billing_method: method }: MatterDetail) => method === 'contingency' || method === 'hybrid';

/**
 * Lets the four lists below pass their pieces in order. Only the settlements give actions; for the
 * others it stays undefined.
 */
const part = (title: string, heads: TemplateResult, rows: TemplateResult[], empty: string, actions?: TemplateResult) =>
  recordPart({ title, heads, rows, empty, actions });

/**
 * A pending recovery can still be distributed or deleted. With any other status both buttons are
 * gone and only the statement remains, which is offered for each row.
 */
function settlements(matter: MatterDetail, recoveries: readonly ListedRecovery[]): TemplateResult {
  const statement = ({ id }: ListedRecovery) => vxUi.openPdf(`/api/contingency-recoveries/${id}/statement.pdf`);
  return part(
    'Settlements',
    html`<th class="col-date">Date</th><th class="col-amount amount roomy">Gross</th><th class="col-amount amount roomy">Costs</th>
      <th class="col-amount amount roomy">Fee</th><th class="col-amount amount">Client net</th><th class="col-status">Status</th><th></th>`,
    recoveries.map(
      (recovery) => html`<tr><td class="date">${formatDateDisplay(recovery.recovery_date)}</td>
        ${amountCell(recovery.gross_recovery, 'roomy')}${amountCell(recovery.case_costs_reimbursed, 'roomy')}
        ${amountCell(recovery.firm_fee, 'roomy')}${amountCell(recovery.client_net, 'col-amount')}
        <td class="col-status"><span class="status ${recovery.status === 'pending' ? 'status-pending' : 'status-paid'}">${recovery.status}</span></td>
        <td class="row-actions">${
          recovery.status === 'pending'
            ? html`<button type="button" class="btn btn-small writes" @click=${() => lfOpenDistribute(recovery.id, matter.id)}>Distribute</button>
              <button type="button" class="btn btn-small btn-quiet writes" aria-label="Delete the settlement of ${formatCurrency(recovery.gross_recovery)}"
                @click=${() => deleteSettlement(recovery)}>Delete</button>`
            : nothing
        }
        <button type="button" class="btn btn-small btn-quiet" @click=${() => statement(recovery)}>Statement</button></td></tr>`,
    ),
    'Record what the case settled for. It is then deposited to trust and distributed.',
    html`<button type="button" class="btn btn-small writes" @click=${() => lfOpenSettlement(matter.id)}>${icon('add')}Record settlement</button>`,
  );
}

/**
 * Follows the same rules as the sum of open costs in read. A cost marked not billable shows 0
 * instead of its amount. The Billed column gives the invoice number if there is one, else
 * "Settlement" if a recovery repaid it, else stays empty. Taking a bill off is offered only while
 * neither an invoice nor a recovery holds it, so the two sets of conditions should change
 * together.
 */
function costList(costs: readonly MatterCost[]): TemplateResult {
  return part(
    'Costs',
    html`<th class="col-date">Date</th><th>Vendor</th><th class="col-number roomy">Bill</th><th class="col-type roomy">Type</th>
      <th class="col-amount amount">Billable</th><th class="col-number">Billed</th><th></th>`,
    costs.map(
      (cost) => html`<tr><td class="date">${formatDateDisplay(cost.bill_date)}</td><td>${cost.vendor_name ?? ''}</td>
        <td class="roomy">${cost.bill_number ?? ''}</td><td class="roomy">${cost.cost_type ?? ''}</td>
        ${amountCell(cost.billable === false ? 0 : cost.billable_amount, 'col-amount')}
        <td>${cost.billed_on_invoice_number ?? (cost.reimbursed_by_recovery_id ? 'Settlement' : '')}</td>
        <td class="row-actions">${
          cost.billed_on_invoice_id || cost.reimbursed_by_recovery_id
            ? nothing
            : html`<button type="button" class="btn btn-small btn-quiet writes" aria-label="Take bill ${cost.bill_number} off this matter"
                @click=${() => untagCost(cost.id)}>Take off</button>`
        }</td></tr>`,
    ),
    'Bills that the firm paid for this case are tagged here and passed on to the client.',
  );
}

/**
 * A draft is not owed yet, so its balance is given as 0 and its own status is shown instead of the
 * payment status. A draft over 500 thus has a total of 500 and a balance of 0; once it is no
 * draft, balance and payment status come from the invoice.
 */
function invoiceList({ invoices }: MatterDetail): TemplateResult {
  return part(
    'Invoices',
    html`<th class="col-date">Date</th><th>Number</th><th class="col-amount amount">Total</th>
      <th class="col-amount amount roomy">Balance</th><th class="col-status">Status</th>`,
    invoices.map(
      (invoice) => html`<tr><td class="date">${formatDateDisplay(invoice.invoice_date)}</td>
        <td><button type="button" class="btn-link" @click=${() => openInvoiceDetailModal(invoice.id)}>${invoice.invoice_number}</button></td>
        ${amountCell(invoice.total_amount, 'col-amount')}${amountCell(invoice.status === 'draft' ? 0 : invoice.balance_due, 'roomy')}
        <td class="col-status"><span class="status ${invoice.status === 'draft' ? 'status-draft' : invoice.payment_status === 'paid' ? 'status-paid' : 'status-pending'}">${invoice.status === 'draft' ? 'draft' : invoice.payment_status}</span></td></tr>`,
    ),
    'Nothing was billed yet.',
  );
}

/**
 * Voided entries stay in the list with a mark instead of disappearing. The amount already carries
 * its sign, so no sign is worked out here from the type. The payee goes before the memo.
 */
function trustList({ trust_activity: entries }: MatterDetail): TemplateResult {
  return part(
    'Trust activity',
    html`<th class="col-date">Date</th><th>Type</th><th class="roomy">Memo / Payee</th><th class="col-amount amount">Amount</th>`,
    entries.map(
      (entry) => html`<tr><td class="date">${formatDateDisplay(entry.entry_date)}</td>
        <td>${entryTypeLabels[entry.entry_type]}${entry.voided ? html` <span class="text-muted">(void)</span>` : nothing}</td>
        <td class="roomy">${entry.payee ?? entry.memo ?? ''}</td>${amountCell(entry.signed_amount, 'col-amount')}</tr>`,
    ),
    'No money is or was held for this matter.',
  );
}

function facts(matter: MatterDetail): TemplateResult {
  // A method that billingMethods doesn't know is shown by its raw key instead of leaving the line
  // blank.
  const method = billingMethods[matter.billing_method as keyof typeof billingMethods] ?? matter.billing_method;
  // Passing through Number drops trailing zeros: "33.30" becomes "33.3%". Without a percentage the
  // empty value is kept and filtered out below, so no lone percent sign appears.
  const percent = matter.contingency_percent && `${Number(matter.contingency_percent)}%`;
  // The joined rows drop their empty parts first, so no stray commas are left. A contingency
  // matter without a flat fee reads as its method and percentage only, and counsel without a firm
  // as the name alone.
  const rows: [string, unknown][] = [
    ['Status', statusBadge(matter.status)],
    [
      'Billing',
      [method, percent, matter.flat_fee_amount && formatCurrency(matter.flat_fee_amount)].filter(Boolean).join(', '),
    ],
    ['Hourly rate', matter.hourly_rate_override && formatCurrency(matter.hourly_rate_override)],
    ['Practice area', matter.practice_area],
    ['Attorney', matter.responsible_attorney_name],
    ['Opened', formatDateDisplay(matter.opened_date)],
    ['Closed', formatDateDisplay(matter.closed_date)],
    ['Settled', formatDateDisplay(matter.settlement_date)],
    ['Limitations', formatDateDisplay(matter.statute_of_limitations_date)],
    ['Opposing party', matter.opposing_party_name],
    ['Their counsel', [matter.opposing_counsel_name, matter.opposing_counsel_firm].filter(Boolean).join(', ')],
    ['Notes', matter.notes],
  ];
  // The history is left out entirely when no change was recorded. Its changed_at is turned into a
  // local day first, a step that the plain dates above don't take.
  return html`${factList('Details', rows)}${
    matter.status_history.length > 0
      ? factList(
          'History',
          matter.status_history.map((change) => [
            formatDateDisplay(toLocalDateStr(change.changed_at)),
            html`${inWords(change.new_status)}${change.notes ? html`<br><span class="text-muted">${change.notes}</span>` : nothing}`,
          ]),
        )
      : nothing
  }`;
}

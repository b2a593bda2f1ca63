// Bills a month of care: a preview of every invoice first, then all of them at once.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { recordPart } from '../../../frame/browser/record-parts.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { addMonths } from '../../../frame/common/dates.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { chargeTypes, type ListedCharge, type PlannedInvoice, type TuitionRun } from '../../common/preschool.ts';
import styles from './billing.css' with { type: 'text' };
import { psDeleteCharge, psOpenCharge } from './charge-form.ts';

addStyles(styles);

/** The latest preview or creation. It belongs to the books in which it was asked for. */
let lastRun: TuitionRun | null = null;
// Without this, a run previewed in one company could still be committed after switching to
// another, since psCommitRun takes its month from here.
onCompanyChanged(() => {
  lastRun = null;
});

/**
 * Draws the frame of the page and leaves the result area empty, which drawRun then fills from
 * lastRun. A preview therefore survives leaving the page and coming back.
 */
export async function show(pane: HTMLElement): Promise<void> {
  const charges = await latest(pane, request<ListedCharge[]>('GET', '/api/preschool/charges'));
  // An empty list is truthy and still draws the page with its hint; this stops only when no answer
  // is handed on.
  if (!charges) return;
  // Read before drawing, while a field from an earlier visit may still hold the user's choice; on
  // the first visit there is none. The last resort is next month, counted from the first day so
  // that a long month cannot overshoot: in December 2026, 2026-12-01 becomes 2027-01.
  const month =
    field('psRunMonth')?.value || lastRun?.month || addMonths(`${todayLocal().slice(0, 7)}-01`, 1).slice(0, 7);
  draw(
    pane,
    html`<section class="stack"><h2>Monthly tuition run<span data-help-tip="ps-tuition-run"></span></h2>
        <div class="toolbar fields-in-line"><label class="field"><span>Bill for month</span>
            <input class="form-input" type="month" id="psRunMonth" value=${month}></label>
          <button type="button" class="btn" id="psRunPreview" @click=${preview}>${icon('eye')}Preview invoices</button></div>
        <p class="field-hint">Preview shows every family's invoice — tuition per child, sibling discount, subsidy split and pending charges — before anything is created. Running the same month twice never double-bills.</p>
        <div id="psRunResult" class="stack"></div></section>
      ${recordPart({
        title: 'Pending charges',
        heads: html`<th class="col-date">Date</th><th>Child</th><th class="roomy">Family</th><th class="col-type roomy">Type</th>
          <th class="roomy">Description</th><th class="col-amount amount">Amount</th><th></th>`,
        rows: charges.map(chargeRow),
        empty:
          'No pending charges. Late pickups, registration fees and field trips added here are billed on the next run.',
        actions: html`<button type="button" class="btn btn-small writes" @click=${() => psOpenCharge()}>${icon('add')}Charge</button>`,
      })}`,
  );
  // Must follow the draw above, because it looks up psRunResult in the page.
  drawRun();
}

/**
 * An unknown type shows its raw code. Amounts become whole cents by rounding, because 19.99 * 100
 * is slightly less than 1999 in floating point.
 */
const chargeRow = (charge: ListedCharge) => html`<tr><td class="date">${formatDateDisplay(charge.charge_date)}</td>
  <td>${charge.first_name} ${charge.last_name}</td><td class="roomy">${charge.family_name}</td>
  <td class="roomy">${chargeTypes[charge.charge_type] ?? charge.charge_type}</td><td class="roomy">${charge.description}</td>
  <td class="amount col-amount">${formatMoney(Math.round(Number(charge.amount) * 100), '')}</td>
  <td class="row-actions"><button type="button" class="btn btn-small btn-quiet writes" aria-label="Remove ${charge.description}"
    @click=${() => psDeleteCharge(charge)}>Remove</button></td></tr>`;

/**
 * The button is read at once, as currentTarget is cleared when the event has been dispatched.
 */
const preview = ({ currentTarget }: Event) =>
  whileBusy(currentTarget as HTMLButtonElement, 'Working it out…', psPreviewRun);

export async function psPreviewRun(): Promise<void> {
  const body = { month: field('psRunMonth').value, preview: true };
  // The handler itself serves as the key for latest, as the pane does in show. Without a result
  // the previous run stays on the page.
  const run = await latest(preview, request<TuitionRun>('POST', '/api/preschool/tuition-run', body));
  if (!run) return;
  lastRun = run;
  drawRun();
}

/** As drafts to look through, or posted right away. */
export async function psCommitRun(status: 'draft' | 'unpaid'): Promise<void> {
  if (!lastRun) return;
  // The month comes from the preview and not from the field, which may have been changed since, so
  // what is created is the month that was looked at. Each call gets a new request key and counts
  // as a request of its own.
  const run = await saveToBooks<TuitionRun>('POST', '/api/preschool/tuition-run', {
    ...{ month: lastRun.month, preview: false, status, request_key: newRequestKey() },
  });
  if (!run) return;
  // The answer replaces the preview. Once it no longer says preview, the buttons for creating
  // disappear and the outcome takes their place.
  lastRun = run;
  const { created, failures, label } = run;
  const done = `${countOf(created.length, 'tuition invoice')} created for ${label}`;
  showNotice(done, failures.length > 0 ? 'warning' : 'success');
  drawRun();
}

/**
 * The page may have been left while a request was running. Then nothing is drawn, but lastRun is
 * kept for the next show.
 */
function drawRun(): void {
  const place = document.getElementById('psRunResult');
  if (!place) return;
  draw(place, lastRun ? runTemplate(lastRun) : nothing);
  // Once there is something to create, that is the next thing to do.
  const isReady = lastRun?.preview === true && lastRun.to_create > 0;
  // Moves the highlight: with invoices to create it belongs to "Create & post", otherwise to the
  // preview button. That button is drawn together with the result area, so it exists here.
  document.getElementById('psRunPreview')!.classList.toggle('btn-primary', !isReady);
}

function runTemplate(run: TuitionRun): TemplateResult {
  // Called while drawing, with a status, to make the click handler for one of the two buttons.
  const commit =
    (status: 'draft' | 'unpaid') =>
    ({ currentTarget }: Event) =>
      whileBusy(currentTarget as HTMLButtonElement, 'Creating…', () => psCommitRun(status));
  return html`${
    run.warnings.length > 0
      ? html`<div class="message message-warning"><div>${run.warnings.map((warning) => html`<p>${warning}</p>`)}</div></div>`
      : nothing
  }
  ${run.preview ? nothing : outcome(run)}
  ${
    run.invoices.length === 0
      ? html`<div class="empty-state"><strong>Nothing to bill for ${run.label}</strong><p>No enrolled children with a tuition plan, and no pending charges.</p></div>`
      : html`<div class="table-wrap"><table class="table"><thead><tr><th>Bill to</th><th class="roomy">Lines</th><th class="col-amount amount">Total</th>
            <th class="col-status">Status</th></tr></thead>
          <tbody>${run.invoices.map((invoice) => invoiceRow(run, invoice))}</tbody>
          <tfoot><tr><td>${countOf(run.to_create, 'new invoice')}</td><td class="roomy"></td><td class="amount">${formatCurrency(run.total)}</td><td></td></tr></tfoot>
        </table></div>`
  }
  ${
    run.preview && run.to_create > 0
      ? html`<div class="toolbar writes"><span class="spacer"></span><button type="button" class="btn" @click=${commit('draft')}>Create as drafts</button>
          <button type="button" class="btn btn-primary" @click=${commit('unpaid')}>Create & post ${countOf(run.to_create, 'invoice')}</button></div>`
      : nothing
  }`;
}

/**
 * A run may succeed in part, so the count of created invoices and the list of problems can appear
 * together, and one failure is enough to turn the message into a warning.
 */
function outcome({ created, failures, label, status }: TuitionRun): TemplateResult {
  const how = status === 'draft' ? 'as drafts' : 'and posted';
  return html`<div class="message ${failures.length > 0 ? 'message-warning' : 'message-success'}"><span>✓ ${countOf(created.length, 'invoice')} created ${how} for ${label} — send them from the Invoice Center.
    ${
      failures.length > 0
        ? html`<strong>Problems:</strong> ${failures.map(({ customer_name, error }) => `${customer_name}: ${error}`).join('; ')}`
        : nothing
    }</span></div>`;
}

function invoiceRow(run: TuitionRun, invoice: PlannedInvoice): TemplateResult {
  const isIdle = invoice.already_billed || invoice.skip;
  // Customer and kind are matched together, so a failed subsidy invoice does not mark a family
  // invoice with the same customer id.
  const hasFailed = run.failures.some(
    ({ customer_id, kind }) => customer_id === invoice.customer_id && kind === invoice.kind,
  );
  // The order decides. Rows that are already billed or owe nothing keep that label even after a
  // run, and "Created" is what remains once a failure has been ruled out.
  const [text, className] = invoice.already_billed
    ? ['Already billed', 'status-void']
    : invoice.skip
      ? ['Nothing owed', 'status-void']
      : run.preview
        ? ['Will create', 'status-pending']
        : hasFailed
          ? ['Not created', 'status-refused']
          : ['Created', 'status-paid'];
  // Lines below zero, such as a discount, are shown in green, and -12.5 becomes -1250 cents before
  // it is formatted.
  return html`<tr class=${isIdle ? 'text-muted' : ''}><td><strong>${invoice.customer_name}</strong><br><small>${invoice.kind === 'subsidy' ? 'Subsidy agency' : 'Family'}</small></td>
    <td class="roomy">${invoice.lines.map(
      (line) =>
        html`<div class="invoice-line"><span>${line.description}</span><span class="amount ${line.amount < 0 ? 'text-success' : ''}">${formatMoney(Math.round(line.amount * 100), '')}</span></div>`,
    )}</td>
    <td class="amount"><strong>${formatMoney(Math.round(invoice.total * 100), '')}</strong></td>
    <td class="col-status"><span class="status ${className}">${text}</span></td></tr>`;
}

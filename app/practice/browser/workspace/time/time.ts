// The accountant's own hours for clients, and which of them are billed.
import { deleteRecord } from '../../../../frame/browser/asked-changes.ts';
import { html, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../../frame/browser/figures.ts';
import { formatNumber } from '../../../../frame/browser/format.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../../frame/browser/local-dates.ts';
import { request } from '../../../../frame/browser/request.ts';
import { whileShown } from '../../../../frame/browser/view.ts';
import type { AccountantTimeEntry, TimeSheet } from '../../../common/workspace.ts';
import { onHoursChanged } from '../../changes.ts';
import { loadReview } from '../section-loading.ts';

/**
 * The list is read from this address as it stands. Billing and deleting add the entry's id, so
 * entry 7 is changed at `/api/accountant/time-entries/7`.
 */
const path = '/api/accountant/time-entries';

// Registered once, when the module is imported. The arrow looks up `loadTimeBilling` only when
// hours change; passed by its bare name here it would throw, because the constant is set further
// down.
onHoursChanged(whileShown('practice', () => loadTimeBilling()));

/**
 * Gives `loadReview` the section's id, address, error text and drawing. The four figures come from
 * the server with the entries and are not added up here, so a change to an entry is followed by
 * reading the whole sheet again.
 */
export const loadTimeBilling = (): Promise<void> =>
  loadReview<TimeSheet>({
    id: 'time-billing',
    // No company goes into the address, unlike that of the working papers.
    path: () => path,
    failure: 'Error loading time & billing',
    draw: ({
      timeEntries,
      summary,
    }) => html`<div class="toolbar"><h2 class="card-title">Time and billing</h2><span class="spacer"></span>
        <button type="button" class="btn btn-primary" @click=${() => openForm()}>${icon('add')}Record time</button></div>
      <dl class="figures">${figure('Hours this week', formatNumber(summary.hoursThisWeek))}${figure('Unbilled hours', formatNumber(summary.unbilledHours))}
        ${figure('Unbilled', leadingAmount(summary.unbilledAmount))}${figure('Average rate', leadingAmount(summary.avgRate))}</dl>
      ${
        timeEntries.length > 0
          ? html`<div class="table-wrap"><table class="table">
              <thead><tr><th class="col-date">Date</th><th>Company</th><th class="roomy">Work</th><th class="col-quantity amount">Hours</th>
                <th class="col-amount amount roomy">Rate</th><th class="col-status">Billed</th>
                <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
              <tbody>${timeEntries.map(entryRow)}</tbody></table></div>`
          : html`<p>No hours recorded yet.</p>`
      }`,
  });

/**
 * The form's module is fetched when the form is first opened. With an entry the form gets that
 * record, without one it gets undefined. Click handlers wrap the call in an arrow, as otherwise
 * the click event would arrive as the entry.
 */
const openForm = async (entry?: AccountantTimeEntry) => (await import('./time-form.ts')).openAccountantTimeForm(entry);

function entryRow(entry: AccountantTimeEntry): TemplateResult {
  const name = `${entry.company_name}, ${formatDateDisplay(entry.entry_date)}`;
  // The box is read from `currentTarget` before the first await; the browser clears that property
  // of the event once its handlers have run.
  const bill = async ({ currentTarget }: Event) => {
    // The whole entry is sent back with `is_billed` replaced, so the other fields go as they were
    // last read.
    await request('PUT', `${path}/${entry.id}`, { ...entry, is_billed: (currentTarget as HTMLInputElement).checked });
    // The unbilled hours and amount hang on the flag, so they are read again once the change has
    // been accepted.
    await loadTimeBilling();
  };
  // A date that formats to an empty text is drawn as a dash. The checkbox compares with true, so a
  // null `is_billed` counts as not billed.
  return html`<tr><td class="date">${formatDateDisplay(entry.entry_date) || '–'}</td>
    <td class="clip queue-company"><button type="button" class="btn-link row-link" title=${entry.company_name} @click=${() => openForm(entry)}>${entry.company_name}</button></td>
    <td class="clip fills roomy" title=${entry.description ?? ''}>${entry.description}</td><td class="amount">${formatNumber(entry.hours)}</td>
    ${amountCell(entry.hourly_rate, 'roomy')}
    <td><input type="checkbox" aria-label="Billed: ${name}" .checked=${entry.is_billed === true} @change=${bill}></td>
    <td><button type="button" class="row-button delete" title="Delete" aria-label="Delete ${name}" @click=${() => remove(entry)}>${icon('delete')}</button></td></tr>`;
}

async function remove({ id, company_name: company, hours }: AccountantTimeEntry): Promise<void> {
  const question = `Delete ${formatNumber(hours)} hours for ${company}?`;
  // The sheet is read again only after `deleteRecord` gives a truthy answer; otherwise the table
  // stays as drawn.
  if (await deleteRecord(`${path}/${id}`, 'time entry', question)) await loadTimeBilling();
}

// Says which job a bill or a crew's hours were for.
import { draw, html } from '../../frame/browser/draw.ts';
import { field, selectOf } from '../../frame/browser/form.ts';
import { dateField, pickerField } from '../../frame/browser/form-fields.ts';
import { formatCurrency, formatNumber } from '../../frame/browser/format.ts';
import { ComboSelect, fillWhenRead } from '../../frame/browser/inputs/combo-select.ts';
import { activateHelpTips } from '../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { addDays } from '../../frame/common/dates.ts';
import { countOf } from '../../frame/common/words.ts';
import type { ListedTimeEntry, TimeEntryList } from '../../time/common/time-entries.ts';
import type { CostCode } from '../common/construction.ts';
import { jobsChanged } from './changes.ts';
import './help-tips.ts';

/**
 * Offers two dialogs that tie existing costs to a job: one bill, or a number of time entries. Each
 * opens with a job id, which is kept in the shared jobId, and its save sends that id with the
 * chosen cost code in a PATCH, then calls jobsChanged. In the hours dialog, showEntries reads the
 * chosen days into entries and drawEntries shows those of the chosen person, so changing the
 * person needs no request. What is ticked is kept only in the page's checkboxes and read from
 * there on saving.
 */
let jobId = 0;

const codeField = (id: string) => pickerField('Cost code', { id, tip: 'cn-cost-codes' });

/**
 * Makes the options for both dialogs. The first one has an empty value, which saving turns into
 * null, and its text also tells when there are no codes to choose from.
 */
async function readCodes() {
  const codes = await request<CostCode[]>('GET', '/api/construction/cost-codes');
  const none = codes.length > 0 ? 'No cost code' : 'No cost codes yet — load the starter list in Cost Codes';
  return [
    html`<option value="">${none}</option>`,
    ...codes.map(({ id, code, name }) => html`<option value=${id}>${code} ${name}</option>`),
  ];
}

const billModal = mountModal({
  id: 'cnTagBillModal',
  title: 'Tag a Bill to This Job',
  body: html`<p class="field-hint">Enter the bill in Vendor Hub first, then assign it here with a cost code.<span data-help-tip="cn-job-costing"></span></p>
    ${pickerField('Bill', { id: 'cnTcBill', required: true })}${codeField('cnTcCode')}`,
  saveText: 'Tag to Job',
  // Neither list is awaited, so the dialog need not wait for them, and each select is filled when
  // its own read has ended.
  onOpen(id: number) {
    jobId = id;
    void fillWhenRead(selectOf('cnTcBill'), readBills());
    void fillWhenRead(selectOf('cnTcCode'), readCodes());
  },
  async save() {
    // The bill's id is part of the address below, so without one there is nothing to send.
    if (!field('cnTcBill').value) {
      showNotice('Select a bill', 'error');
      return false;
    }
    // No cost code is sent as an explicit null, not as an empty text and not by leaving the field
    // out.
    await request('PATCH', `/api/bills/${field('cnTcBill').value}/job-cost`, {
      ...{ cn_job_id: jobId, cn_cost_code_id: field('cnTcCode').value || null },
    });
    showNotice('Bill tagged to job', 'success');
    void jobsChanged();
  },
});
// The selects come with the modal's body, so they can be looked up only after mountModal.
ComboSelect.attach(selectOf('cnTcBill'), { placeholder: 'Select a bill' });
ComboSelect.attach(selectOf('cnTcCode'), { placeholder: 'No cost code' });
activateHelpTips(billModal);

export const cnTagCost = (id: number): Promise<boolean> => openModal('cnTagBillModal', id);

interface OfferedBill {
  id: number;
  bill_number: string | null;
  vendor_name: string | null;
  total_amount: string;
  bill_date: string;
}

async function readBills() {
  // Asks for bills without a job, at most 100 of them. A bill beyond that number is not among the
  // options.
  const { bills } = await request<{ bills: OfferedBill[] }>('GET', '/api/bills?cn_job_id=none&limit=100');
  const none = 'No untagged bills — enter the bill in Vendor Hub first';
  return [
    html`<option value="">${bills.length > 0 ? '— Select —' : none}</option>`,
    ...bills.map((bill) => {
      // A missing bill number drops out of the label together with its dash, while a missing
      // vendor is shown as Vendor. A bill with neither begins with Vendor, followed by the amount.
      const parts = [bill.bill_number, bill.vendor_name ?? 'Vendor', formatCurrency(bill.total_amount)];
      return html`<option value=${bill.id}>${parts.filter(Boolean).join(' — ')} (${formatDateDisplay(bill.bill_date)})</option>`;
    }),
  ];
}

/**
 * Sent as the limit of each read, so a span of days with more untagged entries is not shown in
 * full.
 */
const mostEntries = 500;
/**
 * The latest list from showEntries, for everybody. drawEntries filters it without changing it.
 */
let entries: readonly ListedTimeEntry[] = [];

const hoursModal = mountModal({
  id: 'cnTagHoursModal',
  title: 'Tag Hours to This Job',
  size: 'large',
  body: html`<p class="field-hint">Hours that belong to no job yet. Tick those that were worked here.<span data-help-tip="cn-job-costing"></span></p>
    <div class="form-grid"><div @change=${showEntries}>${dateField('From', { id: 'cnThFrom' })}</div><div @change=${showEntries}>${dateField('To', { id: 'cnThTo' })}</div>
      <label class="field"><span>Who</span><select class="form-select" id="cnThWho" @change=${drawEntries}></select></label>${codeField('cnThCode')}</div>
    <div id="cnThEntries"></div>`,
  saveText: 'Tag Hours',
  async onOpen(id: number) {
    jobId = id;
    // Monday to today.
    const today = todayLocal();
    // getDay counts from Sunday as 0, so adding 6 modulo 7 gives the days since Monday: Monday 1
    // gives 0, Wednesday 3 gives 2, Sunday 0 gives 6. The time is there because a date alone is
    // read as UTC, which in some zones is still the day before.
    field('cnThFrom').value = addDays(today, -((new Date(`${today}T12:00`).getDay() + 6) % 7));
    field('cnThTo').value = today;
    // Emptied before showEntries, which would otherwise keep the person chosen when the dialog was
    // last open.
    field('cnThWho').value = '';
    void fillWhenRead(selectOf('cnThCode'), readCodes());
    // Has to follow the setting of both dates, because the read takes them from the fields.
    await showEntries();
  },
  async save() {
    // Counts the boxes of the table as it is drawn now, so entries that the choice under Who
    // leaves out are not sent.
    const ids = tickedIds();
    if (ids.length === 0) {
      showNotice('Tick the hours of this job', 'error');
      return false;
    }
    const { updated } = await request<{ updated: number }>('PATCH', '/api/time-entries/job-cost', {
      ...{ ids, cn_job_id: jobId, cn_cost_code_id: field('cnThCode').value || null },
    });
    // The number is the one the server reports as updated, not the number of ticks.
    showNotice(`${countOf(updated, 'time entry')} tagged to job`, 'success');
    void jobsChanged();
  },
});
ComboSelect.attach(selectOf('cnThCode'), { placeholder: 'No cost code' });
activateHelpTips(hoursModal);

export const cnTagHours = (id: number): Promise<boolean> => openModal('cnTagHoursModal', id);

/**
 * Runs on opening and on each change of a date. It renews the list, then the names under Who, then
 * the table.
 */
async function showEntries(): Promise<void> {
  const query = new URLSearchParams({
    ...{ cn_job_id: 'none', limit: String(mostEntries) },
    ...{ start_date: field('cnThFrom').value, end_date: field('cnThTo').value },
  });
  const answer = await latest(hoursModal, request<TimeEntryList>('GET', `/api/time-entries?${query}`));
  // When latest gives no answer, the list, the names and the table all stay as they are.
  if (!answer) return;
  entries = answer.timeEntries;
  const names = [...new Set(entries.map(nameOf))].toSorted();
  // Read before the options are drawn anew, so that the same person stays selected if they also
  // have hours in the new days.
  const who = field('cnThWho').value;
  draw(field('cnThWho'), [
    html`<option value="">Everybody</option>`,
    ...names.map((name) => html`<option value=${name} ?selected=${name === who}>${name}</option>`),
  ]);
  // Comes last, since it filters by the value of the select that was just drawn.
  drawEntries();
}

/**
 * Serves the options and the filter alike, so the two agree. Entries without a name share the one
 * choice Unknown, and people of the same name share one as well.
 */
const nameOf = ({ user_name }: ListedTimeEntry) => user_name ?? 'Unknown';
/**
 * Limited to tbody, which leaves out the box in the table's head that ticks all the others.
 */
const boxes = () => [...hoursModal.querySelectorAll<HTMLInputElement>('#cnThEntries tbody input')];
const tickedIds = () => boxes().flatMap((box) => (box.checked ? [Number(box.value)] : []));

function drawEntries(): void {
  const who = field('cnThWho').value;
  // An empty choice, Everybody, lets each entry through.
  const shown = entries.filter((entry) => !who || nameOf(entry) === who);
  // Sets the boxes directly, without drawing again. That is enough, because tickedIds reads their
  // state from the page when saving.
  const tickAll = ({ target }: Event) => {
    for (const box of boxes()) box.checked = (target as HTMLInputElement).checked;
  };
  draw(
    document.getElementById('cnThEntries')!,
    shown.length === 0
      ? html`<p class="text-muted">No untagged hours in these days.</p>`
      : html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-tick"><input type="checkbox" aria-label="Select all" @change=${tickAll}></th>
          <th class="col-date">Date</th><th>Who</th><th class="roomy">Work</th><th class="col-quantity amount">Hours</th></tr></thead>
        <tbody>${shown.map(
          (
            entry,
          ) => html`<tr><td class="col-tick"><input type="checkbox" value=${entry.id} aria-label="${nameOf(entry)}, ${formatDateDisplay(entry.entry_date)}"></td>
            <td class="date">${formatDateDisplay(entry.entry_date)}</td><td>${nameOf(entry)}</td>
            <td class="roomy">${entry.description ?? entry.project_name ?? ''}</td><td class="amount">${formatNumber(entry.hours, 2)}</td></tr>`,
        )}</tbody></table></div>`,
  );
}

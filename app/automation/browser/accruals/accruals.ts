// Amounts that are spread over periods: the schedules, what is due of them, and what they have posted.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { type AccrualPosting, type AccrualPreview, accrualTypes, type ListedAccrual } from '../../common/accruals.ts';
import { frequencyNames } from '../../common/periods.ts';
import { onAccrualsChanged } from '../changes.ts';
import { TabArea } from '../tab-area.ts';
import { typeTexts } from './accrual-types.ts';
import styles from './accruals.css' with { type: 'text' };

// Mounts the accruals view with its three tabs and fills one shared area with whichever content
// was asked for last: schedules, due periods, the guide or the history of one schedule. Each
// loader hands the area a function to load it again, an error prefix and a function that fetches
// and builds the content. Buttons in that content send changes to the server, and the lists are
// then loaded anew, directly or through the listeners registered here. The chosen tab is module
// state, so it outlives leaving the view.
addStyles(styles);

const view = 'accrual-schedules';
const path = '/api/accrual-schedules';
/**
 * The form module is imported on the first click. Later clicks get the same module instance, so
 * its modal is mounted once.
 */
const openForm = async () => (await import('./accrual-form.ts')).openAccrualScheduleModal();

/**
 * The loaders are function declarations further down, which hoisting makes available here. The
 * keys double as the tab names that showAccrualTab takes.
 */
const tabs = {
  schedules: { id: 'tabAccrualSchedules', text: 'Schedules', load: loadAccrualSchedules },
  pending: { id: 'tabAccrualPending', text: 'Pending', load: loadAccrualPending },
  guide: { id: 'tabAccrualGuide', text: 'Guide', load: loadAccrualGuide },
};
type Tab = keyof typeof tabs;

let chosenTab: Tab = 'schedules';

mountView(view, {
  actions: html`<button type="button" class="btn btn-primary writes" @click=${openForm}>${icon('add')}New schedule</button>`,
  tabs: Object.entries(tabs).map(
    ([tab, { id, text }]) => html`<button type="button" class="tab" role="tab" id=${id}
      @click=${() => showAccrualTab(tab as Tab)}>${text}</button>`,
  ),
  body: html`<div id="accrualTabContent" class="stack"></div>`,
});
/**
 * Needs the content element that mountView has just put on the page, so it can't move above that
 * call.
 */
const area = new TabArea(document.getElementById('accrualTabContent')!);
registerView(view, { onShow: () => showAccrualTab(chosenTab) });
// A journal change reloads what the area shows, which may be a history. A change to the accruals
// goes to the Schedules tab instead, so that a new schedule comes into sight whatever tab was
// open.
onJournalChanged(whileShown(view, () => area.reload()));
onAccrualsChanged(whileShown(view, () => showAccrualTab('schedules')));

/**
 * The choice and the marks are set before the load, so a slow or failed load still leaves the
 * right tab marked.
 */
export async function showAccrualTab(tab: Tab): Promise<void> {
  chosenTab = tab;
  for (const [name, { id }] of Object.entries(tabs)) document.getElementById(id)!.ariaSelected = String(name === tab);
  await tabs[tab].load();
}

/**
 * Leaves chosenTab and the tab marks alone. That fits the callers on the cards and in the history,
 * which are reached from the Schedules tab; a switch from another tab goes through showAccrualTab.
 */
export async function loadAccrualSchedules(): Promise<void> {
  await area.show(loadAccrualSchedules, 'Error loading schedules: ', async () => {
    const { schedules } = await request<{ schedules: ListedAccrual[] }>('GET', path);
    if (schedules.length === 0) return noSchedules();
    return html`<div class="stack">${schedules.map(scheduleCard)}</div>`;
  });
}

function noSchedules(): TemplateResult {
  return html`<div class="empty-state">${icon('split')}<strong>No Accrual Schedules Yet</strong>
    <p>Create your first schedule to automate prepaid expenses, deferred revenue, or accrued entries.</p>
    <button type="button" class="btn writes" @click=${openForm}>${icon('add')}Create First Schedule</button></div>`;
}

function scheduleCard(schedule: ListedAccrual): TemplateResult {
  const { id, schedule_name: name, is_active: isActive, periods_posted: posted, periods_total: total } = schedule;
  const { label } = typeTexts[schedule.schedule_type];
  const isDone = posted >= total;
  // Compares dates as text, which gives calendar order for year-month-day strings. With 5 of 12
  // periods posted, an active schedule whose next date is today is due; paused, or with 12 of 12
  // posted, it isn't, and its Post button stays disabled.
  const isDue = isActive && !isDone && schedule.next_accrual_date <= todayLocal();
  // Completion is tested first, so a finished schedule reads "All posted" even while it is paused.
  const next = isDone ? 'All posted' : isActive ? formatDateDisplay(schedule.next_accrual_date) : 'Paused';
  const accounts = [
    accountName(schedule.source_account_number, schedule.source_account_name),
    accountName(schedule.target_account_number, schedule.target_account_name),
  ];
  // The element is taken from the event at once, because currentTarget is null again when the
  // dispatch is over and toggleAutoPost needs the box after its request.
  const follow = ({ currentTarget }: Event) => toggleAutoPost(id, currentTarget as HTMLInputElement);
  return html`<section class="card accrual-card" aria-label=${name}>
    <div class="accrual-name"><h2 class="card-title">${name}</h2>
      <p class="text-muted">${label} · ${accounts.join(' → ')}</p>
      ${schedule.last_failure ? html`<p class="text-danger">${schedule.last_failure}</p>` : nothing}</div>
    <dl class="facts">
      <div><dt>${frequencyNames[schedule.frequency]}</dt><dd>${formatCurrency(schedule.per_period_amount)}</dd></div>
      <div><dt>Posted</dt><dd>${posted} of ${total}</dd></div>
      <div><dt>Left</dt><dd>${formatCurrency(schedule.remaining_amount)}</dd></div>
      <div><dt>Next</dt><dd>${next}</dd></div>
    </dl>
    <div class="toolbar">
      <label class="checkbox writes" title="Each period is posted on its own day">
        <input type="checkbox" class="switch" .checked=${schedule.auto_post} @change=${follow}> By itself</label>
      <button type="button" class="btn btn-small writes" ?disabled=${!isDue} @click=${byFirstClick(() => postSingleAccrual(id))}>Post</button>
      <button type="button" class="btn btn-small writes" @click=${() => toggleAccrualActive(id, !isActive)}>${isActive ? 'Pause' : 'Resume'}</button>
      <button type="button" class="btn btn-small" @click=${() => viewAccrualHistory(id, name)}>History</button>
      <button type="button" class="row-button delete writes" title="Delete" aria-label="Delete ${name}"
        @click=${() => deleteAccrualSchedule(id)}>${icon('delete')}</button>
    </div>
  </section>`;
}

/**
 * A null or empty number leaves the name alone, without a leading space.
 */
const accountName = (number: string | null, name: string) => (number ? `${number} ${name}` : name);

async function loadAccrualPending(): Promise<void> {
  await area.show(loadAccrualPending, 'Error loading pending entries: ', async () => {
    // Asks with the user's own calendar day, the same day that decides on the cards whether a
    // schedule is due.
    const preview = await request<AccrualPreview>('GET', `${path}/preview?asOfDate=${todayLocal()}`);
    if (preview.pendingCount === 0)
      return html`<div class="empty-state">${icon('complete')}<strong>Nothing is due</strong>
        <p>Periods stand here from their date on, until they are posted.</p></div>`;
    return pendingTable(preview);
  });
}

function pendingTable({ pendingCount, totalAmount, entries }: AccrualPreview): TemplateResult {
  // Count and total come from the server's answer and aren't added up from the rows. The id of the
  // button at the end is how postAllPendingAccruals finds it.
  return html`<dl class="figures">${figure('Due', pendingCount)}${figure('Total', leadingAmount(totalAmount))}</dl>
    <div class="table-wrap"><table class="table">
      <thead><tr><th class="col-date">Date</th><th>Schedule</th><th class="col-type roomy">Type</th><th class="col-number">Period</th>
        <th class="spare">From</th><th class="spare">To</th><th class="col-amount amount">Amount</th></tr></thead>
      <tbody>${entries.map(
        (entry) => html`<tr title=${entry.description}><td class="date">${formatDateDisplay(entry.date)}</td>
          <td class="clip">${entry.schedule_name}</td><td class="roomy">${typeTexts[entry.schedule_type].label}</td><td>${entry.period}</td>
          <td class="clip spare">${entry.source_account}</td><td class="clip spare">${entry.target_account}</td>${amountCell(entry.amount)}</tr>`,
      )}</tbody>
    </table></div>
    <div><button type="button" class="btn writes" id="postAllAccrualsBtn" @click=${byFirstClick(postAllPendingAccruals)}>Post All Entries</button></div>`;
}

/**
 * Sends no request, hence the empty error prefix, but still goes through the area so that it
 * replaces the other contents in the same way.
 */
async function loadAccrualGuide(): Promise<void> {
  await area.show(
    loadAccrualGuide,
    '',
    async () => html`<p>An accrual schedule puts one amount into the months that it belongs to. When a period is due, an entry moves its
        share from one account to the other, by itself or when you post it here.</p>
      ${accrualTypes.map((type) => {
        const { label, help, example } = typeTexts[type];
        return html`<section><h2 class="card-title">${label}</h2><p>${help}</p><p class="text-muted">${example}</p></section>`;
      })}`,
  );
}

/**
 * Here isActive is the state wanted, not the present one: the card passes the opposite of what it
 * shows. A failed request throws before the notice, and the card stays as it was.
 */
export async function toggleAccrualActive(id: number, isActive: boolean): Promise<void> {
  await request('PUT', `${path}/${id}`, { is_active: isActive });
  showNotice(isActive ? 'Schedule resumed' : 'Schedule paused', 'success');
  await loadAccrualSchedules();
}

/**
 * By the time the change event fires the box has already flipped, so its state is the wish to be
 * sent. Success needs no reload, since the box shows the new state already.
 */
async function toggleAutoPost(id: number, toggle: HTMLInputElement): Promise<void> {
  const isOn = toggle.checked;
  try {
    await request('PUT', `${path}/${id}`, { auto_post: isOn });
  } catch (error) {
    // It would promise postings that nobody makes.
    toggle.checked = !isOn;
    // Thrown on so that the failure isn't swallowed and the success notice below is skipped.
    // Putting the box back by script fires no change event, so this handler doesn't run again.
    throw error;
  }
  showNotice(isOn ? 'Periods are posted by themselves from now on' : 'Periods wait until you post them', 'success');
}

export async function deleteAccrualSchedule(id: number): Promise<void> {
  const isGone = await deleteRecord(
    `${path}/${id}`,
    'schedule',
    'Delete this accrual schedule? Previously posted entries will not be affected.',
  );
  // The list stays untouched unless deleteRecord reports the schedule as gone.
  if (isGone) await loadAccrualSchedules();
}

/** A double click means one period, also where the next one is due as well. */
const byFirstClick = (work: () => Promise<void>) => (event: MouseEvent) => (event.detail > 1 ? undefined : work());

/**
 * Posts through the same route as posting everything, with a list of one: schedule 7 sends
 * scheduleIds [7].
 */
export async function postSingleAccrual(id: number): Promise<void> {
  await post({ scheduleIds: [id] });
}

export async function postAllPendingAccruals(): Promise<void> {
  // The button is looked up at the moment of the call, because it is part of the pending table and
  // exists only while that is drawn. The empty body names no schedule, so the request isn't
  // narrowed to one.
  await whileBusy(document.getElementById('postAllAccrualsBtn'), 'Posting...', () => post({}));
}

/**
 * Shared by both ways of posting. It redraws nothing itself; it passes the answer, with the years
 * that were reopened, on to booksChanged.
 */
async function post(body: { scheduleIds?: number[] }): Promise<void> {
  type Answer = { message: string; locked: boolean; reopenedYears: ReopenedYear[] };
  const answer = await changeJournal<Answer>('create', 'POST', `${path}/post`, body);
  // Without an answer there is nothing to report, so it ends with neither a notice nor a change to
  // the books.
  if (!answer) return;
  // A locked answer is still an answer with a message, so it is shown as a warning and not thrown
  // as an error.
  showNotice(answer.message, answer.locked ? 'warning' : 'success');
  booksChanged(answer);
}

export async function viewAccrualHistory(id: number, name: string): Promise<void> {
  // Binds id and name, so that the area can load the same history again without knowing whose it
  // is.
  const again = () => viewAccrualHistory(id, name);
  await area.show(again, 'Error loading history: ', async () => {
    const { history } = await request<{ history: AccrualPosting[] }>('GET', `${path}/${id}/history`);
    // By their ids, since people may move an entry to another day.
    const [latest] = history.filter((posting) => !posting.is_reversed).toSorted((one, other) => other.id - one.id);
    // With postings 40, 41 and 42, of which 42 is reversed, the latest is 41. When there are none,
    // or all are reversed, latest is undefined and the button is left out. The count below it
    // includes the reversed ones.
    return html`<div class="toolbar"><button type="button" class="btn btn-quiet" @click=${loadAccrualSchedules}>${icon('back')}Back to Schedules</button>
        <span class="spacer"></span>
        ${latest ? html`<button type="button" class="btn writes" @click=${() => reverse(id, name, latest.id)}>${icon('undo')}Reverse latest</button>` : nothing}</div>
      <h2 class="card-title">Posting History: ${name}</h2>
      <p class="text-muted">${history.length} entries posted</p>
      ${history.length > 0 ? historyTable(history) : html`<p>No entries posted yet.</p>`}`;
  });
}

/**
 * The id of a posting is that of its journal entry, which is why a click can hand it straight to
 * the transaction editor.
 */
function historyTable(history: readonly AccrualPosting[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th class="col-date">Date</th><th>Description</th><th class="col-type roomy">Reference</th><th class="col-amount amount">Amount</th></tr></thead>
    <tbody>${history.map(
      (posting) => html`<tr><td class="date">${formatDateDisplay(posting.transaction_date)}</td>
        <td class="clip"><button type="button" class="btn-link row-link" @click=${() => editTransaction(posting.id)}>${posting.description}</button>
          ${posting.is_reversed ? html`<span class="badge">Reversed</span>` : nothing}</td>
        <td class="roomy"><code>${posting.reference_number}</code></td><td class="amount">${formatCurrency(posting.total_amount)}</td></tr>`,
    )}</tbody>
  </table></div>`;
}

/**
 * Names the posting that the history showed, so the request is about that entry and not about
 * whatever is the latest when it arrives. The reversal is a new entry dated today, hence the
 * "create" for the books, as in posting.
 */
async function reverse(id: number, name: string, transaction_id: number): Promise<void> {
  await askAndSend({
    title: 'Reverse latest',
    message: `An entry of today takes the latest posting of "${name}" back. Its period is due again then. It and those after it wait until you post them, or switch "By itself" on again.`,
    confirmText: 'Reverse',
    method: 'POST',
    path: `${path}/${id}/reverse`,
    body: { date: todayLocal(), transaction_id },
    send: toBooks('create'),
  });
}

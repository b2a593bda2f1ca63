// Offers to close the fiscal years that are over and still open: by itself after opening balances were imported, unless
// the user wanted to be reminded later, and on demand.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { booksKey } from '../../../frame/browser/requests/remote-client.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { UnclosedYear } from '../../common/fiscal-years.ts';
import { decideBeforeClosing } from '../places.ts';
import { changeYears, closeYear, readUnclosedYears } from './closing.ts';

/**
 * The entry of this area names the same id to load this module, so both have to change together.
 */
const modalId = 'yearEndClosePromptModal';
/**
 * One day in milliseconds: 24 × 60 × 60 × 1000.
 */
const dayMs = 86_400_000;

const modal = mountModal({
  id: modalId,
  title: 'Close Fiscal Years',
  subtitle:
    'These years are over. Closing one moves its net income, and that of earlier years still open, to Retained Earnings.',
  body: html`<div id="yearEndCloseYearsList" class="stack"></div>
    <div class="toolbar">
      <label class="checkbox"><input type="checkbox" id="yearEndRemindLater" @change=${offerDays}> Remind me later</label>
      <span id="yearEndRemindOptions" class="toolbar" role="group" aria-label="Days until the reminder">${[
        1, 7, 30,
      ].map(
        (
          days,
        ) => html`<label class="checkbox"><input type="radio" name="remindDays" value=${days} ?checked=${days === 7}>
          in ${daysText(days)}</label>`,
      )}</span>
    </div>`,
  footer: html`<button type="button" class="btn" @click=${dismissYearEndPrompt}>Not Now</button>
    <button type="button" class="btn btn-primary" @click=${closeSelectedYearsFromPrompt}>Close Selected Years</button>`,
  // Runs with the years given to openModal and draws them anew, so ticks from an earlier opening
  // don't survive. Setting checked in code fires no change event, which is why offerDays is called
  // by hand to hide the choice of days.
  onOpen: (years: readonly UnclosedYear[]) => {
    draw(document.getElementById('yearEndCloseYearsList')!, years.map(yearTemplate));
    remindLater().checked = false;
    offerDays();
  },
  // However the prompt was dismissed, a tick for the reminder counts.
  onClose: () => {
    if (!remindLater().checked) return;
    // One of the radio buttons is always checked, as 7 is preset and a radio button can't be
    // unticked by the user; the assertion relies on that.
    const days = Number(modal.querySelector<HTMLInputElement>('[name="remindDays"]:checked')!.value);
    setYearEndReminder(days);
    showNotice(`Year-end close reminder set for ${days} day(s)`, 'info');
  },
});

/** Shows the prompt when there is something to close. It never fails and never shows a message. */
export async function autoCloseYears(): Promise<void> {
  // Checked before the request, so a running reminder also saves the call to the server.
  if (isYearEndReminderActive()) return;
  try {
    const years = await readUnclosedYears();
    if (years.length > 0) await showYearEndClosePrompt(years);
  } catch (error) {
    // Goes to the console only, because the user didn't ask for this check.
    console.warn('Whether fiscal years wait to be closed could not be found out:', error);
  }
}

/** The same on demand, whatever the reminder says. */
export async function showUnclosedYearsModal(): Promise<void> {
  try {
    const years = await showProgress('Checking for unclosed fiscal years...', readUnclosedYears());
    if (years.length > 0) await showYearEndClosePrompt(years);
    else showNotice('All fiscal years are closed! No years need closing.', 'success');
  } catch (error) {
    console.error('Unclosed fiscal years could not be read:', error);
    // A RequestError is told apart from other errors, and each gets its own wording. The details
    // stay in the console.
    const isRefused = error instanceof RequestError;
    showNotice(isRefused ? 'Failed to check for unclosed years' : 'Error checking for unclosed years', 'error');
  }
}

export function showYearEndClosePrompt(years: readonly UnclosedYear[]): Promise<boolean> {
  return openModal(modalId, years);
}

/** Closes nothing, and keeps quiet for some days if the user has ticked that. */
export async function dismissYearEndPrompt(): Promise<void> {
  // The reminder isn't stored here but in onClose, which also serves the other ways of dismissing
  // the prompt.
  await closeModal(modalId);
}

/** Closes the ticked years, the oldest first: each one carries on what the one before has left. */
export async function closeSelectedYearsFromPrompt(): Promise<void> {
  // Reads back the data attributes that yearTemplate has written. They are strings, so the year is
  // turned into a number for sorting, while yearEnd stays the text the server expects.
  const ticked = [...modal.querySelectorAll<HTMLInputElement>('.year-end-checkbox:checked')].map(({ dataset }) => ({
    year: Number(dataset.year),
    yearEnd: dataset.yearEnd!,
  }));
  if (ticked.length === 0) {
    showNotice('Please select at least one year to close', 'warning');
    return;
  }
  // Has to come before closeModal: with the tick still set, onClose would store a reminder
  // although the user has just decided to close years.
  remindLater().checked = false;
  await closeModal(modalId);
  // Also removes a reminder from an earlier time, so the prompt can show up by itself again for
  // years that stay open.
  clearYearEndReminder();
  const years = ticked.sort((a, b) => a.year - b.year);
  // Asks for every year before the first one is closed. Only an answer of exactly false stops, and
  // then no year is closed at all; undefined, as when the place has no content, goes on. By now
  // the prompt is gone and the reminder cleared, whatever the answer.
  for (const { yearEnd } of years) if ((await decideBeforeClosing.content?.(yearEnd)) === false) return;
  // changeYears collects the failures instead of throwing and announces the changed journal once
  // at the end, so nothing has to be announced here.
  const closing = changeYears(years, ({ yearEnd }) => closeYear(yearEnd));
  const failures = await showProgress(`Closing ${years.length} fiscal year(s)...`, closing);
  // Both notices can appear: with two years ticked and one refused, 2 - 1 = 1 is reported as
  // closed and the other with its reason.
  const closed = years.length - failures.length;
  if (closed > 0) showNotice(`Successfully closed ${closed} fiscal year(s)`, 'success');
  if (failures.length > 0) {
    const reasons = failures.map(({ item, error }) => `${item.year}: ${error.message}`);
    showNotice(`Some years failed to close: ${reasons.join('; ')}`, 'error');
  }
}

/** Keeps the prompt from showing up by itself in the open company. */
export function setYearEndReminder(days: number): void {
  // Stores the moment at which the quiet ends, not the number of days: 7 days add 604,800,000 to
  // the current time.
  writeStored(reminderKey(), String(Date.now() + days * dayMs));
}

/**
 * The comparison is strict, so the reminder is over at the very millisecond that was stored. A
 * missing value turns into 0 or NaN, and neither is greater than now.
 */
export function isYearEndReminderActive(): boolean {
  return Number(readStored(reminderKey())) > Date.now();
}

export function clearYearEndReminder(): void {
  writeStored(reminderKey(), null);
}

/**
 * The key contains booksKey(), so putting off the prompt in one set of books doesn't silence it in
 * another.
 */
function reminderKey(): string {
  return `yearEndReminderUntil_${booksKey()}`;
}

/**
 * Every year starts out ticked, so closing all of them takes one click. The class and the two data
 * attributes are what closeSelectedYearsFromPrompt looks for. A net income of exactly 0 counts as
 * a success in its colour, as only values below 0 are shown as a loss.
 */
function yearTemplate(unclosed: UnclosedYear): TemplateResult {
  const { year, fiscalYearEnd, startDate, netIncome, incomeAccounts, expenseAccounts } = unclosed;
  return html`<label class="card checkbox">
    <input type="checkbox" class="year-end-checkbox" data-year=${year} data-year-end=${fiscalYearEnd} checked>
    <span><strong>Fiscal Year ${year}</strong><br>
      <span class="text-muted">Period: ${formatDateDisplay(startDate)} - ${formatDateDisplay(fiscalYearEnd)}</span><br>
      Net Income: <span class=${netIncome < 0 ? 'text-danger' : 'text-success'}>${formatCurrency(netIncome)}</span>
      <span class="text-muted">(${incomeAccounts + expenseAccounts} accounts to close)</span></span>
  </label>`;
}

/**
 * Shows the days only while the reminder is ticked. It runs on each change of the box and once on
 * opening.
 */
function offerDays(): void {
  document.getElementById('yearEndRemindOptions')!.classList.toggle('hidden', !remindLater().checked);
}

function daysText(days: number): string {
  return countOf(days, 'day');
}

function remindLater(): HTMLInputElement {
  return document.getElementById('yearEndRemindLater') as HTMLInputElement;
}

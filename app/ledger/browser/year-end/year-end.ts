// Closing fiscal years one at a time, and the closed ones, which can be reopened.

import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, toLocalDateStr } from '../../../frame/browser/local-dates.ts';
import { settingRow } from '../../../frame/browser/main-app/setting-row.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { whileShown } from '../../../frame/browser/view.ts';
import type { UnclosedYear } from '../../common/fiscal-years.ts';
import { journalChanged, onJournalChanged } from '../journal/journal-changes.ts';
import { decideBeforeClosing } from '../places.ts';
import { changeYears, closeYear, readUnclosedYears } from './closing.ts';

/**
 * One row of the answer that readClosings fetches. Nothing here checks the shape at run time, so
 * these names must match the fields that the API sends.
 */
interface ClosedYear {
  fiscal_year_end: string;
  net_income: string;
  closing_date: string;
  closed_by_name: string | null;
}

/** Draws the block of the settings. */
export async function showYearEndSettings(container: HTMLElement): Promise<void> {
  // The ids in this markup are how dateField, hidePreview, previewClose and loadFiscalYearClosings
  // find their elements, so an id must change in both places at once.
  draw(
    container,
    html`<form class="writes" @submit=${executeYearEndClose}>
        ${settingRow(
          'Fiscal year ending',
          html`<input class="form-input" type="date" id="yearEndCloseDate" @change=${previewClose}>`,
          html`<span id="yearEndClosePreview" role="status"></span>`,
        )}
        <div class="save-bar"><button type="button" class="btn btn-quiet" @click=${findYearsToClose}>Find Years to Close</button>
          <button type="submit" class="btn btn-primary">Close the Books</button></div>
      </form>
      <div class="closed-years" id="fiscalYearClosingsList"></div>`,
  );
  // Has to follow the draw: loadFiscalYearClosings looks its container up by id and would return
  // without a word if it were not in the page yet.
  await loadFiscalYearClosings();
}

/** Lists the closed years, the newest first, where the settings show them. */
export async function loadFiscalYearClosings(): Promise<void> {
  const list = document.getElementById('fiscalYearClosingsList');
  if (!list) return;
  try {
    const closings = await latest(list, readClosings());
    // An empty array is truthy, so having no closed years still draws the sentence that says so;
    // only a missing result leaves the list as it stands.
    if (closings) draw(list, listTemplate(closings));
  } catch (error) {
    // A failed load ends as a message in place of the list, so callers that await this function
    // need no error handling of their own for it.
    draw(list, html`<div class="message message-error">Error loading closings: ${(error as Error).message}</div>`);
  }
}

// Neither executeYearEndClose nor reopenFiscalYear redraws the list. They call journalChanged, and
// this subscription brings the rows up to date.
onJournalChanged(whileShown('settings', loadFiscalYearClosings));

/** Closes the year that ends on the chosen date, after asking. */
export async function executeYearEndClose(): Promise<void> {
  const yearEnd = dateField().value;
  // A date input reports an empty string while it holds no complete date.
  if (yearEnd === '') {
    showNotice('Please select a fiscal year end date', 'error');
    return;
  }
  const year = yearOf(yearEnd);
  const agrees = await confirmDialog({
    title: 'Close the books',
    message: `Are you sure you want to close the books for fiscal year ${year}?

This will:

• Zero out all income and expense accounts
• Transfer net income to Retained Earnings
• Create a permanent journal entry

This action can be undone by reopening the year.`,
    confirmText: 'Close the Books',
  });
  // The hook is asked only after the user has agreed, and only an exact false from it stops the
  // closing. Without a hook the optional call gives undefined, and the closing goes on.
  if (!agrees || (await decideBeforeClosing.content?.(yearEnd)) === false) return;
  const closing = closeYear(yearEnd, 'Year-end close executed from Settings');
  const { netIncome } = await showProgress('Closing the books...', closing);
  showNotice(
    `Fiscal year ${year} closed successfully! Net income of ${formatCurrency(netIncome)} transferred to Retained Earnings.`,
    'success',
  );
  // Setting the value from code fires no change event, so previewClose does not run and the old
  // preview has to be hidden by hand.
  dateField().value = '';
  hidePreview();
  journalChanged();
}

/**
 * Takes the last day of the year, as the row's button passes it on from fiscal_year_end, and asks
 * before anything is sent.
 */
export async function reopenFiscalYear(yearEnd: string): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Reopen fiscal year',
    message: `Are you sure you want to reopen fiscal year ending ${formatDateDisplay(yearEnd)}?

This will:
• Delete the closing journal entry
• Restore income and expense account balances
• Allow transactions to be recorded in that period`,
    confirmText: 'Reopen',
  });
  if (!agrees) return;
  await showProgress('Reopening fiscal year...', reopenYear(yearEnd));
  showNotice('Fiscal year reopened successfully!', 'success');
  journalChanged();
}

export async function reopenAllFiscalYears(): Promise<void> {
  // Reads the closings afresh instead of relying on the drawn rows, so the dialog counts and names
  // what the server holds now.
  const closings = await readClosings();
  if (closings.length === 0) {
    showNotice('No closed fiscal years to reopen.', 'info');
    return;
  }
  const yearEnds = closings.map(({ fiscal_year_end: yearEnd }) => yearEnd);
  const agrees = await confirmDialog({
    title: 'REOPEN ALL FISCAL YEARS?',
    message: `This will reopen ${yearEnds.length} closed year(s):
${yearEnds.map((yearEnd) => `• ${yearOf(yearEnd)}`).join('\n')}

For each year, this will:

• Delete the closing journal entry
• Restore income and expense account balances
• Allow transactions to be recorded in those periods

Are you sure you want to continue?`,
    confirmText: 'Reopen All',
    danger: true,
  });
  if (!agrees) return;
  const reopening = changeYears(yearEnds.toSorted(), reopenYear);
  // The result is a list with one item for each year that failed, so its length is the count. With
  // 3 years and 1 failure the notice says that 2 were reopened and 1 failed.
  const { length: failed } = await showProgress(`Reopening ${yearEnds.length} fiscal year(s)...`, reopening);
  if (failed === 0) showNotice(`Successfully reopened all ${yearEnds.length} fiscal year(s)!`, 'success');
  else
    showNotice(`Reopened ${yearEnds.length - failed} year(s), ${failed} failed. Check console for details.`, 'warning');
}

function readClosings(): Promise<ClosedYear[]> {
  return request('GET', '/api/accounting/fiscal-year-closings');
}

/**
 * The year is named by its last day in the path. Serves reopenFiscalYear directly and is the step
 * that reopenAllFiscalYears hands to changeYears.
 */
function reopenYear(yearEnd: string): Promise<unknown> {
  return request('DELETE', `/api/accounting/close-year/${yearEnd}`);
}

async function findYearsToClose(): Promise<void> {
  // Imported on the click, so loading the settings does not pull in the module of the dialog.
  const { showUnclosedYearsModal } = await import('./year-end-prompt.ts');
  await showUnclosedYearsModal();
}

/** Says what closing on the chosen date would do. */
async function previewClose(): Promise<void> {
  const yearEnd = dateField().value;
  // Cleared before the request starts, so the text for the previous date never stands beside the
  // new one while the answer is awaited.
  hidePreview();
  if (yearEnd === '') return;
  const years = await readUnclosedYears();
  // The user may pick another date during the request. If 2024-12-31 was asked for and the field
  // now says 2025-12-31, this answer is dropped and the later call draws its own.
  if (dateField().value !== yearEnd) return;
  draw(document.getElementById('yearEndClosePreview')!, previewTemplate(yearEnd, years));
}

/**
 * A year matches only if its end equals the chosen date to the day. The count adds both kinds of
 * accounts: 4 of income and 9 of expenses show as 13. Without a match, the text offers the ends
 * that would work.
 */
function previewTemplate(yearEnd: string, years: readonly UnclosedYear[]): TemplateResult {
  const chosen = years.find(({ fiscalYearEnd }) => fiscalYearEnd === yearEnd);
  if (chosen)
    return html`${formatDateDisplay(chosen.startDate)} - ${formatDateDisplay(yearEnd)}: net income
      ${formatCurrency(chosen.netIncome)}, accounts to close: ${chosen.incomeAccounts + chosen.expenseAccounts}`;
  const ends = years.map(({ fiscalYearEnd }) => formatDateDisplay(fiscalYearEnd)).join(', ');
  return html`No fiscal year that waits to be closed ends on ${formatDateDisplay(yearEnd)}.
    ${ends === '' ? 'There is nothing to close.' : `These do: ${ends}.`}`;
}

function listTemplate(closings: readonly ClosedYear[]): TemplateResult {
  if (closings.length === 0) return html`<p class="text-muted">No fiscal years have been closed yet.</p>`;
  // The button for all years appears from two closed years on; with a single one, the button in
  // its row does the same.
  return html`<div class="stack">
    <div class="table-wrap"><table class="table"><tbody>${closings.map(closingTemplate)}</tbody></table></div>
    ${
      closings.length > 1
        ? html`<div><button type="button" class="btn writes" @click=${reopenAllFiscalYears}>Reopen All Years</button></div>`
        : nothing
    }
  </div>`;
}

/**
 * The closing date goes through toLocalDateStr before it is formatted, while the year end is
 * formatted as it came. A null name shows as Unknown.
 */
function closingTemplate(closing: ClosedYear): TemplateResult {
  const { fiscal_year_end: yearEnd, net_income: netIncome, closed_by_name: closedBy, closing_date: closedOn } = closing;
  return html`<tr>
    <td><strong>Fiscal Year Ending ${formatDateDisplay(yearEnd)}</strong>
      <div class="text-small text-muted">Net Income: ${formatCurrency(netIncome)} | Closed by ${closedBy ?? 'Unknown'} on
        ${formatDateDisplay(toLocalDateStr(closedOn))}</div></td>
    <td class="row-actions writes"><button type="button" class="btn btn-small" @click=${() => reopenFiscalYear(yearEnd)}>${icon('undo')}Reopen</button></td>
  </tr>`;
}

/**
 * Drawing nothing empties the status element but keeps it in the page, where the next preview
 * needs it.
 */
function hidePreview(): void {
  draw(document.getElementById('yearEndClosePreview')!, nothing);
}

/**
 * Relies on dates that start with a four-digit year: '2026-06-30' gives '2026', the calendar year
 * in which the fiscal year ends.
 */
function yearOf(date: string): string {
  return date.slice(0, 4);
}

/**
 * The cast hides a possible null, so call this only while the form of the settings is in the page.
 */
function dateField(): HTMLInputElement {
  return document.getElementById('yearEndCloseDate') as HTMLInputElement;
}

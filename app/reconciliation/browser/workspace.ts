// The workspace: an account's open lines are ticked until they come to what the statement says.

import { notePlace, type Place } from '../../frame/browser/address.ts';
import { addStyles, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { activateHelpTips } from '../../frame/browser/inputs/help-tips.ts';
import { formatDate, formatDateDisplay, todayLocal } from '../../frame/browser/local-dates.ts';
import { messageDialog } from '../../frame/browser/modal.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { openRowMenu } from '../../frame/browser/records/row-menu.ts';
import { mountView, nameRecord, registerView, showContent, whileShown } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import { sortModes } from '../common/line-order.ts';
import type { OpenLine } from '../common/sessions.ts';
import { showChangedLines } from './changed-lines.ts';
import { findAgain, followFindKeys, moveCursorTo, runFind } from './find-lines.ts';
import {
  columnsTemplate,
  displayUnreconciledTransactions,
  marked,
  redrawLines,
  startColumns,
  toggleSelectAll,
} from './line-columns.ts';
import { openTransactionInRegister } from './register-opener.ts';
import {
  cancelReconciliation,
  checkReconciliationDiscrepancies,
  completeReconciliation,
  resumeLaterReconciliation,
} from './session-end.ts';
import { loadUnreconciledTransactions, showProgress, updateReconciliationStats } from './session-figures.ts';
import {
  getReconHideAfterStatement,
  reconVisibleTransactions,
  setReconHideAfterStatement,
  setReconSortMode,
} from './session-lines.ts';
import { findSession, reconciling } from './session-state.ts';
import { autoMatchStatementTransactions } from './statement-reading.ts';
import { onTicked } from './ticks.ts';
import styles from './workspace.css' with { type: 'text' };
import { attachReconciliationKeyboard, detachReconciliationKeyboard } from './workspace-keys.ts';

/**
 * Mounts the workspace once, when the module loads, and fills it anew at each showing. `open`
 * settles the account and its session, clears cursor and search, loads the lines and then ticks
 * what a statement read beforehand matches. From then on ticks come back through `followTicks`,
 * and changes of the journal load the lines again. What is shown rests on `reconciling` for
 * account, session and lines and on `marked` for the cursor. The keyboard is attached in `open`
 * and detached on leaving.
 */
const view = 'reconciliation-workspace';

addStyles(styles);

/**
 * Other code finds these elements by their ids: the keyboard clicks completeReconciliation and
 * resumeLater and focuses reconFind. Renaming one here breaks that without a type error.
 */
const section = mountView(view, {
  parent: 'reconciliation',
  openParent: resumeLaterReconciliation,
  actions: html`<button type="button" class="btn btn-quiet text-danger writes" @click=${cancelReconciliation}>Delete</button>
    <button type="button" class="btn" id="resumeLater" @click=${resumeLaterReconciliation}>Resume Later</button>
    <button type="button" class="btn btn-primary writes" id="completeReconciliation" disabled
      @click=${completeReconciliation}>Complete</button>`,
  body: html`
    <div class="balance-bar">
      <dl class="figures">
        <div><dt>Statement balance</dt><dd id="statementBalance"></dd></div>
        <div class="minus"><dt>Cleared balance</dt><dd id="reconciledBalance"></dd></div>
        <div class="equals difference balance-item" id="reconDiffPill" role="status"><dt>Difference</dt>
          <dd id="balanceDifference"></dd></div>
      </dl>
      <div class="progress-field"><progress id="reconciliationProgress" max="1" value="0" aria-label="Ticked lines"></progress>
        <span id="reconciliationCount"></span><span class="roomy">Book balance <span id="bookBalance"></span></span></div>
    </div>
    <div class="message message-warning hidden" id="changedLines" role="status"></div>
    <div class="toolbar filters transaction-stats" role="search">
      <label class="search-field recon-find">${icon('search')}<span class="visually-hidden">Find an amount or a name</span>
        <input type="search" class="form-input" id="reconFind" placeholder="Find amount or name…  ( / )" autocomplete="off"
          spellcheck="false" title="Type an amount from the statement (1275, 1,275.00, $1275) or part of a name, memo or check number. Enter jumps to the next match; then Space ticks it."
          @input=${() => runFind(field('reconFind').value)} @keydown=${followFindKeys}>
        <span id="reconFindCount" role="status"></span></label>
      <label><span class="visually-hidden">Sort</span><select class="form-select" id="reconSort" @change=${changeSorting}>
        ${Object.entries(sortModes).map(([mode, label]) => html`<option value=${mode}>${label}</option>`)}</select></label>
      <label class="checkbox"><input type="checkbox" id="reconHideAfter" @change=${hideLaterLines}> Hide lines after the statement
        date</label>
      <label class="checkbox writes"><input type="checkbox" id="selectAllReconciliationTransactions"
        @change=${tickAll}> All</label>
      <span class="spacer"></span>
      <button type="button" class="btn btn-quiet writes" @click=${openAdjustment}>${icon('add')}Charge or interest</button>
      ${toolButton('warning', 'Check for discrepancies', showDiscrepancies)}${toolButton('download', 'Export', offerExports)}
    </div>
    ${columnsTemplate()}
    <footer class="keys reconciliation-actions" aria-label="Shortcuts"><span><kbd>↑</kbd><kbd>↓</kbd> Move</span>
      <span><kbd>Space</kbd> Tick</span><span><kbd>/</kbd> Find</span><span><kbd>Ctrl</kbd><kbd>A</kbd> Tick all</span>
      <span><kbd>Enter</kbd> Complete</span><span><kbd>Esc</kbd> Resume later</span></footer>`,
});
section.classList.add('workspace');
startColumns();
// One listener on the section serves the rows, so rows drawn later need none of their own.
section.addEventListener('click', ({ target }) => {
  const line = lineAt(target as Element);
  if (line) moveCursorTo(line);
});
// The browser sends the two clicks first, so the cursor is already on the line. The register is
// asked for the transaction, whereas ticks go by the id of the line.
section.addEventListener('dblclick', ({ target }) => {
  const line = lineAt(target as Element);
  if (line) void openTransactionInRegister(line.transaction_id, reconciling.account?.id);
});

registerView(view, { onShow: open, onLeave: detachReconciliationKeyboard });
onTicked(followTicks);
onJournalChanged(whileShown(view, () => Promise.all([loadUnreconciledTransactions(), showChanges()])));

export const showReconciliationWorkspace = (): Promise<void> => showContent(view);

/** After F5 and Back the address says which account it was. */
async function open(_: unknown, place?: Place): Promise<void> {
  // The address comes before the account in memory. A missing id becomes NaN and an empty one 0,
  // and both fall through to that account.
  const accountId = Number(place?.id) || reconciling.account?.id;
  const { account, session } = reconciling;
  // What is in memory serves only if account and session both belong to this id; after a reload,
  // or for another account, findSession has to be asked.
  const isThere = accountId !== undefined && account?.id === accountId && session?.accountId === accountId;
  // With no account id at all nothing is looked up. In that case, and when no session is found,
  // the user lands on the reconciliation view and nothing below runs.
  if (!isThere && !(accountId && (await findSession(accountId)))) {
    await showContent('reconciliation');
    return;
  }
  // Noted only once there is a session for it; a reload brings the id back as `place.id`.
  notePlace(view, { id: String(accountId) });
  marked.cursorId = null;
  field('reconFind').value = '';
  // Setting a field's value from code fires no input event, so the empty search has to be run by
  // hand.
  runFind('');
  drawStatement();
  activateHelpTips(section);
  // Until the lines are there, nobody knows whether they meet the statement.
  (document.getElementById('completeReconciliation') as HTMLButtonElement).disabled = true;
  // Comes after the early return, so an opening that finds no session leaves no keys behind.
  attachReconciliationKeyboard();
  // Not awaited, so the lines don't wait for it; a failure is shown on its own.
  void showChanges().catch(showFailure);
  // Has to finish before the matching, which compares with `reconciling.lines` and uses up the
  // statement's lines at its first run. Too early, it would report them as not found and couldn't
  // be repeated.
  await loadUnreconciledTransactions();
  await autoMatchStatementTransactions();
}

const showChanges = () => showChangedLines(document.getElementById('changedLines')!);

/** Boxes and buttons have work of their own. */
function lineAt(place: Element): OpenLine | undefined {
  const id = place.closest('input, button')
    ? null
    : place.closest<HTMLElement>('[data-transaction-id]')?.dataset.transactionId;
  // Compared as texts, because a data attribute holds text. The null of a box and the undefined of
  // a place outside the rows equal no id, so both give no line.
  return reconciling.lines.find((line) => String(line.id) === id);
}

function drawStatement(): void {
  const { account, session } = reconciling;
  const date = session?.statementDate ? formatDate(session.statementDate) : 'Not set';
  nameRecord(
    view,
    `${account?.account_name} Reconciliation`,
    html`<span id="statementInfo">Statement Date: ${date}</span>
      <button type="button" class="btn-link writes" @click=${editStatement}>Edit</button>
      <span class="roomy" id="reconciliationDate"> · Date: ${formatDateDisplay(todayLocal())}</span>`,
  );
  // Set at each showing, so that the box agrees with the stored choice by which the lines are
  // hidden.
  field('reconHideAfter').checked = getReconHideAfterStatement();
}

function followTicks(_: readonly OpenLine[], isComplete: boolean): void {
  // Lines that the server has left alone were reconciled or deleted elsewhere.
  if (!isComplete) void loadUnreconciledTransactions();
  else if (getReconHideAfterStatement()) displayUnreconciledTransactions();
  else redrawLines();
  // Runs in all three cases. When the lines are loaded again it doesn't wait for them, so the
  // figures first follow the lines at hand.
  updateReconciliationStats();
}

function changeSorting({ target }: Event): void {
  // The cast holds because the options are made from the keys of sortModes.
  setReconSortMode((target as HTMLSelectElement).value as keyof typeof sortModes);
  displayUnreconciledTransactions();
}

function hideLaterLines({ target }: Event): void {
  // The choice is stored before the list is drawn; search and progress come last, so that they
  // follow the new list.
  setReconHideAfterStatement((target as HTMLInputElement).checked);
  displayUnreconciledTransactions();
  findAgain();
  showProgress();
}

async function tickAll({ target }: Event): Promise<void> {
  // Unlike the keyboard's way of ticking all, this ignores the answer: the progress is brought up
  // to date after a failure too.
  await toggleSelectAll((target as HTMLInputElement).checked);
  showProgress();
}

async function showDiscrepancies(): Promise<void> {
  const findings = checkReconciliationDiscrepancies();
  const nothing = 'Nothing looks odd among the ticked lines.';
  // A blank line sets the findings apart; without any, a sentence keeps the dialog from being
  // empty.
  await messageDialog('Discrepancies', findings.length > 0 ? findings.join('\n\n') : nothing);
}

async function offerExports({ currentTarget }: Event): Promise<void> {
  // Read before the first await: once the event has been handed round, the browser sets
  // currentTarget to null, and the menu would have no button to open at.
  const button = currentTarget as HTMLElement;
  const { exportReconciliationSetCSV } = await import('./set-export.ts');
  // Answers a function, so the visible lines are collected when an entry of the menu is chosen,
  // not when the menu opens.
  const run = (mode: 'selected' | 'outstanding') => () => exportReconciliationSetCSV(mode, reconVisibleTransactions());
  openRowMenu(button, [
    { text: 'Ticked lines', icon: 'download', run: run('selected') },
    { text: 'Outstanding lines', icon: 'download', run: run('outstanding') },
  ]);
}

async function openAdjustment(): Promise<void> {
  // Loaded at the first click; later ones get the same module without fetching it again.
  await (await import('./adjustment-form.ts')).openReconciliationAdjustment();
}

async function editStatement(): Promise<void> {
  // Calls the module's function of the same name, not this one, because it is reached through the
  // imported module.
  await (await import('./statement-form.ts')).editStatement();
}

/** In a narrow window its icon has to do. */
function toolButton(name: IconName, label: string, run: (event: Event) => unknown): TemplateResult {
  // The label is also given as title and aria-label, so the button keeps its name when only the
  // icon is visible.
  return html`<button type="button" class="btn btn-quiet" title=${label} aria-label=${label} @click=${run}>${icon(name)}
    <span class="spare">${label}</span></button>`;
}

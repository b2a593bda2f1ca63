// The review of bank lines: a list that is cleared from the keyboard, one line after another.
import { notePlace, type Place } from '../../frame/browser/address.ts';
import { addStyles, draw, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { onModalClosed } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { placeBelow } from '../../frame/browser/placement.ts';
import { publish, publishValue } from '../../frame/browser/publish.ts';
import { openRowMenu } from '../../frame/browser/records/row-menu.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged } from '../../frame/browser/state.ts';
import { readStored, writeStored } from '../../frame/browser/storage.ts';
import { currentView, mountView, registerView, showContent } from '../../frame/browser/view.ts';
import type { Detection } from '../common/bank-review.ts';
import { updateTransactionAccount, updateTransactionEntitySelect } from './assigning.ts';
import {
  batchAcceptMatching,
  batchIgnoreMatching,
  batchRematchMatching,
  clearSelection,
  drawSelection,
  tickAllLines,
  updateMatchingSelection,
} from './batch-actions.ts';
import { startLineDetails } from './line-details.ts';
import styles from './matching.css' with { type: 'text' };
import {
  aiCategorizeLabel,
  aiCategorizeTransactions,
  aiCleanDescriptions,
  aiEnhancedMatch,
  runMatchingAlgorithm,
} from './model-actions.ts';
import {
  activateLine,
  bankName,
  loadPendingTransactions,
  onRowsDrawn,
  redrawLines,
  rowOf,
  showStage,
} from './review-list.ts';
import {
  bankAccountKey,
  findLine,
  isPending,
  isReady,
  matchingState,
  review,
  type ShownStage,
  type SortField,
} from './review-state.ts';
import { attachMatchingKeys, detachMatchingKeys } from './row-keys.ts';
import { loadNames } from './row-pickers.ts';
import { analyzePatternsForRules, loadSuggestedRules } from './rule-suggestions.ts';
import {
  openJournalEntryFromBankLine,
  rematchTransaction,
  undoAcceptTransaction,
  undoIgnoreTransaction,
} from './settling.ts';
import { alwaysRule, applySimilar } from './similar-lines.ts';
import { clearAcceptedTransactions, drawStages } from './stages.ts';
import { act } from './undo-notice.ts';

/**
 * One name for the mounted section, the registered view, the address and the checks whether this
 * view is still showing; they have to agree.
 */
const view = 'matching';
/**
 * Storage key of the list size. The value '1' means expanded, and anything else, including nothing
 * stored, means collapsed.
 */
const expandedKey = 'matchingListExpanded';

addStyles(styles);

/**
 * Builds one button of the bar for ticked lines. As a const it must stand above mountView, which
 * calls it while the module loads.
 */
const bulkButton = (id: string, sign: IconName, text: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-small writes" id=${id} @click=${run}>${icon(sign)}${text}</button>`;
/**
 * Loaded on the first click and not with the list; later clicks get the same module from the
 * cache.
 */
const linking = () => import('./linking/bill-matches.ts');
const rules = () => import('./rules/rule-list.ts');

/**
 * Runs once at load, so its handlers may only name function declarations from further down, which
 * are hoisted; a const below would not be initialized yet. The table body carries the click,
 * change and focus handlers for all rows, so redrawn rows need none of their own. It listens to
 * focusin because focus does not bubble. Stages, account options, rows and the label of the expand
 * button start empty and are drawn later. The Rule button takes the line that was ticked first,
 * since a set keeps its order of insertion.
 */
const section = mountView(view, {
  actions: html`
    <button type="button" class="btn btn-quiet writes" id="btnAiCategorize" @click=${aiCategorizeTransactions}>${aiCategorizeLabel()}</button>
    <button type="button" class="btn btn-quiet writes" @click=${async () => (await linking()).openBulkBillMatchModal()}>${icon('bill')}Match bills</button>
    <button type="button" class="btn btn-quiet" @click=${async () => (await rules()).openManageRulesModal()}>${icon('settings')}Rules</button>
    <button type="button" class="btn btn-quiet writes" aria-label="More" title="More" @click=${openTools}>${icon('more')}</button>
    <button type="button" class="btn btn-primary writes" @click=${runMatchingAlgorithm}>${icon('repeat')}Run matching</button>`,
  body: html`<div class="tabs" role="tablist" id="matchingStages"></div>
    <div class="toolbar filters" id="matchingSortBar" role="search">
      <label><span class="visually-hidden">Bank account</span><select class="form-select" id="matchingAccountFilter"
        @change=${({ target }: Event) => toggleBankAccountFilter((target as HTMLSelectElement).value)}></select></label>
      <label><span class="visually-hidden">Sort by</span><select class="form-select" id="matchingSortField" @change=${applyMatchingSort}>
        <option value="date">Date</option><option value="amount">Amount</option><option value="description">Description</option>
        <option value="account">Bank account</option><option value="confidence">Confidence</option></select></label>
      <label><span class="visually-hidden">Order</span><select class="form-select" id="matchingSortOrder" @change=${applyMatchingSort}>
        <option value="desc">Descending</option><option value="asc">Ascending</option></select></label>
      <button type="button" class="btn btn-quiet roomy" id="btnMatchingExpand" @click=${toggleMatchingListExpanded}></button>
      <button type="button" class="btn btn-quiet writes hidden" id="btnClearAccepted" @click=${clearAcceptedTransactions}>${icon('done')}Clear accepted</button>
      <span class="spacer"></span>
      <span class="filter-panel hidden" id="suggestedRulesPanel"><button type="button" class="btn btn-quiet writes"
        popovertarget="suggestedRules">${icon('star')}<span id="suggestedRulesCount">0</span> rule suggestions</button>
        <div popover="auto" id="suggestedRules" @toggle=${placeSuggestions} role="group" aria-label="Rule suggestions"><div id="suggestedRulesList"></div></div></span>
      <div class="progress-field roomy"><progress id="matchingProgressFill" max="1" value="0" aria-label="Lines that are ready"></progress>
        <span><span id="matchingCategorizedCount">0</span> of <span id="matchingTotalCount">0</span> ready</span></div>
    </div>
    <div class="table-wrap fills-view review-lines" id="matchingTransactionList"><table class="table">
      <thead><tr><th class="col-tick"><input type="checkbox" id="selectAllMatching" aria-label="Select all on this page"
          @change=${({ target }: Event) => tickAllLines((target as HTMLInputElement).checked)}></th>
        <th class="col-date">Date</th><th>Description</th><th class="line-bank spare">Bank account</th><th class="line-field">Account</th>
        <th class="line-field">Payee</th><th class="col-status">Match</th><th class="col-amount amount">Amount</th>
        <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
      <tbody id="matchingRows" @click=${pressInRow} @change=${changeInRow} @focusin=${followFocus}></tbody></table></div>
    <div class="empty-state hidden" id="matchingEmpty"></div>
    <div class="line-details" id="matchingLineDetails" role="status"></div>
    <footer class="table-foot">
      <div class="bulk-bar" id="matchingSelection" role="group" aria-label="Selected lines">
        <strong role="status"><span id="selectedMatchingCount">0</span> selected</strong>
        ${bulkButton('btnBatchAccept', 'done', 'Accept', batchAcceptMatching)}
        ${bulkButton('btnBatchCategorize', 'tag', 'Categorize', async () => (await import('./batch-categorize.ts')).openBatchCategorize())}
        ${bulkButton('btnCreateRule', 'add', 'Rule', () => alwaysRule([...matchingState.selectedIds][0]!))}
        ${bulkButton('btnBatchIgnore', 'close', 'Ignore', batchIgnoreMatching)}
        ${bulkButton('btnBatchRematch', 'repeat', 'Re-match', batchRematchMatching)}
        <button type="button" class="btn btn-small btn-quiet" @click=${clearSelection}>Clear selection</button></div>
      <div class="keys" aria-label="Shortcuts"><span><kbd>↑</kbd><kbd>↓</kbd> Move</span><span><kbd>Enter</kbd> Accept</span>
        <span><kbd>A</kbd> Account</span><span><kbd>P</kbd> Payee</span><span><kbd>I</kbd> Ignore</span>
        <span><kbd>Space</kbd> Select</span><span><kbd>M</kbd> More</span><span><kbd>U</kbd> Undo</span></div>
      <span class="spacer"></span><span id="matchingPager"></span></footer>`,
});
section.classList.add('matching');

// These five keep everything around the rows in step with them: stage tabs, selection bar, account
// filter, progress and address. Code that changes the list therefore only has to redraw the lines
// and not each of these parts.
onRowsDrawn(drawStages);
onRowsDrawn(drawSelection);
onRowsDrawn(drawAccountFilter);
onRowsDrawn(updateProgress);
onRowsDrawn(noteStage);
startLineDetails();
// Handed over as a function, so the state is looked up when somebody asks for it and not now.
publishValue('matchingState', () => matchingState);
publish({ BankMatchUI: { applySimilar, alwaysRule, ignore: (id: number) => act(id, 'ignore') } });

// The keys are detached here on leaving, but attached only inside open, once the first lines are
// shown.
registerView(view, { onShow: open, onLeave: detachMatchingKeys });
// Their names may come after the lines; without lines there is nothing to say yet.
accountList.onChange(() => {
  // Redraws only while this view is showing and has lines.
  if (currentView() === view && matchingState.transactions.length > 0) redrawLines();
});
// Everything remembered about lines belongs to one company. The shared objects are changed in
// place because other modules hold references to them; replacing them would leave those modules
// with the lines of the old company.
onCompanyChanged(() => {
  Object.assign(matchingState, { transactions: [], currentPage: 1, accountFilter: new Set(['all']) });
  matchingState.selectedIds.clear();
  Object.assign(review, { activeId: null, offeredId: null, counts: null });
});
// A dialog about a line gives the keys back to the list.
onModalClosed(() => {
  const at = document.activeElement;
  // What had the focus in the dialog keeps it until the next frame.
  const isFree = at === null || at === document.body || !at.checkVisibility();
  // Focus moves to the active row only if nothing visible holds it, so a field that somebody has
  // already gone to is left alone. The row may be absent from the drawn page, hence the optional
  // call.
  if (currentView() === view && isFree && review.activeId !== null) rowOf(review.activeId)?.focus();
});

export const showMatchingWorkflow = (): Promise<void> => showContent(view);
export const showBankSyncSections = (): Promise<void> => showContent('bank-feeds');

/** The lines are there at once; those that the books turn out to have already follow. Until then the server refuses them. */
async function open(_: unknown, place?: Place): Promise<void> {
  // Comes first because it also draws the label of the expand button, which is empty until then.
  sizeMatchingList();
  // An absent stage and an empty one both mean 'all'; noteStage writes the empty one for that
  // stage.
  const { whole } = await showStage((place?.stage as ShownStage) || 'all');
  // Somebody may have left while the lines were loading. The leave handler has then already run,
  // and keys attached now would stay active in another view.
  if (currentView() !== view) return;
  attachMatchingKeys();
  // Takes the focus only from somebody who is neither in a field nor in a dialog, so that typing
  // is not interrupted by the arrival of the lines.
  if (!document.activeElement?.closest('input, select, textarea, .modal')) activateLine(review.activeId);
  // Not awaited: the lines are usable before the names are there, and the account list triggers a
  // redraw when it changes.
  loadNames();
  // The search of the books starts only after the remaining lines have arrived. If it finds
  // something, the lines are loaded again to show the new matches; otherwise that second request
  // is saved.
  await whole;
  if (await detectExisting()) await loadPendingTransactions();
  await loadSuggestedRules();
}

/** Whether the books were found to have more of the lines than before. */
async function detectExisting(): Promise<boolean> {
  if (!mayWrite()) return false;
  try {
    const { matchesFound } = await request<Detection>('POST', '/api/transaction-matching/detect-existing');
    if (matchesFound > 0) showNotice(`Found ${matchesFound} transaction(s) that may already be in your books`, 'info');
    return matchesFound > 0;
  } catch (error) {
    // An aborted request is no failure and leaves no trace in the console.
    if (!isAborted(error)) console.warn('The books were not searched for bank lines:', error);
    return false;
  }
}

function placeSuggestions({ currentTarget }: Event): void {
  // An open popover lies in the top layer, where it does not follow its button by itself, so it is
  // placed on toggle. The button is found as the element just before the panel; markup put between
  // the two would shift the anchor.
  const panel = currentTarget as HTMLElement;
  placeBelow(panel, panel.previousElementSibling!, 'right');
}

/**
 * Handles clicks for all rows. It looks upwards from the target because a click often lands on an
 * icon or text inside a button.
 */
function pressInRow({ target }: Event): void {
  const row = (target as Element).closest<HTMLElement>('.matching-tx-row');
  if (!row) return;
  // Data attributes are strings, while lines are looked up and acted on by numeric id.
  const id = Number(row.dataset.id);
  const button = (target as Element).closest<HTMLElement>('[data-act]');
  // Named buttons come first, and a click elsewhere in the row only activates the line. Clicks on
  // other inputs, selects, buttons and links are left to those controls. Undo depends on the
  // status: an ignored line is taken back in another way than an accepted one.
  if (button?.dataset.act === 'accept') void act(id, 'accept');
  else if (button?.dataset.act === 'menu') openLineMenu(button, id);
  else if (button?.dataset.act === 'undo')
    void (findLine(id)?.status === 'ignored' ? undoIgnoreTransaction(id) : undoAcceptTransaction(id));
  else if (!(target as Element).closest('input, select, button, a')) activateLine(id);
}

/**
 * Change events of all the rows bubble to this one handler, and the class of the control decides
 * what is meant. Here the id is passed on as the string from the data attribute, unlike in
 * pressInRow.
 */
function changeInRow({ target }: Event): void {
  const control = target as HTMLInputElement | HTMLSelectElement;
  const id = control.dataset.txId;
  if (control.matches('.matching-checkbox')) updateMatchingSelection();
  else if (control.matches('.matching-account-select')) void updateTransactionAccount(id!, control.value);
  else if (control.matches('.matching-entity-select')) void updateTransactionEntitySelect(id!);
}

/** The row of a field that somebody goes to is the active one. */
function followFocus({ target }: Event): void {
  const row = (target as Element).closest<HTMLElement>('.matching-tx-row');
  // The second argument keeps the focus in the field. Moving it to the row, as a plain click on
  // the row does, would take the field away from whoever has just entered it.
  if (row) activateLine(Number(row.dataset.id), false);
}

function openLineMenu(button: HTMLElement, id: number): void {
  // The order counts for people at the keyboard: M and Enter take the first entry, and M,
  // ArrowDown and Enter take the second. The browser tests rely on both.
  openRowMenu(button, [
    {
      text: 'Link to invoice or bill',
      icon: 'link',
      // The linking dialog is loaded only when this entry is chosen.
      run: async () => (await import('./linking/link-documents.ts')).openLinkPaymentModal(id),
    },
    { text: 'Split as journal entry', icon: 'journal', run: () => openJournalEntryFromBankLine(id) },
    { text: 'Create rule…', icon: 'add', run: () => alwaysRule(id) },
    { text: 'Re-match', icon: 'repeat', run: () => rematchTransaction(id) },
    { text: 'Ignore (I)', icon: 'close', run: () => act(id, 'ignore') },
  ]);
}

function openTools({ currentTarget }: Event): void {
  // currentTarget is the button itself even if its icon was hit, so the menu is anchored to the
  // whole button.
  openRowMenu(currentTarget as HTMLElement, [
    { text: 'Clean descriptions with AI', icon: 'edit', run: aiCleanDescriptions },
    { text: 'Match with AI', icon: 'assistant', run: aiEnhancedMatch },
    { text: 'Detect Patterns', icon: 'trend', run: analyzePatternsForRules },
    { text: 'Bank feeds', icon: 'link', run: showBankSyncSections },
  ]);
}

/** Shows the lines of one account at a time, or 'all'. */
export function toggleBankAccountFilter(key: string): void {
  // The filter is a set, but a choice replaces it whole, so it holds one key at a time.
  matchingState.accountFilter = new Set([key]);
  // The narrower list may have fewer pages than the one that was being read.
  matchingState.currentPage = 1;
  redrawLines();
}

/**
 * Derives the choices from the loaded lines, so only accounts that have lines are offered. It runs
 * after the rows are drawn and therefore has to be cheap when nothing has changed.
 */
function drawAccountFilter(): void {
  const names = new Map<string, string>();
  for (const line of matchingState.transactions) {
    const key = bankAccountKey(line);
    // The first line of an account gives it its name; further lines with the same key change
    // nothing.
    if (!names.has(key)) names.set(key, bankName(line));
  }
  const select = field('matchingAccountFilter');
  const [shown = 'all'] = matchingState.accountFilter;
  // Accounts are sorted by name, not by key, and 'all' stays in front because it is not part of
  // the sorted list.
  const options = [['all', 'All bank accounts'], ...[...names].sort(([, one], [, other]) => one.localeCompare(other))];
  const keys = JSON.stringify(options);
  // The options last drawn are remembered on the element as JSON. With the same accounts as before
  // the comparison is equal, and the select, perhaps open at that moment, is not rebuilt.
  if (select.dataset.options !== keys) {
    select.dataset.options = keys;
    draw(
      select,
      options.map(([key, name]) => html`<option value=${key}>${name || 'Not mapped yet'}</option>`),
    );
  }
  // Set after the options exist, since a select ignores a value that it has no option for and
  // would show a blank. That is also why a key without lines falls back to 'all'.
  select.value = names.has(shown) ? shown : 'all';
}

/**
 * Serves both selects, so it reads field and order together, whichever of them changed. The option
 * values in the markup must match SortField and the two orders, because the casts check nothing.
 */
export function applyMatchingSort(): void {
  matchingState.sortField = field('matchingSortField').value as SortField;
  matchingState.sortOrder = field('matchingSortOrder').value as 'asc' | 'desc';
  matchingState.currentPage = 1;
  redrawLines();
}

function updateProgress(): void {
  // While only part of the lines is loaded, the counts would be too low; the previous figures stay
  // until the rest is there.
  if (review.isPartial) return;
  // Counts the pending lines of all bank accounts, whatever the account filter shows.
  const pending = matchingState.transactions.filter(isPending);
  const readyCount = pending.filter(isReady).length;
  document.getElementById('matchingCategorizedCount')!.textContent = String(readyCount);
  document.getElementById('matchingTotalCount')!.textContent = String(pending.length);
  // The bar runs from 0 to 1: 6 ready out of 8 pending give 0.75. Without pending lines the
  // division would be 0 / 0, and a progress element throws on NaN, so 0 is set directly.
  (document.getElementById('matchingProgressFill') as HTMLProgressElement).value =
    pending.length > 0 ? readyCount / pending.length : 0;
}

/** F5 leads to the same stage. */
function noteStage(): void {
  const { currentStage } = matchingState;
  // Rows can still be drawn after somebody has left, and the address then belongs to another view.
  // The usual stage 'all' is noted as an empty string, which open turns back into 'all'.
  if (currentView() === view) notePlace(view, { stage: currentStage === 'all' || !currentStage ? '' : currentStage });
}

/** An expanded list has the window to itself; what stands above it steps aside. */
export function sizeMatchingList(): void {
  const isExpanded = readStored(expandedKey) === '1';
  section.classList.toggle('list-expanded', isExpanded);
  draw(
    document.getElementById('btnMatchingExpand')!,
    html`${icon('maximize')}${isExpanded ? 'Collapse list' : 'Expand list'}`,
  );
}

export function toggleMatchingListExpanded(): void {
  // Written before sizing, because sizeMatchingList reads the value back. '1' becomes '0', and '0'
  // or nothing stored becomes '1', so the first press expands the list.
  writeStored(expandedKey, readStored(expandedKey) === '1' ? '0' : '1');
  sizeMatchingList();
}

// The block of the settings in which an accountant reviews what is wrong in the books, repairs it and takes repairs back.
import { confirmDialog, messageDialog } from '../../frame/browser/dialogs.ts';
import { addStyles, drawInPlace, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { findOwner } from '../../frame/browser/entries.ts';
import { amountCell, figure, leadingAmount } from '../../frame/browser/figures.ts';
import { formatNumber } from '../../frame/browser/format.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { showNotice, showProgress } from '../../frame/browser/notice.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import { state } from '../../frame/browser/state.ts';
import { countOf } from '../../frame/common/words.ts';
import { booksChanged, changeJournal } from '../../ledger/browser/journal/closed-year.ts';
import { openAccountRegister } from '../../ledger/browser/register/register.ts';
import { editTransaction } from '../../ledger/browser/transactions/transaction-editing.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import type { Finding, FindingCategory, ReviewedDocument, ScanAnswer } from '../common/review.ts';
import { fixTemplate } from './review-fix.ts';
import { historyTemplate } from './review-history.ts';
import styles from './review-panel.css' with { type: 'text' };

// This runs when the module is loaded, before anything is drawn, and not again at later visits.
addStyles(styles);

/** What is on screen. The open kinds stay open from one visit to the next. */
const panel = {
  container: null as HTMLElement | null,
  answer: null as ScanAnswer | null,
  error: '',
  /** The scan that is under way. */
  scan: null as Promise<ScanAnswer> | null,
  companyId: null as number | null,
  openKinds: new Set<string>(),
  previews: new Set<string>(),
  selected: new Set<string>(),
};
/**
 * At most one observer is at work: showReview disconnects the former before it makes the next.
 */
let watcher: IntersectionObserver | undefined;

/** Draws the block. The books are looked through when it first comes into sight. */
export function showReview(container: HTMLElement): void {
  // A scan that was begun for other books answers nothing any more.
  if (panel.companyId !== state.companyId) panel.scan = null;
  // A scan still running for the same company is kept. Its answer is drawn into the new container,
  // because redraw reads the container from the panel at that moment.
  Object.assign(panel, { container, answer: null, error: '', companyId: state.companyId });
  // Previews and choices belong to the findings of the last visit, so they go together with the
  // answer.
  panel.previews.clear();
  panel.selected.clear();
  redraw();
  watcher?.disconnect();
  // The first sight ends the watching, so that scrolling away and back doesn't start another scan.
  watcher = new IntersectionObserver((entries) => {
    // An observer also reports once right after it starts, even if the container is out of sight;
    // that report must not begin the scan.
    if (!entries.some((entry) => entry.isIntersecting)) return;
    watcher?.disconnect();
    void load();
  });
  watcher.observe(container);
}

/**
 * Only one scan runs at a time: while panel.scan is set, another call returns at once. A failed
 * request becomes an error text in the panel instead of a rejection, so showReview can call this
 * without waiting for it.
 */
async function load(): Promise<void> {
  if (panel.scan) return;
  const scan = request<ScanAnswer>('GET', '/api/review-repair/scan');
  // The promise is stored before the redraw, which takes it as the sign to disable the button. A
  // former answer stays on screen meanwhile.
  Object.assign(panel, { scan, error: '' });
  redraw();
  // Both ways of ending give an object to be merged into the panel. An aborted request gives an
  // empty one, so the scan ends without a message and the former answer remains.
  const outcome = await scan.then(
    (answer) => ({ answer }),
    (error: Error) => (isAborted(error) ? {} : { error: `The scan could not run: ${error.message}` }),
  );
  // Only the scan that the panel still holds may write its outcome. If showReview or rescan has
  // dropped it meanwhile, its answer may belong to another company or to older books and is
  // discarded here.
  if (panel.scan !== scan) return;
  Object.assign(panel, outcome, { scan: null });
  redraw();
}

/**
 * These fill the space until the first answer or error arrives.
 */
const placeholders = html`<div class="review-placeholder"></div><div class="review-placeholder"></div>`;

/** After a change of the books: a scan that was begun before it doesn't know of it. */
function rescan(): Promise<void> {
  // Without this, load would return at once while an older scan is running. Clearing it also makes
  // that older scan drop its answer when it comes.
  panel.scan = null;
  return load();
}

/**
 * The whole block is drawn from the panel, so whoever changes something there must call this
 * afterwards. An error appears above a former answer and doesn't replace it; the placeholders
 * appear only when there is neither.
 */
function redraw(): void {
  const { container, answer, error, scan } = panel;
  if (!container) return;
  const isLoading = scan !== null;
  drawInPlace(
    container,
    html`<div class="stack" aria-busy=${isLoading}>
      <p>Finds entries in your books that were affected by posting issues fixed in recent versions. Nothing changes until you
        approve it, every repair is recorded in the audit log, and each one can be undone while its period is open.</p>
      <div><button type="button" class="btn" ?disabled=${isLoading} @click=${load}>${icon('repeat')}
        ${isLoading ? 'Scanning…' : 'Scan again'}</button></div>
      ${error ? html`<div class="message message-warning" role="alert">${error}</div>` : nothing}
      ${answer ? answerTemplate(answer) : error ? nothing : placeholders}
    </div>`,
  );
}

function answerTemplate(answer: ScanAnswer): TemplateResult {
  const { categories, can_apply, lock_date, first_open_day, history } = answer;
  // The groups follow count and error. A check that failed after finding something stands under
  // both found and failed; one that failed with a count of 0 stands only under failed, never among
  // the clean ones.
  const found = categories.filter((category) => category.count > 0);
  const failed = categories.filter((category) => category.error);
  const clean = categories.filter((category) => category.count === 0 && !category.error);
  const doubled = history.filter((repair) => repair.is_doubled).length;
  // The note on the lock date speaks of corrections, so it is left out when every kind found is
  // for review only.
  const isLockedToo = lock_date && found.some((category) => category.mode === 'repair');
  return html`
    ${can_apply ? nothing : html`<div class="message">You can review these findings. Only an administrator or accountant can apply repairs.</div>`}
    ${
      isLockedToo
        ? html`<div class="message">Your books are locked through <strong>${formatDateDisplay(lock_date)}</strong>. A correction
            for an entry on or before that date is posted as an adjusting entry dated
            <strong>${formatDateDisplay(first_open_day)}</strong>, the first open day; nothing is posted into the locked period.</div>`
        : nothing
    }
    ${
      doubled > 0
        ? html`<div class="message message-warning">Repairs that may count twice, because the entry that they correct was
            changed or deleted since: <strong>${doubled}</strong>. Undo them under “Repairs applied”, then scan again.</div>`
        : nothing
    }
    ${failed.length > 0 ? html`<div class="message message-warning">Some checks could not run: ${titlesOf(failed, ', ')}.</div>` : nothing}
    ${found.length === 0 ? nothingFound(categories.length) : found.map((category) => kindTemplate(category, can_apply))}
    ${found.length > 0 && clean.length > 0 ? html`<p class="text-muted">Also checked, nothing found: ${titlesOf(clean, ' · ')}.</p>` : nothing}
    ${historyTemplate(history, can_apply, { open: openDocument, undone: rescan })}`;
}

const titlesOf = (categories: readonly FindingCategory[], between: string) =>
  categories.map((category) => category.title).join(between);

function nothingFound(count: number): TemplateResult {
  return html`<div class="empty-state">${icon('complete')}<strong>No problems found.</strong>
    <p>None of the ${count} issues fixed in recent versions left entries in these books.</p></div>`;
}

/**
 * The boxes and the buttons follow different rules: boxes need the right to apply and at least one
 * repairable item, the buttons need that right and the mode repair. A click on the first button
 * passes the chosen items, one on the second passes null, which stands for everything of the kind.
 */
function kindTemplate(category: FindingCategory, canApply: boolean): TemplateResult {
  const { key, title, what, why, mode, count, shown, total_amount, repairable_count: repairable } = category;
  const isOpen = panel.openKinds.has(key);
  const chosen = chosenOf(category);
  // Two kinds name their total by what it measures; every other key falls back to Amount.
  const label = { unbalanced: 'Out of balance', template_zero_amount: 'Expected' }[key] ?? 'Amount';
  return html`<section class="review-kind" aria-label=${title}>
    <div class="toolbar"><h4>${title}</h4>
      ${repairable > 0 ? html`<span class="status status-paid">Can be repaired</span>` : html`<span class="status status-draft">Review only</span>`}</div>
    <p>${what} <span class="text-muted">Why: ${why}</span></p>
    <dl class="figures">${figure(count === 1 ? 'Item' : 'Items', formatNumber(count, 0))}${figure(label, leadingAmount(total_amount))}</dl>
    <div class="toolbar">
      <button type="button" class="btn" aria-expanded=${isOpen} @click=${() => flip(panel.openKinds, key)}>${toggleText(category, isOpen)}</button>
      ${
        mode === 'repair' && canApply
          ? html`<button type="button" class="btn" ?disabled=${chosen.length === 0} @click=${() => apply(category, chosen)}>
                Apply selected${chosen.length > 0 ? ` (${chosen.length})` : ''}</button>
              <button type="button" class="btn" ?disabled=${repairable === 0} @click=${() => apply(category, null)}>Apply all repairable</button>`
          : nothing
      }
      ${mode === 'repair' ? html`<span class="text-muted">${repairable} of ${shown} shown can be repaired automatically</span>` : nothing}
    </div>
    ${isOpen ? itemsTemplate(category, canApply && repairable > 0) : nothing}
  </section>`;
}

/**
 * count is what was found and shown is how many of these are listed. With 50 of 300 the button
 * reads Show 50 of 300 items; if all are listed, only the count is named.
 */
function toggleText({ count, shown }: FindingCategory, isOpen: boolean): string {
  if (isOpen) return 'Hide items';
  if (shown < count) return `Show ${shown} of ${formatNumber(count, 0)} items`;
  return `Show ${countOf(count, 'item')}`;
}

/**
 * The sets of choices and previews serve all kinds together, so the key of the kind goes in front.
 * Otherwise the same item key in two kinds would be ticked or opened in both.
 */
const nameOf = (category: FindingCategory, item: Finding) => `${category.key}|${item.key}`;

/**
 * The choice is read by way of the items now listed, so a name left over in the set from an
 * earlier scan counts for nothing and isn't sent.
 */
function chosenOf(category: FindingCategory): Finding[] {
  return category.items.filter((item) => item.repairable && panel.selected.has(nameOf(category, item)));
}

function itemsTemplate(category: FindingCategory, canChoose: boolean): TemplateResult {
  const { items, shown, count } = category;
  const repairable = items.filter((item) => item.repairable);
  // Without the first condition a list with nothing to repair would show the box as ticked,
  // because 0 equals 0.
  const areAllChosen = repairable.length > 0 && chosenOf(category).length === repairable.length;
  const chooseAll = (event: Event) => {
    const isChosen = (event.target as HTMLInputElement).checked;
    // Only listed items that can be repaired are touched. The names are set directly and not
    // through flip, which would turn over those already chosen and redraw for each.
    for (const item of repairable) panel.selected[isChosen ? 'add' : 'delete'](nameOf(category, item));
    redraw();
  };
  return html`<div class="table-wrap"><table class="table review-table">
      <thead><tr>
        ${canChoose ? html`<th><input type="checkbox" aria-label="Select all" .checked=${areAllChosen} @change=${chooseAll}></th>` : nothing}
        <th class="col-date roomy">Date</th><th>Document</th><th class="spare">Customer / vendor</th>
        <th class="amount col-amount">Amount</th><th class="roomy">Problem</th><th></th>
      </tr></thead>
      <tbody>${items.map((item) => itemTemplate(category, item, canChoose))}</tbody>
    </table></div>
    ${
      shown < count
        ? html`<p class="text-muted">Showing ${shown} of ${formatNumber(count, 0)}, most recent first. Apply all repairable works
            through every item, not only those shown.</p>`
        : nothing
    }`;
}

/**
 * A finding takes one row, and its open preview a second one below. That row spans seven columns,
 * the full number when the boxes are shown; a new column in itemsTemplate changes this number too.
 */
function itemTemplate(category: FindingCategory, item: Finding, canChoose: boolean): TemplateResult {
  const { document: record, fix } = item;
  const name = nameOf(category, item);
  const isShown = panel.previews.has(name);
  const day = item.date ? formatDateDisplay(item.date) : '';
  const box = html`<input type="checkbox" aria-label=${`Select ${record.label}`} .checked=${panel.selected.has(name)}
    @change=${() => flip(panel.selected, name)}>`;
  // This is placed twice, in its own column and beneath the document's name, so both places tell
  // the same.
  const problem = html`${item.problem}
    ${fix?.adjusted ? html`<p class="text-warning">Locked period: the correction will be dated ${formatDateDisplay(fix.date)}.</p>` : nothing}
    ${item.repairable ? nothing : html`<p class="text-muted">${item.reason ?? 'Review only.'}</p>`}`;
  return html`<tr>
      ${canChoose ? html`<td>${item.repairable ? box : nothing}</td>` : nothing}
      <td class="date roomy">${day}</td>
      <td><button type="button" class="btn-link" @click=${() => openDocument(record)}>${record.label}</button>
        <div class="review-narrow">${day} ${problem}</div></td>
      <td class="spare">${item.party}</td>${amountCell(item.amount)}<td class="roomy">${problem}</td>
      <td class="row-actions">${
        fix
          ? html`<button type="button" class="btn btn-small" aria-expanded=${isShown} @click=${() => flip(panel.previews, name)}>
              ${isShown ? 'Hide fix' : 'Preview fix'}</button>`
          : html`<button type="button" class="btn btn-small" ?disabled=${record.id === null} @click=${() => openDocument(record)}>Open</button>`
      }</td>
    </tr>
    ${fix && isShown ? html`<tr class="review-fix"><td colspan="7">${fixTemplate(fix)}</td></tr>` : nothing}`;
}

/**
 * delete answers whether the name was there, so a name that was in the set is now out, and one
 * that wasn't is added.
 */
function flip(names: Set<string>, name: string): void {
  if (!names.delete(name)) names.add(name);
  redraw();
}

/**
 * A finding may have no document to open, and then nothing happens. Types other than account and
 * transaction are looked up by name with their first underscore turned into a space; if no owner
 * is found, the click has no effect.
 */
async function openDocument({ type, id }: ReviewedDocument): Promise<void> {
  if (id === null) return;
  if (type === 'account') await openAccountRegister(id);
  else if (type === 'transaction') await editTransaction(id);
  else await findOwner(type.replace('_', ' '))?.(id);
}

/**
 * apply itself reads only the first two fields. The whole answer goes on to booksChanged, and with
 * it the reopened years.
 */
interface ApplyAnswer {
  applied: number;
  skipped: { key: string; reason: string }[];
  reopenedYears: ReopenedYear[];
}

/** Without a choice everything of the kind is repaired, also what isn't shown. */
async function apply(category: FindingCategory, chosen: readonly Finding[] | null): Promise<void> {
  // These items are the list as it stood at the click; they are used again after the rescan has
  // put a new answer into the panel.
  const { key, title, items } = category;
  const count = chosen?.length ?? 0;
  const what = chosen ? countOf(count, 'repair') : 'all repairs';
  const agrees = await confirmDialog({
    title: `Apply ${what}?`,
    message: `“${title}”: ${chosen ? 'the selected items are' : 'every item that can be repaired is'} corrected as their previews show. Each repair can be undone while its period is open.`,
    confirmText: chosen ? `Apply ${what}` : 'Apply all',
  });
  if (!agrees) return;
  // The body holds either keys or all, not both. Sending the keys of the listed items for
  // everything would leave out those beyond the list.
  const body = { category: key, ...(chosen ? { keys: chosen.map((item) => item.key) } : { all: true }) };
  const answer = await showProgress(
    'Repairing…',
    changeJournal<ApplyAnswer>('create', 'POST', '/api/review-repair/apply', body),
  );
  // Without an answer the choices stay and no new scan begins, so the user can try again from the
  // same list.
  if (!answer) return;
  // Every listed item of the kind loses its tick, also those that were skipped.
  for (const item of items) panel.selected.delete(nameOf(category, item));
  const { applied, skipped } = answer;
  if (applied > 0) showNotice(`${countOf(applied, 'repair')} applied.`, 'success');
  booksChanged(answer);
  await rescan();
  // What the list had told already needs no second word.
  const news = skipped.filter((each) => chosen || !items.some((item) => item.key === each.key && !item.repairable));
  // After a choice each skipped item is told. After applying all, those remain that weren't listed
  // or were listed as repairable, since the user expected something else of them.
  if (news.length > 0) await tellSkipped(news, items);
}

/**
 * With 13 skipped items the message names ten and ends with: and 3 more.
 */
const namedReasons = 10;

async function tellSkipped(skipped: ApplyAnswer['skipped'], items: readonly Finding[]): Promise<void> {
  const lines = skipped.slice(0, namedReasons).map(({ key, reason }) => {
    // An item that was repaired along with all others but never listed has no label here, so its
    // key stands in for the name.
    const name = items.find((item) => item.key === key)?.document.label ?? key;
    return html`<br>${name}: ${reason}`;
  });
  const more = skipped.length > namedReasons ? html`<br>and ${skipped.length - namedReasons} more` : nothing;
  const title = skipped.length === 1 ? 'One item was not repaired' : `${skipped.length} items were not repaired`;
  await messageDialog(title, html`They are as they were.${lines}${more}`);
}

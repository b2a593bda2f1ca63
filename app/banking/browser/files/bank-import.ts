// Statements that were imported, each with the way back, and the rules by which bank lines are sorted.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog, messageDialog } from '../../../frame/browser/dialogs.ts';
import { drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { workOnce } from '../../../frame/browser/records/table-rows.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { countOf } from '../../../frame/common/words.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { BankImport, ReadStatementFile } from '../../common/files/statements.ts';
import { reviewLines } from '../review-notice.ts';
import { showTransactionPreview } from './statement-review.ts';

/**
 * Mounts the bank import view and fills three places in it independently: a statement that was
 * read but not imported, the table of past imports and the mapping rules. Each loader asks the
 * server, draws into its own element and leaves that element as it is when `latest` gives nothing
 * back. The actions on a row or message change the server first and then run the matching loader
 * again, so the page shows what the server holds and no copy of the lists is kept here.
 */
interface MappingRule {
  id: number;
  name: string;
  account_name: string | null;
  match_count: number;
}

/**
 * Mounted while the module loads, so the three empty places exist before a loader looks for them.
 * The ids in the body are the ones that `part` is called with and have to change together with
 * those calls.
 */
const section = mountView('bankimport', {
  actions: html`<button type="button" class="btn btn-quiet" @click=${reviewLines}>${icon('reconcile')}Review transactions</button>
    <button type="button" class="btn btn-quiet writes" @click=${() => showContent('bank-feeds')}>${icon('link')}Connect a bank</button>
    <button type="button" class="btn btn-quiet writes" @click=${() => openModal('statementBucketModal')}>${icon('invoice')}PDF statements</button>
    <button type="button" class="btn btn-primary writes" @click=${() => openModal('bankImportModal')}>${icon('upload')}Import statement</button>`,
  body: html`<div id="unfinishedImport"></div>
    <section class="stack" aria-label="Imported statements"><div id="importHistory"></div></section>
    <section class="stack" id="mappingRulesSection" aria-label="Mapping rules"></section>`,
});
/**
 * Looks inside this section and not in the whole document. An id that isn't in the body gives null
 * in spite of the `!`, and fails where the element is first used.
 */
const part = (id: string) => section.querySelector<HTMLElement>(`#${id}`)!;

registerView('bankimport', {
  // The three requests start together and none waits for another. If one fails, the returned
  // promise rejects, but the other two still draw their own part.
  onShow: () => Promise.all([loadUnfinished(), loadImportHistory(), loadMappingRules()]),
});

/** What was read and never imported waits here, whatever closed the page. */
async function loadUnfinished(): Promise<void> {
  const place = part('unfinishedImport');
  const reading = request<{ session: ReadStatementFile | null }>('GET', '/api/bank-import/session');
  const answer = await latest(place, reading);
  // No answer and an answer without a session are different cases: the first leaves the message
  // alone, the second goes on and clears it.
  if (!answer) return;
  const { session } = answer;
  // The deletion is awaited before the session is asked for again, since the second request could
  // otherwise still find it. If the deletion fails, the message stays.
  const discard = async () => {
    await request('DELETE', '/api/bank-import/session');
    await loadUnfinished();
  };
  // Becomes null along with the session, and the drawing below then puts nothing in the place.
  const waiting = session && {
    name: session.fileInfo.filename,
    count: formatNumber(session.transactions.length, 0),
    // Going on uses the lines that came with this answer, so the file isn't read a second time.
    goOn: () => showTransactionPreview(session.transactions, session.fileInfo, false),
  };
  drawInPlace(
    place,
    waiting
      ? html`<div class="message message-info toolbar writes"><span><strong>${waiting.name}</strong> is read but not imported
          yet: ${waiting.count} lines.</span><span class="spacer"></span>
          <button type="button" class="btn btn-small" @click=${waiting.goOn}>Go on</button>
          <button type="button" class="btn btn-small btn-quiet" @click=${discard}>Discard</button></div>`
      : nothing,
  );
}

export async function loadImportHistory(): Promise<void> {
  const place = part('importHistory');
  const answer = await latest(place, request<{ history: BankImport[] }>('GET', '/api/bank-import/history'));
  // An empty history gets a hint on how to begin instead of a table with nothing but headings.
  if (answer) drawInPlace(place, answer.history.length > 0 ? historyTable(answer.history) : noImports());
}

function historyTable(history: readonly BankImport[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th class="col-date">Imported</th><th>Statement</th><th class="roomy">Account</th><th class="roomy spare">By</th>
      <th class="col-number amount">Posted</th><th class="col-number amount roomy">Waiting</th>
      <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${history.map(importRow)}</tbody></table></div>`;
}

function importRow(batch: BankImport): TemplateResult {
  const { id, batch_name: name, transactions_count: posted, waiting_count: waiting } = batch;
  // A count of 0 is shown as a dash, so that rows with something posted or waiting stand out; 12
  // is shown as a number.
  const count = (value: number) => (value > 0 ? formatNumber(value, 0) : '–');
  // `currentTarget` is read at once, while the event is being handled; the browser sets it back to
  // null afterwards, and the rollback has to wait for an answer before it touches the button.
  const rollBack = ({ currentTarget }: Event) => rollbackBankImport(id, name, currentTarget as HTMLButtonElement);
  return html`<tr><td class="date">${formatDateDisplay(batch.import_date)}</td><td class="clip" title=${name}>${name}</td>
    <td class="clip roomy" title=${batch.account_name ?? ''}>${batch.account_name}</td>
    <td class="clip roomy spare">${batch.imported_by_name}</td>
    <td class="amount">${count(posted)}</td><td class="amount roomy">${count(waiting)}</td>
    <td><button type="button" class="btn btn-small writes" aria-label="Rollback ${name}" @click=${rollBack}>Rollback</button></td></tr>`;
}

function noImports(): TemplateResult {
  return html`<div class="empty-state">${icon('bank', 'icon-large')}<strong>No statements imported yet</strong>
    <p>Download a statement from your bank as CSV, Excel, QBO, QFX or QIF, or take the PDF that it sends you.</p></div>`;
}

/**
 * What the server answers to a rollback. The whole object goes to `booksChanged`, while
 * `removedLines` takes the counts from it for the message.
 */
interface Rollback {
  /**
   * Keyed by the kind of record. A kind may be absent, which `removedLines` reads as 0.
   */
  results: Record<string, { deleted?: number } | undefined>;
  /** How many lines of the import stay. */
  kept: number;
  reopenedYears: ReopenedYear[];
}

/** Deletes what an import brought, after a question. */
export async function rollbackBankImport(batchId: number, name: string, button?: HTMLButtonElement): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Roll back the import',
    message: html`<p>Are you sure you want to rollback the bank import "${name}"?</p>
      <p>This will permanently delete all transactions imported in this batch and cannot be undone.</p>`,
    confirmText: 'Rollback',
    danger: true,
  });
  // Nothing has been changed up to here, neither on the server nor at the button.
  if (!agrees) return;
  // Disabled once the user has agreed, so that a second click can't send the same rollback while
  // the first is running. The button is optional because a caller may have none.
  if (button) Object.assign(button, { disabled: true, textContent: 'Rolling back...' });
  try {
    const answer = await changeJournal<Rollback>('delete', 'POST', `/api/rollback-import/${batchId}`, {});
    // Without an answer neither the books nor the history are refreshed; the `finally` below still
    // gives the button back.
    if (!answer) return;
    booksChanged(answer);
    // The history is loaded while the message is open, so the table behind it needn't wait until
    // the user closes it.
    await Promise.all([messageDialog('Import rolled back', removedLines(answer)), loadImportHistory()]);
  } catch (error) {
    // A failed request becomes a notice. Any other error is passed on, so that a mistake in the
    // code isn't shown as a failed rollback.
    if (!(error instanceof RequestError)) throw error;
    const reason = error.body?.message;
    showNotice(
      reason ? `Bank import rollback failed: ${reason}` : 'Error during bank import rollback. Please try again.',
      'error',
    );
  } finally {
    // Runs after success, after a missing answer and after an error alike; without it the button
    // would stay disabled wherever its row remains.
    if (button) Object.assign(button, { disabled: false, textContent: 'Rollback' });
  }
}

function removedLines({ results, kept }: Rollback): TemplateResult {
  // The four kinds are listed in this fixed order even when nothing was deleted: with 12
  // transactions and no other kind in the results, the first line is "- 0 accounts" and the last
  // "- 12 transactions".
  const removed = ['accounts', 'customers', 'vendors', 'transactions'].map(
    (kind) => `- ${results[kind]?.deleted ?? 0} ${kind}`,
  );
  // The leading empty string becomes a blank line before the sentence. With nothing kept the list
  // is empty and adds no line at all.
  const rest =
    kept > 0
      ? ['', `Still there: ${countOf(kept, 'line')}, accepted or ignored since. Undo that in the review first.`]
      : [];
  const done =
    kept > 0 ? 'Only a part of this import was rolled back.' : 'Bank import rollback completed successfully!';
  // The message is one text with line breaks, which HTML would run together without the class on
  // the span.
  return html`<span class="preformatted">${[done, '', 'Removed:', ...removed, ...rest].join('\n')}</span>`;
}

export async function loadMappingRules(): Promise<void> {
  const place = part('mappingRulesSection');
  const rules = await latest(place, request<MappingRule[]>('GET', '/api/matching-rules'));
  if (!rules) return;
  // Without rules the section is emptied, so the heading goes too when the last rule is deleted.
  drawInPlace(
    place,
    rules.length === 0
      ? nothing
      : html`<h2>Mapping rules</h2><div class="table-wrap"><table class="table">
          <thead><tr><th>Rule</th><th>Account</th><th class="col-number amount roomy">Used</th>
            <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${rules.map(ruleRow)}</tbody></table></div>`,
  );
}

function ruleRow({ id, name, account_name: account, match_count: count }: MappingRule): TemplateResult {
  // The table row and the deletion are handed to `workOnce` together. The row is found before the
  // work starts, while `currentTarget` is still set.
  const remove = ({ currentTarget }: Event) =>
    workOnce((currentTarget as HTMLElement).closest('tr')!, () => deleteMappingRule(id, name));
  return html`<tr><td class="clip" title=${name}>${name}</td><td class="clip">${account}</td>
    <td class="amount roomy">${count > 0 ? formatNumber(count, 0) : '–'}</td>
    <td class="row-actions"><button type="button" class="row-button delete writes" title="Delete" aria-label="Delete ${name}"
      @click=${remove}>${icon('delete')}</button></td></tr>`;
}

export async function deleteMappingRule(ruleId: number, name: string): Promise<void> {
  const question = `Are you sure you want to delete the rule "${name}"?`;
  const done = `Rule "${name}" deleted`;
  try {
    // A falsy result ends here without loading the rules again, as nothing in the list has to
    // change. The text for success is handed over with the call.
    if (!(await deleteRecord(`/api/matching-rules/${ruleId}`, 'rule', question, { done }))) return;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    showNotice('Failed to delete rule', 'error');
    return;
  }
  // Stands outside the `try`, so that a failure to load the list isn't reported as a failure to
  // delete the rule.
  await loadMappingRules();
}

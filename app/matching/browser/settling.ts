// How single lines leave review and come back: accepted, ignored, tied to an entry that was there already, matched anew.

import { confirmDialog } from '../../frame/browser/dialogs.ts';
import { field } from '../../frame/browser/form.ts';
import { onModalClosed } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { workOnce } from '../../frame/browser/records/table-rows.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { booksChanged, changeJournal } from '../../ledger/browser/journal/closed-year.ts';
import { confirmReconciledEdit } from '../../ledger/browser/reconciliation/reconciled-guard.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import type { BankLineInReview, ConfirmAnswer, JournalSeed, MatchingStats } from '../common/bank-review.ts';
import { assignmentsSaved } from './assigning.ts';
import { sayRefused, tryTo } from './refused.ts';
import { loadPendingTransactions, removeLine, rowOf } from './review-list.ts';
import { findLine, payeeOf } from './review-state.ts';

export type LineAction = 'accept' | 'ignore' | 'confirm';

/** What has become of a line. */
export interface Settled {
  line: BankLineInReview;
  action: LineAction;
  transactionId: number | null;
  /** Other lines that turned out to be in the books now, such as a transfer's other side. */
  relatedCount: number;
}

const path = (action: string, id?: number | string) =>
  `/api/transaction-matching/${action}${id === undefined ? '' : `/${id}`}`;

/**
 * Settles a waiting line and takes it off the list. Null when it stays: the user has been told why, or didn't want it.
 * Pressed twice, it is sent once.
 */
export async function settleLine(id: number | string, action: LineAction): Promise<Settled | null> {
  const line = findLine(id);
  const row = rowOf(Number(id));
  let settled: Settled | null = null;
  const settle = async () => {
    if (!line) return;
    await assignmentsSaved(line.id);
    settled = await { accept, ignore, confirm: confirmEntry }[action](line);
    if (settled) removeLine(line.id, action === 'ignore' ? 'ignored' : 'accepted');
  };
  await (row ? workOnce(row, settle) : settle());
  // Their stage has changed on the server.
  if ((settled as Settled | null)?.relatedCount) await loadPendingTransactions();
  return settled;
}

async function accept(line: BankLineInReview, isSure = false): Promise<Settled | null> {
  try {
    const answer = await changeJournal<ConfirmAnswer>('create', 'POST', path('confirm'), {
      pending_transaction_ids: [line.id],
      action: 'accept',
      ...(isSure && { accept_duplicate: true }),
    });
    if (!answer) return null;
    const [refusal] = answer.errors;
    if (refusal?.duplicate) return (await isWantedTwice(refusal.error)) ? accept(line, true) : null;
    if (refusal) {
      showNotice(`Accept failed: ${answer.errors.map(({ error }) => error).join(', ')}`, 'error');
      await loadPendingTransactions();
      return null;
    }
    booksChanged(answer);
    const transactionId = answer.lines[0]?.transaction_id ?? null;
    return { line, action: 'accept', transactionId, relatedCount: answer.detection?.matchesFound ?? 0 };
  } catch (error) {
    showFailure(error, isAboutLock(error) ? '' : 'Failed to accept: ');
    return null;
  }
}

/** The sentence about locked books says all. */
export const isAboutLock = (error: unknown): boolean => error instanceof Error && /lock date/i.test(error.message);

const isWantedTwice = (sentence: string) =>
  confirmDialog({ title: 'Is this line there twice?', message: sentence, confirmText: 'Accept', unasked: true });

async function ignore(line: BankLineInReview): Promise<Settled | null> {
  try {
    const body = { pending_transaction_ids: [line.id], action: 'ignore' };
    const answer = await request<ConfirmAnswer>('POST', path('confirm'), body);
    if (answer.confirmed > 0) return { line, action: 'ignore', transactionId: null, relatedCount: 0 };
    showNotice(answer.errors[0]!.error, 'info');
    await loadPendingTransactions();
  } catch (error) {
    sayRefused(error, 'Failed to ignore transaction');
  }
  return null;
}

/** The line is the entry that was found. What its row says beyond that changes the line, never the entry. */
async function confirmEntry(line: BankLineInReview): Promise<Settled | null> {
  const [type, payeeId] = payeeOf(line).split(':');
  const correction = {
    ...(line.assigned_account_id && { update_account_id: line.assigned_account_id }),
    ...(payeeId && { update_entity_type: type, update_entity_id: Number(payeeId) }),
  };
  if (!(await answerQuestion(line, { action: 'confirm', ...correction }))) return null;
  const transactionId = line.matched_existing_transaction?.transaction_id ?? null;
  return { line, action: 'confirm', transactionId, relatedCount: 0 };
}

async function answerQuestion(line: BankLineInReview, answer: object): Promise<boolean> {
  try {
    await request('POST', path('confirm-existing', line.id), answer);
    return true;
  } catch (error) {
    if (!(await isOutOfDate(error, 'Your list changed — refreshed.'))) showFailure(error, 'Failed to process: ');
    return false;
  }
}

/** Somebody else has handled the line, which is no failure: the list is read anew. */
async function isOutOfDate(error: unknown, sentence: string): Promise<boolean> {
  if (!(error instanceof RequestError && error.body?.refresh)) return false;
  showNotice(error.message || sentence, 'info');
  await loadPendingTransactions();
  return true;
}

export async function acceptTransaction(id: number | string): Promise<void> {
  const settled = await settleLine(id, 'accept');
  if (settled) showNotice(`Transaction accepted!${relatedSentence(settled)}`, 'success');
}

export function relatedSentence({ relatedCount }: Settled): string {
  return relatedCount > 0 ? ` ${relatedCount} related transaction(s) now flagged as potential duplicates.` : '';
}

export async function ignoreTransaction(id: number | string): Promise<void> {
  if (await settleLine(id, 'ignore')) showNotice('Transaction ignored', 'info');
}

/** Answers whether a line is the entry that was found for it. */
export async function confirmExistingMatch(id: number | string, answer: 'confirm' | 'reject'): Promise<void> {
  const line = findLine(id);
  if (!line) return;
  if (answer === 'confirm') {
    if (await settleLine(id, 'confirm'))
      showNotice('Transaction confirmed as existing - removed from import queue', 'success');
  } else if (await answerQuestion(line, { action: 'reject' })) {
    showNotice('Transaction moved to Review queue for categorization', 'info');
    await loadPendingTransactions();
  }
}

/** Brings a line back to review, with the entry that was written for it gone. False when the user would rather not. */
export async function takeBack({ line, action, transactionId }: Omit<Settled, 'relatedCount'>): Promise<boolean> {
  // An entry that was there before the line stays.
  if (action === 'accept' && !(await confirmReconciledEdit(transactionId, 'delete'))) return false;
  const answer = await changeJournal<{ reopenedYears: ReopenedYear[] }>('delete', 'POST', path('undo', line.id));
  if (!answer) return false;
  if (action === 'accept') booksChanged(answer);
  return true;
}

export async function undoAcceptTransaction(id: number | string): Promise<void> {
  const line = findLine(id);
  if (!line) return;
  const question = {
    title: 'Undo',
    message: line.owns_entry
      ? 'This will delete the imported journal entry and move the transaction back to pending. Continue?'
      : 'This will move the transaction back to pending. The journal entry stays. Continue?',
    confirmText: 'Undo',
  };
  if (!(await confirmDialog(question))) return;
  const action = line.owns_entry ? 'accept' : 'confirm';
  await undo(line, action, 'Transaction undone - moved back to pending');
}

export async function undoIgnoreTransaction(id: number | string): Promise<void> {
  const line = findLine(id);
  if (line) await undo(line, 'ignore', 'Transaction restored to pending');
}

async function undo(line: BankLineInReview, action: LineAction, sentence: string): Promise<void> {
  await workOnce(rowOf(line.id) ?? document.body, async () => {
    try {
      if (!(await takeBack({ line, action, transactionId: line.imported_transaction_id }))) return;
      removeLine(line.id, 'all');
      showNotice(sentence, 'success');
      // A transfer's other side has come back with it.
      if (action === 'accept') await loadPendingTransactions();
    } catch (error) {
      showFailure(error, 'Failed to undo: ');
    }
  });
}

export const sumOfStats = (stats: MatchingStats): number =>
  stats.duplicates + stats.rule_matches + stats.invoice_matches + stats.bill_matches + stats.suggestions;

/** Forgets what a line was assigned, and matches it again. */
export async function rematchTransaction(id: number | string): Promise<void> {
  showNotice('Clearing and re-matching...', 'info');
  try {
    await request('POST', path('rematch', id));
    const body = { pending_transaction_ids: [Number(id)] };
    const { stats } = await request<{ stats: MatchingStats }>('POST', path('run-matching'), body);
    if (sumOfStats(stats) > 0) showNotice('Re-matched successfully!', 'success');
    else showNotice('No match found - please assign manually', 'info');
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    showNotice('Failed to re-match transaction', 'error');
    return;
  }
  await loadPendingTransactions();
}

const journalModal = 'generalJournalModal';

/** Opens the general journal with the bank's side of the line filled in. Saving the entry accepts the line. */
export async function openJournalEntryFromBankLine(id: number | string): Promise<void> {
  await assignmentsSaved(Number(id));
  let seed: JournalSeed;
  try {
    seed = await request<JournalSeed>('GET', path('journal-seed', id));
  } catch (error) {
    if (!(await isOutOfDate(error, ''))) showFailure(error, '', 'Could not open this line as a journal entry');
    return;
  }
  await tryTo('Error opening journal entry', async () => {
    const form = await import('../../ledger/browser/journal/journal-form.ts');
    if (!(await form.openGeneralJournalModal())) return;
    // First of all: whatever is missing in the form then, saving it settles the line.
    document.getElementById(journalModal)!.dataset.pendingBankTxId = String(id);
    await fillJournal(seed, form.loadJournalEntities);
    form.updateJournalTotals();
    showNotice(`Seeded from ${seed.bank_account_name} — add the offsetting lines to balance it.`, 'info');
  });
}

async function fillJournal(seed: JournalSeed, loadJournalEntities: () => Promise<void>): Promise<void> {
  if (seed.date) field('journalDate').value = seed.date.split('T')[0]!;
  field('journalDescription').value = seed.description ?? '';
  field('journalReference').value = seed.reference ?? '';
  if (seed.entity_type && seed.entity_id) {
    field('journalEntityType').value = seed.entity_type;
    await loadJournalEntities();
    field('journalEntityId').value = String(seed.entity_id);
  }
  const line = document.querySelector('#journalEntriesContainer .journal-line')!;
  const fill = (name: string, value: string) => {
    line.querySelector<HTMLInputElement>(`.journal-${name}`)!.value = value;
  };
  fill('account', String(seed.bank_account_id));
  fill(seed.bank_side, seed.amount.toFixed(2));
  fill('memo', seed.description ?? '');
}

// Once the entry is saved, its line is no longer waiting.
onModalClosed((modal) => {
  if (modal.id === journalModal && modal.dataset.pendingBankTxId) void loadPendingTransactions();
});

// What the session on screen comes to: its lines and the balance of the books, and how far they are from the statement.
import { draw } from '../../frame/browser/draw.ts';
import { leadingAmount } from '../../frame/browser/figures.ts';
import { field } from '../../frame/browser/form.ts';
import { formatNumber } from '../../frame/browser/format.ts';
import { latest } from '../../frame/browser/latest.ts';
import { request } from '../../frame/browser/request.ts';
import { showContent } from '../../frame/browser/view.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import type { OpenLine } from '../common/sessions.ts';
import { findAgain } from './find-lines.ts';
import { displayUnreconciledTransactions, shownLines } from './line-columns.ts';
import { isOpen, sumCents } from './session-lines.ts';
import { formatReconBalance, reconciling, reconSign, tellFailure } from './session-state.ts';

/** Debits less credits of all that the books have on the account. */
let bookCents = 0;

/** Reads the account's lines and its balance anew. */
export async function loadUnreconciledTransactions(): Promise<void> {
  // Reads the lines and the book balance together, since the cleared balance is worked out from
  // both and would be wrong with one older than the other.
  const { account, session } = reconciling;
  if (!account) return showContent('reconciliation');
  const path = `/api/bank-accounts/${account.id}/unreconciled-transactions`;
  try {
    const reading = Promise.all([
      request<OpenLine[]>('GET', session ? `${path}?sessionId=${session.sessionId}` : path),
      request<{ calculated_balance: string }>('GET', `/api/accounts/${account.id}`),
    ]);
    const answers = await latest(loadUnreconciledTransactions, reading);
    // Two reasons to drop an answer: a later call has overtaken it, or the user has moved to
    // another account while it was on its way.
    if (!answers || reconciling.account !== account) return;
    const [lines, { calculated_balance: balance }] = answers;
    reconciling.lines = lines;
    bookCents = toCents(balance) ?? 0;
    // Lines and balance are both in place before anything is drawn. The search is then repeated on
    // the new lines, and the figures come last.
    displayUnreconciledTransactions();
    findAgain();
    updateReconciliationStats();
  } catch (error) {
    tellFailure(error, ['Failed to load transactions: ', 'Error loading transactions: ']);
  }
}

/** Statement less what is cleared: what earlier sessions have reconciled, and what is ticked now. */
function differenceCents(): number {
  return (toCents(reconciling.session?.statementBalance) ?? 0) - clearedCents();
}

/**
 * Works backwards from the books: what is not open must be cleared. With 1,000.00 in the books and
 * open lines of -200.00 and 50.00, it is 1,000.00 - (-150.00) = 1,150.00. Lines hidden from view
 * count as well.
 */
const clearedCents = (): number => bookCents - sumCents(reconciling.lines.filter(isOpen));

export function updateReconciliationStats(): void {
  const { account, session } = reconciling;
  // Without a session there is no statement to compare with, and the figures are left as they are.
  if (!session) return;
  const difference = differenceCents();
  const amounts = {
    statementBalance: toCents(session.statementBalance) ?? 0,
    reconciledBalance: clearedCents(),
    balanceDifference: difference,
  };
  // The keys of `amounts` are the ids of the elements. `reconSign` turns the sign for display
  // only; the comparison below uses the amount as reckoned.
  for (const [id, cents] of Object.entries(amounts))
    draw(document.getElementById(id)!, leadingAmount(centsToDecimal(reconSign(account) * cents)));
  document.getElementById('bookBalance')!.textContent = formatReconBalance(centsToDecimal(bookCents));
  const box = document.getElementById('reconDiffPill')!;
  box.classList.toggle('balanced', difference === 0);
  box.title =
    difference === 0 ? 'Balanced — ready to complete' : 'Difference between the statement and what you have ticked';
  // Cents are whole numbers, so the test for zero is exact and one cent keeps the button off.
  completeButton().disabled = difference !== 0;
  showProgress();
}

/**
 * Counts the lines that are shown, unlike the difference, which takes in all of them. Hiding later
 * lines can therefore turn "3 of 42" into "3 of 41" without moving the balance.
 */
export function showProgress(): void {
  const lines = shownLines();
  const open = lines.filter(isOpen).length;
  const ticked = lines.length - open;
  const bar = document.getElementById('reconciliationProgress') as HTMLProgressElement;
  // A progress bar cannot have a maximum of zero, so an empty list gives 0 of 1.
  bar.max = Math.max(lines.length, 1);
  bar.value = ticked;
  const counts = [ticked, lines.length, open].map((count) => formatNumber(count, 0));
  document.getElementById('reconciliationCount')!.textContent =
    `${counts[0]} of ${counts[1]} ticked, ${counts[2]} left`;
  const all = field('selectAllReconciliationTransactions');
  // An empty list has no open lines either, but must not look fully ticked. With 2 of 42 ticked
  // the box shows its state in between.
  all.checked = lines.length > 0 && open === 0;
  all.indeterminate = ticked > 0 && open > 0;
}

const completeButton = () => document.getElementById('completeReconciliation') as HTMLButtonElement;

// What was chosen for one line is offered for the merchant's other lines, and for all that will come.
import { accountLabel } from '../../frame/browser/inputs/account-order.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { batchesOf } from '../../frame/common/batches.ts';
import { countOf } from '../../frame/common/words.ts';
import type { BankLineInReview } from '../common/bank-review.ts';
import { merchantKey } from '../common/merchants.ts';
import { type Assignment, assignLine } from './assigning.ts';
import { redrawLines } from './review-list.ts';
import { findLine, isPending, matchingState, payeeOf, review } from './review-state.ts';
import { payeeName } from './row-pickers.ts';

const atOnce = 5;

/** Thousands of lines are compared at each choice. */
const keys = new WeakMap<BankLineInReview, string>();

function keyOf(line: BankLineInReview): string {
  const key = keys.get(line) ?? merchantKey(line);
  keys.set(line, key);
  return key;
}

/** Waiting lines of the same merchant and the same direction that would get something else by it. */
export function similarTo(line: BankLineInReview): BankLineInReview[] {
  const key = keyOf(line);
  if (!key) return [];
  const [account, payee, isOut] = [line.assigned_account_id, payeeOf(line), Number(line.source_amount) < 0];
  return matchingState.transactions.filter(
    (other) =>
      other !== line &&
      isPending(other) &&
      other.match_stage !== 'matches_existing' &&
      Number(other.source_amount) < 0 === isOut &&
      ((account !== null && other.assigned_account_id !== account) || (payee !== '' && payeeOf(other) !== payee)) &&
      keyOf(other) === key,
  );
}

/** 'Rent · Wharf Properties' */
export function describeChoice(line: BankLineInReview): string {
  const account = accountList.current().find(({ id }) => id === line.assigned_account_id);
  const payee = payeeOf(line);
  return [account && accountLabel(account), payee && payeeName(payee)].filter(Boolean).join(' · ');
}

export async function applySimilar(id: number | string): Promise<void> {
  const line = findLine(id);
  if (!line) return;
  const payee = { assigned_vendor_id: line.assigned_vendor_id, assigned_customer_id: line.assigned_customer_id };
  const assignment: Assignment = {
    ...(line.assigned_account_id !== null && { assigned_account_id: line.assigned_account_id }),
    ...(payeeOf(line) && payee),
  };
  const lines = similarTo(line);
  review.offeredId = null;
  redrawLines();
  const doneCount = await assignAll(lines, assignment);
  const done = `Applied to ${countOf(doneCount, 'line')}`;
  if (doneCount === lines.length) showNotice(done, 'success');
  else showNotice(`Applied to ${doneCount} lines; ${lines.length - doneCount} could not be updated`, 'warning');
}

/** Answers how many lines took it. */
export async function assignAll(lines: readonly BankLineInReview[], assignment: Assignment): Promise<number> {
  let doneCount = 0;
  for (const group of batchesOf(lines, atOnce)) {
    const answers = await Promise.all(group.map((line) => assignLine(line, assignment)));
    doneCount += answers.filter(Boolean).length;
  }
  return doneCount;
}

/** Opens the form for a rule that knows the merchant's future lines, too. */
export async function alwaysRule(id: number | string): Promise<void> {
  const { openCreateRuleModal } = await import('./rules/rule-form.ts');
  if (findLine(id)) await openCreateRuleModal(id);
}

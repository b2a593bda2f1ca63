// A deal's way from contract to check. Closing posts the commission and who gets which part; the check clears the receivable, and
// what it was less or more is settled by itself. These entries belong to the deal, so the last step is taken back here and
// nowhere else.
import { readCents } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readDay, readId } from '../../../frame/server/routes.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { requireOperatingAccount } from '../../../law/server/trust/invoice-payments.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { voidEntry } from '../../../ledger/server/journal/void.ts';
import { refuseIfReconciled } from '../../../ledger/server/reconciliation/reconciled-lock.ts';
import { type DealStep, type ReceivedCommission, splitCents } from '../../common/deals.ts';
import { ensureReAccounts } from '../re-accounts.ts';
import { type DealRow, holdDeal, openCommissionSql } from './deals.ts';

/**
 * Goes into the header of each entry posted here and is handed to `voidEntry` when a step is taken
 * back, so both sides have to name the same owner.
 */
const ownerOf = (deal: DealRow) => ({ type: 'deal', id: deal.id });
/**
 * More than a label: `readBooked` finds the commission lines of a closing by exactly this text. If
 * the wording changed, deals closed before the change would no longer match.
 */
const commissionMemo = (deal: DealRow) => `Commission - ${deal.deal_number}`;

/**
 * Takes a pending deal to closed. All checks come before the posting, and the deal is written last
 * because it has to store the id of the new entry.
 */
export async function closeDeal(client: Transaction, author: Author, id: number, body: unknown): Promise<DealStep> {
  const deal = await holdDeal(client, author.companyId, id);
  if (deal.status !== 'pending') {
    const state = deal.status === 'closed' ? 'is closed already' : 'fell through';
    throw new Refusal(422, `Deal ${deal.deal_number} ${state}.`);
  }
  const closed_date = readDay(fieldsOf(body).closed_date) ?? todayLocal();
  // For a price of 400000 at 3 percent, a referral fee of 1000 and an agent split of 60 percent,
  // gross is 12000, the agent gets 60 percent of 11000 = 6600, and 4400 is left as net.
  const { gross, referral, agentShare, net } = splitCents(deal);
  // Gross is null when the deal has neither a gross commission nor both price and rate.
  if (gross === null || gross <= 0)
    throw new Refusal(422, 'This deal has no commission yet. Enter sale price and rate, or the gross commission.');
  // Once gross is known, net is too, hence the `!`. The agent share is tested as well because it
  // turns negative when the referral exceeds the commission: gross 1000, referral 1200 and a split
  // of 50 percent make it -100.
  if (referral < 0 || agentShare < 0 || net! < 0)
    throw new Refusal(422, 'Referral and agent share come to more than the commission. Correct the deal first.');
  const accounts = await ensureReAccounts(client, author.companyId);
  // Gives a debit and a credit of the same amount, so every pair balances by itself. An amount of
  // 0 gives no lines, so a deal without agent share or referral fee posts just the commission.
  const pair = (debit: number, credit: number, cents: number, memo: string): EntryLine[] =>
    cents === 0
      ? []
      : [
          { account_id: debit, debit: centsToDecimal(cents), memo },
          { account_id: credit, credit: centsToDecimal(cents), memo },
        ];
  // With the figures above, this books 12000 from receivable to income, then 6600 and 1000 as
  // expenses against payable. The net of 4400 gets no line of its own; it is what income leaves
  // after both expenses.
  const posted = await post(client, author, deal, {
    ...{ date: closed_date, type: 'Commission Closing', what: 'Commission earned' },
    lines: [
      ...pair(accounts.receivable, accounts.income, gross, commissionMemo(deal)),
      ...pair(accounts.agent_expense, accounts.payable, agentShare, `Agent share - ${deal.deal_number}`),
      ...pair(accounts.referral_expense, accounts.payable, referral, `Referral fee - ${deal.deal_number}`),
    ],
  });
  // Fixes the commission as an amount, since the receipt and the open difference are measured
  // against it from now on. The earlier value, null if price and rate counted, is kept aside so
  // that `reopenDeal` can put it back.
  await change(client, author, deal, `closed: commission $${centsToDecimal(gross)}`, {
    ...{ status: 'closed', closed_date, closing_transaction_id: posted.id },
    ...{ gross_commission: centsToDecimal(gross), gross_before_closing: deal.gross_commission },
  });
  return { id, success: true, transaction_id: posted.id, reopenedYears: posted.reopenedYears };
}

/** The accounts on which the closing has booked the commission. They may be called otherwise by now. */
async function readBooked(client: Transaction, deal: DealRow): Promise<{ receivable: number; income: number }> {
  // The agent and referral lines carry other memos, so only the commission pair matches, and each
  // `max` picks the account of its one line. An aggregate without grouping returns exactly one
  // row, even if nothing matches.
  const { rows } = await client.query<{ receivable: number; income: number }>(
    `SELECT max(account_id) FILTER (WHERE debit > 0) AS receivable, max(account_id) FILTER (WHERE credit > 0) AS income
     FROM transaction_entries WHERE transaction_id = $1 AND memo = $2`,
    [deal.closing_transaction_id, commissionMemo(deal)],
  );
  return rows[0]!;
}

/**
 * Books the check against the receivable. The amount may differ from the commission; the rest
 * stays open until `settleDifference` is called.
 */
export async function receiveCommission(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<ReceivedCommission> {
  const fields = fieldsOf(body);
  if (isEmptyField(fields.deposit_account_id)) throw badRequest('deposit_account_id is required');
  const deal = await holdDeal(client, author.companyId, id);
  if (deal.status !== 'closed') throw new Refusal(422, 'Close the deal first — the receivable posts at closing.');
  if (deal.commission_received_transaction_id !== null)
    throw new Refusal(422, 'Commission was already received on this deal.');
  // Without an amount the check is taken to cover the whole commission, which the closing has
  // written into the deal.
  const cents = isEmptyField(fields.amount) ? toCents(deal.gross_commission) : readCents(fields.amount);
  if (cents === null || cents <= 0) throw badRequest('amount must be positive');
  const date = readDay(fields.receipt_date) ?? todayLocal();
  const depositId = await requireOperatingAccount(client, author.companyId, fields.deposit_account_id);
  // The credit has to go to the very account that the closing debited, or the receivable would not
  // be cleared.
  const { receivable } = await readBooked(client, deal);
  const amount = centsToDecimal(cents);
  const posted = await post(client, author, deal, {
    ...{ date, type: 'Commission Receipt', what: 'Commission received' },
    lines: [
      { account_id: depositId, debit: amount, memo: `Commission check - ${deal.deal_number}` },
      { account_id: receivable, credit: amount, memo: `Clear receivable - ${deal.deal_number}` },
    ],
  });
  await updateRow(client, 're_deals', author.companyId, id, {
    ...{ commission_received_transaction_id: posted.id, commission_received_date: date, updated_at: new Date() },
  });
  const summary = `Commission received on ${deal.deal_number}: $${amount}`;
  auditChange(client, author.companyId, author.actor, 're_deal', id, 'update', summary);
  // On a commission of 12000, a check of 11900 returns 100 as open, and a check of 12050 returns
  // -50.
  return {
    ...{ id, success: true, transaction_id: posted.id, reopenedYears: posted.reopenedYears },
    commission_open: centsToNumber(toCents(deal.gross_commission)! - cents),
  };
}

/** Nothing more will come for the deal: what the check lacks lowers the income, what it was more adds to it. */
export async function settleDifference(client: Transaction, author: Author, id: number): Promise<DealStep> {
  const deal = await holdDeal(client, author.companyId, id);
  // The difference is worked out anew from the posted receipt, not taken from the caller. It is 0
  // before any check has come and after a settlement, so the test below refuses those cases too.
  // `holdDeal` has already looked the deal up within the company.
  const { rows } = await client.query<{ open: string }>(
    `SELECT ${openCommissionSql} AS open FROM re_deals deal WHERE id = $1`,
    [id],
  );
  const cents = toCents(rows[0]!.open)!;
  if (cents === 0) throw new Refusal(422, 'The commission of this deal has no difference to settle.');
  const { receivable, income } = await readBooked(client, deal);
  const amount = centsToDecimal(Math.abs(cents));
  const memo = `Difference to the check - ${deal.deal_number}`;
  // The sign decides the direction. With 100 open, income is debited and the receivable credited
  // by 100; with -50, the receivable is debited and income credited by 50. Either way the
  // receivable comes to zero for this deal.
  const posted = await post(client, author, deal, {
    ...{ date: todayLocal(), type: 'Commission Difference', what: 'Commission difference' },
    lines: [
      { account_id: cents > 0 ? income : receivable, debit: amount, memo },
      { account_id: cents > 0 ? receivable : income, credit: amount, memo },
    ],
  });
  const done = `settled: the check was $${amount} ${cents > 0 ? 'less' : 'more'} than the commission`;
  await change(client, author, deal, done, { difference_transaction_id: posted.id });
  return { id, success: true, transaction_id: posted.id, reopenedYears: posted.reopenedYears };
}

interface DealEntry {
  date: string;
  type: string;
  what: string;
  lines: EntryLine[];
}

/**
 * The one way in which closing, receipt and difference reach the journal, so all three carry the
 * deal's number as reference and the deal as owner.
 */
function post(
  client: Transaction,
  { companyId, userId }: Author,
  deal: DealRow,
  { date, type, what, lines }: DealEntry,
) {
  return postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: date,
      description: `${what}: ${deal.property_address} (${deal.deal_number})`,
      reference_number: deal.deal_number,
      transaction_type: type,
      owner: ownerOf(deal),
    },
    lines,
  });
}

/**
 * Writes a step into the deal and into the audit trail. `done` completes a sentence that begins
 * with the deal's number, as in "Deal RE-2025-0001 reopened".
 */
async function change(
  client: Transaction,
  { companyId, actor }: Author,
  deal: DealRow,
  done: string,
  columns: Record<string, unknown>,
): Promise<void> {
  await updateRow(client, 're_deals', companyId, deal.id, { ...columns, updated_at: new Date() });
  auditChange(client, companyId, actor, 're_deal', deal.id, 'update', `Deal ${deal.deal_number} ${done}`);
}

/** What each step has written into the deal, the last one first. Without its closing, the deal's price counts again. */
const stepsBack = (deal: DealRow) => [
  {
    ...{ entryId: deal.difference_transaction_id, done: 'has its difference open again' },
    columns: { difference_transaction_id: null },
  },
  {
    ...{ entryId: deal.commission_received_transaction_id, done: 'has its commission receipt taken back' },
    columns: { commission_received_transaction_id: null, commission_received_date: null },
  },
  {
    ...{ entryId: deal.closing_transaction_id, done: 'reopened' },
    columns: {
      ...{ status: 'pending', closed_date: null, closing_transaction_id: null },
      ...{ gross_commission: deal.gross_before_closing, gross_before_closing: null },
    },
  },
];

/** Takes the last step back. Whoever names its entry takes no other one back, should a colleague have been quicker. */
export async function reopenDeal(client: Transaction, author: Author, id: number, body: unknown): Promise<DealStep> {
  const { companyId, userId } = author;
  const deal = await holdDeal(client, companyId, id);
  // The steps are listed newest first, so the first one with an entry is the last one done. A
  // closed deal whose check was received loses only the receipt and stays closed; a second call
  // then undoes the closing.
  const last = stepsBack(deal).find(({ entryId }) => entryId !== null);
  if (!last?.entryId) throw new Refusal(422, 'Only closed deals can be reopened.');
  const { transaction_id } = fieldsOf(body);
  // The entry's id is optional. If it is given and another step is now the last, the call ends in
  // a conflict instead of undoing a step the caller didn't mean.
  if (!isEmptyField(transaction_id) && readId(transaction_id) !== last.entryId)
    throw new Refusal(409, 'This step was taken back already.');
  await refuseIfReconciled(client, companyId, last.entryId, 'Cannot take this back');
  // The returned `transaction_id` is that of the reversal, not of the entry taken back.
  const { reversalId, reopenedYears } = await voidEntry(client, companyId, userId, last.entryId, ownerOf(deal));
  // Clearing the step's id is what makes the step before it the next to be taken back.
  await change(client, author, deal, last.done, last.columns);
  return { id, success: true, transaction_id: reversalId, reopenedYears };
}

/**
 * Only closed deals are refused, as they have a posted commission. Nothing is posted here, and
 * `closeDeal` won't accept the deal afterwards.
 */
export async function letFallThrough(client: Transaction, author: Author, id: number) {
  const deal = await holdDeal(client, author.companyId, id);
  if (deal.status === 'closed') throw new Refusal(422, 'Deal already closed — cannot mark fell-through.');
  await change(client, author, deal, 'fell through', { status: 'fell_through' });
  // The trust balance isn't looked up: the hint is given whenever the deal has a customer.
  const hint = 'If earnest money is held in trust, refund it from the Deposits tab.';
  return { success: true, hint: deal.customer_id === null ? null : hint };
}

// What a statement shows and the books don't: a charge, or interest. It is posted while the session is open and counts
// as ticked there at once.
import { readAmount, readDate, readText } from '../../frame/common/body-columns.ts';
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import type { Author } from '../../frame/server/audit.ts';
import type { Transaction } from '../../frame/server/database.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import { requireOwn } from '../../frame/server/rows.ts';
import { postEntry } from '../../ledger/server/journal/journal.ts';
import type { PostedEntry } from '../../ledger/server/journal/posting.ts';
import { type AdjustmentType, adjustmentTypes } from '../common/adjustment-types.ts';
import { holdOpenSession } from './sessions.ts';

/**
 * Everything that can be refused by this function's own checks is refused before the entry is
 * posted. Entry and tick share the caller's transaction, so neither stays without the other.
 */
export async function postAdjustment(
  client: Transaction,
  { companyId, userId }: Author,
  body: unknown,
): Promise<PostedEntry> {
  const { type, date, cents, description, sessionId, accountId, offsetId } = readAdjustment(body);
  const session = await holdOpenSession(client, companyId, sessionId);
  if (!session || session.account_id !== accountId)
    throw notFound('This account has no open reconciliation session with that number.');
  // The query behind this asks by account number alone and its refusal names the account, so it
  // must come after the account has been tied to a session of this company.
  await refuseTrustAccount(client, accountId);
  await requireOwn(client, companyId, { accounts: [offsetId] });
  const amount = centsToDecimal(cents);
  // A fee of 25 on a card debits the expense account and credits the card, which moves the card's
  // balance by -25. Interest earned goes the other way round.
  const [debited, credited] = type.isMoneyIn ? [accountId, offsetId] : [offsetId, accountId];
  const posted = await postEntry(client, {
    companyId,
    userId,
    header: { transaction_date: date, description, transaction_type: type.entryType },
    lines: [
      { account_id: debited, debit: amount, memo: description },
      { account_id: credited, credit: amount, memo: description },
    ],
  });
  // Only the line on the reconciled account is ticked; the offset line stays open. State 1 leaves
  // the last step to the completion of the session, whose number the batch id carries.
  await client.query(
    `UPDATE transaction_entries SET is_reconciled = 1, reconciled_date = $3, reconciliation_batch_id = $4
     WHERE transaction_id = $1 AND account_id = $2`,
    [posted.id, accountId, todayLocal(), `session_${session.id}_${Date.now()}`],
  );
  return posted;
}

/** Each cent there belongs to a client, also what the bank adds or takes. */
async function refuseTrustAccount(client: Transaction, accountId: number): Promise<void> {
  const { rows } = await client.query<{ account_name: string }>(
    'SELECT account_name FROM accounts WHERE id = $1 AND is_trust_account',
    [accountId],
  );
  if (rows[0])
    throw badRequest(
      `"${rows[0].account_name}" holds clients' money. Record the bank's charge or interest on the Trust Account tab of Law Firm or the Escrow & Deposits tab of Real Estate, for a client that stands for the firm or the bar's foundation. Then it can be ticked here.`,
    );
}

function readAdjustment(body: unknown) {
  const { adjustmentType, transactionDate, amount, description, ...ids } = fieldsOf(body);
  // Own keys only: "toString" is inherited by every plain object and would get past a test with
  // "in". This check is also what makes the cast further down hold.
  if (!Object.hasOwn(adjustmentTypes, String(adjustmentType)))
    throw badRequest(`The kind of adjustment must be one of ${Object.keys(adjustmentTypes).join(', ')}.`);
  const date = readDate(transactionDate);
  if (date === null) throw badRequest('The date of the adjustment is missing.');
  const cents = readAmount(amount);
  if (cents === null) throw badRequest('The amount of the adjustment must be above 0.');
  // Ids may come as text, as from a select box. Whatever yields no id is falsy and is refused
  // below.
  const [sessionId, accountId, offsetId] = [ids.sessionId, ids.bankAccountId, ids.offsetAccountId].map(readId);
  if (!sessionId || !accountId) throw badRequest('The reconciliation session and its account are required.');
  if (!offsetId) throw badRequest('Choose the income or expense account.');
  // With one account on both sides the entry would come to nothing, and the update that ticks by
  // account would hit both lines.
  if (offsetId === accountId) throw badRequest('The other account must not be the one that is reconciled.');
  const type = adjustmentTypes[adjustmentType as AdjustmentType];
  return { type, date, cents, sessionId, accountId, offsetId, description: readText(description) ?? 'Bank adjustment' };
}

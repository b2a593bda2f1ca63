// New lines and balances of accounts that are linked through Stripe.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { fromMinorUnits } from '../../../receivables/server/gateways/minor-units.ts';
import { type FeedBalance, type FeedRefresh, nameOfFeed } from '../../common/bank-feeds.ts';
import type { BankLine } from '../../common/bank-lines.ts';
import { matchNewLines } from '../staging/new-lines.ts';
import { withdrawLines } from '../staging/remove-lines.ts';
import { type StagedLines, stageBankLines } from '../staging/stage-lines.ts';
import { findStripeAccount, releaseInactiveFCSlots, type StripeFeed } from './stripe-accounts.ts';
import { callAdminFCProxy, type ProxyFailure, refusalOfProxy } from './stripe-proxy.ts';

type Refresher = Pick<Author, 'companyId' | 'userId'>;

/** An account without a ledger account stages nothing, and loses nothing by it. */
export async function refreshTransactions({ companyId, userId }: Refresher, id: number): Promise<FeedRefresh> {
  // The feed is read once, and its refresh position and ledger account are compared again inside
  // the transaction. The slow calls to the bank happen in between, while no transaction is open.
  const feed = await findStripeAccount(companyId, id);
  const { lines, withdrawnIds, refreshId } = await readTransactions(companyId, feed);
  const { stagedIds, stagedCount, duplicateCount } = await transaction(async (client): Promise<StagedLines> => {
    const nothing = { stagedIds: [], stagedCount: 0, duplicateCount: 0 };
    // Where another window was faster, or the mapping changed, the next refresh reads the same again.
    const { rowCount } = await client.query(
      `UPDATE stripe_fc_accounts SET last_transaction_refresh_at = now(), last_synced_at = now(), status = 'active',
         last_refresh_id = CASE WHEN linked_account_id IS NULL THEN last_refresh_id ELSE $4 END
       WHERE id = $1 AND last_refresh_id IS NOT DISTINCT FROM $2 AND linked_account_id IS NOT DISTINCT FROM $3`,
      [feed.id, feed.last_refresh_id, feed.linked_account_id, refreshId],
    );
    // No row matched, so the position or the mapping is no longer what was read above. If two
    // windows both start from position A and the first moves it to B, the second finds B and
    // stages nothing. IS NOT DISTINCT FROM lets null equal null, which a first refresh needs.
    if (rowCount === 0) return nothing;
    await noteRefresh(client, { companyId, userId }, feed.id, 'transactions');
    // The CASE above left the position of such a feed where it was, so once a ledger account is
    // chosen the next refresh reads these lines again.
    if (feed.linked_account_id === null) return nothing;
    // Withdrawing and staging share the transaction that moved the position. If either fails, the
    // position falls back too and the same changes are read next time.
    await withdrawLines(client, companyId, feed.stripe_account_id, withdrawnIds);
    const source = {
      accountId: feed.stripe_account_id,
      accountName: nameOfFeed(feed),
      ledgerAccountId: feed.linked_account_id,
    };
    return stageBankLines(client, companyId, { type: 'stripe', ...source }, lines);
  });
  // Matching starts after the lines are committed, so a failure here does not undo the staging.
  // When nothing was staged it gets an empty list.
  const matchStats = await matchNewLines(companyId, userId, stagedIds);
  return { staged: stagedCount, stagedCount, duplicateCount, matchStats };
}

export async function refreshBalance(author: Refresher, id: number): Promise<FeedBalance & { success: true }> {
  const feed = await findStripeAccount(author.companyId, id);
  const fields = { stripe_account_id: feed.stripe_account_id };
  const result = await callAdminFCProxy('/api/stripe-fc/refresh-balance', fields, 30_000);
  if (!result.success) throw await refusalOfRefresh(author.companyId, feed, result);
  const balance = fieldsOf(result.data.balance);
  // Either amount may be null by itself. The currency below comes from the current balance alone,
  // so it is null whenever that is missing, even if an available amount is there.
  const [current, available] = [firstAmount(balance.current), firstAmount(fieldsOf(balance.cash).available)];
  const currency = current?.currency.toUpperCase() ?? null;
  // Each amount is an object or null, so a balance of 0 cents passes the && and is stored as zero,
  // while a missing one stays null.
  const amounts = [current, available].map((amount) => amount && centsToDecimal(amount.cents));
  await transaction(async (client) => {
    await client.query(
      `UPDATE stripe_fc_accounts SET current_balance = $2, available_balance = $3, balance_currency = $4,
         balance_refreshed_at = now() WHERE id = $1`,
      [feed.id, ...amounts, currency],
    );
    await noteRefresh(client, author, feed.id, 'balance');
  });
  const [currentBalance, availableBalance] = [current, available].map(
    (amount) => amount && centsToNumber(amount.cents),
  );
  return {
    success: true,
    currentBalance: currentBalance ?? null,
    availableBalance: availableBalance ?? null,
    currency,
  };
}

/** Of a map from currency codes to amounts in minor units. */
function firstAmount(amounts: unknown): { currency: string; cents: number } | null {
  // Only the first entry counts: { usd: 12345 } is read as 12345 minor units of 'usd'. An empty
  // map or a value that is not a number gives null.
  const [first] = Object.entries(fieldsOf(amounts));
  if (!first || typeof first[1] !== 'number') return null;
  return { currency: first[0], cents: fromMinorUnits(first[1], first[0]) };
}

/**
 * Takes the caller's client, so the history entry is written in the same transaction as the
 * refresh that it records.
 */
async function noteRefresh(
  client: Pick<typeof database, 'query'>,
  { companyId, userId }: Refresher,
  accountId: number,
  type: 'balance' | 'transactions',
): Promise<void> {
  await client.query(
    'INSERT INTO stripe_fc_refresh_history (company_id, account_id, refresh_type, refreshed_by) VALUES ($1, $2, $3, $4)',
    [companyId, accountId, type, userId],
  );
}

/** All that the bank has changed since the last refresh that was staged. */
async function readTransactions(companyId: number, feed: StripeFeed) {
  const lines: BankLine[] = [];
  const withdrawnIds: string[] = [];
  let startingAfter: string | null = null;
  // Walks the pages: `after` stays at the last staged refresh throughout, while starting_after
  // moves to the last id of each page. If the first page holds a and b and the second only c, the
  // requests start after null and then after b. A failure on any page throws, and nothing of the
  // earlier pages is kept.
  for (;;) {
    const fields = {
      stripe_account_id: feed.stripe_account_id,
      after: feed.last_refresh_id,
      starting_after: startingAfter,
    };
    const result = await callAdminFCProxy('/api/stripe-fc/refresh-transactions', fields);
    if (!result.success) throw await refusalOfRefresh(companyId, feed, result);
    const { transactions, refresh_id, has_more } = result.data;
    const page = (Array.isArray(transactions) ? transactions : []).map(fieldsOf);
    for (const each of page) {
      // Voided lines are collected by id so that staged copies can be withdrawn. Lines in any
      // other state but posted are passed over.
      if (each.status === 'void') withdrawnIds.push(String(each.id));
      else if (each.status === 'posted') lines.push(toBankLine(each));
    }
    const last = readText(page.at(-1)?.id);
    // Besides a missing has_more, an empty page or a last id that repeats also ends the loop,
    // which could otherwise ask for the same page forever. The refresh id is taken from the final
    // page.
    if (has_more !== true || !last || last === startingAfter)
      return { lines, withdrawnIds, refreshId: readText(refresh_id) };
    startingAfter = last;
  }
}

/** Stripe counts in the currency's smallest unit and in seconds, and writes money out below 0. */
function toBankLine(transaction: Record<string, unknown>): BankLine {
  // The day is taken in UTC: 1798761600 seconds gives 2027-01-01, and one second less gives
  // 2026-12-31. A missing currency counts as US dollars. The line id is the same Stripe id by
  // which a void line is withdrawn later.
  const { id, amount, currency, description, transacted_at } = transaction;
  return {
    date: new Date(Number(transacted_at) * 1000).toISOString().slice(0, 10),
    cents: fromMinorUnits(Number(amount), String(currency ?? 'usd')),
    description: readText(description) ?? '',
    lineId: String(id),
    raw: transaction,
  };
}

/** What a failed refresh says of the link. */
export function classifyStripeFCRefreshError(text: unknown) {
  // Works on the wording, in lower case, since the failure carries no code for this. Text that
  // fits none of the patterns gives null, and the link is then left alone.
  const error = String(text ?? '').toLowerCase();
  if (/still pending|in progress|in_progress/.test(error)) return 'refresh_in_progress';
  if (/inactive account|account is inactive|disconnected account|account is disconnected/.test(error))
    return 'account_inactive';
  return error.includes('linked account not found') ? 'account_unlinked' : null;
}

export function stripeFCReconnectMessage(
  errorType: string,
  { institution_name }: Pick<StripeFeed, 'institution_name'>,
) {
  // Without an institution name the sentences still read whole: 'This bank account is no longer
  // linked to your bank feed' or 'Your bank has ended the connection to this account'.
  const what =
    errorType === 'account_unlinked'
      ? `This ${institution_name || 'bank'} account is no longer linked to your bank feed`
      : `${institution_name || 'Your bank'} has ended the connection to this account`;
  return `${what}, so it can no longer be refreshed. Click "Reconnect" on the account to link it again.`;
}

/** A link that has ended shows as such from now on. */
async function refusalOfRefresh(companyId: number, feed: StripeFeed, failure: ProxyFailure): Promise<Refusal> {
  const errorType = classifyStripeFCRefreshError(failure.error);
  // An unknown failure, such as an unreachable service, says nothing about the link, so its status
  // is not touched.
  if (!errorType) return refusalOfProxy(failure);
  if (errorType === 'refresh_in_progress') return new Refusal(409, failure.error, { errorType, retryable: true });
  // Must be stored before the release below, which picks only rows whose status is not active. A
  // later successful refresh, or linking the account again, sets it back to active.
  await database.query(`UPDATE stripe_fc_accounts SET status = 'inactive' WHERE id = $1`, [feed.id]);
  void releaseInactiveFCSlots(companyId);
  const sentence = stripeFCReconnectMessage(errorType, feed);
  // An unlinked account is reported as account_inactive too; only the sentence tells the two
  // apart.
  return new Refusal(409, sentence, { errorType: 'account_inactive', retryable: false });
}

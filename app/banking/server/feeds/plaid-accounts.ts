// Bank accounts that a company has linked through Plaid.
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { paymentServices } from '../../../frame/server/payment-services.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { nameOfFeed, type PlaidAccount } from '../../common/bank-feeds.ts';
import { giveLedgerAccount } from '../staging/ledger-accounts.ts';
import { matchNewLines } from '../staging/new-lines.ts';
import { withdrawLines } from '../staging/remove-lines.ts';
import { stageBankLines } from '../staging/stage-lines.ts';
import { type AccountChanges, plaidRelay, readAccountChanges } from './plaid-relay.ts';
import { promiseRevocation, revoke } from './revocations.ts';

/**
 * The left join keeps accounts that have no ledger account yet; their local name and number are
 * null. Newest come first, and the id settles the order of accounts that one exchange has stored
 * at the same moment.
 */
export async function listPlaidAccounts(companyId: number): Promise<{ accounts: PlaidAccount[] }> {
  const { rows } = await database.query<PlaidAccount>(
    `SELECT feed.id, remote_connection_id, plaid_account_id, institution_name, display_name, last_four, feed.account_type,
       feed.account_subtype, currency, country_code, status, disconnect_reason, linked_account_id, current_balance,
       available_balance, balance_refreshed_at, last_transaction_refresh_at, last_synced_at, feed.created_at,
       account_name AS local_account_name, account_number AS local_account_number
     FROM plaid_accounts feed LEFT JOIN accounts ON accounts.id = linked_account_id
     WHERE feed.company_id = $1 ORDER BY feed.created_at DESC, feed.id DESC`,
    [companyId],
  );
  return { accounts: rows };
}

/** Opens Plaid's window: for a new link, or for a connection of this company at which the bank wants the user again. */
export async function createLinkToken(companyId: number, body: unknown): Promise<Record<string, unknown>> {
  const { countryCodes, connectionId } = fieldsOf(body);
  // The relay is given the connection but not the company, so whether the connection belongs to
  // this company must be settled here first. Without a connectionId there is nothing to check, and
  // a new link begins.
  if (connectionId) {
    const { rows } = await database.query(
      'SELECT FROM plaid_accounts WHERE company_id = $1 AND remote_connection_id = $2 LIMIT 1',
      [companyId, String(connectionId)],
    );
    if (rows.length === 0) throw notFound('Connection not found');
  }
  const token = await plaidRelay('/link-token', 'POST', { countryCodes, connectionId });
  return { ...token, scriptUrl: paymentServices.plaid.scriptUrl() };
}

/** A bank that was linked before keeps its ledger accounts. */
export async function exchangeToken(companyId: number, userId: number | null, body: unknown) {
  const { publicToken, countryCode } = fieldsOf(body);
  if (!publicToken) throw badRequest('publicToken required');
  const answer = await plaidRelay('/exchange', 'POST', { publicToken, countryCode });
  // An answer without a list counts as an empty one: the insert then adds no row and the call
  // still succeeds.
  const accounts = (Array.isArray(answer.accounts) ? answer.accounts : []).map(fieldsOf);
  const known = accounts.filter((account) => readText(account.id));
  // Builds one array for each column, all in the order of known, so that unnest puts the values of
  // one account back into one row. A missing text becomes null and keeps its place; leaving it out
  // would shift the values of later accounts.
  const column = (name: string) => known.map((account) => readText(account[name]));
  // On a conflict linked_account_id is not among the columns set, which is how the mapping
  // survives a new link. The cursor stays only if the connection is the same: an account that
  // moves from connection A to B gets a null cursor, and its next sync reads from the beginning.
  await database.query(
    `INSERT INTO plaid_accounts AS feed (
       company_id, remote_connection_id, institution_name, country_code, created_by,
       plaid_account_id, display_name, last_four, account_type, account_subtype, currency
     )
     SELECT $1, $2, $3, $4, $5, account.*
     FROM unnest($6::text[], $7::text[], $8::text[], $9::text[], $10::text[], $11::text[]) account
     ON CONFLICT (company_id, plaid_account_id) DO UPDATE SET
       remote_connection_id = excluded.remote_connection_id, institution_name = excluded.institution_name,
       display_name = excluded.display_name, last_four = excluded.last_four, account_type = excluded.account_type,
       account_subtype = excluded.account_subtype, currency = excluded.currency, status = 'active', disconnect_reason = NULL,
       -- Cursors belong to a connection.
       sync_cursor = CASE WHEN feed.remote_connection_id = excluded.remote_connection_id THEN feed.sync_cursor END`,
    [
      companyId,
      readText(answer.connectionId),
      readText(answer.institution),
      readText(countryCode),
      userId,
      ...['id', 'name', 'lastFour', 'type', 'subtype', 'currency'].map(column),
    ],
  );
  return { success: true, connectionId: answer.connectionId, institution: answer.institution, accounts };
}

/**
 * Both the feed and the ledger account are looked up with the company's id, so an id of another
 * company ends as not found before anything is written.
 */
export async function mapPlaidAccount(companyId: number, id: number, body: unknown): Promise<{ success: true }> {
  const { localAccountId, confirmCurrencyMismatch } = fieldsOf(body);
  if (!localAccountId) throw badRequest('localAccountId is required');
  const feed = await findPlaidAccount(companyId, id, 'Linked account not found');
  const { rows } = await database.query<{ id: number; account_name: string; currency_code: string | null }>(
    'SELECT id, account_name, currency_code FROM accounts WHERE id = $1 AND company_id = $2',
    [readId(localAccountId), companyId],
  );
  const [account] = rows;
  if (!account) throw notFound('Local account not found');
  const [bankCurrency, accountCurrency] = [feed.currency?.toUpperCase(), account.currency_code?.toUpperCase()];
  // Only two known currencies that differ stop the mapping; if either is missing, it goes through.
  // For a CAD bank account and a USD ledger account the first request gets a 409 with both codes,
  // and the same request with confirmCurrencyMismatch set to true passes. The text "true" does not
  // count as consent, while "cad" and "CAD" are equal.
  if (bankCurrency && accountCurrency && bankCurrency !== accountCurrency && confirmCurrencyMismatch !== true) {
    const message = `This bank account is in ${bankCurrency} but "${account.account_name}" is a ${accountCurrency} account. Importing ${bankCurrency} transactions into a ${accountCurrency} account will make the balance wrong.`;
    throw new Refusal(409, 'currency_mismatch', { bankCurrency, accountCurrency, message });
  }
  // The feed's link and the work of giveLedgerAccount on the same client take effect together or
  // not at all.
  await transaction(async (client) => {
    await client.query('UPDATE plaid_accounts SET linked_account_id = $2 WHERE id = $1', [id, account.id]);
    await giveLedgerAccount(client, companyId, feed.plaid_account_id, account.id);
  });
  return { success: true };
}

/** The connection ends with the last of its accounts, in whichever company. */
export async function disconnectPlaidAccount(companyId: number, id: number) {
  // Deleting, counting and promising share one transaction, so the last account cannot vanish
  // without a stored promise to end its connection. The provider is called only after the commit:
  // a rollback then never leaves a live account whose access has already been ended.
  const { connection, accountsRemaining } = await transaction(async (client) => {
    const { rows } = await client.query<{ remote_connection_id: string | null }>(
      'DELETE FROM plaid_accounts WHERE id = $1 AND company_id = $2 RETURNING remote_connection_id',
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Account not found');
    const connection = rows[0].remote_connection_id;
    // Counts without the company's id, since accounts of other companies may hang on the same
    // connection. A null connection equals nothing in SQL and counts 0, which is why the next line
    // also asks whether there is a connection.
    const { rowCount } = await client.query('SELECT FROM plaid_accounts WHERE remote_connection_id = $1', [connection]);
    if (connection && rowCount === 0) await promiseRevocation(client, { provider: 'plaid', remote_id: connection });
    return { connection, accountsRemaining: rowCount };
  });
  const isLast = connection !== null && accountsRemaining === 0;
  // With three accounts on a connection, the first two deletions answer 2 and 1 remaining and
  // revoke nothing; the third answers 0 and calls the provider. A false here may also mean that
  // the provider has not confirmed yet; the promise then stays for revocationJob.
  const connectionRevoked = isLast && (await revoke({ provider: 'plaid', remote_id: connection }));
  return { success: true, connectionRevoked, accountsRemaining };
}

/**
 * Stages what is new. An account without a ledger account stages nothing, but a sync that works shows in any case that the
 * bank lets us in again: nobody else tells that after the user has signed in there.
 */
export async function syncPlaidAccount(companyId: number, userId: number | null, id: number) {
  const feed = await findPlaidAccount(companyId, id, 'Linked account not found');
  const connection = feed.remote_connection_id ?? '';
  // The catch covers the reading alone, so an error from staging or matching never marks the
  // connection as one that needs a sign-in.
  const changes = await readAccountChanges(connection, feed.plaid_account_id, feed.sync_cursor).catch(async (error) => {
    // Other failures go on unchanged and leave the stored status as it was.
    if (!(error instanceof Refusal) || !wantsUser(error)) throw error;
    await noteStatus(connection, 'reauth_required', 'The bank asks you to sign in again.');
    throw new Refusal(409, 'reauth_required', { errorType: 'reauth_required' });
  });
  await noteStatus(connection, 'active', null);
  const stagedIds = await stageChanges(companyId, feed, changes);
  // Matching starts after the staging transaction has ended, so if it fails, the staged lines and
  // the moved cursor remain.
  const matchStats = await matchNewLines(companyId, userId, stagedIds);
  return { staged: stagedIds.length, matchStats };
}

/**
 * The row as it was before the bank was asked. stageChanges compares sync_cursor and
 * linked_account_id with the row's present values to notice a change in between.
 */
interface Feed {
  id: number;
  remote_connection_id: string | null;
  plaid_account_id: string;
  institution_name: string | null;
  display_name: string | null;
  currency: string | null;
  linked_account_id: number | null;
  sync_cursor: string | null;
}

async function findPlaidAccount(companyId: number, id: number, missing: string): Promise<Feed> {
  const { rows } = await database.query<Feed>(
    `SELECT id, remote_connection_id, plaid_account_id, institution_name, display_name, currency, linked_account_id, sync_cursor
     FROM plaid_accounts WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

/**
 * The code may arrive as the refusal's sentence or as its errorType, because plaidRelay fills the
 * two from different fields of the answer.
 */
const wantsUser = ({ message, flags }: Refusal) =>
  [message, flags.errorType].some((word) => word === 'reauth_required' || word === 'ITEM_LOGIN_REQUIRED');

/**
 * Touches all accounts of the connection, since a sign-in concerns the bank and not one account.
 * IS DISTINCT FROM treats two nulls as equal, so an account that is already active without a
 * reason is not written again.
 */
async function noteStatus(connection: string, status: string, reason: string | null): Promise<void> {
  await database.query(
    `UPDATE plaid_accounts SET status = $2, disconnect_reason = $3
     WHERE remote_connection_id = $1 AND (status, disconnect_reason) IS DISTINCT FROM ($2, $3)`,
    [connection, status, reason],
  );
}

/** The cursor moves with the lines. Where another window was faster, or the mapping changed, the next sync reads again. */
function stageChanges(companyId: number, feed: Feed, changes: AccountChanges): Promise<number[]> {
  const { plaid_account_id: accountId, linked_account_id: ledgerAccountId } = feed;
  // An amount that cannot be read stays null, and COALESCE below then keeps the stored balance. A
  // balance of 0 is a value and is stored.
  const [current, available] = [changes.balances.current, changes.balances.available].map((amount) => {
    const cents = readCents(amount);
    return cents === null ? null : centsToDecimal(cents);
  });
  return transaction(async (client) => {
    // This update decides which sync may stage. If two syncs both read from cursor A and the first
    // moves it to B, the second finds no row with A and gets a rowCount of 0. Without a ledger
    // account the cursor stays where it is, so that the lines are read again once the account is
    // mapped.
    const { rowCount } = await client.query(
      `UPDATE plaid_accounts SET sync_cursor = CASE WHEN linked_account_id IS NULL THEN sync_cursor ELSE $4 END,
         current_balance = COALESCE($5, current_balance), available_balance = COALESCE($6, available_balance),
         balance_refreshed_at = CASE WHEN $5 IS NULL THEN balance_refreshed_at ELSE now() END,
         last_transaction_refresh_at = now(), last_synced_at = now()
       WHERE id = $1 AND sync_cursor IS NOT DISTINCT FROM $2 AND linked_account_id IS NOT DISTINCT FROM $3`,
      [feed.id, feed.sync_cursor, ledgerAccountId, changes.cursor, current, available],
    );
    // An unmapped account leaves here with its new balances and times stored, as returning
    // normally lets the transaction commit.
    if (rowCount === 0 || ledgerAccountId === null) return [];
    // An id is never both in removedIds and in lines, because readAllPages takes it out of one
    // when it enters the other. Should this step or the staging throw, the cursor falls back too
    // and the next sync reads the same changes.
    await withdrawLines(client, companyId, accountId, changes.removedIds);
    const source = { type: 'plaid', accountId, accountName: nameOfFeed(feed), ledgerAccountId } as const;
    return (await stageBankLines(client, companyId, source, changes.lines)).stagedIds;
  });
}

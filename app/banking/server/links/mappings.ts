// Which ledger account gets the lines of which account at the bank, for the older links.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { BankMapping, UnmappedAccount } from '../../common/bank-links.ts';
import { giveLedgerAccount } from '../staging/ledger-accounts.ts';
import { requireAccount, requireConnection } from './remote-links.ts';

/**
 * The inner join on accounts leaves out mappings without a ledger account; readMappings in
 * sync-runs.ts joins the same way, so what is listed here is what can be synced.
 */
export async function listMappings(companyId: number): Promise<BankMapping[]> {
  const { rows } = await database.query<BankMapping>(
    `SELECT mapping.id, teller_account_id, mapping.account_name AS teller_account_name, mapping.account_type,
       mapping.account_subtype, last_four, linked_account_id, last_synced_at, last_sync_cursor, sync_from_date,
       institution_name, remote_connection_id, account.account_name AS local_account_name,
       account.account_number AS local_account_number, account.account_type AS local_account_type
     FROM bank_sync_accounts mapping
       JOIN bank_sync_connections connection ON connection.id = connection_id
       JOIN accounts account ON account.id = linked_account_id
     WHERE mapping.company_id = $1 ORDER BY institution_name, mapping.account_name, mapping.id`,
    [companyId],
  );
  return rows;
}

/**
 * Offers the active ledger accounts that no mapping points to yet. createMapping refuses a ledger
 * account that is taken, so the two conditions have to agree.
 */
export async function listUnmappedAccounts(companyId: number): Promise<UnmappedAccount[]> {
  const { rows } = await database.query<UnmappedAccount>(
    `SELECT id, account_name, account_number, account_type, balance FROM accounts
     WHERE company_id = $1 AND is_active AND account_type IN ('Current Assets', 'Bank', 'Cash', 'Credit Card')
       AND NOT EXISTS (SELECT FROM bank_sync_accounts WHERE linked_account_id = accounts.id)
     ORDER BY account_number, account_name`,
    [companyId],
  );
  return rows;
}

/** Lines of the account that were staged before get its ledger account, too. */
export async function createMapping(companyId: number, body: unknown): Promise<{ success: true; id: number }> {
  const fields = fieldsOf(body);
  const [accountId, connectionId] = [readId(fields.localAccountId), readId(fields.connectionId)];
  const tellerId = readText(fields.tellerAccountId);
  if (!accountId || !connectionId || !tellerId)
    throw badRequest('localAccountId, tellerAccountId and connectionId are required');
  // Asks the cloud service, so it runs before the transaction: the lock below isn't held while
  // that answer is awaited. It also refuses accounts that the company may not see.
  await requireAccount(companyId, connectionId, tellerId);
  return transaction(async (client) => {
    // Companies may want the same account at the same moment.
    await client.query("SELECT pg_advisory_xact_lock(hashtextextended('bank mappings', 0))");
    // The id comes from the request, so the ledger account must be shown to belong to this company
    // before anything is linked to it.
    const { rows: accounts } = await client.query('SELECT FROM accounts WHERE id = $1 AND company_id = $2', [
      accountId,
      companyId,
    ]);
    if (accounts.length === 0) throw notFound('Local account not found');
    // Looks through the mappings of all companies: a bank account feeds one ledger account, and a
    // ledger account takes the lines of one bank account. The lock makes this check and the insert
    // below one step, since a second caller waits until the first transaction has ended.
    const { rows: taken } = await client.query<{ is_same_bank: boolean }>(
      `SELECT teller_account_id = $1 AS is_same_bank FROM bank_sync_accounts
       WHERE linked_account_id IS NOT NULL AND (teller_account_id = $1 OR linked_account_id = $2)`,
      [tellerId, accountId],
    );
    // Both kinds of clash may come back at once, in two rows. The one about the bank account is
    // reported first.
    if (taken.some((mapping) => mapping.is_same_bank))
      throw new Refusal(409, 'This bank account is connected already.');
    if (taken.length > 0) throw new Refusal(409, 'This account gets the transactions of another bank account already.');
    // The first mapping over a link creates its row, later ones reuse it. A label that is there
    // already wins: with 'Main' stored and 'Other' sent, 'Main' stays, while a stored null becomes
    // 'Other'. The update is also what makes RETURNING give the id of an existing row, which DO
    // NOTHING would not.
    const { rows: connections } = await client.query<{ id: number }>(
      `INSERT INTO bank_sync_connections (company_id, remote_connection_id, institution_name, connection_label)
       VALUES ($1, $2, COALESCE($3, 'Unknown Bank'), $4)
       ON CONFLICT (company_id, remote_connection_id)
         DO UPDATE SET connection_label = COALESCE(bank_sync_connections.connection_label, excluded.connection_label)
       RETURNING id`,
      [companyId, connectionId, readText(fields.institutionName), readText(fields.connectionLabel)],
    );
    // A conflict here can only be a row of this company without a ledger account, as linked ones
    // were refused above. It gets the ledger account and keeps its other columns.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO bank_sync_accounts (
         company_id, connection_id, teller_account_id, account_name, account_type, account_subtype, last_four, linked_account_id
       ) VALUES ($1, $2, $3, $4, $5, $6, $7, $8)
       ON CONFLICT (company_id, teller_account_id) DO UPDATE SET linked_account_id = excluded.linked_account_id
       RETURNING id`,
      [
        companyId,
        connections[0]!.id,
        tellerId,
        ...['tellerAccountName', 'accountType', 'accountSubtype', 'lastFour'].map((name) => readText(fields[name])),
        accountId,
      ],
    );
    // Runs on the same client, so the mapping and the change to lines staged earlier are committed
    // together or not at all.
    await giveLedgerAccount(client, companyId, tellerId, accountId);
    return { success: true, id: rows[0]!.id };
  });
}

export async function deleteMapping(companyId: number, id: number): Promise<{ success: true }> {
  const { rowCount } = await database.query('DELETE FROM bank_sync_accounts WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (rowCount === 0) throw notFound('Mapping not found');
  return { success: true };
}

/** The next sync begins at that day, or with all that the bank still has. Runs that are under way no longer count. */
export async function resetMapping(companyId: number, id: number, body: unknown) {
  const { fromDate } = fieldsOf(body);
  const date = readDate(fromDate);
  // Without a fromDate the reset goes back to all that the bank has. A value that is given but
  // can't be read as a day is refused, so that a typing error doesn't fetch everything.
  if (fromDate && !date) throw badRequest('fromDate must be a day such as 2027-01-31');
  await transaction(async (client) => {
    // The cursor has to go along with the new day, because fetchTransactions sends the day only
    // when there is no cursor. This update also locks the mapping before its runs are touched, the
    // same order as in stageSyncedLines.
    const { rows } = await client.query<{ connection_id: number }>(
      `UPDATE bank_sync_accounts SET last_sync_cursor = NULL, last_synced_at = NULL, sync_from_date = $3
       WHERE id = $1 AND company_id = $2 RETURNING connection_id`,
      [id, companyId, date],
    );
    if (!rows[0]) throw notFound('Mapping not found');
    // Otherwise countFinishedRuns would put the cursor of such a run back as soon as its lines are
    // staged, and undo the reset. The update above has shown that the id is the company's.
    await client.query('DELETE FROM bank_sync_history WHERE account_id = $1 AND staged_at IS NULL', [id]);
    // runSync refuses a disconnected link without asking the cloud service, so a reset has to open
    // it again. If the link has really ended, the next sync marks it once more.
    await client.query(`UPDATE bank_sync_connections SET status = 'active' WHERE id = $1 AND status = 'disconnected'`, [
      rows[0].connection_id,
    ]);
  });
  const start = date ? `transactions from ${date}` : 'all available transactions';
  return { success: true, message: `Sync reset. Will fetch ${start}.` };
}

/**
 * Renames only a link that has a row for this company already; createLabel also serves links
 * without one. The id is the cloud service's, not that of the row.
 */
export async function labelConnection(companyId: number, remoteId: number, body: unknown): Promise<{ success: true }> {
  const label = readText(fieldsOf(body).label);
  if (!label) throw badRequest('Label is required');
  const { rowCount } = await database.query(
    'UPDATE bank_sync_connections SET connection_label = $3 WHERE company_id = $1 AND remote_connection_id = $2',
    [companyId, remoteId, label],
  );
  if (rowCount === 0) throw notFound('Connection not found');
  return { success: true };
}

export async function createLabel(companyId: number, body: unknown): Promise<{ success: true }> {
  const fields = fieldsOf(body);
  const [remoteId, label] = [readId(fields.remoteConnectionId), readText(fields.label)];
  if (!remoteId || !label) throw badRequest('remoteConnectionId and label are required');
  // Must come before the insert: a row in bank_sync_connections is what readSight takes as proof
  // that the company uses the link, and it opens the accounts that nobody has mapped.
  await requireConnection(companyId, remoteId);
  // Here the new label replaces the old one, unlike in createMapping. The institution's name is
  // written only when the row is new.
  await database.query(
    `INSERT INTO bank_sync_connections (company_id, remote_connection_id, institution_name, connection_label)
     VALUES ($1, $2, COALESCE($3, 'Unknown Bank'), $4)
     ON CONFLICT (company_id, remote_connection_id) DO UPDATE SET connection_label = excluded.connection_label`,
    [companyId, remoteId, readText(fields.institutionName), label],
  );
  return { success: true };
}

/** Forgets all links of the company. What they brought stays. */
export function clearLinks(companyId: number): Promise<{ deletedMappings: number; deletedConnections: number }> {
  return transaction(async (client) => {
    // Mappings hold the connection_id of the rows deleted next, so they go first.
    const mappings = await client.query('DELETE FROM bank_sync_accounts WHERE company_id = $1', [companyId]);
    const connections = await client.query('DELETE FROM bank_sync_connections WHERE company_id = $1', [companyId]);
    // Takes finished and unfinished runs alike, so no cursor of an earlier run is left for a later
    // mapping.
    await client.query('DELETE FROM bank_sync_history WHERE company_id = $1', [companyId]);
    return { deletedMappings: mappings.rowCount, deletedConnections: connections.rowCount };
  });
}

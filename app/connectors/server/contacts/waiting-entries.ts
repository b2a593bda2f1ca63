// Entries are in the books before all is known of them. Their connector adds to them, also after a server has ended in between. Where
// nobody can say yet whose money it is, they get their customer later: that changes no amount and no day, so that closed periods and
// reconciled lines stay as they are.
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import type { ConnectionRow, Connector, ConnectorEntry } from '../runtime/connector.ts';

type Connection = Pick<ConnectionRow, 'id' | 'company_id'>;

export async function rememberEntries(
  client: Runner,
  { id, company_id }: Connection,
  posted: readonly { entry: ConnectorEntry; transactionId: number; unknownClient: string | null }[],
): Promise<void> {
  if (posted.length === 0) return;
  await client.query(
    `INSERT INTO integration_waiting_entries (transaction_id, company_id, connection_id, client, entry)
     SELECT given.transaction_id, $1, $2, given.client, given.entry
     FROM jsonb_to_recordset($3::jsonb) AS given (transaction_id integer, client text, entry jsonb)`,
    [
      company_id,
      id,
      JSON.stringify(
        posted.map(({ entry, transactionId, unknownClient }) => {
          return { transaction_id: transactionId, client: unknownClient, entry: { ...entry, lines: [] } };
        }),
      ),
    ],
  );
}

/**
 * Gives the entries of these clients their customers, and answers how many got one. Those to which people have given one, or which
 * they have voided, stay so.
 */
export async function giveCustomers(
  client: Transaction,
  { id, company_id }: Connection,
  customers: ReadonlyMap<string, number>,
): Promise<number> {
  if (customers.size === 0) return 0;
  const { rows } = await client.query<{ id: number }>(
    `UPDATE transactions SET entity_type = 'customer', entity_id = customer_id, updated_at = now()
     FROM (
       SELECT posted.id, customer_id
       FROM unnest($2::text[], $3::integer[]) AS known (client, customer_id) JOIN integration_waiting_entries USING (client)
       JOIN transactions posted ON posted.id = transaction_id
       WHERE connection_id = $1 AND entity_type IS NULL AND NOT is_voided
         AND NOT EXISTS (SELECT FROM transaction_entries WHERE transaction_id = posted.id AND entity_type IS NOT NULL)
       ORDER BY posted.id FOR NO KEY UPDATE OF posted
     ) waiting WHERE transactions.id = waiting.id RETURNING transactions.id`,
    [id, [...customers.keys()], [...customers.values()]],
  );
  if (rows.length === 0) return 0;
  await client.query(
    `UPDATE transaction_entries line SET entity_type = posted.entity_type, entity_id = posted.entity_id
     FROM transactions posted WHERE posted.id = transaction_id AND transaction_id = ANY ($1)`,
    [rows.map((entry) => entry.id)],
  );
  await invalidateReportCache(company_id, client);
  return rows.length;
}

/** Lets the connector add what it knows of its entries, such as their matters. What has failed or broken off is tried again. */
export async function completeEntries(connector: Connector, connection: ConnectionRow): Promise<void> {
  if (!connector.onPosted) return;
  const { rows } = await database.query<{ id: number; entry: ConnectorEntry; has_customer: boolean }>(
    `SELECT posted.id, entry, client IS NULL OR entity_type IS NOT NULL AS has_customer
     FROM integration_waiting_entries JOIN transactions posted ON posted.id = transaction_id
     WHERE connection_id = $1 AND (NOT is_told OR entity_type IS NOT NULL) ORDER BY posted.id`,
    [connection.id],
  );
  const told: typeof rows = [];
  for (const row of rows) {
    const posted = { companyId: connection.company_id, connection, entry: row.entry, transactionId: row.id };
    await connector.onPosted(posted).then(
      () => told.push(row),
      (error: Error) => console.error(`[${connector.label}] after a posting: ${error.message}`),
    );
  }
  const idsOf = (hasCustomer: boolean) => told.filter((row) => row.has_customer === hasCustomer).map((row) => row.id);
  await database.query('DELETE FROM integration_waiting_entries WHERE transaction_id = ANY ($1)', [idsOf(true)]);
  await database.query('UPDATE integration_waiting_entries SET is_told = TRUE WHERE transaction_id = ANY ($1)', [
    idsOf(false),
  ]);
}

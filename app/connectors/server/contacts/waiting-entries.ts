// Money is recorded although nobody can say yet whose it is. Such entries are remembered with the client of the service, and get
// their customer once that is known. It changes no amount and no day, so that closed periods and reconciled lines stay as they are.
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { type ConnectionRow, type Connector, type ConnectorEntry, readConnections } from '../runtime/connector.ts';

type Connection = Pick<ConnectionRow, 'id' | 'company_id'>;

export async function rememberEntries(
  client: Runner,
  { id, company_id }: Connection,
  posted: readonly { entry: ConnectorEntry; transactionId: number }[],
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
        posted.map(({ entry, transactionId }) => {
          return { transaction_id: transactionId, client: entry.customer_external_id, entry: { ...entry, lines: [] } };
        }),
      ),
    ],
  );
}

/** Answers how many entries got their customer. Those to which people have given one, or which they have voided, stay so. */
export async function giveCustomer(
  client: Transaction,
  { id, company_id }: Connection,
  externalId: string,
  customerId: number,
): Promise<number> {
  const { rowCount } = await client.query(
    `UPDATE transactions SET entity_type = 'customer', entity_id = $3, updated_at = now()
     WHERE id IN (
       SELECT entry.id FROM integration_waiting_entries waiting JOIN transactions entry ON entry.id = transaction_id
       WHERE connection_id = $1 AND client = $2 AND entity_type IS NULL AND NOT is_voided
         AND NOT EXISTS (SELECT FROM transaction_entries WHERE transaction_id = entry.id AND entity_type IS NOT NULL)
       ORDER BY entry.id FOR NO KEY UPDATE OF entry
     )`,
    [id, externalId, customerId],
  );
  if (rowCount > 0) await invalidateReportCache(company_id, client);
  return rowCount;
}

/** Lets the connector add what hangs on the customer, and forgets entries that have one. What fails is tried again. */
export async function completeEntries(connector: Connector, companyId: number): Promise<void> {
  if (!connector.hasClients) return;
  for (const connection of await readConnections(database, companyId, connector.slug)) {
    const { rows } = await database.query<{ transaction_id: number; entry: ConnectorEntry }>(
      `SELECT transaction_id, entry FROM integration_waiting_entries
       WHERE connection_id = $1 AND transaction_id IN (SELECT id FROM transactions WHERE entity_type IS NOT NULL)
       ORDER BY transaction_id`,
      [connection.id],
    );
    for (const { transaction_id: transactionId, entry } of rows) {
      try {
        await connector.onCustomerKnown?.({ companyId, connection, entry, transactionId });
        await database.query('DELETE FROM integration_waiting_entries WHERE transaction_id = $1', [transactionId]);
      } catch (error) {
        console.error(`[${connector.label}] entry ${transactionId} could not be completed:`, (error as Error).message);
      }
    }
  }
}

// Shopify tells nobody of payouts: they are asked for, with the store's own token. Most tokens may not read them, and then the
// merchant accepts the bank's line instead.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { fetchWithRetry } from '../../../frame/server/cloud.ts';
import { database } from '../../../frame/server/database.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { decrypt } from '../../../frame/server/encryption.ts';
import type { ConnectionRow, Fields } from '../runtime/connector.ts';
import { addEvents } from '../runtime/events.ts';
import { listOf } from './sale-lines.ts';

const version = '2026-10';
const timeoutMs = 20_000;
/** Payouts are settled a few days after their date. */
const daysBack = 14;

/** Keeps what is new as events of the store. Answers why there is nothing, if that is so. */
export async function findPayouts(connection: ConnectionRow): Promise<'scope_missing' | 'no_token' | null> {
  const token = decrypt(connection.access_token_encrypted);
  const store = connection.external_account ?? '';
  // The token must reach nobody but Shopify.
  if (!token || !/^[a-z0-9][a-z0-9-]*\.myshopify\.com$/i.test(store)) return 'no_token';
  const ask = async (path: string): Promise<Fields | null> => {
    refuseInDemo('A shop');
    const address = process.env.SHOPIFY_API_URL || `https://${store}`;
    const request = { headers: { 'X-Shopify-Access-Token': token } };
    const { ok, status, body } = await fetchWithRetry(`${address}/admin/api/${version}/${path}`, request, {
      timeoutMs,
    });
    // Stores hide orders that are older than two months from most tokens, as if they weren't there.
    if (status === 401 || status === 403 || status === 404) return null;
    if (!ok) throw new Error(`Shopify answered ${status}`);
    return fieldsOf(body);
  };
  const since = await readStart(connection);
  const answer = await ask(`shopify_payments/payouts.json?status=paid&date_min=${since}&limit=250`);
  if (!answer) return 'scope_missing';
  const payouts = listOf(answer.payouts);
  const known = await findEvents(connection, payouts.map(eventOf));
  for (const payout of payouts.filter((each) => !known.has(eventOf(each))).toReversed()) {
    const transactions = await readTransactions(ask, payout.id);
    const orders = [...new Set(transactions.flatMap(({ source_order_id: id }) => (id ? [String(id)] : [])))];
    const recorded = await findRecorded(connection, orders);
    const refunded = new Set(
      transactions.filter(({ type }) => type === 'refund').map(({ source_order_id: id }) => String(id)),
    );
    // Notices get lost, and some orders are older than the connection. An order brings its refunds along.
    for (const id of orders.filter((order) => !recorded.has(order) || refunded.has(order))) {
      const order = (await ask(`orders/${id}.json`))?.order;
      const event = { id: `order ${id} of payout ${payout.id}`, event_type: 'orders/paid', payload: order };
      if (order) await addEvents(connection, [event]);
    }
    const payload = { ...payout, transactions };
    await addEvents(connection, [{ id: eventOf(payout), event_type: 'payouts/paid', payload }]);
  }
  return null;
}

/** Of a payout. It is stored last, after all that the payout needs. */
const eventOf = ({ id }: Fields) => `payout ${id}`;

/** The latest ones come first, a page at a time. */
async function readTransactions(ask: (path: string) => Promise<Fields | null>, payoutId: unknown): Promise<Fields[]> {
  const transactions: Fields[] = [];
  for (let before = ''; ; before = `&last_id=${transactions.at(-1)!.id}`) {
    const path = `shopify_payments/balance/transactions.json?payout_id=${payoutId}&limit=${pageSize}${before}`;
    const answer = await ask(path);
    if (!answer) throw new Error(`Shopify doesn't say what payout ${payoutId} consists of`);
    const page = listOf(answer.transactions);
    transactions.push(...page);
    if (page.length < pageSize) return transactions;
  }
}

const pageSize = 250;

/** Earlier payouts are about sales from before the connection. Those of weeks in which this server was off still count. */
async function readStart({ id }: ConnectionRow): Promise<string> {
  const { rows } = await database.query<{ day: string }>(
    `SELECT greatest(created_at, greatest(activated_at, last_synced_at) - interval '${daysBack} days')::date AS day
     FROM integration_connections WHERE id = $1`,
    [id],
  );
  return rows[0]!.day;
}

async function findEvents({ id }: ConnectionRow, eventIds: readonly string[]): Promise<Set<string>> {
  const { rows } = await database.query<{ relay_event_id: string }>(
    'SELECT relay_event_id FROM integration_events WHERE connection_id = $1 AND relay_event_id = ANY ($2)',
    [id, eventIds],
  );
  return new Set(rows.map((event) => event.relay_event_id));
}

async function findRecorded({ id }: ConnectionRow, orderIds: readonly string[]): Promise<Set<string>> {
  const { rows } = await database.query<{ external_id: string }>(
    `SELECT external_id FROM integration_object_map
     WHERE connection_id = $1 AND external_type = 'order' AND external_id = ANY ($2)`,
    [id, orderIds],
  );
  return new Set(rows.map((link) => link.external_id));
}

// Shopify tells nobody of payouts: they are asked for, with the store's own token. Most tokens may not read them, and then the
// merchant accepts the bank's line instead.
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { localDateStr } from '../../../frame/common/local-dates.ts';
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
  const known = await findKnown(
    connection,
    'payout',
    payouts.map(({ id }) => String(id)),
  );
  for (const payout of payouts.filter(({ id }) => !known.has(String(id))).toReversed()) {
    const transactions = await readTransactions(ask, payout.id);
    const orders = [...new Set(transactions.flatMap(({ source_order_id: id }) => (id ? [String(id)] : [])))];
    const recorded = await findKnown(connection, 'order', orders);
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
    await addEvents(connection, [{ id: `payout ${payout.id}`, event_type: 'payouts/paid', payload }]);
  }
  return null;
}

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

/** Earlier payouts are about sales from before the connection. */
async function readStart({ id, activated_at }: ConnectionRow): Promise<string> {
  const { rows } = await database.query<{ day: string }>(
    'SELECT created_at::date AS day FROM integration_connections WHERE id = $1',
    [id],
  );
  const recent = addDays(localDateStr(new Date()), -daysBack);
  const first = rows[0]?.day ?? localDateStr(activated_at ?? new Date());
  return [first, recent].sort()[1]!;
}

async function findKnown({ id }: ConnectionRow, type: string, ids: readonly string[]): Promise<Set<string>> {
  const { rows } = await database.query<{ external_id: string }>(
    `SELECT external_id FROM integration_object_map
     WHERE connection_id = $1 AND external_type = $2 AND external_id = ANY ($3)`,
    [id, type, ids],
  );
  return new Set(rows.map((link) => link.external_id));
}

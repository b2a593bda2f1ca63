// What products cost when they are sold alone: a dated history for each, in which a new price ends the one before.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import { type PastSellingPrice, type SellingPrice, sspMethods } from '../../common/revenue/contracts.ts';

/**
 * Must run before any query here that filters by item id alone. A product of another company is
 * refused just like one that does not exist, so the answer does not reveal which it was.
 */
export async function _getOwnedItemOrFail(client: Runner, id: number, companyId: number): Promise<void> {
  // The empty select list is valid in PostgreSQL: only the number of rows matters.
  const { rowCount } = await client.query('SELECT FROM products WHERE id = $1 AND company_id = $2', [id, companyId]);
  if (rowCount === 0) throw notFound('Product not found');
}

/** A price that was replaced before its first day never applies. */
export const isInForceSql = (day: string) =>
  `(effective_to IS NULL OR effective_to >= GREATEST(effective_from, ${day}))`;

/**
 * Null means that the product exists but no row of its history passes isInForceSql.
 */
export async function readSellingPrice(
  client: Runner,
  companyId: number,
  itemId: number,
): Promise<SellingPrice | null> {
  await _getOwnedItemOrFail(client, itemId, companyId);
  // A replaced price ends on the day its successor starts, so on that day both pass the filter: of
  // one that ended on 1 June and one that starts on 1 June, the later start wins. The higher id
  // decides between two prices with the same start. A price from 1 June that was replaced by one
  // from 1 May has its end before its start and is filtered out.
  const { rows } = await client.query<SellingPrice>(
    `SELECT * FROM item_ssp_history WHERE item_id = $1 AND ${isInForceSql('$2')}
     ORDER BY effective_from DESC, id DESC LIMIT 1`,
    [itemId, todayLocal()],
  );
  return rows[0] ?? null;
}

/** The price in force of each product that has one. */
export async function listCurrentPrices(client: Runner, companyId: number): Promise<SellingPrice[]> {
  // DISTINCT ON keeps the first row of each item_id, so the sort must begin with item_id. The rest
  // of the sort is the same as in readSellingPrice, so that both choose the same row.
  const { rows } = await client.query<SellingPrice>(
    `SELECT DISTINCT ON (item_id) * FROM item_ssp_history
     WHERE company_id = $1 AND ${isInForceSql('$2')}
     ORDER BY item_id, effective_from DESC, id DESC`,
    [companyId, todayLocal()],
  );
  return rows;
}

/**
 * Gives the whole history with the latest start first, including prices that were replaced before
 * they began.
 */
export async function listSellingPrices(
  client: Runner,
  companyId: number,
  itemId: number,
): Promise<PastSellingPrice[]> {
  // The query below has no company filter, so this check is what keeps the prices of other
  // companies out.
  await _getOwnedItemOrFail(client, itemId, companyId);
  // The left join keeps prices without an author: created_by becomes empty when the user is
  // deleted.
  const { rows } = await client.query<PastSellingPrice>(
    `SELECT price.*, username AS created_by_name
     FROM item_ssp_history price LEFT JOIN users author ON author.id = created_by
     WHERE item_id = $1 ORDER BY effective_from DESC, price.id DESC`,
    [itemId],
  );
  return rows;
}

/**
 * The body is checked before saveOnce is called, so a bad request opens no save. As the function
 * is not async, these refusals are thrown directly and not as a rejected promise; the route calls
 * it inside an async handler, which turns them into one.
 */
export function setSellingPrice(author: Author, itemId: number, body: unknown): Promise<SellingPrice> {
  const { ssp_amount, ssp_method, effective_from, notes } = fieldsOf(body);
  const cents = readCents(ssp_amount);
  if (cents === null) throw badRequest('ssp_amount is required');
  // An empty method counts as manual, while an unknown one finds nothing in sspMethods and is
  // refused below.
  const method = isEmptyField(ssp_method) ? 'manual' : sspMethods.find((each) => each === ssp_method);
  if (!method) throw badRequest(`ssp_method must be one of: ${sspMethods.join(', ')}`);
  // Only an empty date falls back to today. A date that was given but cannot be read is refused,
  // so that a typing error does not start the price on the wrong day.
  const from = isEmptyField(effective_from) ? todayLocal() : readDate(effective_from);
  if (from === null) throw badRequest('effective_from is no valid date');
  // The itemId comes after the spread, so the id from the path wins over a field of that name in
  // the body.
  return saveOnce(author.companyId, { ...fieldsOf(body), itemId }, async (client) => {
    await _getOwnedItemOrFail(client, itemId, author.companyId);
    const price = {
      ssp_amount: centsToDecimal(cents),
      ssp_method: method,
      effective_from: from,
      notes: readText(notes),
    };
    return insertPrice(client, author, itemId, price);
  });
}

/**
 * Ends the earlier prices and adds the new one in the caller's transaction, so neither happens
 * without the other. The caller must have checked that the product belongs to the company, since
 * the lock and the update go by item id alone.
 */
async function insertPrice(
  client: Transaction,
  { companyId, userId }: Author,
  itemId: number,
  price: Pick<SellingPrice, 'ssp_amount' | 'ssp_method' | 'effective_from' | 'notes'>,
): Promise<SellingPrice> {
  // Two prices that are set at once would both stay open.
  await client.query('SELECT FROM products WHERE id = $1 FOR NO KEY UPDATE', [itemId]);
  // Prices that ended before the new start keep their end. With an open price from 1 March, a new
  // one from 1 June ends it on 1 June; a new one from 1 February ends it on 1 February, before its
  // own start, so it no longer applies.
  await client.query(
    `UPDATE item_ssp_history SET effective_to = $2
     WHERE item_id = $1 AND (effective_to IS NULL OR effective_to >= $2)`,
    [itemId, price.effective_from],
  );
  const columns = { ...price, item_id: itemId, created_by: userId };
  return insertRow<SellingPrice>(client, 'item_ssp_history', companyId, columns);
}

/** From the prices at which the product was invoiced, in US dollars like the contracts that are shared out by it. */
export function recomputeSellingPrice(
  author: Author,
  itemId: number,
  body: unknown,
): Promise<SellingPrice & { sample_size: number }> {
  // Any value other than observable_avg, even a missing or misspelt one, means the median.
  const method = fieldsOf(body).method === 'observable_avg' ? 'observable_avg' : 'observable_median';
  return saveOnce(author.companyId, { ...fieldsOf(body), itemId }, async (client) => {
    await _getOwnedItemOrFail(client, itemId, author.companyId);
    // Unit prices are divided by the invoice's exchange rate, where an empty rate or 0 counts as
    // 1. The median averages the middle positions by integer division: 4 lines give positions 2
    // and 3, while 5 lines give position 3 twice and so a single price.
    const { rows } = await client.query<{ average: string | null; median: string | null; count: number }>(
      `WITH invoiced AS (
         SELECT unit_price / COALESCE(NULLIF(invoice.exchange_rate, 0), 1) AS unit_price
         FROM invoice_items item JOIN invoices invoice ON invoice.id = item.invoice_id
         WHERE item.company_id = $1 AND product_id = $2 AND unit_price > 0
       ), sold AS (
         SELECT unit_price, row_number() OVER (ORDER BY unit_price) AS position, count(*) OVER () AS count FROM invoiced
       )
       SELECT round(avg(unit_price), 2) AS average, count(*) AS count, round(
         avg(unit_price) FILTER (WHERE position IN ((count + 1) / 2, count / 2 + 1)), 2) AS median
       FROM sold`,
      [author.companyId, itemId],
    );
    // An aggregate without GROUP BY gives exactly one row, even when no line was found; average
    // and median are then null and the count is 0.
    const { average, median, count } = rows[0]!;
    const amount = method === 'observable_avg' ? average : median;
    // Zero is possible although the query takes only prices above 0: an average of 0.004 is
    // rounded to 0.00.
    if (amount === null || Number(amount) <= 0)
      throw badRequest('Not enough invoice line history to recompute SSP. Set it manually first.');
    // Goes the same way as a price set by hand, so it ends the price before it and starts today.
    const price = await insertPrice(client, author, itemId, {
      ssp_amount: amount,
      ssp_method: method,
      effective_from: todayLocal(),
      notes: `Auto-computed from ${count} invoice line(s)`,
    });
    // A count is a bigint in PostgreSQL, which a driver may deliver as text; Number makes it a
    // number in either case.
    return { ...price, sample_size: Number(count) };
  });
}

// Journal entries that carry what goods cost. They belong to the document that moved the goods and go with it, beside the
// entry over its total.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryHeader, PostedEntry, Posting } from '../../../ledger/server/journal/posting.ts';
import { linesOf, type StoredEntry } from '../../../ledger/server/journal/stored-entries.ts';
import { readGoods } from './goods.ts';
import type { OpenShelf, Place } from './shelf-store.ts';
import { costHeaderOf, markOf, type StockDocument } from './stock-document.ts';

/** Tells a document's cost entries from its own entry. */
const costEntryType = 'Cost of Goods Sold';

/** Debits are above 0, credits below, by account. */
type Amounts = Map<number, number>;

/** Writes what all goods of the document cost in place of its cost entries so far. Answers the cost, and reopened years. */
export async function replaceCostEntry(
  client: Transaction,
  document: StockDocument,
  description?: string,
): Promise<{ costCents: number; reopenedYears: ReopenedYear[] }> {
  const { companyId, owner } = document;
  // The type is part of the search because the document's own entry has the same owner and must
  // stay. Corrections that other documents caused for this one are also of this type, so they go
  // too and their cost is taken up by the new entry.
  const { rows: stored } = await client.query<{ id: number }>(
    'SELECT id FROM transactions WHERE owner_id = $1 AND owner_type = $2 AND company_id = $3 AND transaction_type = $4',
    [owner.id, owner.type, companyId, costEntryType],
  );
  const ids = stored.map((entry) => entry.id);
  const deleted = await deleteEntries(client, companyId, ids, owner);
  // The sum comes from the stored movements, layers and uses, so these must be written before this
  // method is called.
  const { amounts, costCents } = await sumUpCosts(client, document);
  // Below zero, more value came back than left, as when a credit memo returns goods for 18.00 and
  // the cost is -1800 cents.
  const usual = costCents < 0 ? 'Cost of goods returned' : 'Cost of goods sold';
  const header = { ...costHeaderOf(markOf(document)), description: description ?? usual };
  // Without an amount other than zero there is nothing to post: a document whose goods are all
  // gone ends up with no cost entry.
  const posted = await postCosts(client, document, [{ header, amounts, values: [] }].filter(hasLines));
  return { costCents, reopenedYears: [...deleted, ...yearsOf(posted)] };
}

/**
 * Uses of layers are goods that left and count as cost; layers the document made are goods that
 * came back and count against it. Each sum appears twice with opposite signs, so 60.00 sold gives
 * 6000 on the cost account and -6000 on the inventory account. Movements without a cost account
 * are left out, as their value is not posted here.
 */
async function sumUpCosts(
  client: Transaction,
  document: StockDocument,
): Promise<{ amounts: Amounts; costCents: number }> {
  const { referenceId, referenceType } = markOf(document);
  const { rows } = await client.query<{ account_id: number; is_cost: boolean; amount: string }>(
    `WITH movement AS (
       SELECT id, cost_account_id, value FROM inventory_movements
       WHERE reference_id = $1 AND reference_type = $2 AND company_id = $3 AND cost_account_id IS NOT NULL
     ), cost AS (
       SELECT cost_account_id, asset_account_id, cost
       FROM movement JOIN inventory_layer_uses use ON use.movement_id = movement.id
       UNION ALL
       SELECT cost_account_id, asset_account_id, -value
       FROM movement JOIN inventory_layers layer ON layer.movement_id = movement.id
     )
     SELECT cost_account_id AS account_id, true AS is_cost, sum(cost) AS amount FROM cost GROUP BY cost_account_id
     UNION ALL
     SELECT asset_account_id, false, -sum(cost) FROM cost GROUP BY asset_account_id`,
    [referenceId, referenceType, document.companyId],
  );
  const amounts: Amounts = new Map();
  let costCents = 0;
  for (const { account_id: accountId, is_cost: isCost, amount } of rows) {
    const cents = toCents(amount)!;
    // Added, not set: an account may come in both halves of the query, as a cost account and as an
    // inventory account.
    addTo(amounts, accountId, cents);
    // Only the cost side counts. With the inventory side added, the total would be zero.
    if (isCost) costCents += cents;
  }
  return { amounts, costCents };
}

/** Posts what goods that left earlier turned out to cost, each for its own document and not before its day. */
export async function postCorrections(
  client: Transaction,
  document: StockDocument,
  shelves: readonly OpenShelf[],
): Promise<ReopenedYear[]> {
  // One entry for each document and day, so that corrections of several products in the same sale
  // are posted together.
  const entries = new Map<string, CostEntry>();
  const corrections = shelves.flatMap(({ shelf, ...place }) =>
    shelf.corrections.map((each) => ({ ...each, ...place })),
  );
  for (const { movement, assetAccountId, cents, productId, locationId } of corrections) {
    // The later of the two days; as ISO dates, they sort correctly as text. A sale of 2025-03-01
    // corrected by a bill of 2025-04-01 gets the day of the bill, but with a bill of 2025-02-10 it
    // keeps its own.
    const date = [movement.date, document.date].sort().at(-1)!;
    const header = { ...costHeaderOf({ ...movement, date }), description: 'Cost of goods sold' };
    const { owner } = header;
    // What the document itself moves stands in its own cost entry.
    if (owner.type === document.owner.type && owner.id === document.owner.id) continue;
    const key = `${owner.type} ${owner.id} ${date}`;
    const entry: CostEntry = entries.get(key) ?? { header, amounts: new Map(), values: [] };
    entries.set(key, entry);
    // If 2 pieces were taken to cost 20.00 and turn out to cost 24.00, the cost account gets 400
    // cents more and the inventory account 400 less. The value noted below is -400 too, as it is
    // told from the side of the goods.
    addTo(entry.amounts, movement.costAccountId!, cents);
    addTo(entry.amounts, assetAccountId, -cents);
    entry.values.push({ productId, locationId, movementId: movement.id, cents: -cents });
  }
  const averages = await settleAverages(client, document, shelves);
  // Empty entries are dropped here, before posting, because noteValues matches this list with the
  // posted one by position.
  const told = [...entries.values(), ...averages].filter(hasLines);
  const posted = await postCosts(client, document, told);
  if (posted.length === 0) return [];
  await noteValues(client, document.companyId, told, posted);
  const { referenceType, referenceId } = markOf(document);
  // Remembers which document caused the entries. They belong to the sales they correct, so
  // redateCorrections could not find them by their owner.
  await client.query(
    `INSERT INTO inventory_cost_corrections (transaction_id, company_id, reference_type, reference_id)
     SELECT unnest($1::integer[]), $2, $3, $4`,
    [posted.map((entry) => entry.id), document.companyId, referenceType, referenceId],
  );
  return yearsOf(posted);
}

/** Which goods the entries are about: otherwise nobody could tell what they were worth on a past day. */
async function noteValues(
  client: Transaction,
  companyId: number,
  entries: readonly CostEntry[],
  posted: readonly PostedEntry[],
): Promise<void> {
  // Needs both lists in the same order and of the same length. One more or less in either would
  // tie values to the wrong entry.
  const values = entries.flatMap(({ values }, index) =>
    values.map((value) => ({ ...value, transactionId: posted[index]!.id })),
  );
  // The arrays are unnested side by side: the same position in each makes up one row.
  await client.query(
    `INSERT INTO inventory_value_corrections (company_id, transaction_id, product_id, location_id, movement_id, value)
     SELECT $1, transaction_id, product_id, location_id, movement_id, value
     FROM unnest($2::integer[], $3::integer[], $4::integer[], $5::integer[], $6::numeric[])
       AS given (transaction_id, product_id, location_id, movement_id, value)`,
    [
      companyId,
      values.map((value) => value.transactionId),
      values.map((value) => value.productId),
      values.map((value) => value.locationId),
      values.map((value) => value.movementId),
      values.map((value) => centsToDecimal(value.cents)),
    ],
  );
}

/** The document has another day now. What its goods corrected follows, but not to before the day of its sale. */
export async function redateCorrections(client: Transaction, document: StockDocument): Promise<ReopenedYear[]> {
  const { companyId, date } = document;
  const { referenceType, referenceId } = markOf(document);
  // Picks the corrections whose day no longer fits. The right day is the later of the document's
  // new date and the first movement of the owner. Owner types are written with spaces and
  // reference types with underscores, hence the replace: 'credit memo' is looked up as
  // 'credit_memo'. GREATEST skips null, so an owner without movements simply follows the document.
  const { rows } = await client.query<StoredEntry & { day: string }>(
    `SELECT entry.*, day
     FROM inventory_cost_corrections correction JOIN transactions entry ON entry.id = correction.transaction_id
     CROSS JOIN LATERAL (
       SELECT GREATEST($4::date, min(movement_date)) AS day FROM inventory_movements movement
       WHERE movement.reference_id = owner_id AND movement.reference_type = replace(owner_type, ' ', '_')
         AND movement.company_id = $1
     ) sale
     WHERE correction.reference_id = $3 AND correction.reference_type = $2 AND correction.company_id = $1
       AND transaction_date <> day
     ORDER BY entry.id`,
    [companyId, referenceType, referenceId, date],
  );
  const reopened: ReopenedYear[] = [];
  for (const { day, ...entry } of rows) {
    const owner = { type: entry.owner_type!, id: entry.owner_id! };
    // The lines are handed back as they are stored, since only the date is to change.
    const lines = await linesOf(client, entry);
    reopened.push(...(await editEntry(client, companyId, entry.id, { transaction_date: day }, lines, owner)));
  }
  return reopened;
}

/**
 * An average moves value between goods that came in on different accounts. When a part of what it was made of is deleted,
 * and nothing is left to bear the difference, the product does.
 */
async function settleAverages(
  client: Transaction,
  { companyId, date }: StockDocument,
  shelves: readonly OpenShelf[],
): Promise<CostEntry[]> {
  // `revalued` holds cents by inventory account. An average that moved nothing, or whose moves
  // cancelled out on every account, needs no entry.
  const unsettled = shelves.filter(({ shelf }) => shelf.revalued.values().some((cents) => cents !== 0));
  if (unsettled.length === 0) return [];
  const productIds = unsettled.map(({ productId }) => productId);
  const goods = await readGoods(client, companyId, productIds, productIds);
  return unsettled.map(({ productId, locationId, shelf }) => {
    const { name, cogsAccountId } = goods.get(productId)!;
    const owner = { type: 'product', id: productId };
    // A copy, so that adding the cost account does not change the shelf.
    const amounts = new Map(shelf.revalued);
    // Balances the entry, given that the revalued amounts add up to `unborneCents`. With 300 and
    // -100 on two inventory accounts and 200 unborne, the cost account gets -200. If value only
    // moved between inventory accounts, this adds 0, and postCosts leaves that line out.
    addTo(amounts, cogsAccountId, -shelf.unborneCents);
    // No movement stands behind this value, so its id is null.
    const values = [{ productId, locationId, movementId: null, cents: shelf.unborneCents }];
    return { header: { transaction_date: date, description: `Cost of goods sold: ${name}`, owner }, amounts, values };
  });
}

/**
 * Shared by a document's own cost entry, which has no `values`, and by corrections, for which
 * noteValues stores them.
 */
interface CostEntry {
  header: EntryHeader;
  amounts: Amounts;
  /** Of a correction: by how much which goods are worth more, and with which movement they had left. */
  values: (Place & { movementId: number | null; cents: number })[];
}

/**
 * Amounts can cancel out to zero on every account, and an entry without lines is not worth
 * posting.
 */
const hasLines = ({ amounts }: CostEntry) => amounts.values().some((cents) => cents !== 0);

async function postCosts(
  client: Transaction,
  { companyId, userId }: StockDocument,
  entries: readonly CostEntry[],
): Promise<PostedEntry[]> {
  const postings = entries.map(({ header, amounts }): Posting => {
    // An account whose amounts cancelled out would make an empty line. The others are all given as
    // debits, a credit being a negative one.
    const lines = [...amounts].filter(([, cents]) => cents !== 0);
    return {
      companyId,
      userId,
      header: { ...header, transaction_type: costEntryType },
      lines: lines.map(([account_id, cents]) => ({ account_id, debit: centsToDecimal(cents) })),
    };
  });
  const results = await postEntries(client, postings);
  return results.map((result) => {
    // postEntries hands a refusal back as a result. Throwing it here keeps the caller from going
    // on with goods moved but their cost not posted.
    if (result instanceof Refusal) throw result;
    return result;
  });
}

const yearsOf = (posted: readonly PostedEntry[]) => posted.flatMap((entry) => entry.reopenedYears);

/**
 * An account that is not there yet counts as 0.
 */
function addTo(amounts: Amounts, accountId: number, cents: number): void {
  amounts.set(accountId, (amounts.get(accountId) ?? 0) + cents);
}

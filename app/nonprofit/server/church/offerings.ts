// Offerings, as two people count them after the service: what each envelope holds, and the loose cash, which is nobody's. An open
// count can be changed; posting it deposits the money and credits every giver, and unposting takes both back.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { deleteEntriesOf } from '../../../ledger/server/journal/journal-delete.ts';
import {
  type BatchGift,
  type BatchTotals,
  giftMethods,
  type ListedBatch,
  type OfferingBatch,
} from '../../common/church.ts';
import { vMoney } from '../papers/org-paper.ts';
import { postChurchGifts, requireBank } from './church-gifts.ts';

/**
 * The part of a gift that a count sends and saveBatchGifts stores. A loaded BatchGift has these
 * fields too, so totalsOf accepts both.
 */
export type GiftLine = Pick<
  BatchGift,
  'donor_id' | 'fund_id' | 'amount' | 'method' | 'check_number' | 'memo' | 'sort_order'
>;

const mostListed = 200;

/**
 * Only the newest 200 batches are listed. The lateral subquery aggregates without GROUP BY, so a
 * batch without gifts still gets a row, with a null sum; COALESCE keeps that null from wiping out
 * the loose cash in the total. gift_count leaves the loose cash out.
 */
export async function listBatches(companyId: number): Promise<ListedBatch[]> {
  const { rows } = await database.query<ListedBatch>(
    `SELECT batch.id, batch_date, batch.description, status, counted_by_1, counted_by_2, posted_at,
       account_name AS deposit_account_name, loose_cash + COALESCE(given, 0) AS total, COALESCE(gifts, 0) AS gift_count
     FROM ch_offering_batches batch
     LEFT JOIN accounts account ON account.id = deposit_account_id
     LEFT JOIN LATERAL (SELECT sum(amount) AS given, count(*) AS gifts FROM ch_batch_gifts WHERE batch_id = batch.id) gift
       ON TRUE
     WHERE batch.company_id = $1 ORDER BY batch_date DESC, batch.id DESC LIMIT $2`,
    [companyId, mostListed],
  );
  return rows;
}

/** Null when the company has no such batch. */
export async function loadBatch(
  companyId: number,
  id: number | null,
  client: Runner = database,
): Promise<OfferingBatch | null> {
  // This query is where the company is checked; the one for the gifts goes by batch id alone and
  // so must come after it. Inside a transaction the caller passes its client, so that the batch is
  // read as that transaction sees it. transaction_ids is an empty array while no journal entry
  // belongs to the batch.
  const { rows } = await client.query<OfferingBatch>(
    `SELECT batch.*, account_name AS deposit_account_name, fund.name AS loose_cash_fund_name, ARRAY(
       SELECT id FROM transactions WHERE owner_id = batch.id AND owner_type = 'offering' ORDER BY id
     ) AS transaction_ids
     FROM ch_offering_batches batch
     LEFT JOIN accounts account ON account.id = deposit_account_id
     LEFT JOIN ch_funds fund ON fund.id = loose_cash_fund_id
     WHERE batch.id = $1 AND batch.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) return null;
  const { rows: gifts } = await client.query<BatchGift>(
    `SELECT gift.*, donor_name, envelope_number, fund.name AS fund_name
     FROM ch_batch_gifts gift JOIN donors donor ON donor.id = donor_id JOIN ch_funds fund ON fund.id = fund_id
     WHERE batch_id = $1 ORDER BY gift.sort_order, gift.id`,
    [id],
  );
  return { ...rows[0], gifts, totals: totalsOf(rows[0].loose_cash, gifts) };
}

/**
 * Adds in whole cents and converts at the end, so no fractions pile up. A method that none of the
 * sums names would be missing from the total while still counting as a gift, so a new method needs
 * a place here.
 */
function totalsOf(looseCash: string, gifts: readonly GiftLine[]): BatchTotals {
  const sum = (...methods: string[]) =>
    gifts.reduce((cents, gift) => (methods.includes(gift.method) ? cents + toCents(gift.amount)! : cents), 0);
  // Loose cash counts as cash: 30 on the plate and 50 in an envelope make 80.
  const cash = sum('cash') + toCents(looseCash)!;
  const check = sum('check');
  const other = sum('card', 'ach', 'online', 'other');
  return {
    cash: centsToNumber(cash),
    check: centsToNumber(check),
    other: centsToNumber(other),
    total: centsToNumber(cash + check + other),
    gift_count: gifts.length,
  };
}

/** The lines that say who gives how much to what; the others were left empty. */
export function normalizeBatchGifts(gifts: unknown): GiftLine[] {
  // A body without a list of gifts is a count without gifts, not an error.
  if (!Array.isArray(gifts)) return [];
  // sort_order is the position in the list as sent. Lines that are dropped leave gaps: if the
  // second of three is empty, the others keep 0 and 2.
  return gifts.flatMap((each, sort_order) => {
    const fields = fieldsOf(each);
    const [donor_id, fund_id, cents] = [readId(fields.donor_id), readId(fields.fund_id), readCents(fields.amount) ?? 0];
    // A line needs a giver, a fund and an amount above zero. Anything less is dropped without an
    // error, and an unreadable amount counts as zero.
    if (!donor_id || !fund_id || cents <= 0) return [];
    const method = giftMethods.find((known) => known === fields.method) ?? 'check';
    const check_number = readText(fields.check_number)?.slice(0, 40) ?? null;
    return [
      {
        donor_id,
        fund_id,
        amount: centsToDecimal(cents),
        method,
        check_number,
        memo: readText(fields.memo),
        sort_order,
      },
    ];
  });
}

/** Saves a new count, or the whole state of an open one. */
export async function upsertBatch(author: Author, id: number | null, body: unknown): Promise<OfferingBatch> {
  const { companyId, userId } = author;
  const fields = fieldsOf(body);
  // An empty field means no loose cash, but text that can't be read as an amount gives null and is
  // refused, so that a typing error isn't saved as zero.
  const looseCents = isEmptyField(fields.loose_cash) ? 0 : readCents(fields.loose_cash);
  if (looseCents === null) throw badRequest('Loose cash must be an amount');
  if (looseCents < 0) throw badRequest('Loose cash cannot be negative');
  // Only an empty date becomes today; one that was given but can't be read is refused.
  const day = isEmptyField(fields.batch_date) ? todayLocal() : readDate(fields.batch_date);
  if (!day) throw badRequest('A valid date is required');
  // Every column is written on every save, so a field that the body leaves out is emptied and does
  // not keep its old value.
  const columns = {
    batch_date: day,
    description: readText(fields.description),
    deposit_account_id: readId(fields.deposit_account_id),
    loose_cash: centsToDecimal(looseCents),
    loose_cash_fund_id: readId(fields.loose_cash_fund_id),
    counted_by_1: readText(fields.counted_by_1),
    counted_by_2: readText(fields.counted_by_2),
  };
  const gifts = normalizeBatchGifts(fields.gifts);
  // The id arrives apart from the body, so it is added to what saveOnce is given.
  const saved = await saveOnce(companyId, { ...fields, id }, async (client) => {
    // An existing batch is held and found open before anything is written. A posted one must not
    // change, since its journal entries and contributions were made from these gifts.
    if (id !== null) await holdOpenBatch(client, companyId, id, fields.updated_at);
    await requireTheirs(client, companyId, columns, gifts);
    const batch =
      id === null
        ? await insertRow<{ id: number }>(client, 'ch_offering_batches', companyId, { ...columns, created_by: userId })
        : await updateRow<{ id: number }>(client, 'ch_offering_batches', companyId, id, {
            ...columns,
            updated_at: new Date(),
          });
    await saveBatchGifts(client, batch!.id, gifts);
    // Only the id is kept as the result. The full batch is read after the transaction, with names
    // and totals, so a repeated request also gets the batch as it stands then.
    return { id: batch!.id };
  });
  return (await loadBatch(companyId, saved.id))!;
}

/** Saving, posting, unposting and deleting one count exclude each other. */
const holdBatch = (client: Transaction, companyId: number, id: number, updatedAt?: unknown) =>
  holdRecord<{ status: 'open' | 'posted'; updated_at: Date }>(
    client,
    'ch_offering_batches',
    companyId,
    id,
    updatedAt,
    'Batch not found',
  );

/**
 * The status is read after the record is held, so a posting that was under way has finished by
 * then and shows up here.
 */
async function holdOpenBatch(client: Transaction, companyId: number, id: number, updatedAt: unknown): Promise<void> {
  const { status } = await holdBatch(client, companyId, id, updatedAt);
  if (status !== 'open') throw new Refusal(422, 'This batch is posted. Unpost it before making changes.');
}

async function requireTheirs(
  client: Transaction,
  companyId: number,
  batch: { deposit_account_id: number | null; loose_cash_fund_id: number | null },
  gifts: readonly GiftLine[],
): Promise<void> {
  // The table names put into the SQL below come from this list and not from the request. Members
  // are checked first, then funds, then the account, and the first id that isn't found is the one
  // reported.
  const named: [word: string, table: string, ids: (number | null)[]][] = [
    ['Member', 'donors', gifts.map((gift) => gift.donor_id)],
    ['Fund', 'ch_funds', [...gifts.map((gift) => gift.fund_id), batch.loose_cash_fund_id]],
    ['Account', 'accounts', [batch.deposit_account_id]],
  ];
  for (const [word, table, ids] of named) {
    const asked = [...new Set(ids.filter((id) => id !== null))];
    // FOR KEY SHARE keeps the found rows from being deleted until the transaction ends, so the
    // batch can't be saved with a fund that vanishes meanwhile. An empty list finds nothing and
    // lacks nothing.
    const { rows } = await client.query<{ id: number }>(
      `SELECT id FROM ${table} WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR KEY SHARE`,
      [companyId, asked],
    );
    const missing = asked.find((id) => !rows.some((row) => row.id === id));
    if (missing) throw badRequest(`${word} #${missing} does not belong to this company`);
  }
}

/**
 * Replaces all gifts of the batch, so their row ids change with each save. It doesn't look at the
 * status itself: the caller must already hold the batch and know that it is open. The gifts travel
 * as one JSON parameter however many there are, and an empty list leaves the batch without gifts.
 */
export async function saveBatchGifts(client: Transaction, batchId: number, gifts: readonly GiftLine[]): Promise<void> {
  await client.query('DELETE FROM ch_batch_gifts WHERE batch_id = $1', [batchId]);
  await client.query(
    `INSERT INTO ch_batch_gifts (batch_id, donor_id, fund_id, amount, method, check_number, memo, sort_order)
     SELECT $1, donor_id, fund_id, amount, method, check_number, memo, sort_order
     FROM json_to_recordset($2) AS gift (donor_id integer, fund_id integer, amount numeric, method text, check_number text,
       memo text, sort_order integer)`,
    [batchId, JSON.stringify(gifts)],
  );
}

export function deleteBatch(companyId: number, id: number): Promise<void> {
  return transaction(async (client) => {
    // The status is tested in the DELETE itself, so a batch that gets posted first is left alone.
    // An unknown id, or one of another company, gets the same refusal as a posted batch.
    const { rowCount } = await client.query(
      "DELETE FROM ch_offering_batches WHERE id = $1 AND company_id = $2 AND status = 'open'",
      [id, companyId],
    );
    if (rowCount === 0) throw new Refusal(422, 'Only open (unposted) batches can be deleted.');
  });
}

/**
 * There can be several transaction_ids, one for each restriction among the gifts. The total
 * includes the loose cash.
 */
export interface PostedOffering {
  success: true;
  transaction_ids: number[];
  total: number;
  reopenedYears: ReopenedYear[];
}

export function postBatch(author: Author, id: number): Promise<PostedOffering> {
  const { companyId, userId, actor } = author;
  return journalTransaction(async (client) => {
    const { status } = await holdBatch(client, companyId, id);
    if (status === 'posted') throw new Refusal(422, 'Batch is already posted.');
    // Loaded after the batch is held and through the same client, so the gifts can't change
    // between this reading and the posting.
    const batch = (await loadBatch(companyId, id, client))!;
    const looseCents = toCents(batch.loose_cash)!;
    if (batch.deposit_account_id === null) throw badRequest('Choose the bank account this offering is deposited to.');
    const sentence = 'The deposit account must be one of your bank accounts.';
    const depositAccountId = await requireBank(client, companyId, batch.deposit_account_id, sentence);
    // The total includes loose cash, so a plate without envelopes can be posted, but a batch of
    // nothing can't.
    if (batch.totals.total <= 0) throw badRequest('The batch is empty.');
    if (looseCents > 0 && batch.loose_cash_fund_id === null)
      throw badRequest('Choose which fund the loose plate cash goes to.');
    // Without a donor the money reaches the books but no giver's history.
    const loose = { donor_id: null, fund_id: batch.loose_cash_fund_id, cents: looseCents };
    // The gifts go in batch order with the loose cash last, because noteContributions later pairs
    // gifts and contributions by position.
    const posted = await postChurchGifts(
      client,
      author,
      [...batch.gifts.map((gift) => giftOf(batch, gift)), ...(looseCents > 0 ? [loose] : [])],
      {
        day: batch.batch_date,
        depositAccountId,
        label: `Offering ${batch.batch_date}${batch.description ? ` — ${batch.description}` : ''}`,
        reference: `OFF-${id}`,
        owner: { type: 'offering', id },
      },
    );
    await noteContributions(client, batch.gifts, posted.contributions);
    // The status changes in the same transaction as the journal entries, so a failure in any step
    // leaves the batch open and the books as they were.
    await client.query(
      `UPDATE ch_offering_batches SET status = 'posted', posted_at = now(), posted_by = $2, updated_at = now() WHERE id = $1`,
      [id, userId],
    );
    const { total, gift_count } = batch.totals;
    const entries = nameEntries(posted.entryIds);
    const summary = `Posted offering ${batch.batch_date}: ${vMoney(total)} (${gift_count} gifts), JE ${entries}`;
    auditChange(client, companyId, actor, 'offering_batch', id, 'update', summary);
    return { success: true, transaction_ids: posted.entryIds, total, reopenedYears: posted.reopenedYears };
  });
}

/**
 * Check number 12 with the memo Tithe gives the note " (check #12) — Tithe", which begins with a
 * space because it follows the fund's name; without either it is empty. The church_batch_id is how
 * unpostBatch finds the contributions again.
 */
function giftOf({ id }: OfferingBatch, { donor_id, fund_id, amount, check_number, memo }: BatchGift) {
  const note = `${check_number ? ` (check #${check_number})` : ''}${memo ? ` — ${memo}` : ''}`;
  return { donor_id, fund_id, cents: toCents(amount)!, note, details: { church_batch_id: id } };
}

async function noteContributions(
  client: Transaction,
  gifts: readonly BatchGift[],
  contributions: readonly { id: number }[],
): Promise<void> {
  // unnest puts the two arrays side by side, first with first, so both must be in the same order.
  // It fills up a shorter array with nulls, and a null id matches no gift.
  await client.query(
    `UPDATE ch_batch_gifts gift SET contribution_detail_id = written.contribution_id
     FROM unnest($1::integer[], $2::integer[]) AS written (id, contribution_id) WHERE gift.id = written.id`,
    [gifts.map((gift) => gift.id), contributions.map((contribution) => contribution.id)],
  );
}

const nameEntries = (ids: readonly number[]) => ids.map((id) => `#${id}`).join(', ');

export function unpostBatch(author: Author, id: number): Promise<{ success: true; reopenedYears: ReopenedYear[] }> {
  const { companyId, actor } = author;
  return journalTransaction(async (client) => {
    const { status } = await holdBatch(client, companyId, id);
    if (status === 'open') throw new Refusal(422, 'Batch is not posted.');
    // Read before anything is deleted: the ids of the journal entries are still needed for the
    // check below and for the summary after the entries are gone.
    const batch = (await loadBatch(companyId, id, client))!;
    // Must come before the first deletion, as a reconciled entry has already been matched with a
    // bank statement.
    await refuseReconciled(client, batch.transaction_ids);
    await client.query('DELETE FROM contribution_details WHERE church_batch_id = $1', [id]);
    // Takes away all entries that carry this batch as their owner, the same type and id that
    // postBatch gave them.
    const reopenedYears = await deleteEntriesOf(client, companyId, { type: 'offering', id });
    // Back to open, the batch keeps its gifts and can be changed, deleted or posted again.
    await client.query(
      `UPDATE ch_offering_batches SET status = 'open', posted_at = NULL, posted_by = NULL, updated_at = now() WHERE id = $1`,
      [id],
    );
    const summary = `Unposted offering ${batch.batch_date} (removed JE ${nameEntries(batch.transaction_ids)})`;
    auditChange(client, companyId, actor, 'offering_batch', id, 'update', summary);
    return { success: true, reopenedYears };
  });
}

async function refuseReconciled(client: Runner, entryIds: readonly number[]): Promise<void> {
  // An entry can be marked as a whole or on a single line, so both are searched, and one hit among
  // the batch's entries blocks them all. The rows have no columns because just their number
  // matters.
  const { rowCount } = await client.query(
    `SELECT FROM transactions WHERE id = ANY ($1) AND reconciled
     UNION ALL SELECT FROM transaction_entries WHERE transaction_id = ANY ($1) AND is_reconciled = 2`,
    [entryIds],
  );
  if (rowCount > 0)
    throw new Refusal(
      422,
      'This deposit has been reconciled. Undo the reconciliation first, or record a correcting entry.',
    );
}

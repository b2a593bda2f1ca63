// What a contract promises: distinct goods and services, each with its part of the price and a plan of its own.

import { type BodyColumns, readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, shareCents, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import {
  type ListedObligation,
  measuredMethods,
  type Obligation,
  obligationMethods,
  type RecognitionEntry,
} from '../../common/revenue/contracts.ts';
import { spreadCents } from '../../common/revenue/schedule.ts';
import {
  type ContractRow,
  checkTerm,
  dropUnrecognized,
  hasEnded,
  holdContract,
  isLiveSql,
  numberEntries,
  planContract,
  reopenContract,
} from './planning.ts';
import { isInForceSql } from './selling-prices.ts';

/**
 * Rows read here carry `updated_at` as a Date, in place of the type that the shared Obligation
 * gives it.
 */
type ObligationRow = Omit<Obligation, 'updated_at'> & { updated_at: Date };

/**
 * One text for an id that cannot be read, an obligation that does not exist and one that belongs
 * to another contract, so the answer does not tell them apart.
 */
const noObligation = 'Obligation not found';

/**
 * The contract is not checked here; the caller must have found it among the company's.
 * `earned_amount` adds pending entries that were reported, not planned: with 400 recognized, 100
 * pending from a report and 50 pending from the plan, it is 500. The left joins keep obligations
 * that have no accounts yet.
 */
export async function listObligations(client: Runner, contractId: number): Promise<ListedObligation[]> {
  const { rows } = await client.query<ListedObligation>(
    `SELECT obligation.*, deferred.account_name AS deferred_revenue_account_name,
       revenue.account_name AS revenue_account_name, recognized_amount + (
         SELECT COALESCE(sum(recognition_amount), 0) FROM revenue_recognition_entries
         WHERE obligation_id = obligation.id AND status = 'pending' AND NOT is_planned
       ) AS earned_amount
     FROM performance_obligations obligation
       LEFT JOIN accounts deferred ON deferred.id = obligation.deferred_revenue_account_id
       LEFT JOIN accounts revenue ON revenue.id = obligation.revenue_account_id
     WHERE contract_id = $1 ORDER BY display_order, obligation.id`,
    [contractId],
  );
  return rows;
}

export function createObligation({ companyId, actor }: Author, contractId: number, body: unknown) {
  // The contract id is laid over the body's fields, so that the same body sent to two contracts
  // counts as two different requests.
  return saveOnce(companyId, { ...fieldsOf(body), contractId }, async (client) => {
    // The writers in this module take the contract first and the obligation after it. Keep that
    // order in new ones, as two transactions that lock in opposite orders can block each other.
    const contract = await holdContract(client, companyId, contractId);
    const obligation = await insertObligation(client, contract, fieldsOf(body));
    // Planning needs the stored row, so it follows the insert, and only the new obligation is
    // named for it.
    await planContract(client, contractId, [obligation.id]);
    const summary = `Obligation added to ${contract.contract_name}: ${obligation.name}`;
    auditChange(client, companyId, actor, 'revenue_contract', contractId, 'update', summary);
    return obligation;
  });
}

/** Its plan is the caller's. */
export async function insertObligation(
  client: Transaction,
  contract: Pick<ContractRow, 'id' | 'company_id'>,
  fields: Record<string, unknown>,
): Promise<ObligationRow> {
  // `status` is taken out and dropped: a body cannot create an obligation in a state of its
  // choice.
  const { status, ...columns } = readObligation(fields);
  if (!columns.name) throw badRequest('name is required');
  // checkObligation lets an absent method pass, because a change may leave it out. A new
  // obligation has to be asked for one here.
  if (isEmptyField(fields.recognition_method)) throw badRequest('recognition_method is required');
  await checkObligation(client, contract.company_id, columns);
  return insertRow<ObligationRow>(client, 'performance_obligations', contract.company_id, {
    ...columns,
    contract_id: contract.id,
  });
}

/**
 * Builds the reader for one column, so that a refusal can name it. Null means that nothing was
 * given, while zero is a value and is kept.
 */
const amountColumn = (name: string) => (value: unknown) => {
  if (isEmptyField(value)) return null;
  const cents = readCents(value);
  if (cents === null || cents < 0) throw badRequest(`${name} must be an amount of zero or more`);
  return centsToDecimal(cents);
};

/**
 * Only the columns listed here are taken from a body; others, such as `holds_rest` or
 * `contract_id`, are ignored. amountColumn is a constant and has to stand above this table, while
 * dateColumn and readOrder are function declarations and may follow it.
 */
const obligationColumns: BodyColumns = {
  name: [readText],
  description: [readText],
  item_id: [readReference],
  ssp_amount: [amountColumn('ssp_amount')],
  allocated_amount: [amountColumn('allocated_amount')],
  recognition_method: [readText],
  start_date: [dateColumn('start_date')],
  end_date: [dateColumn('end_date')],
  delivery_date: [dateColumn('delivery_date')],
  deferred_revenue_account_id: [readReference],
  revenue_account_id: [readReference],
  display_order: [readOrder],
  status: [readText],
};

/**
 * readDate gives null for an empty value as well as for an unreadable one, so the second test is
 * needed to refuse only the latter.
 */
function dateColumn(name: string): (value: unknown) => string | null {
  return (value) => {
    const date = readDate(value);
    if (date === null && !isEmptyField(value)) throw badRequest(`${name} is no valid date`);
    return date;
  };
}

/**
 * Text such as "12" is accepted as 12, and negative numbers are allowed to sort something to the
 * front. 1.5 and 1000001 are refused.
 */
function readOrder(value: unknown): number | null {
  if (isEmptyField(value)) return null;
  const order = Number(value);
  if (!Number.isInteger(order) || Math.abs(order) > 1_000_000) throw badRequest('display_order must be a whole number');
  return order;
}

/** What a body says; an empty field says nothing. */
function readObligation(fields: Record<string, unknown>): Partial<Obligation> {
  // A column whose reader gives null is left out altogether instead of being set to null. On a
  // change, its stored value therefore stands.
  const given = Object.entries(obligationColumns).flatMap(([column, [read]]) => {
    const value = read(fields[column]);
    return value === null ? [] : [[column, value]];
  });
  return Object.fromEntries(given);
}

async function checkObligation(
  client: Transaction,
  companyId: number,
  columns: Partial<Omit<Obligation, 'updated_at'>>,
): Promise<void> {
  if (columns.recognition_method !== undefined && !obligationMethods.includes(columns.recognition_method))
    throw badRequest(`recognition_method must be one of: ${obligationMethods.join(', ')}`);
  // The dates are checked as a pair. On a change the stored ones fill the gaps, so a new end date
  // alone is still held against the stored start.
  checkTerm(columns.start_date ?? null, columns.end_date ?? null);
  await requireOwn(client, companyId, {
    products: [columns.item_id],
    accounts: [columns.deferred_revenue_account_id, columns.revenue_account_id],
  });
}

export async function changeObligation(
  { companyId, actor }: Author,
  contractId: number,
  id: number,
  body: unknown,
): Promise<ObligationRow> {
  const fields = fieldsOf(body);
  const columns = readObligation(fields);
  // Other empty fields are passed over, but a method that was sent and came out empty is refused.
  // This happens before the transaction, so no lock is taken for it.
  if (fields.recognition_method !== undefined && columns.recognition_method === undefined)
    throw badRequest(`recognition_method must be one of: ${obligationMethods.join(', ')}`);
  return transaction(async (client) => {
    const contract = await holdContract(client, companyId, contractId);
    const stored = await holdObligation(client, contract, id, fields.updated_at);
    // The body is laid over the stored row, so the check sees the obligation as it would be after
    // the change.
    await checkObligation(client, companyId, { ...stored, ...columns });
    refuseAmount(stored, columns);
    const changed = await changeColumns(client, stored, columns);
    // Cancelling drops what is not recognized yet and skips planning. Otherwise a new plan is made
    // only if a column that shapes it differs between the two rows; a new name or description
    // leaves the plan alone.
    if (changed.status === 'cancelled' && stored.status !== 'cancelled')
      await dropUnrecognized(client, contractId, [id]);
    else if (plannedBy.some((column) => changed[column] !== stored[column]))
      await planContract(client, contractId, [id]);
    const summary = `Obligation of ${contract.contract_name} changed: ${changed.name}`;
    auditChange(client, companyId, actor, 'revenue_contract', contractId, 'update', summary);
    // One that is cancelled keeps only what it has earned.
    return holdObligation(client, contract, id);
  });
}

/**
 * The columns whose change calls for a new plan. Add any further column that planning comes to
 * depend on, or a change to it will leave the old plan in place. The `satisfies` clause makes the
 * compiler reject a name that Obligation does not have.
 */
const plannedBy = [
  'recognition_method',
  'allocated_amount',
  'start_date',
  'end_date',
  'delivery_date',
  'status',
] as const satisfies readonly (keyof Obligation)[];

/**
 * `updated_at` moves even if no other column was given. The row is held in this transaction
 * already, so the update finds it and the result is not null.
 */
async function changeColumns(client: Transaction, stored: ObligationRow, columns: Columns): Promise<ObligationRow> {
  const values = { ...columns, updated_at: new Date() };
  return (await updateRow<ObligationRow>(client, 'performance_obligations', stored.company_id, stored.id, values))!;
}

/** Some amounts follow from others. */
function refuseAmount(stored: ObligationRow, { allocated_amount: asked, status = stored.status }: Partial<Obligation>) {
  // Compared in cents, so a form that sends the stored amount back unchanged passes, even if it
  // writes 100 for 100.00.
  if (asked === undefined || toCents(asked) === toCents(stored.allocated_amount)) return;
  // The status asked for counts before the stored one, so cancelling and setting a new amount in
  // the same request is refused too.
  if (status === 'cancelled') throw badRequest(`"${stored.name}" is cancelled and keeps what it has earned.`);
  if (stored.holds_rest)
    throw badRequest(
      `"${stored.name}" gets what the other obligations leave of the contract's price. Change theirs, or allocate the price anew.`,
    );
}

export async function holdObligation(
  client: Transaction,
  contract: Pick<ContractRow, 'id' | 'company_id'>,
  id: number,
  updatedAt?: unknown,
): Promise<ObligationRow> {
  const { company_id: companyId } = contract;
  const table = 'performance_obligations';
  const obligation = await holdRecord<ObligationRow>(client, table, companyId, id, updatedAt, noObligation);
  // holdRecord is given the company and the id but not the contract. Without this test, the path
  // of one contract would reach an obligation of another one of the same company.
  if (obligation.contract_id !== contract.id) throw notFound(noObligation);
  return obligation;
}

export function deleteObligation({ companyId, actor }: Author, contractId: number, id: number): Promise<void> {
  return transaction(async (client) => {
    const contract = await holdContract(client, companyId, contractId);
    const obligation = await holdObligation(client, contract, id);
    // Only the number of rows matters, so no column is selected. Pending entries do not stand in
    // the way of a deletion.
    const { rowCount } = await client.query(
      "SELECT FROM revenue_recognition_entries WHERE obligation_id = $1 AND status = 'recognized'",
      [id],
    );
    if (rowCount > 0)
      throw badRequest(
        `Cannot delete: this obligation has ${rowCount} already-recognized period(s). Cancel the obligation instead.`,
      );
    if (obligation.holds_rest)
      throw badRequest(
        `"${obligation.name}" holds what the other obligations leave of the price, and goes with the contract.`,
      );
    await client.query('DELETE FROM performance_obligations WHERE id = $1', [id]);
    // Runs after the delete, so that it works on the obligations that remain. The list is empty
    // because the deleted one has nothing left to plan.
    await planContract(client, contractId, []);
    const summary = `Obligation of ${contract.contract_name} deleted: ${obligation.name}`;
    auditChange(client, companyId, actor, 'revenue_contract', contractId, 'update', summary);
  });
}

/**
 * `ssp` is the decimal text from the query, while `cents` starts at zero and is filled in place by
 * one of the two allocate functions below.
 */
interface Share {
  id: number;
  name: string;
  ssp: string;
  cents: number;
}

/** Spreads a price over the live obligations, and answers the sentence that says so. */
export function allocatePrice({ companyId, actor }: Author, contractId: number, body: unknown): Promise<string> {
  const { transaction_price, allocation_method, residual_obligation_id } = fieldsOf(body);
  const priceCents = readCents(transaction_price);
  if (priceCents === null || priceCents <= 0) throw badRequest('The transaction price must be greater than zero');
  if (allocation_method !== 'relative_ssp' && allocation_method !== 'residual')
    throw badRequest('allocation_method must be relative_ssp or residual');
  return transaction(async (client) => {
    const contract = await holdContract(client, companyId, contractId);
    // Cancelled obligations keep their amounts, and only the remainder is spread. With a price of
    // 1,000 and 150 on cancelled ones, the live ones share 850, and all of them together still
    // make up 1,000.
    const { shares, cancelledCents } = await readSellingPrices(client, contractId);
    const liveCents = priceCents - cancelledCents;
    if (liveCents < 0)
      throw badRequest(
        `Cancelled obligations have earned ${formatMoney(cancelledCents)} already, more than this price`,
      );
    // Both functions refuse when there is no live obligation, so the update below has at least one
    // share to write.
    if (allocation_method === 'residual') allocateResidual(shares, liveCents, readId(residual_obligation_id));
    else allocateBySellingPrice(shares, liveCents);
    // Price and shares are written in one statement; PostgreSQL runs the first update although
    // nothing selects from it. `unnest` pairs ids and amounts by position, so both arrays must
    // come from `shares` in the same order.
    await client.query(
      `WITH priced AS (UPDATE revenue_contracts SET transaction_price = $2, updated_at = now() WHERE id = $1)
       UPDATE performance_obligations obligation SET allocated_amount = share.amount, updated_at = now()
       FROM unnest($3::integer[], $4::numeric[]) AS share (id, amount) WHERE obligation.id = share.id`,
      [
        contractId,
        centsToDecimal(priceCents),
        shares.map(({ id }) => id),
        shares.map(({ cents }) => centsToDecimal(cents)),
      ],
    );
    // Every live obligation is named, since each has just been given its amount anew.
    await planContract(
      client,
      contractId,
      shares.map(({ id }) => id),
    );
    const summary = `${formatMoney(priceCents)} allocated to the obligations of ${contract.contract_name}`;
    auditChange(client, companyId, actor, 'revenue_contract', contractId, 'update', summary);
    const parts = shares.map(({ name, cents }) => `${name} ${formatMoney(cents)}`);
    return `${formatMoney(priceCents)} allocated: ${parts.join(', ')}`;
  });
}

/** An obligation without a selling price of its own takes the current one of its product. */
async function readSellingPrices(
  client: Transaction,
  contractId: number,
): Promise<{ shares: Share[]; cancelledCents: number }> {
  // A selling price of zero counts as none and falls back to the product's price in force today,
  // the latest start winning and then the highest id. False sorts before true, so the obligation
  // that holds the rest comes last, where the cents left by rounding go.
  const { rows } = await client.query<Share & { is_live: boolean; allocated_amount: string }>(
    `SELECT id, name, allocated_amount, ${isLiveSql()} AS is_live, COALESCE(NULLIF(ssp_amount, 0), (
       SELECT ssp_amount FROM item_ssp_history price
       WHERE price.item_id = obligation.item_id AND ${isInForceSql('$2')}
       ORDER BY effective_from DESC, id DESC LIMIT 1
     ), 0) AS ssp
     FROM performance_obligations obligation WHERE contract_id = $1 ORDER BY holds_rest, display_order, id`,
    [contractId, todayLocal()],
  );
  const cancelled = rows.filter((row) => !row.is_live);
  return {
    shares: rows.filter((row) => row.is_live).map(({ id, name, ssp }) => ({ id, name, ssp, cents: 0 })),
    cancelledCents: cancelled.reduce((sum, row) => sum + toCents(row.allocated_amount)!, 0),
  };
}

/** The last share takes the cents that rounding leaves. A single obligation takes everything, whatever it costs alone. */
function allocateBySellingPrice(shares: readonly Share[], priceCents: number): void {
  if (shares.length === 1) {
    shares[0]!.cents = priceCents;
    return;
  }
  // Obligations without a selling price are left out of the spreading and keep zero cents, as long
  // as at least one other has a price.
  const priced = shares.filter(({ ssp }) => toCents(ssp)! > 0);
  if (priced.length === 0) throw badRequest('Give the obligations their standalone selling prices first');
  // The parts follow the ratio of the selling prices: 100.00 over prices of 10 and 20 gives 33.33
  // and 66.67.
  const cents = spreadCents(
    priceCents,
    priced.map(({ ssp }) => toCents(ssp)!),
  );
  // The index counts within `priced`, not `shares`. Both arrays hold the same objects, so the
  // caller sees the cents written here.
  for (const [index, share] of priced.entries()) share.cents = cents[index]!;
}

function allocateResidual(shares: readonly Share[], priceCents: number, residualId: number | null): void {
  // `shares` holds live obligations only, so a cancelled one is refused here just like an unknown
  // or missing id.
  const residual = shares.find(({ id }) => id === residualId);
  if (!residual) throw badRequest('The residual obligation must be one of this contract');
  // The others get their full selling prices. The residual one still stands at zero in the sum
  // below, so that sum is theirs alone: with 1,000 to spread and others at 300 and 450, it gets
  // 250.
  for (const share of shares) if (share !== residual) share.cents = toCents(share.ssp)!;
  const othersCents = shares.reduce((sum, { cents }) => sum + cents, 0);
  if (othersCents > priceCents)
    throw badRequest(
      `The selling prices of the other obligations come to ${formatMoney(othersCents)}, more than the transaction price`,
    );
  residual.cents = priceCents - othersCents;
}

/**
 * What an obligation has earned in all up to a day, as a percentage or an amount. The entry for the difference to what was
 * earned before is due on that day.
 */
export function reportProgress(
  { companyId, actor }: Author,
  contractId: number,
  body: unknown,
): Promise<{ id: number | null; message: string; entry: RecognitionEntry | null }> {
  const { obligation_id, date: day, percent, amount } = fieldsOf(body);
  // No day means today, but a day that cannot be read is refused instead of being replaced by
  // today.
  const date = isEmptyField(day) ? todayLocal() : readDate(day);
  if (date === null) throw badRequest('A valid date is required');
  return saveOnce(companyId, { ...fieldsOf(body), contractId }, async (client) => {
    const contract = await holdContract(client, companyId, contractId);
    const id = readId(obligation_id);
    if (id === null) throw notFound(noObligation);
    const obligation = await holdObligation(client, contract, id);
    const name = obligation.name;
    if (!measuredMethods.includes(obligation.recognition_method) || obligation.status === 'cancelled')
      throw badRequest(`"${name}" is not recognized by reported progress`);
    const earnedCents = readEarned(toCents(obligation.allocated_amount)!, percent, amount);
    // Nobody knows the progress of days to come: such a date was mistyped, and would refuse every later report.
    await client.query(
      `DELETE FROM revenue_recognition_entries WHERE obligation_id = $1 AND status = 'pending' AND period_end > $2`,
      [id, todayLocal()],
    );
    // Recognized and pending entries both count as earned. This has to follow the deletion above,
    // or a mistyped later day would still count in the sum and in the latest day.
    const { rows } = await client.query<{ earned: string; latest: string | null }>(
      `SELECT COALESCE(sum(recognition_amount), 0) AS earned, max(period_end) AS latest
       FROM revenue_recognition_entries WHERE obligation_id = $1 AND status <> 'cancelled'`,
      [id],
    );
    const { earned, latest } = rows[0]!;
    // A second report for the same day is allowed and adds an entry for the difference.
    if (latest !== null && date < latest)
      throw badRequest(
        `The progress of "${name}" is known up to ${latest} already. Report it for that day or a later one.`,
      );
    // Reports state totals, entries hold steps. Of 1,000 allocated with 300 earned so far, a
    // report of 50 percent makes an entry of 200; a later one of 40 percent makes an entry of
    // -100.
    const difference = earnedCents - toCents(earned)!;
    // Returning does not undo the transaction, so pending entries removed above for later days
    // stay removed.
    if (difference === 0) return { id: null, message: 'Nothing has changed since the last report', entry: null };
    // Asked before the insert, so that the answer describes the contract as it was without the new
    // entry.
    const hadEnded = await hasEnded(client, contractId);
    // `is_planned: false` is what makes listObligations count the pending entry as earned. The
    // period number is provisional, as numberEntries runs right after.
    const entry = await insertRow<RecognitionEntry>(client, 'revenue_recognition_entries', companyId, {
      contract_id: contractId,
      obligation_id: id,
      period_number: 0,
      period_end: date,
      recognition_amount: centsToDecimal(difference),
      is_planned: false,
    });
    await numberEntries(client, contractId);
    if (hadEnded) await reopenContract(client, contractId);
    const summary = `Progress of ${contract.contract_name}, ${name}: ${formatMoney(earnedCents)} earned by ${date}`;
    auditChange(client, companyId, actor, 'revenue_contract', contractId, 'update', summary);
    const news =
      difference > 0
        ? `${formatMoney(difference)} of it is new`
        : `${formatMoney(-difference)} less than reported before`;
    const message = `${formatMoney(earnedCents)} earned by ${date}; ${news}`;
    return { id: entry.id, message, entry };
  });
}

function readEarned(allocatedCents: number, percent: unknown, amount: unknown): number {
  // A percentage wins if both are given; the amount is then not even read.
  if (!isEmptyField(percent)) {
    const share = Number(percent);
    // The type is tested because Number would turn `true` into 1. The range is written as a
    // negated condition so that NaN, which fails every comparison, is refused as well.
    if (!(typeof percent === 'number' || typeof percent === 'string') || !(share >= 0 && share <= 100))
      throw badRequest('percent must be between 0 and 100');
    return shareCents(allocatedCents, share, 100);
  }
  const cents = readCents(amount);
  if (cents === null || cents < 0) throw badRequest('percent or amount is required');
  // Earning exactly what is allocated is allowed and completes the obligation's amount.
  if (cents <= allocatedCents) return cents;
  throw badRequest(
    `Only ${formatMoney(allocatedCents)} of the price is allocated to this obligation. Record a price change first.`,
  );
}

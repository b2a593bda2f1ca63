// What a firm has earned on its matters and not asked for yet, and the draft that asks for it.

import { holdSeries } from '../../../documents/server/numbers.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { billCostSql } from '../../../purchases/server/bills/bill-kind.ts';
import { invoiceKind } from '../../../sales/server/invoices/invoice-kind.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import { type BillableEntry, claimHours, lineOfHours } from '../../../time/server/entries/billing.ts';
import { workValueSql } from '../../../time/server/entries/entry-reads.ts';
import type { BilledWork, WorkInProgress } from '../../common/billing.ts';
import { billingMethods } from '../../common/matters.ts';
import { ensureLawFirmAccounts } from '../law-accounts.ts';
import { isUnbilledWorkSql } from '../matters/matter-reads.ts';
import { holdMatter } from '../matters/matters.ts';
import { isOpenCostSql, markupSql } from './matter-costs.ts';

/**
 * Lists matters that are active or on hold and have an amount above 0 open, largest first. A
 * matter id that can't be read becomes 0 and not null, since null would list all matters.
 */
export async function listWorkInProgress(companyId: number, matterId: string | undefined): Promise<WorkInProgress[]> {
  // Hours and costs are summed per matter before they are joined. Joined row by row, two entries
  // and three bills would count each entry three times and each bill twice. The bands go by the
  // age of an entry today: 29 days is still in the first, 30 in the second, 60 in the third, and
  // 90 in the last. Costs have no bands; they are rounded after summing.
  const { rows } = await query<WorkInProgress>(
    `WITH work AS (
       SELECT matter_id, sum(hours) AS hours, min(entry_date) AS oldest, sum(value) AS value,
         sum(value) FILTER (WHERE entry_date > $3::date - 30) AS to_30,
         sum(value) FILTER (WHERE entry_date <= $3::date - 30 AND entry_date > $3::date - 60) AS to_60,
         sum(value) FILTER (WHERE entry_date <= $3::date - 60 AND entry_date > $3::date - 90) AS to_90,
         sum(value) FILTER (WHERE entry_date <= $3::date - 90) AS older
       FROM (
         SELECT matter_id, hours, entry_date, ${workValueSql} AS value
         FROM time_entries WHERE company_id = $1 AND matter_id IS NOT NULL AND ${isUnbilledWorkSql}
       ) entry GROUP BY matter_id
     ), cost AS (
       SELECT matter_id, sum(${billCostSql} * (1 + ${markupSql} / 100)) AS value
       FROM bills bill JOIN companies company ON company.id = bill.company_id
       WHERE bill.company_id = $1 AND matter_id IS NOT NULL AND billable IS NOT FALSE AND ${isOpenCostSql}
       GROUP BY matter_id
     )
     SELECT matter.id AS matter_id, matter_number, matter_name, matter.status, billing_method, customer_name,
       COALESCE(work.hours, 0)::float8 AS unbilled_hours, COALESCE(work.value, 0)::float8 AS unbilled_time_amount,
       COALESCE(to_30, 0)::float8 AS time_0_30, COALESCE(to_60, 0)::float8 AS time_31_60,
       COALESCE(to_90, 0)::float8 AS time_61_90, COALESCE(older, 0)::float8 AS time_90_plus,
       round(COALESCE(cost.value, 0), 2)::float8 AS unbilled_cost_amount,
       round(COALESCE(work.value, 0) + COALESCE(cost.value, 0), 2)::float8 AS total_wip, oldest AS oldest_entry_date
     FROM matters matter
       JOIN customers customer ON customer.id = matter.customer_id
       LEFT JOIN work ON work.matter_id = matter.id
       LEFT JOIN cost ON cost.matter_id = matter.id
     WHERE matter.company_id = $1 AND ($2::integer IS NULL OR matter.id = $2) AND matter.status IN ('active', 'on_hold')
       AND COALESCE(work.value, 0) + COALESCE(cost.value, 0) > 0
     ORDER BY total_wip DESC, matter.id`,
    [companyId, matterId ? (readId(matterId) ?? 0) : null, todayLocal()],
  );
  return rows;
}

interface BillableCost {
  /**
   * The bill's own id, which goes onto the invoice line as `cost_bill_id`.
   */
  id: number;
  description: string;
  /**
   * Cost and markup stay text, as the driver gives numeric columns, until `linesOfCost` turns them
   * into cents.
   */
  cost: string;
  markup: string;
  cost_type: string | null;
  /** Of the bill's largest line: there the firm's outlay lies. */
  account_id: number | null;
}

/** Writes a draft with all hours and costs of the matter. People who bill the same matter take turns at it. */
export async function billMatter(client: Transaction, author: Author, matterId: number): Promise<BilledWork> {
  const { companyId } = author;
  // Comes before hours and costs are read. Of two calls at once, the second then finds nothing
  // left and is refused, instead of billing the same rows twice.
  const matter = await holdMatter(client, companyId, matterId);
  await holdSeries(client, companyId, invoiceKind);
  const { entries, running } = await readHours(client, matterId);
  const costs = await holdCosts(client, companyId, matterId);
  // Running timers don't count here, so a matter that has nothing but those is refused too.
  if (entries.length + costs.length === 0)
    throw new Refusal(422, `Matter ${matter.matter_number} has no unbilled time or costs.`);
  const accounts = await ensureLawFirmAccounts(client, companyId);
  // Hours come first by day, then costs by bill. One cost can give two lines, so four entries, a
  // hard cost with markup and a soft one make seven.
  const items = [
    ...entries.map((entry) => ({ ...lineOfHours(entry), account_id: accounts.fee_income })),
    ...costs.flatMap((cost) => linesOfCost(cost, accounts)),
  ];
  const { id, invoice_number, total_amount } = await insertInvoice(
    client,
    author,
    { customer_id: matter.customer_id, matter_id: matterId, invoice_date: todayLocal(), status: 'draft', items },
    'program',
  );
  // Needs the id of the new invoice, so it can't run earlier. Costs need no such step, as their
  // lines carry `cost_bill_id`.
  await claimHours(client, entries, id);
  // An empty text means there is nothing to warn of, and the answer then has no `warning` at all.
  const warning = warningOf(matter.billing_method, entries, running);
  return {
    id,
    invoice: { id, invoice_number, total_amount },
    line_count: items.length,
    ...(warning && { warning }),
  };
}

async function readHours(client: Transaction, matterId: number) {
  // `xmin` is PostgreSQL's mark of the transaction that wrote the row last, so it changes with
  // every update. It goes along with each entry to `claimHours`. The company isn't asked for here,
  // as `billMatter` has already looked the matter up with it.
  const { rows } = await client.query<BillableEntry>(
    `SELECT *, xmin::text AS version FROM time_entries WHERE matter_id = $1 AND ${isUnbilledWorkSql}
     ORDER BY entry_date, id`,
    [matterId],
  );
  // Hours typed in without a timer have no start and count as finished. Running ones are just
  // counted, for the warning.
  const isRunning = (entry: BillableEntry) => entry.timer_start !== null && entry.timer_end === null;
  return { entries: rows.filter((entry) => !isRunning(entry)), running: rows.filter(isRunning).length };
}

/** Writing their lines marks them as billed. */
async function holdCosts(client: Transaction, companyId: number, matterId: number): Promise<BillableCost[]> {
  // Locks the bills until the transaction ends, in the order of their ids. `OF bill` is needed
  // because PostgreSQL refuses to lock the optional side of a left join, here the vendor. A bill
  // whose `billable` is null counts as billable. `concat_ws` skips nulls, so a bill without a
  // number is described by day and vendor alone.
  const { rows } = await client.query<BillableCost>(
    `SELECT bill.id, ${billCostSql} AS cost, ${markupSql} AS markup, cost_type,
       concat_ws(' - ', to_char(bill_date, 'MM/DD/YYYY'), COALESCE(vendor_name, 'Cost'), NULLIF(bill_number, '')) AS description,
       (
         SELECT account_id FROM bill_items WHERE bill_id = bill.id AND account_id IS NOT NULL
         ORDER BY amount DESC, id LIMIT 1
       ) AS account_id
     FROM bills bill JOIN companies company ON company.id = bill.company_id
       LEFT JOIN vendors vendor ON vendor.id = bill.vendor_id
     WHERE bill.company_id = $1 AND matter_id = $2 AND billable IS NOT FALSE AND ${isOpenCostSql} AND ${billCostSql} > 0
     ORDER BY bill.id FOR NO KEY UPDATE OF bill`,
    [companyId, matterId],
  );
  return rows;
}

/** A hard cost gives the firm back what it has laid out; what the client pays beyond that is income, and so are soft costs. */
function linesOfCost(
  { id, description, cost, markup, cost_type, account_id }: BillableCost,
  accounts: { fee_income: number; costs_advanced: number },
) {
  const cents = toCents(cost)!;
  // A cost of 80.00 with 10 percent gives 8000 cents and 8800 marked up.
  const marked = cents + sumPercentages([{ cents, percent: markup }]);
  const line = (text: string, amount: number, account: number) => ({
    description: text,
    quantity: 1,
    unit_price: centsToDecimal(amount),
    tax_rate: 0,
    account_id: account,
  });
  // Soft costs show the client a single amount: 80.00 with 15 percent is one line of 92.00, all of
  // it income.
  if (cost_type === 'soft') return [{ ...line(description, marked, accounts.fee_income), cost_bill_id: id }];
  // A cost without a type is treated as hard. Only this line names the bill, so the markup line
  // beside it doesn't claim the same bill again.
  const outlay = { ...line(description, cents, account_id ?? accounts.costs_advanced), cost_bill_id: id };
  // A markup that comes to no cents gets no line of its own.
  if (marked === cents) return [outlay];
  // For 80.00 with 10 percent this line has the 8.00 beyond the outlay. `Number` drops trailing
  // zeros, so '10.0000' reads as 10%.
  return [outlay, line(`${description}: markup of ${Number(markup)}%`, marked - cents, accounts.fee_income)];
}

/**
 * Nothing here stops the billing. Each sentence is false when it doesn't apply and is filtered
 * out, so the result may be empty. A method without a label in `billingMethods` is shown as it is
 * stored.
 */
function warningOf(method: string, entries: readonly BillableEntry[], running: number): string {
  const unrated = entries.filter((entry) => entry.hourly_rate === null).length;
  const sentences = [
    unrated > 0 &&
      `${countOf(unrated, 'time entry')} without an hourly rate ${unrated === 1 ? 'is' : 'are'} billed at 0.`,
    running > 0 && `${countOf(running, 'running timer')} stayed out.`,
    method !== 'hourly' &&
      method !== 'hybrid' &&
      `This matter is billed as "${billingMethods[method as keyof typeof billingMethods] ?? method}", not by the hour.`,
  ];
  return sentences.filter(Boolean).join(' ');
}

/*
 * Runs the report filters against a test database and checks which rows the SQL they build finds.
 * The awaits at the top finish before the tests are registered, so the books are open by then, and
 * the helpers share their company and accounts. The first test posts alike entries, ties them to
 * documents, tags and a sales rep, and compares the ids found with the expected ones. The second
 * checks dates without a query.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../journal/journal.ts';
import {
  normalizeReportDate,
  parseReportBillFilters,
  parseReportInvoiceFilters,
  parseReportTrackingFilters,
} from './report-filters.ts';

await useTestDatabase();
const { companyId, accounts } = await openBooks();

/**
 * Table and column names go into the SQL text as they are, so they must come from the code; values
 * travel as parameters. `{ name: 'Ann' }` becomes `(company_id, name) VALUES ($1, $2)`.
 */
async function insert(table: string, columns: Record<string, unknown>): Promise<number> {
  const values = { company_id: companyId, ...columns };
  const places = Object.keys(values).map((_, index) => `$${index + 1}`);
  const { rows } = await query(
    `INSERT INTO ${table} (${Object.keys(values).join(', ')}) VALUES (${places.join(', ')}) RETURNING id`,
    Object.values(values),
  );
  return rows[0].id;
}

async function post(): Promise<number> {
  const lines = [
    { account_id: accounts.Checking, debit: 1 },
    { account_id: accounts.Sales, credit: 1 },
  ];
  return (await createTransaction(companyId, null, { transaction_date: '2025-01-01' }, lines)).id;
}

test('entries match by their own values and by those of their document', async () => {
  const labels = { label_singular: 'Any', label_plural: 'Any' };
  const region = await insert('tracking_dimensions', { dimension_key: 'region', ...labels });
  const project = await insert('tracking_dimensions', { dimension_key: 'project', ...labels });
  const [north, south] = [
    await insert('tracking_dimension_values', { dimension_id: region, name: 'North' }),
    await insert('tracking_dimension_values', { dimension_id: region, name: 'South' }),
  ];
  const bridge = await insert('tracking_dimension_values', { dimension_id: project, name: 'Bridge' });
  const rep = await insert('sales_reps', { name: 'Ann' });

  // Posted one after another because the expected lists below follow this order, while the query
  // sorts by id.
  const [own, invoiced, billed, paid, other] = [await post(), await post(), await post(), await post(), await post()];
  const invoice = await insert('invoices', {
    invoice_number: '1',
    invoice_date: '2025-01-01',
    transaction_id: invoiced,
    sales_rep_id: rep,
  });
  await insert('invoice_payments', {
    invoice_id: invoice,
    amount: 1,
    payment_date: '2025-01-02',
    transaction_id: paid,
  });
  const bill = await insert('bills', { bill_date: '2025-01-01', transaction_id: billed });
  // The estimate row borrows the number of the entry `other`. A filter that compared `entity_id`
  // without `entity_type` would wrongly find that entry under North.
  for (const [entity_type, entity_id, dimension_id, value_id] of [
    ['transaction', own, region, north],
    ['transaction', own, project, bridge],
    ['invoice', invoice, region, south],
    ['bill', bill, region, north],
    ['estimate', other, region, north],
  ])
    await insert('tracking_assignments', { entity_type, entity_id, dimension_id, value_id });

  const pair = (dimension_id: number, value_id: number) => ({ dimension_id, value_id });
  // Values of one dimension widen the result: South or North finds three entries. A second
  // dimension narrows it: Bridge and North leave `own`. Unreadable JSON filters nothing, and `x`
  // drops out of the rep ids.
  const cases: [parameters: Record<string, string>, found: number[]][] = [
    [{}, [own, invoiced, billed, paid, other]],
    [{ tracking_filters: 'not json' }, [own, invoiced, billed, paid, other]],
    [{ tracking_filters: JSON.stringify([pair(region, north)]) }, [own, billed]],
    [{ tracking_filters: JSON.stringify([pair(region, south), pair(region, north)]) }, [own, invoiced, billed]],
    [{ tracking_filters: JSON.stringify([pair(project, bridge), pair(region, north)]) }, [own]],
    [{ sales_rep_ids: ` ${rep} , x` }, [invoiced, paid]],
  ];
  for (const [parameters, found] of cases) {
    for (const request of [
      { query: parameters, body: {} },
      { query: {}, body: parameters },
    ]) {
      // Numbering starts at 2 because `$1` is the company. One dimension takes `$2` and `$3`, so
      // the next free index is 4; without filters it stays 2.
      const filter = parseReportTrackingFilters(request, 'entry', 2);
      const { rows } = await query(
        `SELECT id FROM transactions entry WHERE company_id = $1 ${filter.sql} ORDER BY id`,
        [companyId, ...filter.params],
      );
      assert.deepEqual(
        rows.map((row) => row.id),
        found,
        JSON.stringify(parameters),
      );
      assert.equal(filter.nextParamIdx, 2 + filter.params.length);
    }
  }

  // `WHERE true` gives the leading AND of the filter something to follow.
  const documents = async (table: string, { sql, params }: { sql: string; params: unknown[] }) =>
    (await query(`SELECT id FROM ${table} WHERE true ${sql}`, params)).rows.map((row) => row.id);
  const southByRep = {
    query: { tracking_filters: JSON.stringify([pair(region, south)]), sales_rep_ids: `${rep}` },
    body: {},
  };
  assert.deepEqual(await documents('invoices', parseReportInvoiceFilters(southByRep, 'invoices')), [invoice]);
  assert.deepEqual(await documents('bills', parseReportBillFilters(southByRep, 'bills')), []);
  // With a rep alone the bill filter adds no condition, so the bill comes back although no rep is
  // tied to it.
  const repOnly = { query: { sales_rep_ids: `${rep}` }, body: {} };
  assert.deepEqual(await documents('bills', parseReportBillFilters(repOnly, 'bills')), [bill]);
});

test('report dates are strict calendar dates', () => {
  // `0069` counts as 69 and becomes 1969, while 68 becomes 2068. A time after the day is ignored,
  // but 29 February needs a leap year.
  const dates: [typed: unknown, date: string | null][] = [
    ['25-1-5', '2025-01-05'],
    ['0069-07-04', '1969-07-04'],
    ['68-12-31', '2068-12-31'],
    ['2024-02-29', '2024-02-29'],
    ['2025-12-31T10:00:00', '2025-12-31'],
    ['2023-02-29', null],
    ['0999-01-01', null],
    ['2025-13-01', null],
    ['today', null],
    [undefined, null],
  ];
  for (const [typed, date] of dates) assert.equal(normalizeReportDate(typed), date, String(typed));
});

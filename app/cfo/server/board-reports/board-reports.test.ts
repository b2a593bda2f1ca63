/*
 * Runs the board reports against a real test server: books are filled through the HTTP API, then
 * each report is built directly from boardReports with the same sources a pack would hand it. All
 * builds go through one helper, which checks the shape that every report must have before a test
 * looks at its numbers. The tests share the server and its owner but create a company each, so
 * their figures don't mix. Within a test the order counts, since a report shows what has been
 * posted up to then.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Answer, startTestServer } from '../../../../tools/testing/server.ts';
import type { BoardReport, TableRow } from '../../../reports/common/board-packs/table-model.ts';
import { boardroomSources } from '../report-sources.ts';
import type { ReportFilters } from './board-report.ts';
import { boardReports } from './board-reports.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Takes the unawaited answer, so that a call can be wrapped in place, and shows the body when a
 * request fails. Without it a rejected posting would surface much later as a wrong figure.
 */
const done = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

type Key = keyof typeof boardReports;

/** Fails where a report breaks what all packs rely on. */
async function build(companyId: number, key: Key, filters: ReportFilters = {}): Promise<BoardReport> {
  // The label, prefix and suffix are made up from the key, so that the checks below can tell
  // whether a report really uses what it is given.
  const report = await boardReports[key](
    {
      ...{ companyId, periodStart: '2026-01-01', periodEnd: '2026-12-31', asOf: '2026-12-31' },
      ...{ comparatives: ['prior_year'], sources: boardroomSources({ companyId, userRole: 'admin' }) },
      ...{ reportLabel: `The ${key}`, figPrefix: key, labelSuffix: ' (filtered)' },
    },
    filters,
  );
  const { model, figures, warnings } = report;
  assert.equal(model.title, `The ${key}`);
  // A heading has no values and any other row exactly one for each column, or cells would slide
  // under the wrong heading. Tones may be fewer than the columns but not more.
  for (const { kind, values = [], tones = [], label } of model.rows) {
    assert.equal(values.length, kind === 'heading' ? 0 : model.columns.length, `${key}: ${label}`);
    assert.ok(tones.length <= model.columns.length, `${key}: ${label}`);
  }
  for (const { key: figure, label } of figures)
    assert.ok(figure.startsWith(`${key}.`) && label.endsWith(' (filtered)'));
  for (const warning of warnings) assert.ok(warning.startsWith(`The ${key}: `), warning);
  // The strict comparison also catches what JSON would lose without an error: a key set to
  // undefined disappears, NaN becomes null and a Date becomes text.
  assert.deepEqual(JSON.parse(JSON.stringify(model)), model, 'A pack keeps it as JSON');
  return report;
}

test('who bought nothing this year is still a part of the year before', async () => {
  const { companyId, ...books } = await owner.createCompany();
  for (const [customer_name, invoice_date] of [
    ['Harbour Hotel', '2026-06-01'],
    ['School', '2025-06-01'],
  ]) {
    const { id: customer_id } = await done(books.post('/api/customers', { customer_name }));
    const dates = { invoice_date, due_date: invoice_date };
    await done(books.post('/api/invoices', { customer_id, ...dates, items: [{ unit_price: 700 }] }));
  }
  // The last column is the year before, as prior_year is the comparison asked for. School has its
  // 700 in 2025 alone and so gets no row by name, yet the column must still add up to the net
  // income of 700.
  const { model } = await build(companyId!, 'profitability_by_dimension', { dimension: 'customer' });
  assert.deepEqual(
    model.rows.map(({ label, values }) => [label, values!.at(-1)]),
    [
      ['Harbour Hotel', 0],
      ['Others of the year before', 700],
      ['No customer', 0],
      ['Net income', 700],
    ],
  );
});

/**
 * Joining turns null into empty text, so a blank cell shows as two bars with nothing but spaces
 * between them.
 */
const cells = (rows: readonly TableRow[]) => rows.map(({ label, values = [] }) => [label, ...values].join(' | '));

test('a pack for the bank says how the covenants stand, and adds up', async () => {
  const { companyId, ...books } = await owner.createCompany('Quarry Road');
  // Has to run before anything is posted: it records which reports call themselves empty for a new
  // company. The tax reserve is the one that still has something to show.
  const nothing = Object.fromEntries(
    await Promise.all(
      (Object.keys(boardReports) as Key[]).map(async (key) => [
        key,
        Boolean((await build(companyId!, key)).model.empty),
      ]),
    ),
  );
  assert.deepEqual(nothing, {
    ...{ covenant_status: true, compliance_certificate: true, debt_schedule: true, risk_summary: true },
    ...{ profitability_by_dimension: true, scenario_comparison: true, tax_reserve_summary: false },
  });

  const accounts: { id: number; account_type: string }[] = await done(books.get('/api/accounts'));
  const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
  const loan = (await done(books.post('/api/accounts', { accountName: 'Excavator', accountType: 'Loan' }))).id;
  const customer_id = (await done(books.post('/api/customers', { customer_name: 'Harbour Hotel' }))).id;
  const dates = { invoice_date: '2026-06-01', due_date: '2026-07-01' };
  await done(books.post('/api/invoices', { customer_id, ...dates, items: [{ unit_price: 9000 }] }));
  // Leaves 5000 − 2000 = 3000 in the bank and 5000 owed. The invoice of 9000 stays unpaid, so it
  // counts as income but not as cash, and net income is 9000 − 2000 = 7000.
  for (const [debit, credit, amount] of [
    [account('Bank'), loan, 5000],
    [account('Expense'), account('Bank'), 2000],
  ])
    await done(
      books.post('/api/transactions', {
        transaction_date: '2026-06-02',
        lines: [
          { account_id: debit, debit: amount },
          { account_id: credit, credit: amount },
        ],
      }),
    );
  await done(books.post('/api/cfo/covenants', { lender: 'Savings bank', metric: 'min_cash', threshold: 4000 }));
  await done(books.post('/api/cfo/covenants', { lender: 'Savings bank', metric: 'debt_to_equity', threshold: 2 }));
  await done(books.post('/api/cfo/scenarios/base-forecast', {}));
  const { scenario } = await done(books.post('/api/cfo/scenarios', { name: 'Hire', horizon_weeks: 2 }));

  const status = await build(companyId!, 'covenant_status');
  assert.equal(status.model.subtitle, 'As of Dec 31, 2026 · 1 of 2 passing · 1 in breach');
  // Debt to equity is 5000 / 7000 = 0.71, which leaves 1.29 of the 2.00 allowed, or 64.3%. Cash of
  // 3000 is 1000 short of 4000, or 25%.
  assert.deepEqual(cells(status.model.rows), [
    'Savings bank',
    'Debt to equity | ≤ 2.00× | 0.71× | +1.29× (64.3%) | Passing',
    'Minimum cash | ≥ $4,000.00 | $3,000.00 | −$1,000.00 (−25.0%) | In breach',
  ]);
  const certificate = await build(companyId!, 'compliance_certificate');
  assert.ok(cells(certificate.model.rows).includes('Total liabilities |  | $5,000.00 | '));
  assert.deepEqual(cells((await build(companyId!, 'debt_schedule')).model.rows), [
    'Excavator |  |  |  | 5000',
    'Total funded debt |  |  |  | 5000',
  ]);
  // The expense belongs to no customer, so it gets a row of its own, with no margin because there
  // is no revenue to divide by. The total's margin is 7000 / 9000 = 77.8%.
  assert.deepEqual(
    cells((await build(companyId!, 'profitability_by_dimension', { dimension: 'customer' })).model.rows),
    [
      'Harbour Hotel | 9000 | 9000 | 9000 | 100 | 0',
      'No customer | 0 | 0 | -2000 |  | 0',
      'Net income | 9000 | 9000 | 7000 | 77.8 | 0',
    ],
  );
  assert.equal((await build(companyId!, 'risk_summary')).figures[0]!.value, 100);
  // The second id belongs to no scenario here. It must neither fail the report nor leave a column
  // behind.
  const compared = await build(companyId!, 'scenario_comparison', { scenario_ids: [scenario.id, 999_999] });
  assert.deepEqual(
    compared.model.columns.map(({ label }) => label),
    ['Forecast', 'Hire'],
  );
  // 7000 × 24% = 1680: no rates have been entered, so the usual federal rate applies and the state
  // adds nothing.
  assert.equal((await build(companyId!, 'tax_reserve_summary')).figures[0]!.value, 1680);
});

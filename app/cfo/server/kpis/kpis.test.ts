/*
 * Checks the KPI figures, the judging of targets and the HTTP routes against real books in a test
 * database. Most tests open fresh books, post a few balanced entries and compare what computeKpis
 * returns with amounts that can be worked out by hand. They call computeKpis directly and so
 * bypass the report cache, while the last test goes through the server and sees overview and
 * targets together. The server is started once, before any test runs. Within a test the order of
 * postings and reads matters, since each read sees all that was booked before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks } from '../../../../tools/testing/books.ts';
import { readStatement } from '../../../../tools/testing/reports.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { database, query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { closeFiscalYear } from '../../../ledger/server/year-end/year-end.ts';
import type { JudgedTile, KpiTile } from '../../common/kpis/kpis.ts';
import { statusFor } from './kpi-targets.ts';
import { computeKpis, normalizeAsOf } from './kpis.ts';

const server = await startTestServer();

/** The small chart has neither a loan nor payables, so two of its accounts become these. */
const [loan, payables] = ['Savings', 'Card'] as const;

/**
 * Opens a company and returns helpers bound to it. The account types must change before the first
 * KPI read, because the figures are picked by type: a loan left as a bank account would count as
 * cash.
 */
async function newBooks() {
  const { companyId, accounts } = await openBooks();
  await query(
    `UPDATE accounts SET account_type = CASE id WHEN $1 THEN 'Long-term Liabilities' ELSE 'Accounts Payable' END
     WHERE id IN ($1, $2)`,
    [accounts[loan], accounts[payables]],
  );
  // One debit and one credit of the same amount keep each entry balanced. The type matters for
  // 'Opening Balance', which does not start the period of activity.
  const book = (date: string, debit: AccountName, credit: AccountName, amount: number, type = 'Journal Entry') =>
    createTransaction(companyId, null, { transaction_date: date, transaction_type: type }, [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ]);
  // Turns the list of tiles into a record by key, so that a test can name a tile without relying
  // on the order of the definitions.
  const kpis = async (asOf: string) => {
    const { tiles, ...rest } = await computeKpis(database, companyId, asOf);
    const byKey = Object.fromEntries(tiles.map((tile) => [tile.key, tile]));
    return { ...rest, tiles: byKey as Record<string, KpiTile> };
  };
  return { companyId, book, kpis };
}

test('young books are measured over their own life, and agree with the statements', async () => {
  // The opening balance of 1 January is no activity, so the period starts with the loan on 11
  // March. With 21 days of March, 30 of April, 31 of May and 18 of June it has 100 days, and
  // ttm.from is the day before the first of them.
  const { companyId, book, kpis } = await newBooks();
  await book('2025-01-01', 'Checking', 'Equity', 10_000, 'Opening Balance');
  await book('2025-03-11', 'Checking', loan, 5000);
  await book('2025-05-01', 'Receivable', 'Sales', 4000);
  await book('2025-06-01', 'Rent', 'Checking', 3000);
  await book('2025-06-02', 'Rent', payables, 1000);
  const { tiles, ttm, components } = await kpis('2025-06-18');
  // A state takes the place of the value, so a figure that unexpectedly lost its meaning would
  // fail the comparison too.
  const values = Object.fromEntries(Object.values(tiles).map(({ key, value, state }) => [key, state ?? value]));
  // 11 March to 18 June are 100 days.
  assert.deepEqual(ttm, { from: '2025-03-10', to: '2025-06-18' });
  // Cash is 10,000 + 5000 - 3000 = 12,000. With 4000 receivable and 1000 payable, the current
  // ratio is 16,000 / 1000 = 16; the loan is long-term and stays out of it. Debt to equity is
  // (5000 + 1000) / 10,000 = 0.6, as sales of 4000 and rent of 4000 cancel out.
  assert.deepEqual(values, {
    cash: 12_000,
    monthly_burn: 1000,
    runway: 12,
    current_ratio: 16,
    quick_ratio: 16,
    working_capital: 15_000,
    dso: 100,
    dpo: 25,
    dio: 'not_applicable',
    ccc: 75,
    gross_margin: 100,
    net_margin: 0,
    debt_to_equity: 0.6,
  });
  const sheet = await readStatement(companyId, 'balance-sheet', { asOfDate: '2025-06-18' });
  assert.equal(components.totalAssets, sheet.Total);
  // The prior value is that of 31 May, before the rent was paid on 1 June.
  assert.deepEqual([tiles.cash!.priorValue, tiles.cash!.change], [15_000, -3000]);
  assert.deepEqual(tiles.cash!.series.slice(-6), [
    { date: '2025-01-31', value: 10_000 },
    { date: '2025-02-28', value: 10_000 },
    { date: '2025-03-31', value: 15_000 },
    { date: '2025-04-30', value: 15_000 },
    { date: '2025-05-31', value: 15_000 },
    { date: '2025-06-18', value: 12_000 },
  ]);
});

test('closings count in balances and earn nothing', async () => {
  // Sales of 1000 less rent of 400 leave 600, a margin of 60 percent. The closing moves that
  // profit into equity on the same day, so counting it as activity would wipe out the margin.
  // Comparing the whole result also covers the series and the components.
  const { companyId, book, kpis } = await newBooks();
  await book('2024-07-01', 'Checking', 'Sales', 1000);
  await book('2024-08-01', 'Rent', 'Checking', 400);
  const before = await kpis('2024-12-31');
  await closeFiscalYear(companyId, { id: -1, ip: '' }, '2024-12-31');
  assert.deepEqual(await kpis('2024-12-31'), before);
  assert.deepEqual([before.tiles.net_margin!.value, before.components.equity], [60, 600]);
});

test('figures without a meaning say why', async () => {
  const { book, kpis } = await newBooks();
  // Keeps just the tiles that have a state, so the comparison below also proves that the tiles it
  // doesn't list have none.
  const states = async (date: string) =>
    Object.fromEntries(
      Object.values((await kpis(date)).tiles).flatMap(({ key, state }) => (state ? [[key, state]] : [])),
    );
  // Books without entries give a cash of 0, not null; hasData is what tells them apart from books
  // that came to nothing.
  const empty = await kpis('2025-01-31');
  assert.deepEqual([empty.hasData, empty.tiles.cash!.value], [false, 0]);
  // These entries push the figures to extremes: equity ends at 90,000 + 1 - 100,000 = -9999, sales
  // of 1 stand against huge receivables and rent, and cash only grows.
  await book('2025-02-01', 'Receivable', 'Equity', 90_000);
  await book('2025-02-02', 'Checking', 'Sales', 1);
  await book('2025-02-03', 'Rent', payables, 100_000);
  assert.deepEqual(await states('2025-02-28'), {
    runway: 'not_burning',
    dso: 'not_meaningful',
    dio: 'not_applicable',
    ccc: 'incomplete',
    net_margin: 'not_meaningful',
    debt_to_equity: 'negative_equity',
  });
});

test('a target is met, nearly met or missed', () => {
  const tile = (value: number | null, state: KpiTile['state'] = null) => ({ value, state }) as KpiTile;
  // The band is a tenth of the target: for 2 it is 0.2, so 1.9 is a warning and 1.7 is not. A
  // target of 0 has no band, so even -0.01 is bad.
  const cases: [KpiTile, number | null, 'above' | 'below', JudgedTile['status']][] = [
    [tile(2), null, 'above', 'no-target'],
    [tile(2), 2, 'above', 'good'],
    [tile(1.9), 2, 'above', 'warning'],
    [tile(1.7), 2, 'above', 'bad'],
    [tile(2.1), 2, 'below', 'warning'],
    [tile(-0.01), 0, 'above', 'bad'],
    [tile(null, 'not_burning'), 6, 'above', 'good'],
    [tile(null, 'not_burning'), 6, 'below', 'no-data'],
    [tile(null, 'negative_equity'), 1, 'below', 'bad'],
    [tile(null, 'no_revenue'), 1, 'below', 'no-data'],
  ];
  for (const [each, target, direction, expected] of cases)
    assert.equal(statusFor(each, target, direction), expected, JSON.stringify([each, target, direction]));
  // Empty means today and blanks around a day are cut off. Refused are a day that doesn't exist,
  // one without leading zeros, and the years just outside 1900 to 2999.
  const dates = ['', ' 2025-02-28 ', '2025-02-30', '2025-2-3', '1899-12-31', '3000-01-01'];
  assert.deepEqual(
    dates.map((date) => normalizeAsOf(date) !== null),
    [true, true, false, false, false, false],
  );
});

test('targets show at once, all of a save or none, and the center is closed to others', async () => {
  const books = await (await server.register()).createCompany();
  const bank = (await books.get('/api/accounts')).body.find((account: any) => account.account_type === 'Bank');
  const income = (await books.get('/api/accounts')).body.find((account: any) => account.account_type === 'Income');
  const lines = [
    { account_id: bank.id, debit: 500 },
    { account_id: income.id, credit: 500 },
  ];
  assert.equal((await books.post('/api/transactions', { transaction_date: '2025-05-05', lines })).status, 201);
  const cash = async () => {
    const { body } = await books.get('/api/cfo/overview?asOf=2025-05-31');
    const { value, target, status } = body.tiles.find((tile: JudgedTile) => tile.key === 'cash');
    return [value, target, status, body.alertCount];
  };
  const save = (...targets: object[]) => books.put('/api/cfo/kpi-targets', { targets });
  const floor = { kpi_key: 'cash', target_value: '1000', direction: 'above' };
  // Reading the overview before the first target is saved matters: the later reads show that a
  // target appears although the same day was asked for already.
  assert.deepEqual(await cash(), [500, null, 'no-target', 0]);
  assert.equal((await save(floor, { kpi_key: 'dso', target_value: 30, direction: 'below' })).body.targets.length, 2);
  // The target was sent as text and comes back as a number. Cash misses it by 500, far beyond the
  // band of 100, and is the single alert.
  assert.deepEqual(await cash(), [500, 1000, 'bad', 1]);
  for (const [item, sentence] of [
    [{ ...floor, kpi_key: 'profit' }, 'Unknown KPI "profit".'],
    [{ ...floor, target_value: 'much' }, 'Target for cash must be a number.'],
    [{ ...floor, direction: 'up' }, "Direction for cash must be 'above' or 'below'."],
  ] as const) {
    // The valid first item would remove the dso target if a save were carried out in part. That
    // dso is still there after the loop shows that nothing of a refused save was kept.
    const { status, body } = await save({ kpi_key: 'dso', target_value: '' }, item);
    assert.deepEqual([status, body.error], [400, sentence]);
  }
  // One item may also be the body itself.
  const { body } = await books.put('/api/cfo/kpi-targets', { kpi_key: 'cash', target_value: null });
  assert.deepEqual(
    body.targets.map((target: any) => target.kpi_key),
    ['dso'],
  );
  assert.equal((await books.get('/api/cfo/overview?asOf=2025-02-30')).status, 400);

  const refused = await (await books.addMember('accountant')).get('/api/cfo/overview');
  assert.deepEqual([refused.status, refused.body.permission, refused.body.permissionDenied], [403, 'cfo_center', true]);
});

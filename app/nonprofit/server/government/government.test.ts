/*
 * Drives the government funds through a running test server, as a client would, and checks the
 * figures of the reports against entries booked by hand. One registered owner serves all the
 * tests, and each test opens a town of its own, so the amounts of one don't reach another. A town
 * gives its general fund and a way to add more, and every fund has books that send requests for
 * its company. Reports are mostly asked for through the general fund, as they cover its whole
 * group.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { openTown, type TownFund } from '../../../../tools/testing/town.ts';
import { query } from '../../../frame/server/database.ts';
import { GASB_PROPRIETARY_DEFAULT_ACCOUNTS } from '../charts.ts';

/**
 * Started once, before any test is defined, and shared by all of them.
 */
const owner = await (await startTestServer()).register();

/**
 * Fetches a report and insists on a 200. The body is the message of the assertion, so a refused
 * report shows its reason.
 */
const report = async ({ books }: TownFund, name: string, query: object = {}) => {
  const { status, body } = await books.get(`/api/reports/${name}?${new URLSearchParams(Object.entries(query))}`);
  assert.equal(status, 200, JSON.stringify(body));
  return body;
};
/**
 * Puts the three columns in a fixed order, so that a row can be compared with a short list.
 */
const columns = ({ governmental, business_type, total }: any) => [governmental, business_type, total];

test('each fund has its own books, and they add up to one government, closed or not', async () => {
  const { general, add } = await openTown(owner);
  const [streets, water] = [await add('Streets', 'special_revenue'), await add('Waterworks', 'enterprise')];
  // Both sides are sorted, since what matters is that an enterprise fund gets exactly the
  // proprietary chart, not in which order.
  assert.deepEqual(
    Object.keys(water.accounts).sort(),
    GASB_PROPRIETARY_DEFAULT_ACCOUNTS.map(({ name }) => name).sort(),
  );
  // The account debited comes first, then the one credited. In the end the general fund has 1000 -
  // 300 - 200 - 50 = 450 in cash and a claim of 50.
  await general.book('2024-03-01', 'Cash and Investments', 'Property Taxes', 1000);
  await general.book('2024-03-02', 'Public Safety', 'Cash and Investments', 300);
  await general.book('2024-03-03', 'Transfers Out', 'Cash and Investments', 200);
  // The other half of the transfer above. Both funds are in the governmental column, so the two
  // must vanish from the report on the whole government.
  await streets.book('2024-03-03', 'Cash and Investments', 'Transfers In', 200);
  await general.book('2024-04-01', 'Due from Other Funds', 'Cash and Investments', 50);
  // This loan crosses the columns, so unlike the transfer it has to show up as an internal
  // balance.
  await water.book('2024-04-01', 'Cash and Investments', 'Due to Other Funds', 50);
  await water.book('2024-05-01', 'Cash and Investments', 'Charges for Services', 400);
  // Assets paid for by bonds raise both sides of the sheet by 900 and leave the fund balance
  // alone.
  await streets.book('2024-06-01', 'Capital Assets', 'Bonds Payable', 900);
  // Booked straight to the fund balance, so it is neither revenue nor a transfer.
  await streets.book('2024-06-02', 'Capital Assets', 'Fund Balance - Restricted', 60);

  const year = { date_from: '2024-01-01', date_to: '2024-12-31' };
  const asOf = { as_of: '2024-12-31' };
  // Kept as a function because the same figures must come out three times: before the closing,
  // after it, and with an account put aside.
  const check = async () => {
    const sheet = await report(general, 'balance-sheet-by-fund', asOf);
    // Streets has 200 in cash and 960 in capital assets, less 900 in bonds, which leaves 260.
    // Waterworks has 450 in cash and owes 50.
    assert.deepEqual(
      sheet.funds.map(({ name, totals }: any) => [name, totals.assets, totals.liabilities, totals.fundBalance]),
      [
        ['Harbour Town', 500, 0, 500],
        ['Streets', 1160, 900, 260],
        ['Waterworks', 450, 50, 400],
      ],
    );
    // 500 + 260 + 400.
    assert.deepEqual(sheet.totals.fundBalance, 1160);
    const cash = sheet.assets.find((row: any) => row.accountName === 'Cash and Investments');
    assert.deepEqual([Object.values(cash.byFund), cash.total], [[450, 200, 450], 1100]);

    const combined = await report(general, 'combined-statement-all-funds', year);
    // The excess of the general fund is 1000 - 300 - 200 = 500. The 60 of Streets is outside the
    // excess and appears as another change.
    assert.deepEqual(
      combined.funds.map((fund: any) => [fund.totals.excess, fund.endingFundBalance, fund.otherChanges]),
      [
        [500, 500, 0],
        [200, 200, 60],
        [400, 400, 0],
      ],
    );

    const position = await report(general, 'statement-of-net-position', asOf);
    const internal = position.assets.find((row: any) => row.accountName === 'Internal balances');
    // The general fund is owed 50 and Waterworks owes 50, so the row adds up to 0 and is listed
    // all the same.
    assert.deepEqual(columns(internal), [50, -50, 0]);
    // Governmental assets are 450 and 1160 from the two funds plus the internal 50. For business
    // the internal -50 lowers 450 to 400, and the debt to the other fund is gone from the
    // liabilities.
    assert.deepEqual(position.totals, {
      governmental: { assets: 1660, liabilities: 900, netPosition: 760 },
      business_type: { assets: 400, liabilities: 0, netPosition: 400 },
      total: { assets: 2060, liabilities: 900, netPosition: 1160 },
    });

    const activities = await report(general, 'government-wide-activities', year);
    assert.deepEqual(
      activities.generalRevenues.map((row: any) => row.accountName),
      ['Property Taxes'],
      'Transfers within a column are none',
    );
    assert.deepEqual(columns(activities.totals.programRevenues), [0, 400, 400]);
    // 1000 in taxes less 300 for safety gives 700, and the charges for water add 400. Neither
    // loan, bonds nor transfer changes it.
    assert.deepEqual(columns(activities.totals.changeInNetPosition), [700, 400, 1100]);

    const { lines, netPositionGovernmentalActivities: net } = await report(
      general,
      'fund-balance-net-position-reconciliation',
      asOf,
    );
    // The fund balances are 500 + 200 = 700, as Streets counts without its 960 in assets and 900
    // in bonds. 700 + 960 - 900 = 760, the same net position as in the statement above.
    assert.deepEqual([lines.map((line: any) => line.amount), net], [[700, 960, -900], 760]);
  };
  await check();
  // Every fund is a company with its own year, so each is closed by itself.
  for (const { books } of [general, streets, water]) {
    const closed = await books.post('/api/accounting/close-year', { fiscalYearEnd: '2024-12-31' });
    assert.equal(closed.status, 200, JSON.stringify(closed.body));
  }
  await check();
  const { rows } = await report(general, 'fund-balance-by-classification', asOf);
  // The 700 is what the funds have without capital assets and bonds. With the 60 and the 400 of
  // Waterworks it makes the 1160 of the sheet again.
  assert.deepEqual(
    rows.map((row: any) => [row.label, row.total]),
    [
      ['Restricted', 60],
      ['Unassigned', 700],
      ['Net Position - Unrestricted', 400],
    ],
  );
  // What the next year begins with is what the sheet ended with.
  const next = await report(streets, 'statement-revenues-expenditures-changes-fund-balance', {
    date_from: '2025-01-01',
    date_to: '2025-12-31',
  });
  // The 200 transferred and the 60 booked to the fund balance.
  assert.equal(next.beginningFundBalance, 260);
  // An account that was put aside still held something then.
  await query('UPDATE accounts SET is_active = FALSE WHERE id = $1', [streets.accounts['Capital Assets']]);
  await check();
});

test('a pump is ordered, half of it arrives and is billed; at the end of the year one order stays and one lapses', async () => {
  const { general, add } = await openTown(owner, 'Bridgeport');
  const [streets, water] = [await add('Streets', 'special_revenue'), await add('Waterworks', 'enterprise')];
  const { books } = general;
  await general.book('2024-01-02', 'Cash and Investments', 'Property Taxes', 5000);
  const vendor = (await books.post('/api/vendors', { vendor_name: 'Pumps Inc.' })).body;
  // Orders two pumps and reserves the money for them, so order(500) sets aside 1000. The id of the
  // vendor is looked for at the top of the answer and one level down.
  const order = async (unit_price: number) => {
    const items = [{ description: 'Pump', quantity: 2, unit_price, account_id: general.accounts['Public Works'] }];
    const body = { vendor_id: vendor.id ?? vendor.vendor?.id, po_date: '2024-11-01', items };
    const { id } = (await books.post('/api/purchase-orders', body)).body;
    await books.post(`/api/purchase-orders/${id}/encumber`, { encumbrance_date: '2024-11-01' });
    return id as number;
  };
  const open = async () => (await report(general, 'open-encumbrances')).totals.open;
  const pump = await order(500);
  const { items } = (await books.get(`/api/purchase-orders/${pump}`)).body;
  // One of two is received, so 500 of the 1000 stays open.
  await books.patch(`/api/purchase-orders/${pump}/receive`, { items: [{ id: items[0].id, quantity_received: 1 }] });
  assert.equal(await open(), 500);
  assert.equal((await books.post(`/api/purchase-orders/${pump}/convert`)).status, 200);
  // Turning the order into a bill releases what was still reserved for it.
  assert.equal(await open(), 0);

  // Reserves 200 and 100. The first is to survive the end of the year and the second is not.
  const [kept, lapsing] = [await order(100), await order(50)];
  const decisions = [
    { po_id: kept, action: 'carryforward' },
    { po_id: lapsing, action: 'lapse' },
  ];
  // The decisions go in before the years are closed, with the last day of the year as the date of
  // the lapse.
  await books.post('/api/fiscal-year-close/encumbrance-decisions', { decisions, lapse_date: '2024-12-31' });
  for (const fund of [general, streets, water])
    assert.equal((await fund.books.post('/api/accounting/close-year', { fiscalYearEnd: '2024-12-31' })).status, 200);
  // Just the order carried forward is left: 2 at 100.
  assert.equal(await open(), 200);
  const asOf = { as_of: '2024-12-31' };
  const sheet = (await books.get(`/api/funds/${books.companyId}/balance-sheet?as_of=2024-12-31`)).body;
  const { rows } = await report(general, 'fund-balance-by-classification', asOf);
  // The pump's budget was released by what came of it in this year, and not in the last one.
  assert.deepEqual(
    rows.map((row: any) => [row.label, row.total]),
    [
      ['Committed', 1200],
      ['Unassigned', 3800],
    ],
  );
  const wide = await report(general, 'statement-of-net-position', asOf);
  // Reserving money moves it between classes of the fund balance but doesn't lessen it, so both
  // reports still show the full 5000.
  assert.deepEqual([sheet.totals.fundBalance, wide.totals.governmental.netPosition], [5000, 5000]);
});

test('a fund keeps its type once it has entries, and is put aside only without them', async () => {
  const { general, add } = await openTown(owner, 'Upton');
  const fund = await add('Pool', 'special_revenue');
  const id = fund.books.companyId;
  const { default_income_account_id: sales } = (await fund.books.get('/api/companies/current')).body.currentCompany;
  assert.equal(sales, fund.accounts['Charges for Services'], 'Nobody is billed taxes by mistake');
  const { funds } = (await general.books.get('/api/funds')).body;
  assert.deepEqual(
    funds.map((each: any) => [each.name, each.fund_type, each.is_parent]),
    [
      ['Upton', 'general', true],
      ['Pool', 'special_revenue', false],
    ],
  );
  const change = (body: object) => general.books.patch(`/api/funds/${id}`, body);
  // Something that is not a number, one value above the range, one below, and 0, which must be
  // kept as a value and not be taken for an empty field.
  const windows = ['abc', 400, -5, 0];
  const kept: number[] = [];
  for (const days of windows) {
    // One after the other, because all of them write to the same fund.
    const answer = await change({ measurable_available_window_days: days });
    kept.push(answer.body.measurable_available_window_days);
  }
  assert.deepEqual(kept, [60, 365, 0, 0]);
  // Nothing is booked yet, so the type may still change, and the chart changes with it.
  assert.equal((await change({ fund_type: 'enterprise' })).status, 200);
  const names = async () =>
    (await fund.books.get('/api/accounts')).body.map((account: { account_name: string }) => account.account_name);
  // The accounts must equal the new chart exactly. This shows that the former ones were deleted
  // and that accounts common to both charts were not added twice.
  assert.deepEqual((await names()).sort(), GASB_PROPRIETARY_DEFAULT_ACCOUNTS.map(({ name }) => name).sort());
  // A single entry is enough to lock the type.
  await fund.book('2024-01-01', 'Cash and Investments', 'Due to Other Funds', 5);
  await expectRefusal(change({ fund_type: 'general' }), 400, /has 1 transaction\(s\)/);
  // The type sent is the stored one, so the entry doesn't stand in the way and the name is
  // changed.
  assert.equal((await change({ fund_type: 'enterprise', name: 'Swimming pool' })).body.name, 'Swimming pool');
  await expectRefusal(general.books.delete(`/api/funds/${id}`), 400, /it has 1 transaction\(s\)/);
  // A fund without entries can go. The answer names the company that was archived.
  const unused = (await add('Parks', 'capital_projects')).books.companyId;
  assert.equal((await general.books.delete(`/api/funds/${unused}`)).body.archived_company_id, unused);
  await expectRefusal(
    general.books.delete(`/api/funds/${general.books.companyId}`),
    400,
    'Cannot remove the primary fund. Delete the fund group instead.',
  );
});

test('a group and its funds are for its owner, as far as the funds are open to them', async () => {
  const { general, add } = await openTown(owner, 'Lowtown');
  const water = await add('Water', 'enterprise');
  // A member of the general fund alone, and not of Water or of the group as such.
  const clerk = await general.books.addMember('manager');
  await expectRefusal(clerk.get('/api/funds'), 404, /not part of a government fund group/);
  await expectRefusal(clerk.get(`/api/funds/${water.books.companyId}/balance-sheet`), 404, /Fund not found/);
  // The answer is "not found" rather than "forbidden": the group is looked for before any role, so
  // the clerk does not learn that the fund exists.
  await expectRefusal(clerk.delete(`/api/funds/${water.books.companyId}`), 404, /Fund not found/);
  const own = await clerk.get('/api/reports/statement-revenues-expenditures-changes-fund-balance');
  assert.equal(own.status, 200, 'The open fund tells of itself to whoever works in it');
  // A company outside any group, although the same owner has several towns.
  const stranger = await owner.createCompany('Shop');
  await expectRefusal(stranger.get('/api/reports/balance-sheet-by-fund'), 404, /not part of a government fund group/);
});

test('a budget shows what is adopted, reserved, spent and still free', async () => {
  const { general } = await openTown(owner, 'Midtown');
  const { books, accounts } = general;
  // The current year, because the order is reserved without a date and the ledger is read without
  // a period.
  const year = new Date().getFullYear();
  const [from, to] = [`${year}-01-01`, `${year}-12-31`];
  // Asked before there is a budget, which must be refused and not answered with zeros.
  await expectRefusal(
    books.get(`/api/reports/budget-vs-actual?date_from=${from}&date_to=${to}`),
    404,
    /No budget found/,
  );
  const budget = (
    await books.post('/api/budgets', {
      name: 'Adopted',
      fiscal_year: year,
      start_date: from,
      end_date: to,
      period_type: 'annual',
    })
  ).body;
  // The id may stand at the top of the answer or one level down.
  const id = budget.id ?? budget.budget?.id;
  // Sends one line for the whole year. The second argument adds fields to the request, such as the
  // mark for an amendment.
  const save = (amount: number, further: object = {}) =>
    books.post(`/api/budgets/${id}/lines`, {
      lines: [{ account_id: accounts['Public Works'], period_start: from, period_end: to, amount }],
      ...further,
    });
  // The order counts: 1000 is saved, approved and posted, and only then amended to 1200. That is
  // how the ledger can tell the original from the amendment.
  assert.ok((await save(1000)).status < 300);
  const approved = await books.put(`/api/budgets/${id}`, { status: 'approved' });
  assert.equal(approved.status, 200, JSON.stringify(approved.body));
  assert.ok((await books.post(`/api/budgets/${id}/post-to-gl`, {})).status < 300);
  assert.ok((await save(1200, { amend: true })).status < 300);
  await general.book(from, 'Public Works', 'Cash and Investments', 100);
  const vendor = (await books.post('/api/vendors', { vendor_name: 'Pumps' })).body;
  // 2 at 150 reserves 300.
  const items = [{ description: 'Pump', quantity: 2, unit_price: 150, account_id: accounts['Public Works'] }];
  const order = (
    await books.post('/api/purchase-orders', { vendor_id: vendor.id ?? vendor.vendor?.id, po_date: from, items })
  ).body;
  await books.post(`/api/purchase-orders/${order.id}/encumber`, {});
  const ledger = await report(general, 'appropriations-ledger');
  // The amendment is the difference, 1200 - 1000 = 200. Available is 1200 less 300 reserved and
  // 100 spent.
  assert.deepEqual(ledger.totals, {
    original: 1000,
    amendments: 200,
    revised: 1200,
    encumbered: 300,
    expended: 100,
    available: 800,
  });
  assert.deepEqual((await report(general, 'open-encumbrances')).totals, { open: 300, count: 1 });
  const variance = await report(general, 'budget-vs-actual', { date_from: from, date_to: to });
  // The budget is the amended one. The 300 on order is not spent yet, so the actual stays at 100.
  assert.deepEqual([variance.totals.expenses.budgeted, variance.totals.expenses.actual], [1200, 100]);
});

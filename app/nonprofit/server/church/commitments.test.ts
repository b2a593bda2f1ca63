/*
 * Checks pledges, housing allowances and giving reports in two ways: direct calls to the
 * calculating functions with made-up rows, and requests to a running test server as one registered
 * owner. Each test that goes through the server creates a company of its own, so gifts and pledges
 * of one test cannot change the sums of another. Within such a test the steps build on each other:
 * ids that come back from a post are used in later patches, reads and papers. Amounts are chosen
 * so that a row counted wrongly changes the expected number.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openChurch } from '../../../../tools/testing/church.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { HousingAllowance } from '../../common/commitments.ts';
import { findAllowance, withEstimate } from './housing.ts';
import { drawHousingStatement, drawResolution } from './housing-papers.ts';
import { progressOf } from './pledges.ts';

/**
 * The server starts and the owner registers once, before the first test is defined; the tests
 * share this owner and separate their data by company.
 */
const owner = await (await startTestServer()).register();

test('a pledge is due day by day', () => {
  const year = { pledge_amount: '1200.00', start_date: '2026-01-01', end_date: '2026-12-31' };
  const day = { ...year, start_date: '2026-05-05', end_date: '2026-05-05' };
  // The year runs 364 days from start to end, and July 2 is 182 days in, so exactly half of 1200
  // is expected. One cent less than 600 is off track although the percentage still rounds to 50,
  // and percent may pass 100. A pledge that starts and ends on the same day has no span to divide
  // by: nothing is expected on that day, everything on the next.
  const cases: [
    pledge: typeof year,
    given: string,
    today: string,
    expected: number,
    percent: number,
    onTrack: boolean,
  ][] = [
    [year, '0.00', '2026-01-01', 0, 0, true],
    [year, '600.00', '2026-07-02', 600, 50, true],
    [year, '599.99', '2026-07-02', 600, 50, false],
    [year, '1500.00', '2026-12-31', 1200, 125, true],
    [day, '0.00', '2026-05-05', 0, 0, true],
    [day, '0.00', '2026-05-06', 1200, 0, false],
  ];
  for (const [pledge, given_to_date, today, expected, percent, onTrack] of cases) {
    // Today is passed in rather than read from the clock, so the cases give the same result on
    // whatever day they run.
    const progress = progressOf({ ...pledge, given_to_date }, today);
    assert.deepEqual([progress.expected_to_date, progress.percent, progress.on_track], [expected, percent, onTrack]);
  }
});

test('gifts to the fund between the dates fulfil a pledge', async () => {
  const books = await owner.createCompany();
  const { bank, general, missions, member } = await openChurch(books);
  const ann = await member('Ann');
  const path = '/api/church/pledges';
  const pledge = {
    donor_id: ann,
    fund_id: missions,
    pledge_amount: 100,
    start_date: '2026-02-01',
    end_date: '2026-02-28',
  };
  // An unknown frequency is not refused; the pledge is stored and reads back as monthly below.
  const { id } = (await books.post(path, { ...pledge, frequency: 'hourly' })).body;
  // Both end dates count and the days just outside them do not, so two gifts of 30 to missions
  // remain. The last one falls inside the dates but goes to another fund.
  const gifts: [fund: number, date: string][] = [
    [missions, '2026-01-31'],
    [missions, '2026-02-01'],
    [missions, '2026-02-28'],
    [missions, '2026-03-01'],
    [general, '2026-02-10'],
  ];
  for (const [fund_id, gift_date] of gifts)
    await books.post('/api/church/gifts', { donor_id: ann, fund_id, gift_date, amount: 30, deposit_account_id: bank });
  const [read] = (await books.get(path)).body;
  // 30 + 30 gives 60.00, which leaves 40 of the pledged 100. The sum comes back as text, the
  // remainder as a number.
  assert.deepEqual([read.given_to_date, read.remaining, read.frequency], ['60.00', 40, 'monthly']);
  assert.equal((await books.patch(`${path}/${id}`, { status: 'cancelled' })).body.status, 'cancelled');
  // The only pledge of this company has just been cancelled, so the filter must leave an empty
  // list.
  assert.deepEqual((await books.get(`${path}?status=active`)).body, []);

  // Each body spoils one field of a pledge that was accepted above, so the refusal can come from
  // that field alone.
  const cases: [body: object, status: number, error: string][] = [
    [{ ...pledge, pledge_amount: 0 }, 400, 'Member, fund, amount, start and end dates are required'],
    [{ ...pledge, end_date: '2026-01-31' }, 400, 'End date must be after start date'],
    [{ ...pledge, donor_id: 999_999 }, 404, 'Member or fund not found'],
  ];
  for (const [body, status, error] of cases) await expectRefusal(books.post(path, body), status, error);
  await expectRefusal(books.patch(`${path}/${id}`, { status: 'won' }), 400, 'Invalid value');
  await expectRefusal(books.patch(`${path}/${id}`, {}), 400, 'No fields to update');
});

test('a housing allowance is free of tax up to its least limit', async () => {
  // Starts from 28,000 designated and 30,000 paid; a case overrides only what it is about. The
  // cast is needed because the other columns of the row are missing.
  const estimate = (fields: Partial<HousingAllowance>) => {
    const allowance = { designated_amount: '28000', amount_paid: '30000', home_type: 'owned', ...fields };
    const { excludable_estimate, taxable_excess, complete } = withEstimate(allowance as HousingAllowance);
    return [excludable_estimate, taxable_excess, complete];
  };
  // The least of 28,000, 25,000 and 27,000 is 25,000, and the rest of the 30,000 paid is taxable:
  // 5,000.
  assert.deepEqual(estimate({ actual_expenses: '25000', fair_rental_value: '27000' }), [25_000, 5_000, true]);
  // Figures that are null do not count as zero. They drop out of the comparison, which leaves the
  // designated 28,000, and the estimate is marked as incomplete.
  assert.deepEqual(estimate({ actual_expenses: null, fair_rental_value: null }), [28_000, 2_000, false]);
  // A rental value of 1 would be the least by far if it counted, so this shows that it is ignored
  // for a parsonage.
  const parsonage = { home_type: 'parsonage', actual_expenses: '29000', fair_rental_value: '1' } as const;
  assert.deepEqual(estimate(parsonage), [28_000, 2_000, true]);

  const books = await owner.createCompany('Grace Church');
  const path = '/api/church/housing';
  const allowance = {
    minister_name: ' Pat Lee ',
    tax_year: 2027,
    designated_amount: 24_000,
    resolution_date: '2027-01-02',
  };
  // A late resolution brings a warning but no refusal: the allowance is stored and has an id.
  const { id, warning } = (await books.post(path, allowance)).body;
  assert.match(warning, /^The resolution is dated after January 1\./);
  // January 1 itself is still in time, so no warning comes. The same minister may have an
  // allowance in another year.
  const next = { ...allowance, tax_year: 2028, resolution_date: '2028-01-01' };
  assert.equal((await books.post(path, next)).body.warning, null);
  await expectRefusal(books.post(path, allowance), 409, 'That minister already has a housing allowance for this year');
  await expectRefusal(books.post(path, { ...next, minister_name: ' ' }), 400, /are required$/);
  // With 24,000 paid and 20,000 spent, the statement below must show 20,000 as excluded and 4,000
  // as taxable. No rental value is given, so it does not lower the estimate.
  await books.patch(`${path}/${id}`, { amount_paid: 24_000, actual_expenses: 20_000 });
  const stored = await findAllowance(books.companyId, id);
  const papers = [await drawResolution({ name: 'Grace Church' }, stored), await drawHousingStatement({}, stored)];
  const [resolution, statement] = await Promise.all(papers.map(async (paper) => (await readPdf(paper))[0]!));
  // The request named no body, so the Church Board comes from a default.
  assert.match(resolution!, /Adopted by the Church Board on Jan 2, 2027\./);
  assert.match(resolution!, /\$24,000\.00 is designated/);
  assert.match(statement!, /excluded from income \$20,000\.00\n.*taxable \$4,000\.00/);
});

test('giving is compared with the year before, by fund and by who has stopped', async () => {
  const books = await owner.createCompany();
  const { bank, general, missions, member } = await openChurch(books);
  const [ann, bob] = [await member('Ann'), await member('Bob')];
  const give = (donor_id: number, fund_id: number, gift_date: string, amount: number) =>
    books.post('/api/church/gifts', { donor_id, fund_id, gift_date, amount, deposit_account_id: bank });
  await give(ann, general, '2024-03-01', 100);
  await give(bob, missions, '2024-03-02', 50);
  await give(ann, general, '2025-12-31', 120);
  const offering = { batch_date: '2025-03-01', deposit_account_id: bank, loose_cash: 30, loose_cash_fund_id: general };
  const { id } = (await books.post('/api/church/batches', offering)).body;
  // This second offering is never posted, so its 30 of loose cash must stay out of the sums below.
  await books.post('/api/church/batches', offering);
  await books.post(`/api/church/batches/${id}/post`);

  const { months, ...summary } = (await books.get('/api/church/reports/summary?year=2025')).body;
  // This year has Ann's 120 and 30 of loose cash, last year 100 and 50, so nothing changed. Loose
  // cash has no donor: it raises the average but not the number of givers.
  assert.deepEqual(summary, {
    year: 2025,
    this_ytd: 150,
    last_ytd: 150,
    change_percent: 0,
    giving_units: 1,
    average_per_unit: 150,
  });
  // The months are counted from zero, so 2 is March and 11 is December.
  assert.deepEqual([months['2025'][2], months['2025'][11], months['2024'][2]], [30, 120, 150]);
  const byFund = (await books.get('/api/church/reports/by-fund?from=2025-01-01&to=2025-12-31')).body;
  assert.deepEqual([byFund.total, byFund.funds[0].total, byFund.funds[0].loose_cash], [150, '150.00', '30.00']);
  const lapsed = (await books.get('/api/church/reports/lapsed?year=2025')).body;
  // Ann gave in both years and is left out; Bob gave only in 2024.
  assert.deepEqual(
    lapsed.map((each: any) => [each.donor_name, each.last_year_total]),
    [['Bob', '50.00']],
  );
  const current = (await books.get('/api/church/reports/summary')).body;
  assert.equal(current.year, Number(todayLocal().slice(0, 4)));
});

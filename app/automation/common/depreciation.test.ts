/*
 * Checks the monthly plan of an asset's loss in value and which part of it is still to be posted.
 * The cases copy one base asset with a few terms changed, so none alters what another starts from,
 * and compare days and amounts to the cent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type FixedAsset, planDepreciation, planUnposted } from './depreciation.ts';

/**
 * The cast covers fields left out here; a missing `disposal_date` counts as no disposal.
 */
const van = {
  purchase_date: '2023-11-17',
  purchase_cost: '10000.00',
  salvage_value: '0.00',
  useful_life_years: 5,
  depreciation_method: 'straight-line',
  accumulated_depreciation: '0.00',
} as FixedAsset;

/** What each year of the asset takes. */
function yearsOf(asset: FixedAsset): number[] {
  const years: number[] = [];
  // Twelve places in the plan make a year, whatever the calendar says; months of zero cents are
  // already dropped.
  for (const [index, { cents }] of planDepreciation(asset).entries())
    years[Math.floor(index / 12)] = (years[Math.floor(index / 12)] ?? 0) + cents;
  return years.map((cents) => cents / 100);
}

test('an asset loses its cost less salvage within its life', () => {
  const months = planDepreciation(van);
  assert.deepEqual([months[0], months[3]!.date], [{ date: '2023-11-30', cents: 16_666 }, '2024-02-29']);
  // 59 months take 16,666 cents, the last 1,000,000 − 983,294 = 16,706.
  assert.deepEqual([months.length, months.at(-1)], [60, { date: '2028-10-31', cents: 16_706 }]);

  const declining = { ...van, depreciation_method: 'declining-balance' } as const;
  // After 4000, 2400 and 1440, 2160 is left: 1080 a year beats two fifths of it, 864, so equal
  // parts take over.
  for (const [asset, years] of [
    [declining, [4000, 2400, 1440, 1080, 1080]],
    [{ ...declining, salvage_value: '3000.00' }, [4000, 2400, 600]],
    [{ ...declining, useful_life_years: 1, salvage_value: '40.00' }, [9960]],
    [{ ...declining, useful_life_years: 2 }, [10_000]],
    [{ ...van, salvage_value: '10000.00' }, []],
    [{ ...van, purchase_cost: '0.07', useful_life_years: 1 }, [0.07]],
  ] as const)
    assert.deepEqual(yearsOf(asset), years);
});

test('what is recorded elsewhere is left out by the first periods, what is posted stays', () => {
  const asset = { ...van, purchase_cost: '1200.00', useful_life_years: 1 };
  const plan = (accumulated_depreciation: string, posted?: string) =>
    planUnposted(
      { ...asset, accumulated_depreciation },
      posted ? planDepreciation(asset).map(({ date }) => ({ period_date: date, posted: date.startsWith(posted) })) : [],
    ).map(({ date, cents }) => [date.slice(0, 7), cents / 100]);
  const rest = plan('0.00').slice(3);
  // At 100 a month, 250 swallows November and December and half of January.
  assert.deepEqual(plan('250.00'), [['2024-01', 50], ...rest]);
  assert.deepEqual(plan('300.00', '2024-01'), rest);
  assert.deepEqual(plan('100.00', '2024-10'), plan('0.00').slice(0, 11));
  assert.deepEqual(plan('1200.00'), []);
});

test('an asset whose life turns out shorter is written off in the month after the last one that is posted', () => {
  const recorded = 48 * 16_666;
  const posted = planDepreciation(van)
    .slice(0, 48)
    .map(({ date }) => ({ period_date: date, posted: true }));
  const shorter = { ...van, useful_life_years: 3, accumulated_depreciation: (recorded / 100).toFixed(2) };
  // The three-year plan totals 1,000,000 cents, 799,968 are recorded, so November takes 200,032.
  assert.deepEqual(planUnposted(shorter, posted), [{ date: '2027-11-30', cents: 1_000_000 - recorded }]);
  assert.deepEqual(planUnposted({ ...shorter, disposal_date: '2027-11-02' }, posted), []);
});

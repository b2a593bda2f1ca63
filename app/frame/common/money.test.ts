/*
 * Pins down how amounts are read, rounded and written, in tables of input and expected cents.
 * Several rounding cases sit at or near half a cent, where binary fractions go astray.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  centsToDecimal,
  formatMoney,
  multiplyCents,
  parseAmount,
  shareCents,
  sumPercentages,
  toCents,
} from './money.ts';

test('what people type becomes whole cents, or nothing at all', () => {
  // Brackets round a lone number make it negative, round a sum they only group: '(50+3)' stays
  // 5,300. Powers are worked out from the right, so 2**3**2 is 2**9, or 512.00.
  const amounts: Array<[typed: string, cents: number | null]> = [
    ['1,250.00', 125_000],
    ['$ 75', 7_500],
    ['1,00,000.5 + 1,200', 10_120_050],
    ['1,5', null],
    ['1.250,50', null],
    ['0,125', null],
    ['-5', -500],
    ['−$1,250.00', -125_000],
    ['.5', 50],
    ['5.', 500],
    ['1000+500', 150_000],
    ['10/3', 333],
    ['2/3', 67],
    ['0.1+0.2', 30],
    ['1.005', 101],
    ['(100+50)*2', 30_000],
    ['($1,250.00)', -125_000],
    ['(50+3)', 5_300],
    ['100+050', 15_000],
    ['5-(-3)', 800],
    ['2**3**2', 51_200],
    ['2**-1', 50],
    ['-3*2**2', -1_200],
    ['-2**2', null],
    ['12 apples + 3', null],
    ['50%', null],
    ['5/0', null],
    ['10+', null],
    ['2(3)', null],
    ['1.2.3', null],
    ['', null],
    ['$', null],
    ['9**9**9', null],
    ['99999999999999.99', null],
  ];
  for (const [typed, cents] of amounts) assert.equal(parseAmount(typed), cents, typed);
});

test('rounding goes by the decimal value, half a cent away from zero', () => {
  assert.equal(toCents(1.005), 101);
  assert.equal(toCents('-0.005'), -1);
  assert.equal(toCents('12.345'), 1235);
  assert.equal(toCents(1e-7), 0);
  assert.equal(toCents(Number.NaN), null);
  // 15 % of 26,290 is 3,943.5, which goes up.
  assert.equal(multiplyCents(26_290, '0.15'), 3_944);
  const halfCents = [
    { cents: 10, percent: 5 },
    { cents: -290, percent: '0.1725862' },
  ];
  // Alone, 5 % of 10 is half a cent and gives 1. The second part adds −0.50049998, and the tiny
  // negative rest must become 0, not −0, which a strict comparison tells apart.
  assert.deepEqual([sumPercentages(halfCents.slice(0, 1)), sumPercentages(halfCents)], [1, 0]);
  assert.equal(shareCents(-100, 5, 14.975), -33);
});

test('amounts are written as columns and people read them', () => {
  assert.equal(centsToDecimal(-5), '-0.05');
  assert.equal(formatMoney(-123_456_789), '−$1,234,567.89');
});

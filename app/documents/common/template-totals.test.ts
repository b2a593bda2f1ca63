/*
 * Checks that stored templates of differing shapes yield complete lines and totals, whether their
 * figures are stored or have to be worked out.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { computeMemorizedTemplateTotals, templateLineItems } from './template-totals.ts';

test('lines of all ages get quantity, price and amount', () => {
  // A quantity of 0 counts as 1, and an amount of 0 gives way to 3 × 12.333, rounded to 37. The
  // last case guards the rounding: in floating point 1.005 × 100 falls just short of 100.5.
  const cases: [line: object, quantity: number, unitPrice: number, amount: number][] = [
    [{ quantity: 0, unit_price: 5 }, 1, 5, 5],
    [{ amount: 0, quantity: '3', unit_price: '12.333' }, 3, 12.333, 37],
    [{ amount: 50, quantity: 4 }, 4, 12.5, 50],
    [{ amount: -50, quantity: -4 }, -4, 12.5, -50],
    [{ quantity: 1.5, unit_price: '' }, 1.5, 0, 0],
    [{ unit_price: 1.005 }, 1, 1.005, 1.01],
  ];
  // The text among the lines must be dropped, and `memo` must survive.
  const line_items = ['no line', ...cases.map(([line]) => ({ ...line, memo: 'kept' }))];
  assert.deepEqual(
    templateLineItems(JSON.stringify({ items: [], line_items })),
    cases.map(([, quantity, unit_price, amount]) => ({ quantity, unit_price, amount, memo: 'kept' })),
  );
});

test('a stored total stands with its figures, a missing one is worked out', () => {
  const items = [{ amount: 60 }, { amount: 40 }];
  const totals = (template: unknown) => {
    const { subtotal, tax_amount, total_amount, currency_code, derived } = computeMemorizedTemplateTotals(template);
    return [subtotal, tax_amount, total_amount, currency_code, derived];
  };
  // A total of 0 counts as missing: 100 plus 8.25 % tax.
  assert.deepEqual(totals({ items, tax_rate: 8.25, total_amount: 0 }), [100, 8.25, 108.25, 'USD', true]);
  // With a stored total, the stored subtotal of 0 stands, though the lines add up to 100.
  assert.deepEqual(totals({ items, subtotal: 0, total_amount: '120' }), [0, 0, 120, 'USD', false]);
  assert.deepEqual(totals({ items, discount_amount: 10, currency_code: 'EUR' }), [100, 0, 90, 'EUR', true]);
  assert.deepEqual(totals('no template'), [0, 0, 0, 'USD', true]);
});

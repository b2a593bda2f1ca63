/*
 * Builds whole invoice papers from one base record and checks the texts that come out: the address
 * line with the paper size, the tax labels, and the quantity and price of a row. Each test spreads
 * its changes over the shared invoice and leaves that object as it is, so the tests don't depend
 * on their order. Party lines, tax splitting and row building are exercised together through
 * `invoicePaper`, not one by one.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { invoicePaper } from './document-paper.ts';
import type { InvoiceRecord } from './document-record.ts';

const invoice: InvoiceRecord = {
  invoice_number: 'INV-1',
  invoice_date: '2027-06-14',
  company_name: 'Lovelace Bakery',
  customer_name: 'Harbour Hotel',
  billing_city: 'Portland',
  subtotal: 100,
  tax_rate: 5,
  tax_code_id: 1,
  tax_amount: 5,
  total_amount: 105,
  items: [{ description: 'Rolls', quantity: 1, unit_price: 100, amount: 100 }],
};

test('the country stands in the address of whoever lives abroad, and decides about the paper', () => {
  const cases: [ours: string | null, theirs: string | null, city: string, size: string][] = [
    [null, 'USA', 'Portland', 'letter'],
    [null, 'Canada', 'Portland, Canada', 'letter'],
    ['United States', 'us', 'Portland', 'letter'],
    ['Germany', 'USA', 'Portland, USA', 'a4'],
    ['Germany', null, 'Portland', 'a4'],
  ];
  for (const [company_country, billing_country, city, size] of cases) {
    const paper = invoicePaper({ ...invoice, company_country, billing_country });
    assert.deepEqual([paper.customerLines, paper.size], [[city], size]);
  }
});

test('taxes are named with the rate that was charged, never with one that their code got later', () => {
  const labels = (rates: number[], further = {}) => {
    const components = rates.map((rate, index) => ({ name: `Tax ${index + 1}`, rate }));
    const paper = invoicePaper({ ...invoice, tax_codes: [{ id: 1, components }] as never, ...further });
    // The slice drops the Subtotal and Total rows. Only taxes are left between them, because the
    // base invoice has no discount.
    return paper.totals.slice(1, -1).map(({ label, value }) => `${label}: ${value}`);
  };
  assert.deepEqual(labels([4, 1]), ['Tax 1 4.00%: $4.00', 'Tax 2 1.00%: $1.00']);
  // The line was taxed at 5 %, but the code now adds up to 6 %, so the name stands without a rate.
  assert.deepEqual(labels([6]), ['Tax 1: $5.00']);
  assert.deepEqual(labels([], { tax_code_id: null }), ['Sales tax 5.00%: $5.00']);
  // 5 % of 100.00 is 5.00, so a tax of 7 doesn't follow from the rate and none is named.
  assert.deepEqual(labels([5], { tax_amount: 7 }), ['Tax 1: $7.00']);
});

test('a part of what was quoted is written as such, unless it is a number of pieces', () => {
  const figures = (quantity: string, quoted?: string) => {
    const item = {
      quantity,
      unit_price: '12.4991',
      amount: 1,
      quoted: quoted && { quantity: quoted, unit_price: '12.50' },
    };
    const [row] = invoicePaper({ ...invoice, items: [item] as never }).rows;
    return `${row!.quantity} × ${row!.price}`;
  };
  // 1.0737 / 2 = 0.53685, written as 53.7 %, beside the quoted price instead of the line's own.
  assert.equal(figures('1.0737', '2'), '53.7 % of 2 × $12.50');
  assert.equal(figures('1', '2'), '1.00 × $12.4991');
  assert.equal(figures('2', '2'), '2.00 × $12.4991');
  assert.equal(figures('1.0737'), '1.0737 × $12.4991');
});

/*
 * Checks listDocuments against estimates that are written through the API of a test server. Three
 * estimates in one company feed a table of filters, each with the numbers and the dollar total
 * expected. A second company of the same owner stays empty, to show that lists keep to their
 * company.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { estimateKind } from '../../sales/server/estimates/estimate-kind.ts';
import { type ListQuery, listDocuments } from './document-reads.ts';

test('a list narrows down what it shows and sums up, and never shows what is for one customer alone', async () => {
  const owner = await (await startTestServer()).register();
  const [books, others] = [await owner.createCompany(), await owner.createCompany()];
  const customer = async (name: string) => (await books.post('/api/customers', { customer_name: name })).body.id;
  const [hotel, cafe] = [await customer('Harbour 100% Hotel'), await customer('Café Zuse')];
  const write = async (customer_id: number, day: string, fields: object = {}) => {
    // With no quantity the line counts as one piece, so each estimate comes to 50.00 in its own
    // currency.
    const items = [{ description: 'Cake', unit_price: 50 }];
    const body = { customer_id, estimate_date: `2026-03-${day}`, items, ...fields };
    return (await books.post('/api/estimates', body)).body.id;
  };
  await write(hotel, '01', { notes: 'Wedding' });
  // At 0.8 euros to the dollar, 50 euros are 62.50 dollars, hence 162.5 for all three.
  await write(cafe, '02', { currency: 'EUR', exchange_rate: '0.8' });
  const linked = await write(hotel, '03');
  await query("UPDATE estimates SET acceptance_token = 'secret' WHERE id = $1", [linked]);

  const list = async (asked: ListQuery, companyId = books.companyId) => {
    const { estimates, summary, pagination } = (await listDocuments(estimateKind, companyId, {
      page: '1',
      ...asked,
    })) as any;
    return { numbers: estimates.map((each: any) => each.estimate_number), ...summary, page: pagination.page };
  };
  // Newest first. The searches for % and _ show that both are taken literally and not as SQL
  // wildcards, and page 9 falls back to page 1.
  const cases: [ListQuery, string[], number][] = [
    [{}, ['EST-0003', 'EST-0002', 'EST-0001'], 162.5],
    [{ customer_id: String(hotel) }, ['EST-0003', 'EST-0001'], 100],
    [{ customer_id: 'anybody' }, [], 0],
    [{ from_date: '2026-03-02', to_date: '2026-03-02' }, ['EST-0002'], 62.5],
    [{ search: '100%' }, ['EST-0003', 'EST-0001'], 100],
    [{ search: '_' }, [], 0],
    [{ search: 'wedding' }, ['EST-0001'], 50],
    [{ page: '9' }, ['EST-0003', 'EST-0002', 'EST-0001'], 162.5],
  ];
  for (const [asked, numbers, total] of cases)
    assert.deepEqual(await list(asked), { numbers, count: numbers.length, total, page: 1 }, JSON.stringify(asked));
  assert.equal((await list({}, others.companyId)).count, 0);
  // Without a page the result is a bare array, with neither summary nor pagination. Readers learn
  // that a link exists, but its token comes back as null.
  const every = (await listDocuments(estimateKind, books.companyId, {})) as any[];
  assert.deepEqual(
    every.map(({ has_link, acceptance_token }) => [has_link, acceptance_token]),
    [
      [true, null],
      [false, null],
      [false, null],
    ],
  );
});

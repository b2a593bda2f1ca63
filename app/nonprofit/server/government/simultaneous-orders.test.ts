// Several people order for the funds of a town, and receive, edit, bill, cancel and let lapse, while money moves between the funds and
// years are closed. Afterwards every reserve is what open orders still hold, and all statements add up.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { Answer } from '../../../../tools/testing/session.ts';
import { openTown } from '../../../../tools/testing/town.ts';

const clients = 10;
const stepsEach = 25;
const owner = await (await startTestServer()).register();

test('reserves, sheets and group statements agree whatever many clients do at once', async () => {
  const { general, add } = await openTown(owner);
  // The enterprise fund is there so that the statement of net position has business-type figures
  // beside the governmental ones.
  const funds = [general, await add('Streets', 'special_revenue'), await add('Water', 'enterprise')];
  const vendors: number[] = [];
  for (const { books } of funds) {
    const { body } = await books.post('/api/vendors', { vendor_name: 'Pumps Inc.' });
    vendors.push(body.id ?? body.vendor.id);
  }
  // Names of the steps that succeeded at least once, for all clients together. What is still
  // absent is reported to `letCrowdWork` below.
  const outcomes = new Set<string>();
  let names: string[] = [];

  const work = async (seed: number) => {
    // The seed fixes the choices of one client, but not how its requests fall between those of the
    // others.
    const random = randomNumbers(seed);
    const pick = <Each>(list: readonly Each[]) => list[random(list.length)]!;
    // The year that gets closed has a day in its middle and its very last day here, and the third
    // day lies after it.
    const day = () => pick(['2024-05-01', '2024-12-31', '2025-02-01']);
    const step = async (name: string): Promise<Answer | undefined> => {
      const place = random(funds.length);
      const { books, accounts } = funds[place]!;
      const path = '/api/purchase-orders';
      // Sevenths and thirds give prices that don't end at whole cents: 100 / 7 + 1 is 15.2857…,
      // and three of them are 45.857…, so the amounts have to be rounded.
      const items = () => [
        { description: 'Pump', quantity: 3, unit_price: random(900) / 7 + 1 },
        { description: 'Valve', quantity: 7, unit_price: random(90) / 3 + 1 },
      ];
      const content = () => ({
        vendor_id: vendors[place],
        po_date: day(),
        tax_rate: 7.25,
        shipping_amount: 9.99,
        items: items(),
      });
      if (name === 'order') return books.post(path, content());
      if (name === 'close') return books.post('/api/accounting/close-year', { fiscalYearEnd: '2024-12-31' });
      if (name === 'reopen') return books.delete('/api/accounting/close-year/2024-12-31');
      if (name === 'move') {
        // The next fund in the circle, so money never goes back to the fund it came from: from
        // place 2 it goes to (2 + 1) % 3 = 0.
        const to = funds[(place + 1) % funds.length]!;
        return books.post('/api/consolidation/transfers', {
          source_company_id: books.companyId,
          dest_company_id: to.books.companyId,
          source_cash_account_id: accounts['Cash and Investments'],
          source_offset_account_id: accounts['Due from Other Funds'],
          dest_cash_account_id: to.accounts['Cash and Investments'],
          dest_offset_account_id: to.accounts['Due to Other Funds'],
          transfer_date: day(),
          amount: random(900) + 1,
        });
      }
      // The list may be out of date by the time the step is sent, as others work on the same
      // orders. A refusal is then a proper answer.
      const orders = (await books.get(`${path}?limit=50`)).body.purchase_orders as {
        id: number;
        bill_id: number | null;
      }[];
      const order = pick(orders);
      // Despite its type, `pick` gives undefined for an empty list, as long as the fund has no
      // orders.
      if (!order) return undefined;
      const { id } = order;
      switch (name) {
        case 'encumber':
          return books.post(`${path}/${id}/encumber`, { encumbrance_date: day() });
        case 'cancel encumbrance':
          return books.post(`${path}/${id}/cancel-encumbrance`, {});
        case 'lapse':
          return books.post('/api/fiscal-year-close/encumbrance-decisions', {
            decisions: [{ po_id: id, action: 'lapse' }],
            lapse_date: '2024-12-31',
          });
        case 'bill':
          return books.post(`${path}/${id}/convert`);
        case 'delete bill': {
          // Takes the first billed order of the list instead of the picked one, which may have no
          // bill. If there is none, the step is skipped.
          const billed = orders.find((each) => each.bill_id !== null);
          return billed && books.delete(`/api/bills/${billed.bill_id}`);
        }
        case 'delete':
          return books.delete(`${path}/${id}`);
      }
      const stored = (await books.get(`${path}/${id}`)).body;
      // Another client may have deleted the order since it was listed, and then the answer has no
      // items.
      if (!stored.items) return undefined;
      // The quantity drawn runs from 0 up to the full quantity of the line: for 3 pumps it is 0,
      // 1, 2 or 3.
      if (name === 'receive')
        return books.patch(`${path}/${id}/receive`, {
          items: stored.items.map((line: any) => ({
            id: line.id,
            quantity_received: random(Number(line.quantity) + 1),
          })),
        });
      const edited = stored.items.map((line: any) => ({ ...line, unit_price: random(500) / 3 + 1 }));
      // The edited lines replace the new ones from `content()`, so they keep their ids. One edit
      // in three cancels the order.
      return books.put(`${path}/${id}`, { ...content(), items: edited, status: pick(['sent', 'sent', 'cancelled']) });
    };
    names = [
      ...['order', 'encumber', 'receive', 'edit', 'bill', 'delete bill', 'delete', 'cancel encumbrance', 'lapse'],
      ...['move', 'close', 'reopen'],
    ];
    // The first six steps only order and encumber, or the others would find little to work on.
    // Later ones pick from 16 entries, 3 of them 'encumber' and 2 each 'order' and 'receive'.
    for (let count = 0; count < stepsEach; count += 1) {
      const name =
        count < 6 ? pick(['order', 'encumber']) : pick([...names, 'order', 'encumber', 'encumber', 'receive']);
      const answer = await step(name);
      if (!answer) continue;
      // Refusals are expected in such a crowd; only a failure of the server itself breaks the
      // test.
      assert.ok(answer.status < 500, `${name}: ${JSON.stringify(answer.body)}`);
      // Decisions on encumbrances can be answered with success and still carry an error in their
      // result, which doesn't count as done.
      if (answer.status < 300 && !answer.body.results?.[0]?.error) outcomes.add(name);
    }
  };
  await letCrowdWork(clients, work, () => names.filter((name) => !outcomes.has(name)));

  const read = async (path: string) => (await general.books.get(path)).body;
  for (const { books } of funds) {
    const id = books.companyId;
    const open = await read(`/api/reports/open-encumbrances?fund_id=${id}`);
    for (const day of ['2024-06-30', '2024-12-31', '2025-12-31', '2100-01-01']) {
      const { totals, fundBalance } = await read(`/api/funds/${id}/balance-sheet?as_of=${day}`);
      // Both sides are compared at two decimals, since subtracting fractions leaves traces: 0.3 -
      // 0.1 is 0.19999999999999998.
      assert.equal((totals.assets - totals.liabilities).toFixed(2), totals.fundBalance.toFixed(2), `${id} on ${day}`);
      const reserve = fundBalance.find((row: any) => row.accountName === 'Reserve for Encumbrances')?.balance ?? 0;
      assert.ok(reserve >= 0, 'Nothing is released before it was reserved');
      // The report of open encumbrances is asked without a day, so it is compared only with the
      // last sheet, which lies after everything booked here.
      if (day === '2100-01-01') assert.equal(reserve, open.totals.open);
    }
  }
  const sheet = await read('/api/reports/balance-sheet-by-fund?as_of=2100-01-01');
  for (const name of ['assets', 'liabilities', 'fundBalance']) {
    const columns = sheet.funds.reduce((sum: number, fund: any) => sum + fund.totals[name], 0);
    assert.equal(columns.toFixed(2), sheet.totals[name].toFixed(2));
  }
  const { totals, assets } = await read('/api/reports/statement-of-net-position?as_of=2100-01-01');
  assert.equal(totals.total.netPosition.toFixed(2), sheet.totals.fundBalance.toFixed(2));
  // What one fund is owed by another must cancel out over the whole town. A missing row counts as
  // zero.
  assert.equal(assets.find((row: any) => row.accountName === 'Internal balances')?.total ?? 0, 0);
  for (const column of ['governmental', 'business_type', 'total'])
    assert.equal(
      (totals[column].assets - totals[column].liabilities).toFixed(2),
      totals[column].netPosition.toFixed(2),
      column,
    );
});

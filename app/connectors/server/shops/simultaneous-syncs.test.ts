// Two servers sync while notices come twice, late, in any order or not at all, people retry, match items and connect anew, and the
// database is killed. Afterwards everything counts once.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { register } from '../../../../tools/testing/session.ts';
import { addProduct, connectShop, shopProviders } from '../../../../tools/testing/shop-records.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { areas } from '../../../areas.ts';
import { query } from '../../../frame/server/database.ts';
import { startServer } from '../../../frame/server/internal/server.ts';
import { connectors } from '../connectors.ts';
import { runSyncPass } from '../runtime/passes.ts';

/**
 * The test kills its database halfway, so it can't share one with others.
 */
const postgres = await useOwnPostgres();
/**
 * Background jobs are taken out, so that syncing is left to the loops below and can be stopped
 * before the books are compared.
 */
const withoutJobs = areas.map((area) => ({ ...area, jobs: [] }));
const server = await startServer({ areas: withoutJobs, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());

test('each sale counts once with its tax, each item leaves the shelf once, and clearing ends at zero', async () => {
  const books = await (await register(server.url)).createCompany();
  const relay = await startIntegrationRelay();
  const { companyId } = books;
  // Mugs are found by their SKU. The lamp has none and is sold under another name, so its sales
  // have to be matched by hand in `tidyUp`.
  const [, lampId] = [await addProduct(companyId, 'Mug', 'MUG', 9), await addProduct(companyId, 'Desk lamp', null, 30)];
  const { shop, connect } = await connectShop(books, relay);
  const random = randomNumbers(38);
  // Kept in cents and raised as the shop trades, apart from what the server does. Stock starts at
  // zero here and goes below it with each sale.
  const expected = { sales: 0, tax: 0, cash: 0, bank: 0, mugs: 0, lamps: 0, entries: 0 };

  // Half of the events are handed out in another order, some twice, and some of the payment services' never.
  relay.order = (events) => events.toSorted(() => random(3) - 1);
  // About one request in twelve fails until the third day is over.
  relay.fate = () => (random(12) === 0 ? 'down' : undefined);
  const trade = (day: string) => {
    const sold = (goods: number, tax: number) => {
      expected.sales += goods;
      expected.tax += tax;
      expected.entries += 1;
    };
    for (let sale = 0; sale < 6; sale++) {
      // Goods go up in steps of 25 cents, for which 8% is exactly 2 cents, so tax needs no
      // rounding: 10.00 and 5.00 of shipping give 1.20.
      const goods = 1000 + 25 * random(100);
      const order = shop.sellOnline(day, goods, 500);
      sold(goods + 500, Math.round((goods + 500) * 0.08));
      if (random(2) === 0) {
        // Two equal refunds of one payment are two.
        for (const _ of [1, 2]) shop.refundOnline(day, order, 250);
        // Twice 2.50 before tax, each with 0.20 of tax.
        expected.entries += 2;
        expected.sales -= 500;
        expected.tax -= 40;
      }
      const [mugs, lamps] = [1 + random(3), random(2)];
      const items = [{ name: 'Mug', sku: 'MUG', quantity: mugs, cents: 2000 * mugs }];
      if (lamps > 0) items.push({ name: 'Lamp', sku: '', quantity: lamps, cents: 5000 * lamps });
      const total = 2000 * mugs + 5000 * lamps;
      const counter = shop.sellAtCounter(day, items, random(2) * 500);
      sold(total, Math.round(total * 0.08));
      expected.cash += counter.tenders.find((tender: any) => tender.type === 'CASH')?.amount_money.amount ?? 0;
      // A return leaves `expected.cash` alone, so it must not be of a sale that was paid in cash.
      const isReturned = counter.tenders.length === 1 && random(3) === 0;
      if (isReturned) {
        shop.returnAtCounter(day, counter);
        expected.entries += 1;
        expected.sales -= total;
        expected.tax -= Math.round(total * 0.08);
      }
      // A return brings back everything that was sold, so the shelf ends as it was.
      expected.mugs -= isReturned ? 0 : mugs;
      expected.lamps -= isReturned ? 0 : lamps;
    }
    // Emptying the list keeps the events of one day from being repeated or lost again on the next.
    for (const event of shop.reported.splice(0)) {
      if (random(4) === 0) relay.repeated.push(event);
      // Losses are limited to notices of payments and updates that don't carry an order, as the
      // totals expected below still include those sales.
      const isLost =
        /^(charge|payment|order\.updated)/.test(event.event_type) && !event.payload.order && random(5) === 0;
      if (isLost) relay.events.splice(relay.events.indexOf(event), 1);
    }
  };
  const payOut = (day: string) => {
    expected.bank += shop.payOutStripe(day) + shop.payOutSquare(day);
    expected.entries += 2;
  };

  let isOpen = true;
  // Failures are part of the plan while the relay fails or the database is down. The short wait
  // keeps the loops from spinning until it is back.
  const ask = (work: () => Promise<unknown>) => work().catch(() => delay(20));
  // Both loops run passes over the same connectors and the same database, so they meet in the
  // middle of each other's work.
  const servers = [0, 1].map(async () => {
    while (isOpen) for (const connector of connectors) await ask(() => runSyncPass(connector, 'auto'));
  });
  const tidyUp = async () => {
    for (const provider of shopProviders) {
      const { issues = [] } = (await books.get(`/api/integrations/${provider}/issues`)).body;
      for (const { id, stock_unmatched: lines } of issues) {
        // Any line without a match must be the lamp, since the mug has its SKU. Issues without
        // such lines are just retried.
        const matches = (lines ?? []).map((line: any) => ({ external_id: line.external_id, product_id: lampId }));
        if (matches.length > 0) await books.post(`/api/integrations/issues/${id}/match-items`, { matches });
        else await books.post(`/api/integrations/issues/${id}/retry`);
      }
    }
  };
  // Started without waiting, so that people retry while trade and syncs go on. Its promise is
  // awaited once `isOpen` is false.
  const people = (async () => {
    while (isOpen) {
      await ask(tidyUp);
      await delay(20);
    }
  })();

  for (const [place, day] of ['2026-12-26', '2026-12-27', '2026-12-28', '2026-12-29'].entries()) {
    trade(day);
    // Gives the loops time to take up some of the sales before the payout that contains them is
    // reported.
    await delay(300);
    payOut(day);
    if (place === 1) {
      // The crash comes after the second day's payouts were reported, when syncs may be halfway
      // through them.
      await postgres.crash();
      await postgres.start();
    }
    if (place === 2) {
      // The calls that follow aren't wrapped in `ask` and have to succeed at the first try.
      // Connecting anew must not bring in again what was already counted.
      relay.fate = () => undefined;
      const { integrations } = (await books.get('/api/integrations/catalog')).body;
      const { connections } = integrations.find((each: any) => each.slug === 'square');
      assert.equal((await books.delete(`/api/integrations/connections/${connections[0].id}`)).status, 200);
      await connect('square');
    }
  }
  isOpen = false;
  // Both loops and the people must have stopped, or they could still write while the results are
  // read.
  await Promise.all([...servers, people]);
  relay.fate = () => undefined;

  const readOpen = async () =>
    (
      await query(
        `SELECT event_type, status, error_message FROM integration_events
         WHERE company_id = $1 AND status <> 'processed' ORDER BY id`,
        [companyId],
      )
    ).rows;
  // One round is run in any case, since an event that has not been fetched yet isn't among the
  // open ones. Up to four more follow while something is left.
  for (let round = 0; round < 5 && (round === 0 || (await readOpen()).length > 0); round++) {
    await tidyUp();
    for (const connector of connectors) await runSyncPass(connector, 'auto');
  }
  // Comparing the rows rather than their number shows the type and the error of whatever got
  // stuck.
  assert.deepEqual(await readOpen(), []);
  const balances = await readBalances(companyId);
  const stock = await readStock(companyId);
  const { rows } = await query<{ count: number }>(
    "SELECT count(*)::integer FROM transactions WHERE company_id = $1 AND transaction_type IN ('Sale', 'Refund', 'Deposit')",
    [companyId],
  );
  // The count of entries finds duplicates that balances alone could hide, such as a sale and its
  // return both posted twice.
  assert.deepEqual(
    {
      sales: Math.round(balances['Sales Revenue']! * 100),
      tax: Math.round(balances['Sales Tax Payable']! * 100),
      cash: Math.round((balances.Cash ?? 0) * 100),
      bank: Math.round(balances['Business Checking']! * 100),
      mugs: stock.Mug![0],
      lamps: stock['Desk lamp']![0],
      entries: rows[0]!.count,
    },
    expected,
  );
  // Accounts whose balance is zero are absent from the result, so undefined means that the payouts
  // took out exactly what sales and refunds had put in.
  assert.deepEqual([balances['Stripe Clearing'], balances['Square Clearing']], [undefined, undefined]);
});

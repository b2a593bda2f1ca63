/*
 * Runs the currency routes against a test server, with a small local HTTP server in place of the
 * rate service. Each test sets or clears what it needs, but all share one user and one database,
 * so the tests depend on what earlier ones left in the rates table.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';

/** What the rate service answers next. */
let answer = '{}';
const service = createServer((_request, response) => response.end(answer)).listen(0, '127.0.0.1');
after(() => service.close());
const user = await (await startTestServer()).register();
// serviceAddress reads the variable at each call, so setting it after the server has started is
// early enough. The port is known only once the service listens.
process.env.EXCHANGE_RATE_URL = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;

test('rates are refreshed on demand and serve until there are newer ones', async () => {
  const today = todayLocal();
  const latest = async () => (await user.get('/api/exchange-rates/latest/usd')).body;
  assert.deepEqual(await latest(), {
    baseCurrency: 'USD',
    rates: {},
    date: null,
    message: 'No rates found. Please refresh rates.',
  });

  answer = JSON.stringify({ rates: { EUR: 0.9, GBP: 0.8 } });
  await user.post('/api/exchange-rates/refresh', {});
  // Only EUR counts here: JPY is negative, XAU is not a number and the last key is no code of
  // three letters. GBP is missing from this answer and keeps its 0.8 from the first refresh.
  answer = JSON.stringify({ rates: { EUR: 0.333333, JPY: -1, XAU: 'much', '<b>': 2 } });
  const { body } = await user.post('/api/exchange-rates/refresh', { baseCurrency: 'usd' });
  const message = 'Successfully updated 1 exchange rates';
  assert.deepEqual(body, { success: true, baseCurrency: 'USD', ratesUpdated: 1, date: today, message });
  const rates = { EUR: 0.333333, GBP: 0.8 };
  assert.deepEqual(await latest(), { baseCurrency: 'USD', rates, date: today });

  // The first answer is valid JSON without rates, the second is no JSON at all; they fail at
  // different steps and so carry different messages.
  for (const [failure, error] of [
    ['{"error": "unknown code"}', 'Failed to fetch exchange rates from API'],
    ['<html>', 'Failed to refresh exchange rates'],
  ]) {
    answer = failure!;
    const refused = await user.post('/api/exchange-rates/refresh', {});
    assert.deepEqual([refused.status, refused.body.error], [500, error]);
  }
  assert.deepEqual((await latest()).rates, rates);
});

test('amounts are converted in the stored direction at the rate of their day', async () => {
  // The first test stored rates under today's date, which would win over the fixed days below
  // whenever no date is given.
  await query('DELETE FROM exchange_rates');
  await query(
    `INSERT INTO exchange_rates (from_currency, to_currency, rate, rate_date)
     VALUES ('USD', 'EUR', 0.5, '2025-01-01'), ('USD', 'EUR', 0.333333, '2025-02-01')`,
  );
  // 10 × 0.333333 is 3.33333 and rounds to 3.33; on 31 January the February rate is not yet in
  // force, so 0.5 gives 5. EUR to USD fails because a stored rate is not inverted, and its message
  // repeats the code in the case it was sent.
  const cases: [parameters: string, status: number, result: unknown][] = [
    ['from=usd&to=eur&amount=10', 200, [3.33, 0.333333, '2025-02-01']],
    ['from=USD&to=EUR&amount=10&date=2025-01-31', 200, [5, 0.5, '2025-01-01']],
    ['from=USD&to=usd&amount=100', 200, [100, 1, todayLocal()]],
    ['from=USD&to=EUR&amount=10&date=2024-12-31', 404, 'No exchange rate found for USD to EUR'],
    ['from=eur&to=USD&amount=10', 404, 'No exchange rate found for eur to USD'],
    ['from=USD&to=EUR', 400, 'Missing required parameters: from, to, amount'],
    ['from=USD&to=EUR&amount=ten', 400, 'Invalid amount'],
  ];
  for (const [parameters, status, result] of cases) {
    const { status: answered, body } = await user.get(`/api/exchange-rates/convert?${parameters}`);
    assert.deepEqual([answered, body.error ?? [body.convertedAmount, body.rate, body.date]], [status, result]);
  }
});

test('the currency list starts with the usual codes and symbols', async () => {
  const { body } = await user.get('/api/currencies');
  // Picks two codes so that the rest of the list can change without breaking this test.
  const shown = body.filter((each: { currency_code: string }) => ['EUR', 'USD'].includes(each.currency_code));
  assert.deepEqual(shown, [
    { currency_code: 'EUR', currency_name: 'Euro', currency_symbol: '€', is_active: true },
    { currency_code: 'USD', currency_name: 'US Dollar', currency_symbol: '$', is_active: true },
  ]);
});

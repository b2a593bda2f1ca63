/*
 * Runs the pickers' module in a page holding a single select and rate field, with the server's
 * answers made up by a route. The first test follows choosing, storing and splitting by a code;
 * the second follows a server that fails. Both steer the answers through shared variables, and
 * each uses company ids of its own, so codes loaded for one company do not serve the next step.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

/**
 * The rate starts at 3, to show that a manual rate survives loading. The counter totals stands in
 * for a form that adds up again at each input event.
 */
const page = await openComponent(`
  import * as taxCodes from './app/tax/browser/tax-codes.ts';
  import { setCompanyId } from './app/frame/browser/state.ts';
  document.querySelector('main').innerHTML = '<select id="invoiceTaxCode"></select><input id="invoiceTaxRate" value="3">';
  Object.assign(window, { ...taxCodes, setCompanyId, totals: 0 });
  document.getElementById('invoiceTaxRate').addEventListener('input', () => (window.totals += 1));
`);
const [picker, rate] = [page.locator('#invoiceTaxCode'), page.locator('#invoiceTaxRate')];

const component = (name: string, percent: number) => ({ name, rate: percent, recoverable: false });
const bc = { id: 7, code: 'BC', name: 'British Columbia', is_active: true, total_rate: 12 };
const old = {
  id: 8,
  code: 'OLD',
  name: 'Before',
  is_active: false,
  total_rate: 9.975,
  components: [component('A', 9.975)],
};
const codes = [{ ...bc, components: [component('GST', 5), component('PST', 7)] }, old];
/**
 * The route reads these variables anew at each request, so a test changes the next answer by
 * assigning to them.
 */
let stored: object[] = codes;
let status = 200;
let requests = 0;
await page.route('/api/tax-codes', async (route) => {
  requests += 1;
  // Status 0 stands for a connection that breaks off: the request is aborted and gets no answer at
  // all.
  await (status ? route.fulfill({ status, json: stored }) : route.abort());
});

const call = (name: string, ...given: unknown[]) =>
  page.evaluate(([name, given]) => (window as any)[name](...given), [name, given] as const);
const options = () => picker.locator('option').allInnerTexts();
/**
 * The attribute readonly reads as '' when it is set and as null when it is not.
 */
const form = async () => [await picker.inputValue(), await rate.inputValue(), await rate.getAttribute('readonly')];

test('a code takes over the rate of its form, and a stored document keeps a code that is no longer offered', async () => {
  await call('setCompanyId', 1);
  await call('setTaxCodeSelection', 'invoice', null);
  // The inactive code is not offered, as no document here uses it yet.
  assert.deepEqual(await options(), ['None (manual rate)', 'BC - British Columbia (12%)']);
  assert.deepEqual(await form(), ['', '3', null]);
  await picker.selectOption('7');
  await call('onTaxCodeSelectChange', 'invoice');
  assert.deepEqual(await form(), ['7', '12', '']);
  await picker.selectOption('');
  await call('onTaxCodeSelectChange', 'invoice');
  // Without a code the rate can be typed again, and it keeps the 12 it had.
  assert.deepEqual(await form(), ['', '12', null]);
  // One input event for each of the two changes by hand. Setting the selection from code raised
  // none.
  assert.equal(await page.evaluate('totals'), 2);

  // Filling the pickers again must not lose the inactive code the document has. The rate stays 12
  // although this code has 9.975, since selecting from code leaves the rate alone.
  await call('setTaxCodeSelection', 'invoice', 8);
  await call('populateTaxCodeSelects');
  assert.equal((await options()).at(-1), 'OLD - Before (9.975%) [inactive]');
  assert.deepEqual(await form(), ['8', '12', '']);
  await call('setTaxCodeSelection', 'invoice', 7);
  // Once another code is selected, the inactive one is gone from the options.
  assert.equal((await options()).length, 2);

  // The amount includes the tax: 10 / 1.12 is 8.93 net, which leaves 1.07. Of that, 5/12 is 0.45
  // and 7/12 is 0.62, and both together make 1.07 again.
  const { net, totalTax, gross, components } = await call('splitAmountByTaxCode', 10, '7');
  assert.deepEqual([net, totalTax, gross, components.map((each: any) => each.amount)], [8.93, 1.07, 10, [0.45, 0.62]]);
  // No amount, no code or an unknown code gives null, not a split with zeros.
  for (const given of [
    [0, 7],
    ['', 7],
    [10, ''],
    [10, 99],
  ])
    assert.equal(await call('splitAmountByTaxCode', ...given), null);

  stored = [old];
  await call('setCompanyId', 2);
  await call('loadTaxCodes');
  assert.deepEqual(await options(), ['None (manual rate)', 'Set up codes: Settings > Sales Tax Codes']);
});

test('a server that fails is left alone for a while, and nobody is told at every key', async () => {
  const errors: string[] = [];
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  // The page's clock is replaced so that the waiting time can be skipped.
  await page.clock.install();
  stored = codes;
  await call('setCompanyId', 3);
  requests = 0;
  // Two broken connections and one error answer. In each round three calls may cause only one
  // request; the 31 seconds afterwards let the wait run out, so the next round asks again.
  for (const answer of [0, 0, 500]) {
    status = answer;
    for (let times = 0; times < 3; times += 1) assert.deepEqual(await call('loadTaxCodes'), []);
    await page.clock.fastForward(31_000);
  }
  assert.equal(requests, 3);
  // Nine calls and three failed requests leave a single message in the console.
  assert.equal(errors.filter((text) => text.startsWith('Error loading tax codes')).length, 1);
  status = 200;
  // The last wait has run out too, so this call reaches the server and gets both codes, the
  // inactive one included.
  assert.equal((await call('loadTaxCodes')).length, 2);
});

/*
 * Runs the assistant's screen driver in a real browser page and checks what it reads, fills,
 * clicks and lets out to the server. Each test puts its own markup into one shared page, calls the
 * driver's tools by name, and compares their answers. Requests to the API are caught and noted, so
 * a test can prove that a refused write never left the page. The tests build on that shared page
 * and on the shared variables for requests, so they have to run one after the other.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { Route } from 'playwright-core';
import { openComponent } from '../../../../tools/testing/component.ts';

/**
 * The bundled code puts the driver and asksToSave on window, because page.evaluate can reach only
 * what is global in the page.
 */
const page = await openComponent(`
  import { asksToSave } from './app/assistant/browser/agent/agent-loop.ts';
  import { UIDriver } from './app/assistant/browser/driver/ui-driver.ts';
  import { installRequestRules } from './app/frame/browser/request.ts';

  installRequestRules({ judgeAnswer: async () => {}, endSession() {} });
  Object.assign(window, { asksToSave, UIDriver });
`);

/**
 * Name and input travel to the page as one serialized argument, since the callback runs there and
 * cannot see variables of this process.
 */
const use = (name: string, input: object = {}): Promise<any> =>
  page.evaluate(([name, input]) => (window as any).UIDriver.executeUITool(name, input), [name, input] as const);
const allowSave = (isAllowed: boolean) =>
  page.evaluate((isAllowed) => (window as any).UIDriver.setFinalizeAllowed(isAllowed), isAllowed);
const show = (markup: string) =>
  page.evaluate((markup) => {
    // Markup set this way keeps its inline onclick handlers, which the tests below rely on.
    document.querySelector('main')!.innerHTML = markup;
  }, markup);

let sent: string[] = [];
/**
 * While this is a list, requests wait in it unanswered until the test fulfills them. With null
 * they are answered at once with an empty object.
 */
let held: Route[] | null = null;
await page.route('/api/**', async (route) => {
  // Noted before it is answered, so a held request counts as sent too.
  sent.push(`${route.request().method()} ${new URL(route.request().url()).pathname}`);
  if (held) held.push(route);
  else await route.fulfill({ json: {} });
});
beforeEach(async () => {
  sent = [];
  held = null;
  // The permission lives in the page, which is not reloaded between tests, so a test that grants
  // it would otherwise pass it on to the next.
  await allowSave(false);
});

test('a long list is read by pages, and says what it leaves out', async () => {
  const rows = Array.from({ length: 5300 }, (_, index) => `<tr><td>Trip ${index}</td><td>$1,234.50</td></tr>`);
  // The 5300 table rows and the two cards make 5302. The plain list item is no row.
  await show(`<section class="content-section" id="trips"><h1 class="content-title">Trips</h1><table>${rows.join('')}</table>
    <ul><li class="card">One <code data-secret>sk-1234</code></li><li class="card">Two</li><li>Alone</li></ul></section>`);
  // An offset that is no number reads from the start, so the next page is at 120.
  const first = await use('read_screen', { offset: 'abc' });
  assert.partialDeepStrictEqual(first, {
    ...{ kind: 'view', screen: 'trips', total: 5302, collected: 5000, returned: 120, has_more: true, capped: true },
    note: 'More captured rows — call read_screen again with offset=120. Only 5000 of 5302 rows could be read (cap 5000); narrow the view (e.g. a date filter) to read the rest.',
  });
  assert.deepEqual(first.rows[0], { text: 'Trip 0 $1,234.50', amounts: ['$1,234.50'] });
  // From 4950 only 50 rows are left under the cap of 5000. The 302 beyond it do not count as more,
  // as no offset reaches them.
  const last = await use('read_screen', { offset: 4950 });
  assert.deepEqual([last.returned, last.has_more], [50, false]);
  // Shown again without the long table, because the cards stood behind the cap before. The text of
  // the secret must be missing from the first one.
  await show(`<section class="content-section" id="x"><ul><li class="card">One <code data-secret>sk-1234</code></li>
    <li class="card">Two</li><li>Alone</li></ul></section>`);
  assert.deepEqual(
    (await use('read_screen')).rows.map(({ text }: any) => text),
    ['One', 'Two'],
  );
});

test('a form is read without its secrets, and filled as if by hand', async () => {
  // The password and the API key must not appear among the fields, nor may the field of the
  // section behind the open modal.
  await show(`<div class="modal" id="tripModal" style="display: flex; z-index: 1000"><h2 class="modal-title">Trip</h2>
    <label>Name <input id="name"></label><input type="password" value="hush"><input id="gatewayApiKey" value="sk-9">
    <label><input type="checkbox" id="paid"> Paid</label>
    <table><tr><td><select id="vendor" aria-label="Vendor"><option value="1">ACME Holdings</option><option value="2">Acme</option></select></td></tr></table></div>
    <section class="content-section" id="behind"><input aria-label="Behind"></section>`);
  const form = await use('read_form');
  assert.deepEqual(
    [form.kind, form.title, form.fields.map(({ label }: any) => label)],
    ['modal', 'Trip', ['Name', 'Paid', 'Vendor']],
  );
  // The table cell is passed over and its table row counts, the first of its kind, hence 1.
  assert.equal(form.fields[2].row, 1);
  const [name, paid, vendor] = form.fields.map(({ uid }: any) => uid);
  assert.equal((await use('set_field', { locator: name, value: 'Rome' })).value, 'Rome');
  // 'yes' leaves the box unticked and '1' ticks it. 'acme' takes the exact match although ACME
  // Holdings comes first and contains it, while 'hold' matches only a part.
  assert.deepEqual(
    [
      (await use('set_field', { locator: paid, value: 'yes' })).value,
      (await use('set_field', { locator: paid, value: '1' })).value,
      (await use('set_field', { locator: vendor, value: 'acme' })).selected,
      (await use('select_option', { locator: vendor, value: 'hold' })).selected,
    ],
    [false, true, 'Acme', 'ACME Holdings'],
  );
  assert.match((await use('select_option', { locator: vendor, value: 'Bolt' })).error, /^No option matching "Bolt"/);
  assert.match((await use('set_field', { locator: 'u999', value: 1 })).error, /^Field not found: u999/);
});

test('only the words of the user let it save, and a "don\'t" does not', async () => {
  // A refusal holds for the verb that it belongs to: "Don't close it, save it" still asks for
  // saving.
  const messages: [text: string, isAsked: boolean][] = [
    ['Write a check and save it', true],
    ['Please finalise the invoice', true],
    ['Was it saved? Pay and record it', false],
    ["Write a check but don't save it", false],
    ['Fill it in without posting it', false],
    ["Don't close it, save it", true],
  ];
  for (const [text, isAsked] of messages)
    assert.equal(await page.evaluate((text) => (window as any).asksToSave(text), text), isAsked, text);
  // The button is guarded because its caption says "Save" and the heading of its modal speaks of
  // an invoice.
  await show(`<div class="modal" id="newInvoiceModal" style="display: flex"><h2 class="modal-title">New invoice</h2>
    <button onclick="this.dataset.clicked = 'yes'">Save</button></div>`);
  const clicks = () => page.locator('[data-clicked]').count();
  assert.match((await use('click', { locator: 'Save' })).error, /^Blocked/);
  // The guard answers before the control is clicked, so the handler has not run.
  assert.equal(await clicks(), 0);
  await allowSave(true);
  assert.equal((await use('click', { locator: 'save' })).ok, true);
  assert.equal(await clicks(), 1);
});

test("the user's word for saving a document doesn't change where the company's money goes", async () => {
  const form = (id: string, title: string) =>
    show(`<div class="modal" id="${id}" style="display: flex"><h2 class="modal-title">${title}</h2>
      <button onclick="fetch('/api/${id}', { method: 'POST' }).catch(() => {})">Save</button></div>`);
  await allowSave(true);
  await form('gatewayConfigModal', 'Add Payment Gateway');
  // Not awaited here, as the tool answers only after the question about the write has been
  // settled. Awaiting it would hang the test.
  const clicked = use('click', { locator: 'Save' });
  await page.locator('#assistantWriteModal').getByRole('button', { name: 'No', exact: true }).click();
  assert.match((await clicked).error, /did not allow/);
  // With the same permission the invoice is saved without a question, since its title and id name
  // no arrangement such as a gateway.
  await form('newInvoiceModal', 'New invoice');
  assert.equal((await use('click', { locator: 'Save' })).ok, true);
  assert.deepEqual(sent, ['POST /api/newInvoiceModal']);
});

test('a yes for one row of a list is none for the next', async () => {
  // Both captions read "Approve", so only the aria-label tells the rows apart, and the question
  // shows that label.
  const row = (name: string) =>
    `<li><button id="${name}" aria-label="Approve ${name}" onclick="fetch('/api/${name}', { method: 'POST' }).catch(() => {})">Approve</button></li>`;
  await show(
    `<section class="content-section" id="trips"><h1 class="content-title">Trips</h1><ul>${row('Rome')}${row('Oslo')}</ul></section>`,
  );
  const question = page.locator('#assistantWriteModal');
  const toRome = use('click', { locator: 'Rome' });
  await question.getByText('Approve Rome').waitFor();
  await question.getByRole('button', { name: 'Allow for this question' }).click();
  await toRome;
  // The second click on Rome is awaited directly: the yes still holds, and no question comes up.
  await use('click', { locator: 'Rome' });
  const toOslo = use('click', { locator: 'Oslo' });
  await question.getByRole('button', { name: 'No', exact: true }).click();
  await toOslo;
  assert.deepEqual(sent, ['POST /api/Rome', 'POST /api/Rome']);
});

test("a write is the assistant's until the page is at rest and the user goes on by themselves", async () => {
  await show(
    `<section class="content-section" id="trips"><h1 class="content-title">Trips</h1><button id="go">Go</button><button id="mine">Mine</button></section>`,
  );
  await page.evaluate(() => {
    const send = (path: string) => fetch(path, { method: 'POST' }).catch((error) => (document.title = error.name));
    // The write follows a slow read, so it starts well after the click itself is over.
    document.getElementById('go')!.addEventListener('click', async () => {
      await fetch('/api/slow');
      await send('/api/trips');
    });
    document.getElementById('mine')!.addEventListener('click', () => send('/api/mine'));
    Object.assign(window, { send });
  });
  held = [];
  const clicked = use('click', { locator: 'Go' });
  // Waits until the read has reached the route, so that the user's click below falls in the middle
  // of the assistant's work.
  while (held.length === 0) await new Promise((resolve) => setTimeout(resolve, 5));
  // What the user does meanwhile makes the slow save none of theirs.
  await page.locator('h1').click();
  const [slow] = held;
  // Set back to null before the answer goes out, so that later requests are not held as well.
  held = null;
  await slow!.fulfill({ json: {} });
  const question = page.locator('#assistantWriteModal');
  await question.getByText('Go', { exact: true }).waitFor();
  await question.getByRole('button', { name: 'No', exact: true }).click();
  assert.match((await clicked).error, /did not allow/);
  // The refused fetch fails with an AbortError, which the page's send function has put into the
  // title.
  assert.equal(await page.title(), 'AbortError');

  // What a timer of the screen sends later belongs to the same click.
  await page.evaluate(() => (window as any).send('/api/late'));
  // The late write was not sent either, so the list still holds the read alone.
  assert.deepEqual(sent, ['GET /api/slow']);
  // With the page at rest, a click by the user on another control makes the next write their own,
  // and it goes out without a question.
  await page.locator('#mine').click();
  while (sent.length < 2) await new Promise((resolve) => setTimeout(resolve, 5));
  assert.deepEqual(sent, ['GET /api/slow', 'POST /api/mine']);
});

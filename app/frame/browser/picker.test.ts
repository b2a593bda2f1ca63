/*
 * Drives the account and customer pickers in a browser page by keyboard, mouse and script, and
 * compares the open list, the text field and the select behind it. One page serves all the tests:
 * its script puts the lists and functions on `window`, because callbacks given to `page.evaluate`
 * run in the page and can't reach this module's variables. The form, the account list and the
 * recorded changes are set up anew before each test. The company, the customer list, the mounted
 * modal and the added routes are not, so a test may meet what an earlier one left.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

/**
 * The ids, the account numbers and the order of the rows disagree on purpose of the checks below:
 * 6000 is filled in after 6110, and 4000 after both. The modal stands apart from the markup that
 * each test replaces. The listener on the document records a change only if it bubbles up from its
 * field.
 */
const page = await openComponent(`
  import { html } from './app/frame/browser/draw.ts';
  import { complainAbout, fillForm } from './app/frame/browser/form.ts';
  import { accountList, customerList } from './app/frame/browser/lists.ts';
  import { mountModal, openModal, saveModal } from './app/frame/browser/modal.ts';
  import { accountPicker, customerPicker, optionsOf } from './app/frame/browser/picker.ts';
  import { setCompany } from './app/frame/browser/state.ts';

  const account = (id, number, name, type, parent = null) =>
    ({ id, account_number: number, account_name: name, account_type: type, parent_account_id: parent, is_active: true });

  Object.assign(window, { accountList, customerList, optionsOf, setCompany, accountPicker, customerPicker, complainAbout });
  window.fillAccounts = () => accountList.replace([
    account(1, '1000', 'Checking', 'Bank'),
    account(2, '6100', 'Office Supplies', 'Expense'),
    account(3, '6110', 'Payoff', 'Expense', 2),
    account(4, '6000', 'Back Office', 'Expense'),
    account(5, '4000', 'Sales', 'Income'),
    account(6, '6200', 'Office', 'Expense'),
  ]);
  const rent = mountModal({
    id: 'rentModal',
    title: 'Rent',
    body: html\`<label for="payer">Paid from</label><select id="payer" name="account_id"></select>\`,
    onOpen: (record) => fillForm(rent.querySelector('form'), { account_id: null, ...record }),
    save: () => {},
  });
  accountPicker(rent.querySelector('select'), { remembers: 'rent', where: (each) => each.account_type !== 'Income' });
  Object.assign(window, { openModal, saveModal });
  window.changes = [];
  document.addEventListener('change', (event) => window.changes.push(event.target.id + '=' + event.target.value));
`);
// Every API request fails from here on unless a test adds a route of its own, so the lists hold
// what the tests put into them. The pickers swallow the failed load.
await page.route('/api/**', (route) => route.fulfill({ status: 500, json: { error: 'No server here' } }));

/**
 * A locator looks its element up again at each use, so this one stays valid when the form is
 * replaced.
 */
const field = page.getByRole('combobox', { name: 'Account' });
/**
 * One locator for all three kinds of line keeps them in the order in which they stand on the page.
 */
const listed = () => page.locator('.cs-list').locator('.cs-list-group, .cs-list-item, .cs-list-more').allInnerTexts();
const chosen = () => page.evaluate(() => (document.getElementById('account') as HTMLSelectElement).value);
/**
 * `splice(0)` hands over the record and empties it, so each call answers only the changes since
 * the call before.
 */
const changes = () => page.evaluate(() => (window as any).changes.splice(0));

beforeEach(async () => {
  await page.evaluate(() => {
    const { fillAccounts, accountPicker } = window as any;
    // New markup means a new select element. Pickers are kept by element, so each test gets a
    // fresh one instead of the picker of the test before.
    document.querySelector('main')!.innerHTML = `<form><label for="account">Account</label>
      <select id="account"><option value="__new">+ Add account</option></select>
      <input id="next"></form>`;
    fillAccounts();
    accountPicker(document.getElementById('account'));
  });
  await changes();
});

test('a picker lists parents before sub-accounts by type, and finds names by how they begin', async () => {
  // Without `exact` the text would also match "+ Add account", and the click needs a single
  // target.
  await page.getByText('Account', { exact: true }).click();
  assert.deepEqual(await listed(), [
    'Bank',
    '1000 - Checking',
    'Income',
    '4000 - Sales',
    'Expense',
    '6000 - Back Office',
    '6100 - Office Supplies',
    '6110 - Payoff',
    '6200 - Office',
    '+ Add account',
  ]);
  // Names that begin with the text come first, then a later word that does (Back Office), then a
  // match inside a word (Payoff). The type moves from a heading into each row, and the command
  // stays last.
  await field.fill('off');
  assert.deepEqual(await listed(), [
    '6100 - Office Supplies\nExpense',
    '6200 - Office\nExpense',
    '6000 - Back Office\nExpense',
    '6110 - Payoff\nExpense',
    '+ Add account',
  ]);
  // Both 6100 and 6200 begin with "office", and 6100 has the lower number, so only the exact match
  // can put 6200 first.
  await field.fill('office');
  assert.equal((await listed())[0], '6200 - Office\nExpense', 'a name typed in full means itself');
});

test('the keyboard alone chooses, goes around the ends, changes its mind and clears', async () => {
  await field.focus();
  // "sup" begins the second word of Office Supplies, which has id 2. Tab has to do two things:
  // choose the row and still move the focus on.
  await page.keyboard.type('sup');
  await page.keyboard.press('Tab');
  assert.equal(await chosen(), '2');
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'next');

  await page.keyboard.press('Shift+Tab');
  assert.equal(await page.locator('.cs-list .active').innerText(), '6100 - Office Supplies');
  // From Office Supplies the arrow passes Payoff, Office and "+ Add account"; the fourth press
  // goes around the end to Checking, the first row. Headings are not stops.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  assert.equal(await field.inputValue(), '1000 - Checking');

  await page.keyboard.type('nothing like it');
  await page.keyboard.press('Escape');
  assert.equal(await field.inputValue(), '1000 - Checking');

  await field.fill('');
  await page.keyboard.press('Tab');
  // The select is polled because it need not be empty yet when the key press returns.
  await page.waitForFunction(() => (document.getElementById('account') as HTMLSelectElement).value === '');
  // Three entries for four actions: the text given up with Escape must not be reported as a
  // change.
  assert.deepEqual(await changes(), ['account=2', 'account=1', 'account=']);

  // What isn't on file is not dropped but offered to the form, which can add it.
  await field.fill('Flour');
  await page.keyboard.press('Tab');
  assert.deepEqual(await changes(), ['account=__new']);
});

test('the select holds the empty and the chosen option, whoever sets it', async () => {
  const state = () =>
    page.evaluate(() => {
      const select = document.getElementById('account') as HTMLSelectElement;
      return [[...select.options].map((option) => option.text), (select.nextSibling as HTMLInputElement).value];
    });
  // Sets the value from script, without focus or event. A select ignores a value it has no option
  // for, so the picker must add the option just before the value is set.
  const set = (value: string) =>
    page.evaluate((id) => {
      (document.getElementById('account') as HTMLSelectElement).value = id;
    }, value);
  const empty = 'Select Account...';
  await set('5');
  assert.deepEqual(await state(), [[empty, '+ Add account', '4000 - Sales'], '4000 - Sales']);
  // The option held for 5 has to go when 1 takes its place; otherwise the select would grow with
  // each value.
  await set('1');
  assert.deepEqual(await state(), [[empty, '+ Add account', '1000 - Checking'], '1000 - Checking']);
  // The reset event fires before the controls get their values back, so the text can follow only
  // afterwards. No option is selected by default, hence the select falls back to the first, empty
  // one.
  await page.evaluate(() => document.querySelector('form')!.reset());
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('.cs-combo')!.value === '');
  assert.equal(await chosen(), '');

  // A stored account that is not offered any more must survive the next save.
  await set('77');
  // No account has id 77, but a value made of digits only is taken for a stored id and gets an
  // option even so.
  assert.equal(await chosen(), '77');
  await page.evaluate(() => (window as any).setCompany({ id: 2, name: 'Other books' }));
  assert.equal(await chosen(), '', "an id of the company before means nothing in the next one's books");
});

test('a required choice stops the form at the field that can be seen, until it is made', async () => {
  const submitted = () =>
    page.evaluate(() => {
      const form = document.querySelector('form')!;
      document.querySelector('select')!.required = true;
      let isSent = false;
      form.addEventListener('submit', (event) => {
        event.preventDefault();
        isSent = true;
      });
      // Unlike `submit()`, `requestSubmit()` validates first and fires the event only for a valid
      // form. All of it happens before the call returns, so the flag is final on the next line.
      form.requestSubmit();
      return isSent;
    });
  assert.equal(await submitted(), false);
  assert.equal(await field.evaluate((input) => input === document.activeElement), true);
  // No click on the field is needed: the refused submit has moved the focus there, and that opened
  // the list.
  await page.locator('.cs-list-item', { hasText: 'Sales' }).click();
  assert.equal(await submitted(), true);
});

test('a complaint at a picker ends when another field settles it', async () => {
  const complaint = () =>
    page.evaluate(() => document.querySelector<HTMLInputElement>('#account + input')!.validationMessage);
  await page.evaluate(() => (window as any).complainAbout(document.getElementById('account'), 'Choose two accounts'));
  assert.equal(await complaint(), 'Choose two accounts');
  await page.evaluate(() => document.getElementById('next')!.dispatchEvent(new Event('change', { bubbles: true })));
  assert.equal(await complaint(), '');
});

test('a value that was set before the list arrived gets its name when it does', async () => {
  await page.evaluate(() => {
    const { accountList } = window as any;
    accountList.replace([]);
    // With the list empty, id 4 gets an option labelled "Loading…". When the list changes, the
    // picker drops that option and sets the same value again, which now finds the name.
    (document.getElementById('account') as HTMLSelectElement).value = '4';
  });
  assert.equal(await chosen(), '4');
  await page.evaluate(() => (window as any).fillAccounts());
  assert.equal(await field.inputValue(), '6000 - Back Office');
});

test('a long list draws a part of itself and says how much more there is', async () => {
  await page.evaluate(() => {
    const { customerList, customerPicker } = window as any;
    const names = Array.from({ length: 10_000 }, (_, id) => ({ id: id + 1, customer_name: `Customer ${id + 1}` }));
    customerList.replace(names);
    document.querySelector('main')!.innerHTML = '<select id="customer" aria-label="Customer"></select>';
    customerPicker(document.getElementById('customer'));
    (document.getElementById('customer') as HTMLSelectElement).value = '5000';
  });
  const customer = page.getByRole('combobox', { name: 'Customer' });
  await customer.focus();
  assert.equal(await page.locator('.cs-list .active').innerText(), 'Customer 5000');
  // This matches Customer 99, the ten from 990 to 999 and the hundred from 9900 to 9999: 111 in
  // all, of which 100 are drawn and 11 only counted.
  await customer.fill('customer 99');
  assert.equal(await page.locator('.cs-list-item').count(), 100);
  assert.equal(await page.locator('.cs-list-more').innerText(), '11 more, type to find them');
  // From the first row the arrow goes around to the last match, which is not among the 100 drawn
  // so far.
  await page.keyboard.press('ArrowUp');
  assert.equal(
    await page.locator('.cs-list .active').innerText(),
    'Customer 9999',
    'the highlight reaches all of them',
  );
});

test('a bare select gets the whole list while it has the focus', async () => {
  await page.evaluate(() => {
    const { accountPicker } = window as any;
    document.querySelector('main')!.innerHTML = '<select id="bare" aria-label="Bare"></select>';
    // With `combo: false` no text field is put in front, so the select itself must offer the list.
    accountPicker(document.getElementById('bare'), { combo: false, where: (row: any) => row.account_type !== 'Bank' });
  });
  const bare = page.locator('#bare');
  assert.equal(await bare.locator('option').count(), 1);
  await page.evaluate(() => (window as any).accountList.replace([]));
  await bare.focus();
  // It also gets what arrives only then.
  await page.evaluate(() => (window as any).fillAccounts());
  assert.deepEqual(await bare.locator('optgroup').evaluateAll((groups) => groups.map((group: any) => group.label)), [
    'Income',
    'Expense',
  ]);
  await bare.selectOption({ label: '4000 - Sales' });
  // Leaving the select removes the groups along with the chosen option in them. Setting the value
  // again then brings back a single option for id 5.
  await bare.blur();
  assert.deepEqual(await bare.locator('option').allInnerTexts(), ['Select Account...', '4000 - Sales']);
  assert.equal(await bare.inputValue(), '5');
});

test('the list stands below its field at every zoom of the page', async () => {
  for (const zoom of ['1', '1.5']) {
    await page.evaluate((factor) => {
      document.body.style.zoom = factor;
    }, zoom);
    await field.click();
    const [above, list] = [await field.boundingBox(), await page.locator('.cs-list').boundingBox()];
    // From the lower edge of the field to the upper edge of the list: above zero means that the
    // list doesn't cover the field.
    const gap = list!.y - above!.y - above!.height;
    assert.ok(gap > 0 && gap < 5, `${gap} pixels at zoom ${zoom}`);
    await field.press('Escape');
    await field.blur();
  }
  // The zoom sits on the body, which the setup before each test doesn't replace, so it would reach
  // the tests that follow.
  await page.evaluate(() => document.body.style.removeProperty('zoom'));
});

test('an open list says that it is loading, and offers to add the first record once it is known to be empty', async () => {
  let answer = () => {};
  const isAsked = new Promise<void>((resolve) => {
    // The route added last is asked first, so customers are answered here while other requests
    // still fail. The handler sets `answer` in the same run that resolves `isAsked`; calling
    // `answer` before `isAsked` is awaited would do nothing and leave the request hanging.
    void page.route('/api/customers**', async (route) => {
      resolve();
      await new Promise<void>((allow) => {
        answer = allow;
      });
      await route.fulfill({ json: [] });
    });
  });
  await page.evaluate(() => {
    const { setCompany, customerPicker } = window as any;
    setCompany({ id: 7, name: 'New firm' });
    document.querySelector('main')!.innerHTML = `<label for="customer">Customer</label>
      <select id="customer"><option value="__new">+ Add customer</option></select>`;
    // With `waits` nothing is requested until the field is looked into, so the request belongs to
    // the focus below.
    customerPicker(document.getElementById('customer'), { waits: true });
  });
  await page.getByRole('combobox', { name: 'Customer' }).focus();
  await isAsked;
  // The command to add a customer is held back too: until the list is there, nobody knows whether
  // a name is new.
  assert.equal(await page.locator('.cs-list').innerText(), 'Loading…');
  answer();
  await page.locator('.cs-list').getByText('+ Add customer').waitFor();
});

/**
 * Builds the body of a test for one key. Each use needs a company id of its own, so that the
 * customers have to be loaded again.
 */
const typesAhead = (companyId: number, key: 'Tab' | 'Enter') => async () => {
  let answer = () => {};
  const isAsked = new Promise<void>((resolve) => {
    void page.route('/api/customers**', async (route) => {
      resolve();
      await new Promise<void>((allow) => {
        answer = allow;
      });
      await route.fulfill({ json: [{ id: 31, customer_name: 'Harbour Hotel' }] });
    });
  });
  await page.evaluate((id) => {
    const { setCompany, customerPicker } = window as any;
    setCompany({ id, name: 'Quick firm' });
    document.querySelector('main')!.innerHTML = `<form><label for="customer">Customer</label>
      <select id="customer"></select><input id="next"></form>`;
    customerPicker(document.getElementById('customer'), { waits: true });
  }, companyId);
  const field = page.getByRole('combobox', { name: 'Customer' });
  await field.focus();
  await isAsked;
  await field.pressSequentially('harb');
  await field.press(key);
  const isComplete = () => page.evaluate(() => document.querySelector('form')!.checkValidity());
  // The select isn't required here; it is the typed but still unsettled name that keeps the form
  // from being valid.
  assert.equal(await isComplete(), false, 'not saved without the customer');
  answer();
  await page.waitForFunction(() => (document.getElementById('customer') as HTMLSelectElement).value === '31');
  assert.deepEqual([await field.inputValue(), await isComplete()], ['Harbour Hotel', true]);
  const isElsewhere = await page.evaluate(() => document.activeElement?.id === 'next');
  // The late choice must not move the focus: after Tab it stays in the next field, after Enter it
  // isn't there.
  assert.equal(isElsewhere, key === 'Tab', 'the focus is where the user has left it');
};
test('who types a name and goes on before the list is there has chosen it', typesAhead(8, 'Tab'));
test('who types a name and confirms it before the list is there has chosen it', typesAhead(9, 'Enter'));

test('a form begins with the account of its last record, and keeps a stored one that is no longer offered', async () => {
  const payer = page.locator('#payer');
  // Without a record, `account_id` stays null as for a new entry; a given record overrides it.
  // Answers the id in the select and the text the user sees.
  const open = async (record?: object) => {
    await page.evaluate((given) => (window as any).openModal('rentModal', given), record);
    return [await payer.inputValue(), await page.getByRole('combobox', { name: 'Paid from' }).inputValue()];
  };
  const save = () => page.evaluate(() => (window as any).saveModal('rentModal'));
  assert.deepEqual(await open(), ['', '']);
  await payer.evaluate((select: HTMLSelectElement) => {
    select.value = '4';
  });
  await save();
  assert.deepEqual(await open(), ['4', '6000 - Back Office']);
  await save();
  // The record's own account wins over the remembered 4. The list doesn't know 77, so the name has
  // to come from the record.
  assert.deepEqual(await open({ account_id: 77, account_name: 'Old bank' }), ['77', 'Old bank']);
  await page.getByRole('combobox', { name: 'Paid from' }).click();
  assert.equal((await listed()).includes('Old bank'), true);
  await page.keyboard.press('Escape');
  await save();
  // For an account that the list knows, its label there is shown and not the record's bare name.
  // The option of the record before must be gone by then.
  assert.deepEqual(await open({ account_id: 1, account_name: 'Checking' }), ['1', '1000 - Checking']);
  assert.equal(await payer.locator('option', { hasText: 'Old bank' }).count(), 0);
});

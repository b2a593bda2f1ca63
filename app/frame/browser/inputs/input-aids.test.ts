import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

const page = await openComponent(`
  import { checkAmounts } from './app/frame/browser/inputs/amount-field.ts';
  import { startInputAids } from './app/frame/browser/inputs/input-aids.ts';
  import { setCompanyId } from './app/frame/browser/state.ts';
  startInputAids();
  Object.assign(window, { checkAmounts, setCompanyId, changes: [] });
  document.addEventListener('change', (event) => window.changes.push(event.target.value));
`);

const show = (markup: string) =>
  page.evaluate((html) => {
    document.querySelector('main')!.innerHTML = html;
  }, markup);
const changes = () => page.evaluate(() => (window as any).changes.splice(0));

beforeEach(changes);

test('letters find an option by its beginning, then by the beginning of a word, then anywhere', async () => {
  await show(`<select aria-label="Account"><option value="">None</option>
    <option>4000 - Service Fees</option><option>6400 - Rent</option><option disabled>Rest</option>
    <option>Advertising</option><option>Audit</option><option>5100 - Travel</option><option>1500 - Vehicles</option>
  </select>`);
  const select = page.getByLabel('Account');
  // Letters belong together for a second, which a busy machine may need for one of them.
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
  await select.focus();
  await page.keyboard.type('rx');
  assert.deepEqual(await changes(), ['6400 - Rent']);
  await page.keyboard.press('Backspace');
  await page.keyboard.type('e');
  assert.equal(await select.inputValue(), '6400 - Rent', 'without the letter that failed the search goes on');

  await page.evaluate(() => document.querySelector('select')!.blur());
  await page.clock.runFor(1100);
  await select.focus();
  await page.keyboard.type('aaa');
  assert.deepEqual(await changes(), ['Advertising', 'Audit', 'Advertising'], 'one letter again and again steps on');
  await page.clock.runFor(1100);
  await page.keyboard.type('v');
  assert.deepEqual(await changes(), ['1500 - Vehicles']);
  await page.clock.resume();
});

test('an amount field works out what was typed, and text that it cannot read stops the save', async () => {
  await show('<form><input class="amount-field" aria-label="Amount"><input aria-label="Memo"></form>');
  const amount = page.getByLabel('Amount');
  const leaveWith = async (text: string) => {
    await amount.fill(text);
    await page.getByLabel('Memo').focus();
    return amount.inputValue();
  };
  const mayBeSaved = () => page.evaluate(() => (window as any).checkAmounts(document.forms[0]));
  assert.equal(await leaveWith('$1,200 / 12 + 0.005'), '100.01');
  assert.equal(await mayBeSaved(), true);
  assert.equal(await leaveWith('12 apples'), '12 apples');
  assert.equal(await amount.getAttribute('aria-invalid'), 'true');
  assert.equal(await mayBeSaved(), false);
  assert.equal(
    await page
      .getByRole('alert')
      .innerText()
      .then((text) => text.includes('"12 apples"')),
    true,
  );
  assert.equal(await leaveWith(''), '');
  assert.equal(await mayBeSaved(), true);
});

test('quantities keep up to four decimals and prices show two at least, also when Enter saves', async () => {
  await show(`<form><input class="figure-field" aria-label="Quantity"><input class="figure-field price-field" aria-label="Price">
    <input aria-label="Memo"></form>`);
  const [quantity, price] = [page.getByLabel('Quantity'), page.getByLabel('Price')];
  const values = () => Promise.all([quantity.inputValue(), price.inputValue()]);
  const mayBeSaved = () => page.evaluate(() => (window as any).checkAmounts(document.forms[0]));
  await quantity.fill('1/8 + 2');
  await price.fill('1,200*3');
  assert.equal(await mayBeSaved(), true);
  assert.deepEqual(await values(), ['2.125', '3600.00']);
  await price.fill('0.3350');
  await page.getByLabel('Memo').focus();
  assert.deepEqual(await values(), ['2.125', '0.335']);
  await quantity.fill('a few');
  assert.equal(await mayBeSaved(), false);
});

test('what is typed after a click replaces a figure, and goes into it after the next one', async () => {
  await show('<input class="figure-field" value="1" aria-label="Quantity">');
  const quantity = page.getByLabel('Quantity');
  await quantity.click();
  await page.keyboard.type('60');
  assert.equal(await quantity.inputValue(), '60');
  await quantity.click({ position: { x: 2, y: 8 } });
  await page.keyboard.type('2');
  assert.equal(await quantity.inputValue(), '260');
});

test('suggestions complete the name, keep its id in step with the text, and offer what is not on file', async () => {
  await show('<input aria-label="Payee" id="payee"><div id="payees"></div><input aria-label="Memo">');
  await page.evaluate(() => {
    const { SmartAutocomplete } = window as any;
    SmartAutocomplete.attach(document.getElementById('payee'), document.getElementById('payees'), {
      items: ['Rent & Co', 'Rental <Cars>', 'Waterworks', 'Rent'].map((name, index) => ({ name, id: index + 1 })),
      label: (item: any) => item.name,
      id: (item: any) => item.id,
      warnInvalid: true,
      isExactMatch: (text: string) => text === 'Waterworks',
      addNew: { onClick: (typed: string) => Object.assign(window, { added: typed }) },
    });
  });
  const payee = page.getByLabel('Payee');
  const state = () => payee.evaluate((input: HTMLInputElement) => [input.value, input.dataset.id]);
  await payee.focus();
  await page.keyboard.type('ren');
  assert.deepEqual(await state(), ['rent & Co', '']);
  await page.keyboard.press('Backspace');
  assert.deepEqual(await state(), ['ren', ''], 'only the completion goes');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Tab');
  assert.deepEqual(await state(), ['Rental <Cars>', '2']);
  assert.equal(await payee.evaluate((input) => input === document.activeElement), true);

  await page.keyboard.press('End');
  await page.keyboard.type('x');
  assert.deepEqual(await state(), ['Rental <Cars>x', ''], 'another text is another payee');
  await page.getByText('+ Add "Rental <Cars>x"').click();
  assert.equal(await page.evaluate(() => (window as any).added), 'Rental <Cars>x');

  // The pointer still rests where the list was.
  await payee.fill('nobody');
  await page.keyboard.press('Tab');
  await page.waitForSelector('#payee.invalid-entry');
  await payee.fill('waterworks');
  await page.keyboard.press('Enter');
  assert.deepEqual(await state(), ['Waterworks', '3'], 'a name typed in full counts as picked');
  await payee.fill('');
  await page.keyboard.type('rent');
  await page.keyboard.press('Enter');
  assert.deepEqual(await state(), ['Rent', '4'], 'also when longer names begin with it');
});

test('each company remembers its own last accounts, and what a form holds already wins', async () => {
  await show('<select id="from"><option value=""></option><option value="5">Checking</option></select>');
  await changes();
  const inCompany = (id: number, work: string) =>
    page.evaluate(
      ([companyId, code]) => {
        const { LastUsedAccounts, setCompanyId } = window as any;
        setCompanyId(companyId);
        return code === 'apply'
          ? LastUsedAccounts.applyToSelect('from', 'transfer')
          : LastUsedAccounts.remember('transfer', code);
      },
      [id, work] as const,
    );
  await inCompany(1, '5');
  await inCompany(1, 'undeposited');
  await inCompany(2, '9');
  assert.equal(await inCompany(2, 'apply'), false, 'an account that is not offered');
  assert.equal(await inCompany(1, 'apply'), true);
  assert.equal(await inCompany(1, 'apply'), false);
  assert.deepEqual(await changes(), ['5']);
});

test('a help tip opens as text, without opening the row around it, and Escape closes it', async () => {
  await show(
    '<table><tr id="row"><td>Fund <span data-help-tip="own"></span><span data-help-tip="x"></span></td></tr></table>',
  );
  await page.evaluate(() => {
    const { HELP_TIPS, activateHelpTips } = window as any;
    HELP_TIPS.own = { title: 'Own', body: 'a < b' };
    document.getElementById('row')!.addEventListener('click', () => Object.assign(window, { rowOpened: true }));
    activateHelpTips();
    activateHelpTips();
  });
  await page.getByRole('button', { name: 'What is this?' }).press('Enter');
  assert.equal(await page.locator('#helpTipPopover p').innerText(), 'a < b');
  await page.locator('#helpTipPopover').click();
  await page.keyboard.press('a');
  assert.equal(await page.locator('#helpTipPopover').count(), 1);
  await page.keyboard.press('Escape');
  assert.equal(await page.locator('#helpTipPopover').count(), 0);
  await page.getByRole('button', { name: 'What is this?' }).click();
  assert.equal(await page.evaluate(() => (window as any).rowOpened), undefined);
});

test('the year of a date ends with its fourth digit', async () => {
  await show('<input type="date" aria-label="From"><input type="date" aria-label="To" max="2027-12-31">');
  await page.getByLabel('From').focus();
  await page.keyboard.type('020120275');
  assert.match(await page.getByLabel('From').inputValue(), /^\d{4}-02-01$/);
  await page.getByLabel('To').focus();
  assert.equal(await page.getByLabel('To').getAttribute('max'), '2027-12-31');
});

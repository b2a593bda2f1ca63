/*
 * Drives two line tables in a real page by keyboard and mouse, then checks which lines stand
 * there, what `read` returns and whether the form is valid. The page script builds both tables
 * once and puts `lines` and the running `total` on `window`, where the helpers reach them. The
 * tests share that page and its focus, so they have to run one after another. `#lines` is emptied
 * before each of them, while `#parts` keeps its state and serves one test alone.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

/**
 * Backslashes leave the inner templates to the page's script. In `find`, the line itself is among
 * those subtracted, which is harmless because its amount is empty there and counts as 0.
 */
const page = await openComponent(`
  import { draw, html } from './app/frame/browser/draw.ts';
  import { ComboSelect } from './app/frame/browser/inputs/combo-select.ts';
  import { suggestAmounts } from './app/frame/browser/inputs/suggested-amount.ts';
  import { LineTable, lineSheet } from './app/frame/browser/line-table.ts';

  const items = Array.from({ length: 500 }, (_, index) => index + 1);
  draw(document.querySelector('main'), html\`<form>
    \${lineSheet('lines', html\`<th>Item</th><th>Text</th><th>Price</th>\`)}</form><button>Next</button>\`);
  const lines = new LineTable({
    container: document.getElementById('lines'),
    cells: () => html\`<td><select name="item" aria-label="Item"><option value=""></option>
        <option value="1">Rent</option><option value="2">Repair</option></select></td>
      <td><input class="form-input" name="text" aria-label="Text" required></td>
      <td><input class="form-input" name="price" aria-label="Price" value="0.00"></td>\`,
    wire: (line) => ComboSelect.attach(line.querySelector('select')),
    onChange() {
      const prices = lines.lines().map((line) => Number(line.querySelector('[name=price]').value));
      window.total = prices.reduce((sum, price) => sum + price, 0);
    },
  });

  // As on a check of 100.00: its parts come by Tab, and an empty one offers what is left.
  draw(document.querySelector('main').appendChild(document.createElement('div')),
    html\`\${lineSheet('parts', html\`<th>Account</th><th>Amount</th><th>Memo</th>\`)}<button>After</button>\`);
  const partOf = (line, name) => line.querySelector('[name=' + name + ']');
  const isChosen = (line) => partOf(line, 'account').value !== '';
  const parts = new LineTable({
    container: document.getElementById('parts'),
    growsByTab: true,
    isFilled: isChosen,
    cells: () => html\`<td><select name="account" aria-label="Account"><option value=""></option><option value="1">Rent</option></select></td>
      <td><input name="amount" aria-label="Amount"></td><td><input name="memo" aria-label="Memo"></td>\`,
    wire: (line) => ComboSelect.attach(line.querySelector('select')),
  });
  suggestAmounts(parts, {
    hint: 'Amount still to allocate — type to change',
    mark: 'lgSuggested',
    className: 'lg-suggested',
    keeps: isChosen,
    find(line) {
      if (isChosen(line) || partOf(line, 'amount').value !== '') return null;
      const others = parts.lines().map((other) => Number(partOf(other, 'amount').value) * 100);
      return { field: partOf(line, 'amount'), cents: others.reduce((left, cents) => left - cents, 10000) };
    },
  });
  parts.append();
  Object.assign(window, { lines });
`);
const { keyboard } = page;
const rows = page.locator('#lines tr');
const fill = (records: object[]) => page.evaluate((records) => (window as any).lines.fill(records), records);
const read = () => page.evaluate(() => (window as any).lines.read());
/**
 * Asks the form around `#lines`. Text is required in a line, except while the line waits.
 */
const isComplete = () => page.evaluate(() => document.forms[0]!.checkValidity());
const texts = async () => (await read()).map((line: { text: string }) => line.text);
/**
 * The ids are 7, 8 and 9. None may be 0, since the table remembers a record only when its `id` is
 * truthy.
 */
const stored = ['one', 'two', 'three'].map((text, index) => ({ id: index + 7, item: '1', text, price: '5' }));

beforeEach(() => fill([]));

test('a blank line waits below the last one, for the user alone, and is no part of what is saved', async () => {
  assert.deepEqual([await rows.count(), await isComplete()], [1, false], 'a form needs one line');
  await rows
    .first()
    .getByLabel('Text')
    .evaluate((field: HTMLInputElement) => {
      // An `input` event sent by script is not trusted, so the table recalculates but adds no
      // line, although this one now holds something.
      field.value = 'by the form';
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  assert.equal(await rows.count(), 1);
  await rows.first().getByRole('combobox').focus();
  await keyboard.type('rep');
  await keyboard.press('Enter');
  assert.equal(await rows.count(), 2, 'a pick is an edit too');
  await rows.first().getByLabel('Price').fill('12');
  assert.deepEqual([await rows.count(), await isComplete()], [2, true]);
  // 3 differs from the markup's 0.00, so the second line stops waiting: its empty Text is required
  // again, and a third line appears below.
  await rows.nth(1).getByLabel('Price').fill('3');
  assert.deepEqual([await rows.count(), await isComplete()], [3, false], 'now it is a line like the others');
  // Back at its default, the line counts as empty. The third one stays, because edits add waiting
  // lines but don't take them away.
  await rows.nth(1).getByLabel('Price').fill('0.00');
  assert.deepEqual([await rows.count(), await isComplete()], [3, true], 'emptied, it waits again');
  assert.deepEqual(await read(), [{ id: undefined, item: '2', text: 'by the form', price: '12' }]);
});

test('stored lines keep their ids while they are moved, removed and edited by keyboard', async () => {
  await fill(stored);
  await page.evaluate(() => {
    document.forms[0]!.onchange = () => ((window as any).isToldOfChange = true);
  });
  // The old value is read before `Object.assign` overwrites it, so each call tells only of changes
  // since the previous one.
  const isFormTold = () =>
    page.evaluate(
      () => Object.assign(window, { wasTold: (window as any).isToldOfChange, isToldOfChange: false }).wasTold,
    );
  // "three" reaches the top with two moves, and the third finds no line above. The focus travels
  // along, so the typing lands in the same field before the line goes down one place.
  await rows.nth(2).getByLabel('Text').focus();
  await keyboard.press('Alt+ArrowUp');
  await keyboard.press('Alt+ArrowUp');
  await keyboard.press('Alt+ArrowUp');
  await keyboard.press('End');
  await keyboard.type('!');
  await keyboard.press('Alt+ArrowDown');
  assert.deepEqual(await texts(), ['one', 'three!', 'two']);
  assert.equal(await isFormTold(), true, 'a form whose lines were moved has something to save');
  await keyboard.press('Alt+Delete');
  assert.equal(await isFormTold(), true);
  // "three!" is gone: 5 + 5 + 0.00 of the blank line.
  assert.equal(await page.evaluate(() => (window as any).total), 10);
  await rows.nth(1).getByLabel('Text').focus();
  await keyboard.press('Alt+ArrowDown');
  assert.deepEqual(await read(), [stored[0], stored[1]], 'the blank line stays the last');
  // The third click removes the only line left, and `remove` appends a new one first.
  for (let line = 0; line < 3; line++) await rows.first().getByLabel('Remove line').click();
  assert.equal(await rows.count(), 1, 'there is always a line to write in');
});

test('a line is dragged by its number', async () => {
  await fill(stored);
  const middle = async (row: number) => {
    const { x, y, height } = (await rows.nth(row).locator('.line-number').boundingBox())!;
    return [x + 20, y + height / 2] as const;
  };
  await page.mouse.move(...(await middle(0)));
  await page.mouse.down();
  await page.mouse.move(...(await middle(1)));
  // Row 3 is the blank line, which `move` refuses to pass. The dragged line therefore ends right
  // above it.
  await page.mouse.move(...(await middle(3)), { steps: 3 });
  await page.mouse.up();
  // The button is up, so this movement must no longer drag anything.
  await page.mouse.move(...(await middle(0)));
  assert.deepEqual(await texts(), ['two', 'three', 'one']);
});

test('the parts of a check follow each other by Tab, and each offers what is left', async () => {
  const parts = page.locator('#parts tr');
  const amount = (part: number) => parts.nth(part).getByLabel('Amount').inputValue();
  await parts.first().getByLabel('Memo').focus();
  assert.equal(await amount(0), '100.00');
  // Memo is the last stop of the line, but without an account the line isn't filled. None is
  // added, and leaving it withdraws the offer.
  await keyboard.press('Tab');
  assert.deepEqual([await parts.count(), await amount(0)], [1, ''], 'without an account it is no part');
  await parts.first().getByRole('combobox').focus();
  await keyboard.type('rent');
  await keyboard.press('Tab');
  assert.equal(await amount(0), '100.00', 'the account accepts the amount');
  // Tab selects what the field holds, so 60 replaces 100.00.
  await keyboard.type('60');
  await keyboard.press('Tab');
  assert.equal(await parts.count(), 1, 'typing adds none');
  // This Tab leaves from Memo, so the new line is added before the focus moves on into it.
  await keyboard.press('Tab');
  assert.equal(
    await parts
      .nth(1)
      .getByRole('combobox')
      .evaluate((field) => field === document.activeElement),
    true,
  );
  // 10000 - 6000 = 4000 cents.
  assert.equal(await amount(1), '40.00');
  await page.getByRole('button', { name: 'After' }).focus();
  assert.equal(await amount(1), '');
});

import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { draw, html } from './app/frame/browser/draw.ts';
  import { ComboSelect } from './app/frame/browser/inputs/combo-select.ts';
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
  Object.assign(window, { lines });
`);
const { keyboard } = page;
const rows = page.locator('#lines tr');
const fill = (records: object[]) => page.evaluate((records) => (window as any).lines.fill(records), records);
const read = () => page.evaluate(() => (window as any).lines.read());
const isComplete = () => page.evaluate(() => document.forms[0]!.checkValidity());
const texts = async () => (await read()).map((line: { text: string }) => line.text);
const stored = ['one', 'two', 'three'].map((text, index) => ({ id: index + 7, item: '1', text, price: '5' }));

beforeEach(() => fill([]));

test('a blank line waits below the last one, for the user alone, and is no part of what is saved', async () => {
  assert.deepEqual([await rows.count(), await isComplete()], [1, false], 'a form needs one line');
  await rows
    .first()
    .getByLabel('Text')
    .evaluate((field: HTMLInputElement) => {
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
  await rows.nth(1).getByLabel('Price').fill('3');
  assert.deepEqual([await rows.count(), await isComplete()], [3, false], 'now it is a line like the others');
  await rows.nth(1).getByLabel('Price').fill('0.00');
  assert.deepEqual([await rows.count(), await isComplete()], [3, true], 'emptied, it waits again');
  assert.deepEqual(await read(), [{ id: undefined, item: '2', text: 'by the form', price: '12' }]);
});

test('stored lines keep their ids while they are moved, removed and edited by keyboard', async () => {
  await fill(stored);
  await rows.nth(2).getByLabel('Text').focus();
  await keyboard.press('Alt+ArrowUp');
  await keyboard.press('Alt+ArrowUp');
  await keyboard.press('Alt+ArrowUp');
  await keyboard.press('End');
  await keyboard.type('!');
  await keyboard.press('Alt+ArrowDown');
  assert.deepEqual(await texts(), ['one', 'three!', 'two']);
  await keyboard.press('Alt+Delete');
  assert.equal(await page.evaluate(() => (window as any).total), 10);
  await rows.nth(1).getByLabel('Text').focus();
  await keyboard.press('Alt+ArrowDown');
  assert.deepEqual(await read(), [stored[0], stored[1]], 'the blank line stays the last');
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
  await page.mouse.move(...(await middle(3)), { steps: 3 });
  await page.mouse.up();
  await page.mouse.move(...(await middle(0)));
  assert.deepEqual(await texts(), ['two', 'three', 'one']);
});

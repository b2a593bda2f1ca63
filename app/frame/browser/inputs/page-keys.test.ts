/*
 * Checks the page-wide keys and the wheel on a small form, by the values, the focus and the events
 * that they leave behind. The listeners are started once for all the tests, while the form and its
 * log are replaced before each one. The two functions put on `window` are there for code evaluated
 * inside the page.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

const page = await openComponent(`
  import { todayLocal } from './app/frame/browser/local-dates.ts';
  import { watchPageKeys, wireEnterKeyForForm } from './app/frame/browser/inputs/page-keys.ts';

  watchPageKeys();
  Object.assign(window, { todayLocal, wireEnterKeyForForm });
`);

const events = () => page.evaluate(() => (window as any).events.splice(0));

beforeEach(async () => {
  // The marks for a wired Enter key or wheel sit on the elements themselves, so new markup starts
  // unwired, while the listeners on the document stay.
  await page.evaluate(() => {
    const page = window as any;
    document.body.innerHTML = `
      <form id="form"><input id="name"><select id="terms"><option>Net 10</option><option>Net 30</option></select>
      <input id="date" type="date"><textarea id="notes"></textarea></form>`;
    page.events = [];
    for (const type of ['focusout', 'change'])
      document
        .getElementById('form')!
        .addEventListener(type, ({ target }) => page.events.push(`${type} ${(target as Element).id}`));
  });
});

test('T in a date field is today, and tells the form so', async () => {
  await page.locator('#date').focus();
  await page.keyboard.press('t');
  const today = await page.evaluate(() => (window as any).todayLocal());
  assert.equal(await page.locator('#date').inputValue(), today);
  // `fillToday` sends `input` too, but the log listens only for `focusout` and `change`.
  assert.deepEqual(await events(), ['change date']);
  await page.locator('#date').evaluate((field: HTMLInputElement) => {
    field.value = '2026-02-28';
    field.readOnly = true;
  });
  await page.keyboard.press('t');
  assert.equal(await page.locator('#date').inputValue(), '2026-02-28');
});

test('Tab passes a date as one field, and leads through the parts of one that is typed', async () => {
  const type = async (...keys: string[]) => {
    for (const key of keys) await (/^\d/.test(key) ? page.keyboard.type(key) : page.keyboard.press(key));
    return page.evaluate(() => document.activeElement?.id);
  };
  await page.locator('#date').fill('2026-03-04');
  await page.locator('#terms').focus();
  assert.equal(await type('Tab', 'Tab'), 'notes');
  assert.equal(await type('Shift+Tab', '12242025'), 'date');
  assert.equal(await page.locator('#date').inputValue(), '2025-12-24');
  // Typing ended in the year, so three steps back pass the day and the month before they reach the
  // list.
  assert.equal(await type('Shift+Tab', 'Shift+Tab', 'Shift+Tab'), 'terms');
  assert.equal(await type('Tab', '1', 'Tab', '2', 'Tab', '2024'), 'date');
  assert.equal(await page.locator('#date').inputValue(), '2024-01-02');
  assert.equal(await type('Tab', 'Shift+Tab', '12312024'), 'date');
  assert.equal(await page.locator('#date').inputValue(), '2024-12-31', 'It is typed anew from its first part');
});

test('the wheel moves a list one option at a time, and only the one with the focus', async () => {
  const terms = page.locator('#terms');
  await terms.hover();
  // The wheel handler is attached on `focusin`, which this list has not had yet.
  await page.mouse.wheel(0, 300);
  assert.equal(await terms.inputValue(), 'Net 10');
  await terms.focus();
  await page.mouse.wheel(0, 300);
  await page.waitForFunction(() => (document.getElementById('terms') as HTMLSelectElement).value === 'Net 30');
  // From index 1 the next would be 2, which equals the list's length, so the handler returns
  // before it sends a change.
  await page.mouse.wheel(0, 300);
  // There is no event to wait for when nothing happens; the pause gives a wrong second change time
  // to show up.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 50)));
  assert.deepEqual(await events(), ['change terms'], 'nothing changes behind the last option');
});

test('Enter saves a form without a button once, goes on from a list, and is left to suggestions', async () => {
  await page.evaluate(() => {
    const page = window as any;
    // The second call finds the form marked and returns; otherwise one Enter would log 'saved'
    // twice.
    for (let time = 0; time < 2; time += 1) page.wireEnterKeyForForm('form', () => page.events.push('saved'));
  });
  await page.locator('#name').press('Enter');
  assert.deepEqual(await events(), ['saved']);
  await page.locator('#terms').press('Enter');
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'date');
  await page.locator('#notes').press('Enter');
  assert.equal(await page.locator('#notes').inputValue(), '\n');
  await events();
  // The handler looks for visible suggestions under the field's parent, so the box has to go into
  // the form itself.
  await page.evaluate(() =>
    document
      .getElementById('form')!
      .insertAdjacentHTML('beforeend', '<div class="autocomplete-dropdown" style="top: 0">Ada</div>'),
  );
  await page.locator('#name').press('Enter');
  // Leaving the textarea logs events of its own, so only the absence of a save is checked.
  assert.ok(!(await events()).includes('saved'));
});

/*
 * Drives the input repairs in a browser page with key presses and clicks, and checks what a form
 * notices of them. One page serves all the tests, and its listeners are started once. Before each
 * test the form and its event log are made anew, so a test reads only its own events.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

const page = await openComponent(`
  import { startInputRepair } from './app/frame/browser/inputs/input-repair.ts';

  startInputRepair({ isDesktop: true });
`);

/**
 * Reading empties the log, so each call gives only what came since the one before.
 */
const events = () => page.evaluate(() => (window as any).events.splice(0));

beforeEach(async () => {
  await page.evaluate(() => {
    const page = window as any;
    document.body.innerHTML = `
      <form id="form"><input id="name"><textarea id="notes"></textarea></form>`;
    page.events = [];
    for (const type of ['focusout', 'change'])
      document
        .getElementById('form')!
        .addEventListener(type, ({ target }) => page.events.push(`${type} ${(target as Element).id}`));
  });
});

test('waking up the keyboard is no leaving of the field: caret, text and the later change stay as they were', async () => {
  await page.locator('#name').fill('');
  await events();
  await page.locator('#name').pressSequentially('ab');
  await page.keyboard.press('ArrowLeft');
  for (const letter of 'VWXYZ') await page.keyboard.press(`Shift+${letter}`);
  // `refocus` gives the focus back in an animation frame callback; by the second frame, callbacks
  // asked for before this line have run.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
  await page.keyboard.type('-');
  // The caret stood between 'a' and 'b' after the arrow key, so the five letters and the dash go
  // in there.
  assert.equal(await page.locator('#name').inputValue(), 'aVWXYZ-b');
  assert.deepEqual(await events(), []);
  await page.locator('#notes').focus();
  assert.deepEqual(await events(), ['change name', 'focusout name'], 'one change, when the user leaves');
});

test('a change that the repair used up is told when the user leaves without typing on', async () => {
  await page.locator('#name').focus();
  for (const letter of 'VWXYZ') await page.keyboard.press(`Shift+${letter}`);
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
  await page.locator('#notes').focus();
  assert.deepEqual((await events()).toSorted(), ['change name', 'focusout name']);
});

test('whoever goes back to the field before, faster than the page draws, stays there', async () => {
  await page.locator('#name').focus();
  // This listener bubbles, so it runs after `watchClickFocus` has seen on capture that the focus
  // reached the textarea. Without that early return, the next frame would find the focus back on
  // `name`, take the press for lost and move it to `notes`.
  await page.evaluate(() =>
    document.addEventListener('mouseup', () => document.getElementById('name')!.focus(), { once: true }),
  );
  await page.locator('#notes').click();
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'name');
});

test('a press that lands beside its field reaches it, but never one of another screen', async () => {
  const pressAt = async (screenOfField: string) => {
    await page.evaluate((screen) => {
      document.body.innerHTML = `
        <div class="modal" id="front" style="background: none"></div><section class="content-section" id="back"></section>`;
      document.getElementById(screen)!.innerHTML =
        '<input id="hidden" style="position: fixed; left: 10px; top: 10px; width: 100px; z-index: 1">';
      document
        .getElementById('front')!
        .insertAdjacentHTML(
          'beforeend',
          '<p id="cover" style="position: fixed; left: 0; top: 0; width: 200px; height: 60px; z-index: 2"></p>',
        );
    }, screenOfField);
    // The point lies over the field and over the cover, which is on top and belongs to the front
    // screen. A field in `front` shares that screen and gets the focus; one in `back` does not,
    // and `repairPress` returns.
    await page.mouse.click(50, 20);
    return page.evaluate(() => document.activeElement?.id);
  };
  assert.equal(await pressAt('front'), 'hidden');
  assert.notEqual(await pressAt('back'), 'hidden');
});

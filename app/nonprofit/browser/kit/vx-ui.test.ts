/*
 * Drives the kit of these screens in one browser page that the three tests share: its dialog, its
 * tabs and its PDF window. The script handed to the page puts the kit and a few helpers on
 * `window`, and each test reaches them through `page.evaluate`, then looks at what the page shows.
 * What one test changes in the page stays for the next, so the order in which they stand counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

/**
 * The save handler reads `window.refusal` at the moment of saving, so a test can switch between
 * refusal and success while the same dialog stays open.
 */
const page = await openComponent(`
  import { draw, html } from './app/frame/browser/draw.ts';
  import { watchDialogs } from './app/frame/browser/modal-stack.ts';
  import { vxUi } from './app/nonprofit/browser/kit/vx-ui.ts';

  watchDialogs();
  document.body.insertAdjacentHTML('beforeend', '<div class="screen"><div id="place"></div></div>');
  window.tabList = [{ key: 'one', label: 'One' }, { key: 'two', label: 'Two' }];
  draw(document.getElementById('place'), vxUi.tabs('ps', window.tabList, 'one'));
  window.vxUi = vxUi;
  window.saved = [];
  window.openForm = (name) => vxUi.openModal(name, html\`<input id="amount" required value="1,250.50">\`,
    html\`<button type="submit">Save</button>\`, false, () => {
      if (window.refusal) throw new Error(window.refusal);
      window.saved.push(vxUi.num('amount'));
    });
`);

test('a dialog is saved like any other, and takes the place of the one before', async () => {
  const title = page.locator('#vxModalHost .modal-title');
  await page.evaluate(() => (window as any).openForm('First'));
  // The second dialog opens while the first still stands. Its name holds markup on purpose: the
  // title has to come back letter for letter, as a single text.
  await page.evaluate(() => {
    Object.assign(window, { refusal: 'Not today' });
    return (window as any).openForm('<b>Ann & Bob</b>');
  });
  assert.deepEqual(await title.allTextContents(), ['<b>Ann & Bob</b>']);
  const save = page.locator('#vxModalHost [type=submit]');
  await save.click();
  await page.getByText('Not today').waitFor();
  await page.evaluate(() => Object.assign(window, { refusal: null }));
  await save.click();
  await page.locator('#vxModalHost').waitFor({ state: 'hidden' });
  // One entry proves two things: the refused attempt threw before it could push, and `num` read
  // the text 1,250.50 as the number 1250.5.
  assert.deepEqual(await page.evaluate(() => (window as any).saved), [1250.5]);
});

test('a tab that nobody knows hides every pane', async () => {
  const state = await page.evaluate(() => {
    const { vxUi, tabList } = window as any;
    const shown = () => [...document.querySelectorAll('.vx-pane:not(.hidden)')].map((pane) => pane.id);
    // Only ids leave the page, since an element can't be handed over as a plain value.
    const second = vxUi.activateTab('ps', tabList, 'two')?.id;
    const afterSecond = shown();
    return [second, afterSecond, vxUi.activateTab('ps', tabList, 'three'), shown()];
  });
  assert.deepEqual(state, ['psPane_two', ['psPane_two'], null, []]);
});

test('a PDF opens in its own window, or the server’s reason is told', async () => {
  // Keyed by the last part of the requested path. The second answer is no JSON, so it has no
  // sentence to show and the general one must appear.
  const answers: Record<string, [status: number, type: string, body: string]> = {
    refused: [403, 'application/json', '{"error":"Not yours"}'],
    broken: [500, 'text/html', '<h1>Oops</h1>'],
  };
  await page.route('**/papers/*', (route) => {
    const [status, contentType, body] = answers[route.request().url().split('/').at(-1)!]!;
    return route.fulfill({ status, contentType, body });
  });
  for (const [name, sentence] of [
    ['refused', 'Not yours'],
    ['broken', 'Failed to load PDF'],
  ]) {
    await page.evaluate((name) => (window as any).vxUi.openPdf(`/papers/${name}`), name);
    await page.locator('.notice', { hasText: sentence }).waitFor();
  }
  // A `window.open` that answers null is how a blocked pop-up looks to the caller. The replacement
  // stays in the page, so this step comes last.
  await page.evaluate(() => {
    window.open = () => null;
    return (window as any).vxUi.openPdf('/papers/refused');
  });
  await page.getByText('Pop-up blocked — allow pop-ups to view the PDF').waitFor();
});

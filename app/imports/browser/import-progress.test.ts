/*
 * Drives `ImportProgress` in a browser page through a finished import, a second one started right
 * after it, and a failure. The steps build on one another, as the overlay and its timer live on in
 * the page between the calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

test('the overlay of an import gives way to that of the next one, and goes by itself in the end', async () => {
  const page = await openComponent(`
    import { ImportProgress } from './app/imports/browser/import-progress.ts';
    Object.assign(window, { ImportProgress });`);
  const call = (operation: string, value?: unknown) =>
    page.evaluate(([name, argument]) => (window as any).ImportProgress[name as string](argument), [operation, value]);
  const shown = page.locator('#importProgressOverlay');

  await call('start');
  assert.match(await shown.innerText(), /^Importing…/);
  await call('finish', '84 accounts created');
  await call('start', { title: 'Importing sales reps…', indeterminate: true, label: 'Creating 3 sales reps…' });
  // Longer than the 900 ms after which `finish` removes the overlay. If `start` didn't cancel that
  // timer, the second overlay would be gone by now.
  await page.waitForTimeout(1_200);
  assert.equal(await shown.innerText(), 'Importing sales reps…\nCreating 3 sales reps…');
  assert.equal(await page.locator('#import-progress-styles').count(), 1);
  assert.equal(await page.locator('.ip-fill.ip-indeterminate').count(), 1);

  await call('fail', 'Failed: the file is empty');
  assert.match(await shown.innerText(), /Failed: the file is empty$/);
  await shown.waitFor({ state: 'detached' });
});

/*
 * Runs the appearance settings in a browser page that holds one small list table and checks them
 * through the custom properties and classes on the document's root. The single test goes from the
 * usual look over a preset to custom choices and then reloads, so each step builds on the state
 * the one before it left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

/**
 * Applying twice must still leave a single button, which the count in the test checks.
 */
const page = await openComponent(`
  import { applyAppearance } from './app/frame/browser/inputs/register-appearance.ts';
  document.querySelector('main').innerHTML = \`<table class="excel-register-table table">
    <thead><tr><th>Date</th><th>Amount</th></tr></thead><tbody><tr><td>2027-01-01</td><td>1.00</td></tr></tbody></table>\`;
  applyAppearance();
  applyAppearance();
  window.applyAppearance = applyAppearance;
`);

const look = () =>
  page.evaluate(() => {
    const { style, classList } = document.documentElement;
    const values = ['--reg-grid-a', '--reg-col-a', '--reg-row-h', '--reg-font'].map((name) =>
      style.getPropertyValue(name),
    );
    return [...values, ...[...classList].sort()].join(' ');
  });

test('the panel changes the grids at once, and the next start looks the same', async () => {
  const button = page.getByRole('button', { name: 'Adjust gridlines' });
  assert.equal(await button.count(), 1);
  // The usual grid strength 4 times 0.025 gives 0.100; the preset's 7 gives 0.175 further down.
  assert.equal(await look(), '0.100 0.000 32px 13px');
  await button.click();
  await page.getByRole('button', { name: 'Spreadsheet' }).click();
  assert.equal(await look(), '0.175 0.175 24px 13px');
  await page.getByRole('button', { name: 'Custom' }).click();
  await page.getByLabel('Lines between columns').uncheck();
  await page.getByLabel('Icons beside transaction types').uncheck();
  await page.getByRole('button', { name: 'Dark' }).click();
  const chosen = '0.175 0.000 24px 13px reg-header-dark reg-no-type-icons';
  assert.equal(await look(), chosen);
  const box = (await page.locator('#regAppearancePanel').boundingBox())!;
  assert.ok(box.x >= 8 && box.y >= 8 && box.x + box.width <= 1432 && box.y + box.height <= 892);
  await page.keyboard.press('Escape');
  assert.equal(await page.locator('#regAppearancePanel').count(), 0);

  await page.reload();
  // The function is put on the window last, so once it is there the stored look has been applied
  // again.
  await page.waitForFunction(() => 'applyAppearance' in window);
  assert.equal(await look(), chosen);
});

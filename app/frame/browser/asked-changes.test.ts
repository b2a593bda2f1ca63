/*
 * Drives `deleteRecord` in a real page through its dialogs, with the server's side played by a
 * route that notes each request and fulfils it with `answer`. The one test runs through
 * cancelling, deleting, a refusal and the way out of a refusal, and its steps share `sent` and
 * `answer`, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { deleteRecord } from './app/frame/browser/asked-changes.ts';
  window.putAside = 0;
  const instead = { text: 'Deactivate', run: async () => { window.putAside += 1; } };
  window.deleteRep = (options) =>
    deleteRecord('/api/reps/3', 'sales rep', 'Delete Ada?', { ...(options === 'instead' ? { instead } : options) })
      .catch((error) => error.message);
`);

const sent: string[] = [];
let answer = { status: 200, json: {} };
await page.route('/api/**', async (route) => {
  sent.push(`${route.request().method()} ${new URL(route.request().url()).pathname}`);
  await route.fulfill(answer);
});
/**
 * The promise is wrapped in an object because `evaluateHandle` would wait for a bare one, which
 * settles only after the buttons are pressed.
 */
const start = (options?: unknown) =>
  page.evaluateHandle((given) => ({ end: (window as any).deleteRep(given) }), options);
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

test('a record goes only after the question, and one in use may be put aside instead', async () => {
  const kept = await start();
  await press('Cancel');
  assert.deepEqual([await kept.evaluate(({ end }) => end), sent], [false, []]);

  const gone = await start();
  assert.equal(await page.locator('.modal-title').textContent(), 'Delete sales rep');
  await press('Delete');
  // The single entry also shows that the cancelled round sent nothing.
  assert.deepEqual([await gone.evaluate(({ end }) => end), sent], [true, ['DELETE /api/reps/3']]);
  assert.equal(
    await page
      .locator('.notice-text')
      .textContent()
      .then((text) => text!.trim()),
    'Sales rep deleted',
  );

  answer = { status: 400, json: { error: 'Ada stands on 3 invoices' } };
  const refused = await start();
  await press('Delete');
  assert.equal(await refused.evaluate(({ end }) => end), 'Ada stands on 3 invoices');

  // The 400 set above still holds, so Delete is refused again and the second dialog opens.
  const putAside = await start('instead');
  await press('Delete');
  await press('Deactivate');
  // False although `run` was called: the record itself is not gone.
  assert.equal(await putAside.evaluate(({ end }) => end), false);
  assert.equal(await page.evaluate(() => (window as any).putAside), 1);
});

/*
 * Runs the freeze watchdog in one page whose clock is stopped, against a desktop bridge that
 * records nudges and wake-ups. Each step changes the page, runs the clock forward and compares the
 * recorded names. Both tests share that page and its one watchdog, and the second leaves frames
 * stopped and recovery off, so it has to stay last.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

const page = await openComponent(`
  import { loadFreezeRecoverySetting, onFreezeRecoveryToggle, startFreezeWatchdog } from './app/frame/browser/health/freeze-watchdog.ts';

  document.body.innerHTML = '<main id="content-area"></main><input id="field">' +
    '<section id="freezeRecoverySection" class="hidden"><input type="checkbox" id="freezeRecoveryToggle"></section>';
  window.calls = [];
  const record = (name, answer) => async (details) => {
    if (name) window.calls.push(name);
    return answer;
  };
  const start = () => {
    window.desktopBridge = {
      autoUnstickTrigger: record('unstick'),
      preventiveHitTestNudge: record('nudge'),
      getAutoUnstick: record(null, {}),
      setAutoUnstick: record(null),
    };
    startFreezeWatchdog();
  };
  // A frozen window: timers run, but no frame comes.
  const freeze = () => { window.requestAnimationFrame = () => 0; };
  Object.assign(window, { freeze, loadFreezeRecoverySetting, onFreezeRecoveryToggle, start });
`);
// The page's time stands still between the steps, however long the machine takes for them.
await page.clock.install({ time: 0 });
await page.clock.pauseAt(60_000);
await page.evaluate(() => (window as any).start());

const calls = () => page.evaluate(() => (window as any).calls.splice(0));
const addElements = () =>
  page.evaluate(() => {
    document.getElementById('content-area')!.innerHTML = '<p></p>'.repeat(500);
  });

beforeEach(async () => {
  // Longer than the 400 ms debounce, so a nudge still waiting fires here and is emptied out with
  // the other calls.
  await page.clock.runFor(1_000);
  await calls();
});

test('a large change is followed by one nudge, unless the user is typing', async () => {
  await addElements();
  // Shorter than the 400 ms debounce, so the second change restarts the wait and both batches end
  // in one nudge.
  await page.clock.runFor(200);
  await addElements();
  await page.clock.runFor(1_000);
  assert.deepEqual(await calls(), ['nudge']);
  await page.locator('#field').focus();
  await addElements();
  await page.clock.runFor(1_000);
  assert.deepEqual(await calls(), []);
  await page.locator('#field').blur();
});

test('a window without frames is woken up, at most every ten seconds, and not when that is switched off', async () => {
  await page.clock.runFor(8_000);
  assert.deepEqual(await calls(), [], 'nothing is wrong while frames come');
  await page.evaluate(() => (window as any).freeze());
  // Checks come every second and need a gap above 2.5 seconds, so the first wake-up falls about 3
  // seconds in. The next must wait more than ten seconds and lands in the second run.
  await page.clock.runFor(8_000);
  assert.deepEqual(await calls(), ['unstick']);
  await page.clock.runFor(8_000);
  assert.deepEqual(await calls(), ['unstick']);

  await page.evaluate(() => (window as any).loadFreezeRecoverySetting());
  const toggle = page.locator('#freezeRecoveryToggle');
  assert.ok(await toggle.isChecked(), 'recovery is on unless the shell says otherwise');
  await toggle.uncheck();
  await page.evaluate(() => (window as any).onFreezeRecoveryToggle());
  // Frames are still stopped, so this would bring at least two more wake-ups if the switch had no
  // effect.
  await page.clock.runFor(30_000);
  assert.deepEqual(await calls(), []);
});

// The program on an ordinary day, with real windows and a server that needs no database.

import { deepEqual, equal, match } from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join, relative } from 'node:path';
import { suite, test } from 'node:test';
import type { Page } from 'playwright-core';
import { releaseAfterTests } from '../tools/testing/release.ts';
import type { MainBridge } from './bridge.ts';
import { findServerScript } from './shell/server-process.ts';
import { makeReleasedFolder, playPrograms, startConfiguredShell, waitUntil } from './testing/shell.ts';

/** Where the program looks for its server. */
const appFolder = join(import.meta.dirname, '../app');

/** Calls the bridge as a page does. */
function callBridge<Name extends keyof MainBridge>(page: Page, name: Name, argument?: unknown) {
  // Playwright sends this function to the page as text, so it can use nothing from around it. Name
  // and value therefore travel together as its one argument.
  const call = ([operation, value]: [string, unknown]) =>
    (window as unknown as { desktopBridge: Record<string, (value: unknown) => unknown> }).desktopBridge[operation](
      value,
    );
  return page.evaluate(call, [name, argument] as [string, unknown]);
}

test('the window keeps its zoom, its keys and its pages to itself', async () => {
  const opened = join(makeReleasedFolder(), 'opened');
  // Stands in for the system's opener and writes each address to a file, so no real browser
  // starts.
  playPrograms({ 'xdg-open': `echo "$1" >> ${opened}` });
  const { shell, folder, window } = await startConfiguredShell();
  const main = await window('Books');

  await main.getByLabel('Amount').focus();
  await main.keyboard.down('Control');
  // Held: the second one is a repetition.
  await main.keyboard.down('=');
  await main.keyboard.down('=');
  await main.keyboard.up('=');
  await main.keyboard.up('Control');
  // Two presses without a release count as one step, so the factor rests at 1.1. The key is
  // handled outside of the page, hence the wait.
  await waitUntil(() => shell.zoom.factor === 1.1);
  // 5 is above the limit, so the factor becomes 3. The answer and the stored file hold this
  // limited value and not the one asked for.
  deepEqual(await callBridge(main, 'setZoomFactor', 5), { success: true, zoomFactor: 3 });
  deepEqual(JSON.parse(readFileSync(join(folder, 'user', 'zoom-settings.json'), 'utf8')), { zoomFactor: 3 });

  // Passwords of the setup are out of reach, and so is the bridge for windows that the page opens for printing.
  const reach = await main.evaluate(() => {
    // Has to be defined in here, since the whole function runs in the page.
    const bridge = (page: object) => (page as { desktopBridge?: object }).desktopBridge;
    const members = Object.keys(bridge(window)!);
    return [members.includes('silentPrint'), members.includes('getSavedPostgresCredentials'), bridge(open('')!)];
  });
  deepEqual(reach, [true, false, undefined]);

  // Everything else on the web opens in the user's browser, and the books stay where they are.
  await main.evaluate(() => {
    // There are two ways out of the books, a new window and a navigation of the page itself, and
    // both have to be caught.
    open('https://elsewhere.example/help');
    location.href = 'http://elsewhere.example/';
  });
  // The flag creates the file if nothing was opened yet, where plain reading would throw. Two
  // addresses with a line break each split into three parts, hence more than 2.
  await waitUntil(() => readFileSync(opened, { encoding: 'utf8', flag: 'a+' }).split('\n').length > 2);
  // Each address starts a program of its own, and which one writes first is not certain, so the
  // lines are sorted.
  deepEqual(readFileSync(opened, 'utf8').trim().split('\n').sort(), [
    'http://elsewhere.example/',
    'https://elsewhere.example/help',
  ]);
  // The navigation was stopped, so the page still has its title.
  await waitUntil(async () => (await main.title()) === 'Books');
});

test('a frozen window is nudged first and minimised when that did not help', async () => {
  const { shell, window } = await startConfiguredShell();
  const main = await window('Books');
  // The page can be ready before its window is shown. A state taken too early would differ from
  // the one at the end.
  await waitUntil(async () => (await shell.mainWindow.current!.state()).isVisible);
  const before = await shell.mainWindow.current!.state();

  deepEqual(await callBridge(main, 'autoUnstickTrigger', { rafGap: 2100 }), { done: true, escalated: false });
  // The same report again, right after the first nudge, means that the nudge did not help, so this
  // time it escalates.
  deepEqual(await callBridge(main, 'autoUnstickTrigger', { rafGap: 2100 }), { done: true, escalated: true });
  deepEqual(await callBridge(main, 'preventiveHitTestNudge', { context: 'journal' }), { done: true });
  // Preventive nudges have a limit of their own: one just passed, so the next is refused with a
  // reason.
  deepEqual(await callBridge(main, 'preventiveHitTestNudge', {}), { done: false, reason: 'rate-limited' });
  // Nudging and minimising both change the window for a moment, and both have to be undone by now.
  deepEqual(await shell.mainWindow.current!.state(), before, 'the window ends where it was');

  await callBridge(main, 'setAutoUnstick', false);
  deepEqual(await callBridge(main, 'autoUnstickTrigger', {}), { done: false, reason: 'disabled' });

  // The hotkey works all the same, and the page hears that it was needed.
  await main.evaluate(() => {
    const page = window as unknown as { desktopBridge: MainBridge; notice: unknown };
    // The notice comes later through a callback, so it is kept on the window, where the wait below
    // can find it.
    page.desktopBridge.onFreezeHotkeyUsed((notice) => {
      page.notice = notice;
    });
  });
  await main.keyboard.press('Control+Shift+U');
  const notice = await main.waitForFunction(() => (window as unknown as { notice: unknown }).notice);
  const { hitTestClass, msSinceAutoUnstick } = (await notice.jsonValue()) as Record<string, unknown>;
  // The time since the last automatic attempt differs with each run, so only its type is checked.
  deepEqual([hitTestClass, typeof msSinceAutoUnstick], [false, 'number']);
});

// They wait for the port most of the time.
suite('a server that does not start', { concurrency: true }, () => {
  test('a program that holds the port keeps it, and never reaches the window', async () => {
    // It answers requests properly, so an answer on the port alone must not pass for the program's
    // own server.
    const other = createServer((_request, response) => response.end('<title>Another program</title>'));
    // Port 0 lets the system choose a free one, which is then read from the address.
    await new Promise<void>((resolve) => other.listen(0, resolve));
    releaseAfterTests(() => other.close());
    const serverPort = (other.address() as AddressInfo).port;

    const { shell, platform, window } = await startConfiguredShell({ settings: { serverPort } });
    const page = await window('Connection Error');
    await page.getByText(`Port ${serverPort} is taken, perhaps by an earlier start.`).waitFor();
    equal(other.listening, true);
    // The message comes only after three retries, not at the first failure.
    match(readFileSync(shell.log.file, 'utf8'), /retry 3\/3/);
    // The splash window goes once the message is there.
    await waitUntil(async () => (await platform.pages()).length === 2);

    // Once the port is free, nobody has to start the program again.
    other.close();
    // close() only refuses new connections. Those still open from earlier requests are ended here.
    other.closeAllConnections();
    await page.getByRole('button', { name: 'Try Again' }).click();
    // The very same page object shows the books, so the window was reused and not replaced.
    equal(await window('Books'), page);
  });

  test('a server that finds its port taken is tried again without a word, until it is enough', async () => {
    const refused = join(makeReleasedFolder(), 'server.mjs');
    // Plays a server that reports a taken port and ends with code 1 after 2.3 seconds.
    writeFileSync(refused, `console.error('listen EADDRINUSE'); setTimeout(() => process.exit(1), 2300);`);
    const { shell, window } = await startConfiguredShell({
      settings: { serverScript: relative(appFolder, refused) },
    });
    await window('Connection Error');
    const log = readFileSync(shell.log.file, 'utf8');
    // Splitting gives one part more than there are matches, so 4 means the first start and three
    // retries. The notice about a stopped server must not appear, since this one never ran.
    deepEqual([log.split('Starting Corvanta Pro server').length - 1, log.includes('Server Stopped')], [4, false]);
  });

  test('a server that can not start says why', async () => {
    const broken = join(makeReleasedFolder(), 'server.mjs');
    // Calling a function that does not exist ends the process with code 1, and the message has to
    // show both this code and the error's text.
    writeFileSync(broken, 'readBooks();');
    const missing = await startConfiguredShell({ settings: { serverScript: '../nothing.mjs' } });
    await (await missing.window('Connection Error')).getByText('Server file not found at: ').waitFor();

    const { window } = await startConfiguredShell({ settings: { serverScript: relative(appFolder, broken) } });
    const page = await window('Connection Error');
    await page.getByText('exit code 1').waitFor();
    await page.getByText('readBooks is not defined').waitFor();
  });
});

test('a packed program finds its server outside of the archive', () => {
  const resources = makeReleasedFolder();
  const program = { folder: join(resources, 'app.asar'), resources, isPacked: true };
  const unpacked = join(resources, 'app.asar.unpacked', 'server.mjs');
  // The loop adds the second file while the first is still there, so its round also shows that the
  // unpacked server wins over the one in the app folder.
  for (const path of [join(resources, 'app', 'server.mjs'), unpacked]) {
    mkdirSync(dirname(path));
    writeFileSync(path, '');
    equal(findServerScript(program, 'server.mjs'), path);
  }
});

import { deepEqual, equal } from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { isWindows10Release } from './shell/browser-mode.ts';
import { makeReleasedFolder, playPrograms, startConfiguredShell, waitUntil } from './testing/shell.ts';

test('on Windows 10 the books can be used in a browser, and the tray icon leads back', async () => {
  const opened = join(makeReleasedFolder(), 'opened');
  playPrograms({ 'xdg-open': `echo "$1" >> ${opened}` });
  const { shell, platform, folder, window } = await startConfiguredShell({
    platform: { system: 'win32', systemRelease: '10.0.19045' },
    settings: { updateCheckDelayMs: 100 },
  });
  await window('Books');
  const question = await window('Corvanta Pro — Windows 10 Detected');
  deepEqual(await question.getByRole('button').allTextContents(), [
    'Open in Default Browser (Recommended)',
    'Continue in App',
  ]);
  await question.getByRole('button', { name: 'Open in Default Browser' }).click();

  const tray = await window('Corvanta Pro (Browser Mode)');
  await waitUntil(async () => !(await shell.mainWindow.current!.state()).isVisible);
  equal(readFileSync(opened, 'utf8'), `${shell.serverAddress}\n`);
  const { mode, askEveryTime } = JSON.parse(readFileSync(join(folder, 'user', 'display-mode.json'), 'utf8'));
  deepEqual([mode, askEveryTime], ['default', true]);

  await tray.getByRole('button', { name: 'Open Corvanta Pro' }).click();
  await waitUntil(() => readFileSync(opened, 'utf8') === `${shell.serverAddress}\n`.repeat(2));
  await tray.getByRole('button', { name: 'Switch to Built-in Viewer' }).click();
  await waitUntil(async () => (await shell.mainWindow.current!.state()).isVisible);
  equal(tray.isClosed(), true);
  equal((await platform.pages()).length > 0, true);
});

test('Windows 11 is no Windows 10, though it says so', () => {
  const releases = ['10.0.19045', '10.0.22631', '10.0', '10.0.x'];
  deepEqual(releases.map(isWindows10Release), [true, false, false, false]);
});

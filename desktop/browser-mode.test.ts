import { deepEqual, equal } from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { isWindows10Release } from './shell/browser-mode.ts';
import { makeReleasedFolder, playPrograms, startConfiguredShell, waitUntil } from './testing/shell.ts';

const windows10 = {
  platform: { system: 'win32', systemRelease: '10.0.19045' },
  settings: { updateCheckDelayMs: 100 },
} as const;
const opened = join(makeReleasedFolder(), 'opened');
// Appends one line per call, so the content also tells how often a browser was opened.
playPrograms({ 'xdg-open': `echo "$1" >> ${opened}` });

test('on Windows 10 the books can be used in a browser, and the tray icon leads back', async () => {
  const { shell, folder, window } = await startConfiguredShell(windows10);
  await window('Books');
  const question = await window('Corvanta Pro — Windows 10 Detected');
  const choices = ['Open in Default Browser (Recommended)', 'Continue in App'];
  deepEqual(await question.getByRole('button').allTextContents(), choices);
  await question.getByRole('button', { name: 'Open in Default Browser' }).click();

  const tray = await window('Corvanta Pro (Browser Mode)');
  await waitUntil(async () => !(await shell.mainWindow.current!.state()).isVisible);
  equal(readFileSync(opened, 'utf8'), `${shell.serverAddress}\n`);
  const { mode, askEveryTime } = JSON.parse(readFileSync(join(folder, 'user', 'display-mode.json'), 'utf8'));
  // The box for not asking again was left alone, so the choice is stored but the question will
  // return.
  deepEqual([mode, askEveryTime], ['default', true]);

  await tray.getByRole('button', { name: 'Open Corvanta Pro' }).click();
  await waitUntil(() => readFileSync(opened, 'utf8') === `${shell.serverAddress}\n`.repeat(2));
  await tray.getByRole('button', { name: 'Switch to Built-in Viewer' }).click();
  await waitUntil(async () => (await shell.mainWindow.current!.state()).isVisible);
  await waitUntil(() => tray.isClosed());
});

test('a second start brings a stopped server and the window back', async () => {
  // Chosen before: nobody is asked again.
  const folder = makeReleasedFolder();
  mkdirSync(join(folder, 'user'));
  writeFileSync(join(folder, 'user', 'display-mode.json'), '{"mode":"default","askEveryTime":false}');
  const { shell, window } = await startConfiguredShell({ ...windows10, folder });
  const tray = await window('Corvanta Pro (Browser Mode)');
  // Server and window are both taken away, so the second start has to bring back each of them.
  await shell.server.stop();
  await shell.mainWindow.current!.close();

  // Not awaited yet: it ends only after the question below is answered.
  const answered = shell.browserMode.answerSecondStart();
  const again = await window('Corvanta Pro — Windows 10 Detected');
  equal(shell.server.isServing, true);
  await again.getByLabel("Don't ask again (use this choice every time)").check();
  await again.getByRole('button', { name: 'Continue in App' }).click();
  await answered;
  await waitUntil(() => tray.isClosed());
  deepEqual([shell.browserMode.isActive, shell.browserMode.getDisplayMode().currentMode], [false, 'builtin']);
  await waitUntil(async () => (await shell.mainWindow.current!.state()).isVisible);
});

test('Windows 11 is no Windows 10, though it says so', () => {
  // Windows 11 also reports 10.0, and only the build tells them apart, as its builds start at
  // 22000. A missing or unreadable build counts as not Windows 10.
  const releases = ['10.0.19045', '10.0.22631', '10.0', '10.0.x'];
  deepEqual(releases.map(isWindows10Release), [true, false, false, false]);
});

// New versions, with a release feed that the tests play and a real server to make the backup.

import { deepEqual, equal } from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { beforeEach, test } from 'node:test';
import { releaseAfterTests } from '../tools/testing/release.ts';
import type { MainBridge } from './bridge.ts';
import type { UpdateComponent, UpdateListeners } from './platform/updates.ts';
import { isNewer } from './shell/updates.ts';
import { makeReleasedFolder, playPrograms, startConfiguredShell, type TestShell, waitUntil } from './testing/shell.ts';

/**
 * The played PowerShell throws its input away and prints "Valid" and this file's content, in
 * base64. The file is read again at each call, so a test changes the publisher of the installer by
 * writing another name into it, even while the shell runs.
 */
const signer = join(makeReleasedFolder(), 'signer');
playPrograms({ 'powershell.exe': `cat > /dev/null; (echo Valid; cat ${signer}) | base64` });
// Two tests leave another name in the file, which would make the installers of later tests fail
// their verification.
beforeEach(() => writeFileSync(signer, 'Velmora'));

/** A feed with version 0.2.0 in it. */
class PlayedUpdates implements UpdateComponent {
  /**
   * The options of each call, also of one that failed: `install` records before it throws.
   */
  readonly installations: object[] = [];
  checkCount = 0;
  installerFailure: Error | null = null;
  #listeners: UpdateListeners | null = null;

  listen(listeners: UpdateListeners) {
    this.#listeners = listeners;
  }

  /**
   * The update goes to the listener before it is returned, so whoever awaits the check finds the
   * news already told.
   */
  async check() {
    this.checkCount += 1;
    const update = { version: '0.2.0', releaseDate: '2027-01-15' };
    this.#listeners?.onFound(update);
    return update;
  }

  /**
   * Nothing is fetched. The listener hears at once of a finished download, with a path at which
   * these tests put no file; what counts as its signature comes from the `signer` file.
   */
  async download() {
    this.#listeners?.onDownloaded({ version: '0.2.0', downloadedFile: '/updates/setup.exe' });
  }

  async install(options: object) {
    this.installations.push(options);
    if (this.installerFailure) throw this.installerFailure;
  }
}

/**
 * A test's own settings come last and so win over the short delay of 100 ms, after which the shell
 * looks for updates without being asked.
 */
async function startWithUpdate(settings = {}) {
  const updates = new PlayedUpdates();
  const started = await startConfiguredShell({
    platform: { updates },
    settings: { updateCheckDelayMs: 100, ...settings },
  });
  // Updates are found while the server, which makes the backup, is still starting.
  await started.window('Books');
  return { ...started, updates };
}

async function press({ window }: TestShell, title: string, button: string): Promise<void> {
  await (await window(title)).getByRole('button', { name: button }).click();
}

/**
 * The server answers with the bodies of the backup requests it got, so one comparison shows both
 * how many there were and which version each named.
 */
const readBackups = async ({ shell }: TestShell) => (await fetch(`${shell.serverAddress}/backups`)).json();

test('an update is offered, downloaded and installed after a backup', async () => {
  const program = await startWithUpdate();
  const main = await program.window('Books');
  await press(program, 'Update Available', 'Download');
  const installerStarted = waitUntil(() => program.updates.installations.length === 1);
  // Must be set before the button is pressed, as the installation follows from the click. The wait
  // above still ends, because the failed call is counted too.
  program.updates.installerFailure = new Error('access denied');
  await press(program, 'Update Ready', 'Restart Now');
  await installerStarted;
  deepEqual(await readBackups(program), [{ version: '0.1.0' }]);
  deepEqual(program.updates.installations, [{ silent: false, restart: true }]);

  // The installer could not be started: the program goes on, and a server that stops is news again.
  await press(program, 'Update Error', 'OK');
  // The failed start must take back the decision to quit, or the shell would take a later stop of
  // its server for part of its own end.
  equal(program.shell.isQuitting, false);
  program.updates.installerFailure = null;
  // Runs in the page, so the answer comes over the bridge as the real interface gets it. The cast
  // is there because the type of `window` does not know the bridge.
  const update = await main.evaluate(() =>
    (window as unknown as { desktopBridge: MainBridge }).desktopBridge.getAvailableUpdate(),
  );
  // The failure does not use up the update: it is still on offer.
  deepEqual(update, { version: '0.2.0', releaseDate: '2027-01-15' });
});

test('an update that was put off is installed at the end, after a backup', async () => {
  const program = await startWithUpdate();
  await press(program, 'Update Available', 'Download');
  await press(program, 'Update Ready', 'Later');
  program.platform.quit();
  await program.platform.ended;
  // At the end nobody waits for the program, so the installer runs silently and does not start it
  // again, unlike after "Restart Now".
  deepEqual(program.updates.installations, [{ silent: true, restart: false }]);
  // The program has ended, so the log is asked instead of the server. The file name in it is the
  // one the server answered with.
  const log = readFileSync(program.shell.log.file, 'utf8');
  equal(log.includes('Pre-update backup created: before-update.sql'), true);
});

test('a restart installs the update that waits', async () => {
  const program = await startWithUpdate();
  const main = await program.window('Books');
  await press(program, 'Update Available', 'Download');
  await press(program, 'Update Ready', 'Later');
  await main.evaluate(() => (window as unknown as { desktopBridge: MainBridge }).desktopBridge.restartApp());
  // The same options as after "Restart Now": the installer shows itself and brings the program
  // back.
  deepEqual(program.updates.installations, [{ silent: false, restart: true }]);
});

test('without a backup the user is told why', async () => {
  const program = await startWithUpdate();
  await press(program, 'Update Available', 'Download');
  // Only now, when the server runs: from here on it answers each POST with status 500 and the
  // details that the warning has to show.
  await fetch(`${program.shell.serverAddress}/fill-disk`);
  const ready = await program.window('Update Ready');
  await ready.getByRole('button', { name: 'Restart Now' }).click();
  // The warning has the same title as the window before it. Without this wait the next line could
  // find the old window again.
  await waitUntil(async () => ready.isClosed());
  const warning = await program.window('Update Ready');
  await warning.getByText('No backup was made before this update.').waitFor();
  await warning.getByText('The disk is full.').waitFor();
  await warning.getByRole('button', { name: 'OK' }).click();
  // The missing backup is told but does not stop the update: the installer starts once the warning
  // is answered.
  await waitUntil(() => program.updates.installations.length === 1);
});

test('an installer of another publisher is never started', async () => {
  writeFileSync(signer, 'Somebody Else');
  const program = await startWithUpdate();
  await press(program, 'Update Available', 'Download');
  // Quitting before the verification is over would prove nothing, since no installer could have
  // been started by then anyway.
  await waitUntil(() => readFileSync(program.shell.log.file, 'utf8').includes('failed verification'));
  program.platform.quit();
  await program.platform.ended;
  deepEqual(program.updates.installations, []);
});

test('an installer that was exchanged after its download is not started', async () => {
  const program = await startWithUpdate();
  await press(program, 'Update Available', 'Download');
  await press(program, 'Update Ready', 'Later');
  // The first verification has passed, or "Update Ready" would not have appeared. Only a second
  // one, right before the installation, can notice this change.
  writeFileSync(signer, 'Somebody Else');
  program.platform.quit();
  // The end waits for this answer, so `ended` may be awaited only afterwards.
  await press(program, 'Update Error', 'OK');
  await program.platform.ended;
  deepEqual(program.updates.installations, []);
});

test('without automatic updates only the user looks for one', async () => {
  const program = await startWithUpdate();
  const main = await program.window('Books');
  await press(program, 'Update Available', 'Later');
  // The check at the start has been counted already, so the test compares with this number and not
  // with zero.
  const { checkCount } = program.updates;
  await main.evaluate(() =>
    (window as unknown as { desktopBridge: MainBridge }).desktopBridge.setAutomaticUpdates(false),
  );
  // Returns without reaching the feed, while the request over the bridge below still does: the
  // setting stops only checks in the background.
  await program.shell.updates.check({ background: true });
  equal(program.updates.checkCount, checkCount);
  await main.evaluate(() => (window as unknown as { desktopBridge: MainBridge }).desktopBridge.checkForUpdates());
  equal(program.updates.checkCount, checkCount + 1);
});

test('the rollout decides who may have an update yet', async () => {
  const asked: unknown[] = [];
  const rollout = createServer(async (request, response) => {
    asked.push(await json(request));
    response.end(JSON.stringify({ eligible: false, reason: 'rollout', rollout_percentage: 10, bucket: 42 }));
  });
  // Port 0 lets the system choose a free one, which `address()` can tell only once the server
  // listens.
  await new Promise<void>((resolve) => rollout.listen(0, resolve));
  releaseAfterTests(() => rollout.close());
  const rolloutAddress = `http://localhost:${(rollout.address() as AddressInfo).port}`;

  const { shell } = await startWithUpdate({ rolloutAddress });
  await waitUntil(() => readFileSync(shell.log.file, 'utf8').includes('Not yet for this installation: rollout'));
  deepEqual(asked, [{ version: '0.2.0', installationId: 'office-1', isBetaTester: false }]);
  // The feed did find 0.2.0, but an update that the rollout refuses must not be offered anywhere.
  equal(shell.updates.available, null);
});

test('versions are compared by their numbers', () => {
  // Compared as text, "1.10.0" would come before "1.9.0".
  equal(isNewer('1.10.0', '1.9.0'), true);
  equal(isNewer('1.9.0', '1.9.0'), false);
  // A beta comes before the release of the same number, so whoever has 1.9.0 is not led back to
  // it.
  equal(isNewer('1.9.0-beta.1', '1.9.0'), false);
  equal(isNewer('winter', '1.9.0'), true);
});

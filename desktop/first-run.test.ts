// From an empty data folder to running books: what a user meets on the first day.

import { deepEqual, equal, match } from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { buildPages } from '../tools/build.ts';
import type { MainBridge } from './bridge.ts';
import { playInstallation, startFreshPostgres } from './testing/fresh-postgres.ts';
import { chooseThisComputer, setupTitle } from './testing/setup-page.ts';
import { makeReleasedFolder, playPrograms, startTestShell, waitUntil } from './testing/shell.ts';

/**
 * This value is also searched for in the log at the end.
 */
const superuserPassword = 'Sup3r secret';
/** Once the server has named its brand. Until then, for a moment, the window has another title. */
const mainTitle = 'Corvanta Pro - Accounting for every company you keep';

test('the first start leads from an empty folder to running books', async () => {
  const postgresPort = await startFreshPostgres(superuserPassword);
  const spool = makeReleasedFolder();
  // lpstat reports two printers with Office as the default. lp stores the document that it is
  // given and the arguments that it was called with.
  playPrograms({
    lpstat: 'case "$1" in -e) echo Office; echo Checks;; -d) echo "system default destination: Office";; esac',
    lp: `cat > ${spool}/job.pdf; echo "$@" > ${spool}/destination`,
  });
  await buildPages();
  // The installation is a played one, while the database behind its port is real.
  const { shell, platform, folder, window } = await startTestShell({
    // As of a user with an unusual name.
    folder: join(makeReleasedFolder(), 'Jürgen & Söhne #1~'),
    platform: { folders: { postgres: [playInstallation()] } },
    settings: { postgresPort: Number(postgresPort) },
  });

  const setup = await window(setupTitle);
  await chooseThisComputer(setup);
  await setup.getByText('PostgreSQL is Ready!').waitFor();
  await setup.getByLabel('postgres Superuser Password').fill(superuserPassword);
  await setup.locator('#dbPort').fill(postgresPort);
  await setup.getByRole('button', { name: 'Auto-Create Database' }).click();
  await setup.getByRole('button', { name: 'Finish & Launch Corvanta Pro' }).click();

  const main = await window(mainTitle);
  // Either screen will do, as both show that the server answers and reaches its database.
  await main.locator('#loginScreen, #registerScreen').filter({ visible: true }).waitFor();
  // The setup window closes by itself after the launch.
  await waitUntil(() => setup.isClosed());

  // A second start brings the first one's window back and ends.
  await shell.mainWindow.current!.minimize();
  // The same data folder is what makes this a second start of the same program.
  const second = spawn(process.execPath, ['desktop/platform/chromium/main.ts'], {
    env: { ...process.env, DESKTOP_DATA: folder },
    stdio: 'inherit',
  });
  // Code 0 and no signal: the second start ends on its own and without an error.
  deepEqual(await once(second, 'exit'), [0, null]);
  await waitUntil(async () => !(await shell.mainWindow.current!.state()).isMinimized);

  // A document with a large logo reaches the printer that was chosen.
  const answer = await main.evaluate(async () => {
    const { desktopBridge } = window as unknown as { desktopBridge: MainBridge };
    // Four million base64 characters stand for three million bytes, much more than an ordinary
    // document holds.
    const logo = `<img alt="" src="data:image/png;base64,${'A'.repeat(4_000_000)}">`;
    return desktopBridge.silentPrint({ html: `<h1>Invoice 1001</h1>${logo}`, deviceName: 'Checks' });
  });
  deepEqual(answer, { success: true });
  // The default printer is Office, so Checks can only come from the call.
  equal(readFileSync(join(spool, 'destination'), 'utf8'), '-d Checks\n');
  // The job has to be a PDF with readable text, not just a file that arrived.
  match(await readPdfText(join(spool, 'job.pdf')), /Invoice 1001/);

  // The user is told when the server is gone, however it went.
  const { processId } = JSON.parse(readFileSync(join(folder, 'user', 'server-process.json'), 'utf8'));
  // A process can't catch this signal, so the server has no chance to report its own end.
  process.kill(processId, 'SIGKILL');
  const notice = await window('Server Stopped');
  await notice.getByText('The application server has stopped unexpectedly').waitFor();
  await notice.getByRole('button', { name: 'OK' }).click();

  // The database was moved. Nobody has to delete a file to get back into the books.
  const { installationId, ...config } = (await shell.database.loadDatabaseConfig())!;
  await shell.database.saveDatabaseConfiguration({ ...config, database: 'former' });
  platform.quit();
  // While the first program still runs, another start in this folder would only bring back its
  // window.
  await platform.ended;
  // No port is set this time, so the connection comes from what was saved in the folder.
  const again = await startTestShell({ folder });
  const page = await again.window('Connection Error');
  await page.getByText('has no database "former".').waitFor();
  await page.getByRole('button', { name: 'Change database…' }).click();
  const change = await again.window(setupTitle);
  // The form opens with the stored values, so only the wrong name has to be changed.
  equal(await change.locator('#dbName').inputValue(), 'former');
  await change.locator('#dbName').fill(config.database);
  await change.getByRole('button', { name: 'Test Connection' }).click();
  await change.getByRole('button', { name: 'Finish & Launch Corvanta Pro' }).click();
  await (await again.window(mainTitle)).locator('#loginScreen, #registerScreen').filter({ visible: true }).waitFor();
  // The id has outlived two saves without it, the one above and the one from the form.
  equal((await again.shell.database.loadDatabaseConfig())?.installationId, installationId);

  const log = readFileSync(shell.log.file, 'utf8');
  equal(log.includes(superuserPassword), false, 'no password is in the log');
});

async function readPdfText(file: string): Promise<string> {
  // pdf.js refuses a Buffer, though it is a kind of Uint8Array, so the bytes are copied into a
  // plain one.
  const document = await getDocument({ data: new Uint8Array(readFileSync(file)) }).promise;
  const content = await (await document.getPage(1)).getTextContent();
  // Some items only mark structure and have no text. They count as empty.
  return content.items.map((item) => ('str' in item ? item.str : '')).join(' ');
}

// Downloads the PostgreSQL installer for Windows and runs it unattended, with a superuser password of its own.

import { createWriteStream, rmSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout } from 'node:timers/promises';
import type { InstallationAnswer, InstallProgress } from '../bridge.ts';
import { generateSecurePassword } from '../passwords.ts';
import type { Platform } from '../platform/platform.ts';
import type { ShellSettings } from '../settings.ts';
import type { DatabaseSettings } from './database-config.ts';
import type { Log } from './log.ts';
import type { PostgresDetector } from './postgres-detection.ts';
import { runProgram } from './programs.ts';
import { keepSecret, messageOf } from './secrets.ts';
import { verifySignature } from './signature.ts';

/**
 * Given to the installer, and saved with the credentials until detection reports the name it
 * found.
 */
const serviceName = 'postgresql-x64-16';
/**
 * Limits the wait for the next piece of the download, not the whole download: a slow one may take
 * longer than these five minutes.
 */
const silenceLimitMs = 300_000;
const installationLimitMs = 600_000;
const serviceStartMs = 3000;
const tickMs = 3000;

type Report = (progress: InstallProgress) => void;

/**
 * `install()` is the outer frame: it admits one run at a time, reports a failure and cleans up.
 * `#install()` does the work in a fixed order: download, verify the signature, save the password,
 * run the installer, detect the result.
 */
export class PostgresInstaller {
  #platform: Platform;
  #settings: ShellSettings;
  #log: Log;
  #database: DatabaseSettings;
  #detector: PostgresDetector;
  /** Two installations would share the installer's file and the service's name. */
  #running: AbortController | null = null;

  constructor(
    platform: Platform,
    settings: ShellSettings,
    log: Log,
    database: DatabaseSettings,
    detector: PostgresDetector,
  ) {
    this.#platform = platform;
    this.#settings = settings;
    this.#log = log;
    this.#database = database;
    this.#detector = detector;
  }

  /** Fails with what went wrong, after the page was told so. */
  async install(report: Report): Promise<InstallationAnswer> {
    if (this.#platform.system !== 'win32') throw new Error('There is an installer for Windows only');
    // Must stay outside the `try`: its `finally` would clear `#running` and delete the file that
    // the first run still uses.
    if (this.#running) throw new Error('PostgreSQL is being installed already');
    const running = new AbortController();
    // Set before the first `await`, so that a second call can't slip past the check above.
    this.#running = running;
    const file = join(this.#platform.folders.temporary, 'postgresql-installer.exe');
    this.#log.write('Starting PostgreSQL auto-installation...');
    try {
      const answer = await this.#install(file, running.signal, report);
      this.#log.write('PostgreSQL auto-install completed successfully');
      return answer;
    } catch (error) {
      const message = messageOf(error);
      this.#log.write(`PostgreSQL auto-install failed: ${message}`);
      report({ phase: 'error', percent: 0, message });
      throw new Error(message);
    } finally {
      this.#running = null;
      this.#remove(file);
    }
  }

  /** Ends a download. An installer that runs already is left to finish: half an installation helps nobody. */
  cancel(): void {
    // Does nothing when no installation runs. The error given here is what `#download()` throws,
    // so its text reaches the page.
    this.#running?.abort(new Error('Installation cancelled'));
  }

  async #install(file: string, signal: AbortSignal, report: Report): Promise<InstallationAnswer> {
    const { publisher } = this.#settings.postgresInstaller;
    const password = generateSecurePassword();
    // Comes before anything that could log the password, as the installer's command line is logged
    // in full and `Log.write()` masks what it is given.
    keepSecret(password);
    this.#log.write('Generated PostgreSQL password');

    report({ phase: 'downloading', percent: 0, message: 'Downloading PostgreSQL...' });
    await this.#download(file, signal, report);
    if (!(await verifySignature(file, publisher))) throw new Error('The downloaded installer failed verification');
    // A cancellation during the verification shows up here. This is the last point where one has
    // an effect.
    signal.throwIfAborted();

    report({ phase: 'installing', percent: 0, message: 'Installing PostgreSQL...' });
    // Read before the save below overwrites them, so that a failed run can put them back.
    const earlier = await this.#database.loadCredentials();
    // Nobody else knows this password, and the installer goes on when this program is closed meanwhile.
    const saved = { postgresPassword: password, installedBy: `${this.#settings.applicationName} Auto-Install` };
    await this.#database.saveCredentials({ ...saved, version: '16', serviceName });
    try {
      await this.#runInstaller(file, password, report);
    } catch (error) {
      await this.#database.restoreCredentials(earlier);
      throw error;
    }

    report({ phase: 'verifying', percent: 50, message: 'Verifying installation...' });
    await setTimeout(serviceStartMs);
    const detection = await this.#detector.detect();
    if (!detection.installed) {
      // The new credentials stay saved in this case: the installer reported success, so its
      // password may well be in force.
      throw new Error('PostgreSQL installation completed but not detected. Please restart and try again.');
    }
    const found = { version: detection.version, serviceName: detection.serviceName };
    // Replaces the assumed version and service name with the detected ones.
    await this.#database.saveCredentials({ ...saved, ...found });
    report({ phase: 'complete', percent: 100, message: 'PostgreSQL installed successfully!' });
    return { success: true, password, ...found };
  }

  async #download(file: string, cancelled: AbortSignal, report: Report): Promise<void> {
    const { address, approximateSize } = this.#settings.postgresInstaller;
    this.#log.write(`Starting PostgreSQL download from: ${address}`);
    this.#log.write(`Saving to: ${file}`);
    const silence = new AbortController();
    // The plain name `setTimeout` is the imported promise version here, which has no `refresh()`.
    // The timer starts before the request, so it also limits the wait for the first answer.
    const timer = globalThis.setTimeout(() => silence.abort(new Error('Download timeout')), silenceLimitMs);
    const signal = AbortSignal.any([cancelled, silence.signal]);
    try {
      const response = await fetch(address, { signal });
      if (response.redirected) this.#log.write(`Redirecting to: ${response.url}`);
      if (!response.ok || !response.body) throw new Error(`The download answered with status ${response.status}`);
      // A missing header gives 0, and the configured size is used; the percentage is an estimate
      // then.
      const total = Number(response.headers.get('Content-Length')) || approximateSize;
      let downloaded = 0;
      // Sits in the middle of the pipeline and passes each chunk on unchanged. On the way it
      // restarts the silence timer and reports progress: 30 of 120 bytes make 25 percent.
      const count = async function* (chunks: AsyncIterable<Uint8Array>) {
        for await (const chunk of chunks) {
          timer.refresh();
          downloaded += chunk.length;
          report({ phase: 'downloading', percent: Math.round((downloaded * 100) / total), downloaded, total });
          yield chunk;
        }
      };
      await pipeline(response.body, count, createWriteStream(file, { mode: 0o700 }), { signal });
    } catch (error) {
      // An aborted stream may fail with a general abort error. The signal's reason says which it
      // was, a cancellation or a timeout.
      throw signal.aborted ? signal.reason : error;
    } finally {
      clearTimeout(timer);
    }
    this.#log.write(`PostgreSQL download complete: ${file}`);
  }

  /**
   * Takes no abort signal, so `cancel()` can't stop it; only the time limit applies.
   */
  async #runInstaller(file: string, password: string, report: Report): Promise<void> {
    // The superuser and the service account get the same password. The port is the one that the
    // detector probes later.
    const options = [
      ...['--mode', 'unattended', '--unattendedmodeui', 'minimal'],
      ...['--superpassword', password, '--servicename', serviceName, '--servicepassword', password],
      ...['--serverport', String(this.#settings.postgresPort), '--disable-components', 'pgAdmin,stackbuilder'],
    ];
    this.#log.write('Starting PostgreSQL silent installation...');
    this.#log.write(`Running: "${file}" ${options.join(' ')}`);
    report({ phase: 'installing', percent: 0, message: 'Starting installation...' });
    // The installer doesn't say how far it is.
    let percent = 0;
    // Shows that something is going on: 2 percent every 3 seconds reaches 95 after 48 ticks, about
    // 144 seconds, and stays there until the installer ends.
    const ticks = setInterval(() => {
      percent = Math.min(95, percent + 2);
      report({ phase: 'installing', percent, message: 'Installing PostgreSQL...' });
    }, tickMs);
    const { success, failure, errorOutput } = await runProgram(file, options, { timeoutMs: installationLimitMs });
    // Stops before the outcome is looked at, so that no tick follows the final report or an error.
    clearInterval(ticks);
    if (!success) {
      this.#log.write(`PostgreSQL installation error: ${failure}`);
      this.#log.write(`stderr: ${errorOutput}`);
      throw new Error(failure);
    }
    report({ phase: 'installing', percent: 100, message: 'Installation complete!' });
    this.#log.write('PostgreSQL installation completed successfully');
  }

  #remove(file: string): void {
    // Runs in the `finally` of `install()`, where an error thrown from here would replace the real
    // outcome. With `force`, a file that was never created is no error.
    try {
      rmSync(file, { force: true });
      this.#log.write('Cleaned up installer file');
    } catch (error) {
      this.#log.write(`Could not delete installer file: ${messageOf(error)}`);
    }
  }
}

// New versions: found in the release feed, offered when the rollout allows, installed only when their signature is
// right and after a backup of the books.

import { request } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';
import semver from 'semver';
import type { AvailableUpdate, Failure, UpdateCheck } from '../bridge.ts';
import type { DownloadedUpdate, InstallOptions, UpdateInfo } from '../platform/updates.ts';
import { readJsonFile, replaceFile } from './files.ts';
import { askRollout } from './rollout.ts';
import { messageOf } from './secrets.ts';
import type { Shell } from './shell.ts';
import { verifySignature } from './signature.ts';

const recheckMs = 4 * 60 * 60 * 1000;
const startCheckLimitMs = 15_000;

export class Updates {
  #shell: Shell;
  #preferences: string;
  /** The last update that the feed reported, offered or not. */
  #pending: UpdateInfo | null = null;
  /** The last update that this installation may have. */
  available: AvailableUpdate | null = null;
  #downloaded: DownloadedUpdate | null = null;
  /** A check of the timer lights the page's badge and opens no dialog. */
  #isBackgroundCheck = false;
  #isPromptOpen = false;
  #downloadingVersion: string | null = null;
  #restartPromptShown = false;
  #isInstalling = false;
  #timer: NodeJS.Timeout | null = null;

  constructor(shell: Shell) {
    this.#shell = shell;
    this.#preferences = join(shell.platform.folders.userData, 'updates.json');
    shell.platform.updates.listen({
      onFound: (update) => shell.inBackground(this.#offer(update)),
      onDownloaded: (update) => shell.inBackground(this.#offerRestart(update)),
    });
  }

  /** It waits for the end of the program. */
  get isReady(): boolean {
    return this.#downloaded !== null && !this.#isInstalling;
  }

  get isUnderWay(): boolean {
    return this.#pending !== null || this.#downloaded !== null;
  }

  /** The program looks for new versions by itself unless the user has switched that off. */
  #isAutomatic(): boolean {
    try {
      return readJsonFile(this.#preferences)?.automatic !== false;
    } catch (error) {
      this.#shell.log.write(`Failed to load update preferences: ${messageOf(error)}`);
      return true;
    }
  }

  setAutomatic(automatic: boolean): void {
    replaceFile(this.#preferences, JSON.stringify({ automatic }));
  }

  /** Resolves once the feed has answered, or after 15 seconds; true when there is an update. */
  async checkAtStart(): Promise<boolean> {
    this.#shell.log.write('Checking for updates...');
    this.#startPeriodicChecks();
    const start = Date.now();
    const check = this.check().then(() => true);
    const isDone = await Promise.race([check, setTimeout(startCheckLimitMs, false, { ref: false })]);
    this.#shell.log.write(`Update check completed in ${Date.now() - start}ms (done=${isDone})`);
    return this.isUnderWay;
  }

  #startPeriodicChecks(): void {
    if (this.#timer) clearInterval(this.#timer);
    this.#timer = setInterval(() => {
      if (!this.#downloaded && !this.#shell.browserMode.isActive) void this.check({ background: true });
    }, recheckMs);
    this.#timer.unref();
    this.#shell.log.write(`Periodic update checks started (every ${recheckMs / 3_600_000}h)`);
  }

  async check({ background = false } = {}): Promise<void> {
    if (this.#downloaded) return this.#shell.log.write('Skipping update check - update already downloaded');
    if (!this.#isAutomatic()) return this.#shell.log.write('Skipping update check - automatic updates are off');
    this.#isBackgroundCheck = background;
    this.#shell.log.write(`Initiating update check...${background ? ' (background)' : ''}`);
    try {
      await this.#shell.platform.updates.check();
    } catch (error) {
      this.#shell.log.write(`Update check failed: ${messageOf(error)}`);
    }
  }

  /** The page asked: what is found may open the dialog, too. */
  async checkNow(): Promise<UpdateCheck | Failure> {
    const { log, platform } = this.#shell;
    log.write('Manual update check triggered');
    this.#isBackgroundCheck = false;
    try {
      const newest = await platform.updates.check();
      return {
        success: true,
        updateAvailable: newest !== null && isNewer(newest.version, platform.version),
        version: newest?.version ?? null,
        releaseDate: newest?.releaseDate ?? null,
        currentVersion: platform.version,
      };
    } catch (error) {
      log.write(`Manual update check error: ${messageOf(error)}`);
      return { success: false, error: messageOf(error) };
    }
  }

  async #offer(update: UpdateInfo): Promise<void> {
    const { log, platform, mainWindow } = this.#shell;
    const { version, releaseDate = null } = update;
    const isBackground = this.#isBackgroundCheck;
    log.write(`Update available: ${version}`);
    this.#pending = update;
    const rollout = await askRollout(this.#shell, version);
    if (!rollout.eligible) {
      const { reason = 'N/A', rollout_percentage = 'N/A', bucket = 'N/A' } = rollout;
      return log.write(`Not yet for this installation: ${reason} (${rollout_percentage} %, bucket ${bucket})`);
    }
    this.available = { version, releaseDate };
    await mainWindow.current
      ?.notify('onUpdateAvailableBadge', this.available)
      .catch((error) => log.write(`Could not tell the page of the update: ${messageOf(error)}`));
    if (isBackground) return log.write(`Update ${version} found by background check - banner only`);
    if (this.#isPromptOpen || this.#downloadingVersion) return;

    this.#isPromptOpen = true;
    const answer = await this.#shell.ask({
      type: 'info',
      title: 'Update Available',
      message: 'A new version is available!',
      detail: `Current version: ${platform.version}\nNew version: ${version}\n\nDownload now?`,
      buttons: ['Download', 'Later'],
      cancelButton: 1,
    });
    this.#isPromptOpen = false;
    if (answer.button === 0) await this.#download(version);
  }

  async #download(version: string): Promise<void> {
    const { log, platform } = this.#shell;
    this.#downloadingVersion = version;
    log.write(`Downloading update ${version} (current: ${platform.version})`);
    try {
      await platform.updates.download();
    } catch (error) {
      log.write(`Update download failed: ${messageOf(error)}`);
    }
    this.#downloadingVersion = null;
  }

  async #offerRestart(update: DownloadedUpdate): Promise<void> {
    const { log } = this.#shell;
    const { version, downloadedFile } = update;
    log.write(`Update downloaded: ${version}`);
    log.write(`Update file path: ${downloadedFile ?? 'unknown'}`);
    try {
      await this.#verify(update);
    } catch (error) {
      log.write(messageOf(error));
      return this.#shell.showError('Update Error', messageOf(error));
    }
    this.#downloaded = update;
    if (this.#timer) clearInterval(this.#timer);
    if (this.#restartPromptShown) return;
    this.#restartPromptShown = true;
    const answer = await this.#shell.ask({
      type: 'info',
      title: 'Update Ready',
      message: `Version ${version} is ready to install.\n\nRestart now to install it?`,
      detail: 'If you choose Later, it installs automatically the next time you close the app.',
      buttons: ['Restart Now', 'Later'],
      cancelButton: 1,
    });
    if (answer.button !== 0) return log.write('User chose to install update later');
    log.write('User chose to restart for update');
    await this.install({ silent: false, restart: true });
  }

  async #verify({ version, downloadedFile }: DownloadedUpdate): Promise<void> {
    const { log, settings } = this.#shell;
    if (!downloadedFile || !(await verifySignature(downloadedFile, settings.updatePublisher))) {
      throw new Error(`The installer of version ${version} failed verification and is not used.`);
    }
    log.write(`Update file verified at: ${downloadedFile}`);
  }

  /** Before the program ends, while the server can still make a backup, the update that waits is installed. */
  async prepareQuit(): Promise<void> {
    if (this.isReady) await this.install({ silent: true, restart: false });
  }

  async install(options: InstallOptions): Promise<void> {
    const { log, platform, splash } = this.#shell;
    this.#isInstalling = true;
    await splash.open('Backing up your books before the update…');
    await this.#backUp();
    this.#shell.isQuitting = true;
    await setTimeout(500);
    log.write('Starting the installer');
    try {
      // Days may have passed since the download, in which others could put their own file in its place.
      await this.#verify(this.#downloaded!);
      await platform.updates.install(options);
    } catch (error) {
      // The program goes on, so a server that stops is news again.
      this.#shell.isQuitting = false;
      this.#isInstalling = false;
      await splash.close();
      log.write(`Failed to start installer: ${messageOf(error)}`);
      const message = `Failed to start installer: ${messageOf(error)}`;
      await this.#shell.ask({ type: 'error', title: 'Update Error', message, buttons: ['OK'] });
    }
  }

  /** The update goes on without a backup, but never silently. The server takes the time that it needs. */
  async #backUp(): Promise<void> {
    const { log, platform, server, serverAddress } = this.#shell;
    log.write('Creating pre-update backup...');
    try {
      // Another program may answer in its place.
      if (!server.isServing) throw new Error('The server is not running.');
      const filename = await requestBackup(serverAddress, platform.version);
      log.write(`Pre-update backup created: ${filename ?? 'success'}`);
    } catch (error) {
      log.write(`WARNING: Pre-update backup failed: ${messageOf(error)}`);
      await this.#shell.ask({
        type: 'warning',
        title: 'Update Ready',
        message: 'No backup was made before this update.',
        detail: `${messageOf(error)}\n\nThe update will be installed all the same.`,
        buttons: ['OK'],
      });
    }
  }
}

/** Answers the backup's name. `fetch` would give up after five minutes, which large books exceed. */
function requestBackup(serverAddress: string, version: string): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const options = { method: 'POST', headers: { 'Content-Type': 'application/json' } };
    request(`${serverAddress}/api/internal/pre-update-backup`, options, (response) => {
      const { statusCode, statusMessage } = response;
      json(response).then((answer) => {
        const { filename, details } = answer as { filename?: string; details?: string };
        if (statusCode === 200) resolve(filename);
        else reject(new Error(details || statusMessage || `Status ${statusCode}`));
      }, reject);
    })
      .on('error', reject)
      .end(JSON.stringify({ version }));
  });
}

/** Versions that can't be compared count as newer when they differ. */
export function isNewer(version: string, running: string): boolean {
  return semver.valid(version) && semver.valid(running) ? semver.gt(version, running) : version !== running;
}

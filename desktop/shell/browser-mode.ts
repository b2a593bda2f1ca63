// On Windows 10 the built-in window can stop responding after larger operations. There the page may be shown in a
// browser instead: the server keeps running, the window hides, and a tray icon leads back.

import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { type Answer, type DisplayMode, displayModes } from '../bridge.ts';
import type { Tray } from '../platform/platform.ts';
import { readJsonFile, replaceFile } from './files.ts';
import { messageOf } from './secrets.ts';
import { bringToFront, type Shell } from './shell.ts';

const updateCheckMs = 5000;

interface DisplayPreference {
  mode: DisplayMode;
  askEveryTime?: boolean;
}

export class BrowserMode {
  #shell: Shell;
  #file: string;
  #tray: Tray | null = null;
  #isAnswering = false;
  /** The page is shown in a browser and the main window is hidden. */
  isActive = false;

  constructor(shell: Shell) {
    this.#shell = shell;
    this.#file = join(shell.platform.folders.userData, 'display-mode.json');
  }

  #loadPreference(): DisplayPreference | null {
    try {
      const preference = readJsonFile(this.#file);
      return isDisplayMode(preference?.mode) ? { mode: preference.mode } : null;
    } catch (error) {
      this.#shell.log.write(`Failed to load browser mode prefs: ${messageOf(error)}`);
      return null;
    }
  }

  /** A choice that can't be kept holds for this time all the same. */
  #savePreference(preference: DisplayPreference): boolean {
    try {
      replaceFile(this.#file, JSON.stringify({ ...preference, chosenAt: new Date().toISOString() }));
      return true;
    } catch (error) {
      this.#shell.log.write(`Failed to save browser mode prefs: ${messageOf(error)}`);
      return false;
    }
  }

  getDisplayMode() {
    return {
      isWindows10: this.#isWindows10,
      currentMode: this.#loadPreference()?.mode ?? 'builtin',
      firefoxInstalled: this.#findFirefox() !== undefined,
    };
  }

  /** Counts from the next start on. */
  setDisplayMode(mode: unknown): Answer & { mode?: DisplayMode; requiresRestart?: boolean } {
    if (!isDisplayMode(mode)) return { success: false, error: 'Invalid mode' };
    if (!this.#savePreference({ mode })) return { success: false, error: 'The choice could not be saved' };
    this.#shell.log.write(`Display mode changed to: ${mode}`);
    return { success: true, mode, requiresRestart: true };
  }

  get #isWindows10(): boolean {
    const { system, systemRelease } = this.#shell.platform;
    return system === 'win32' && isWindows10Release(systemRelease);
  }

  /** What was chosen once, in whatever way, holds for each start. */
  async openAsChosen(): Promise<void> {
    const mode = this.#isWindows10 ? this.#loadPreference()?.mode : undefined;
    if (mode && mode !== 'builtin') await this.#handOff(mode);
  }

  /** Whoever has never chosen is asked, when there is something to show. */
  async askAtStart(): Promise<void> {
    if (!this.#isWindows10 || this.#loadPreference() || !(await this.#shell.mainWindow.hasLoaded)) return;
    this.#shell.log.write('Win10 first launch — showing browser mode dialog');
    const mode = await this.#askMode(true);
    this.#shell.log.write(`User chose display mode: ${mode}`);
    if (mode !== 'builtin') await this.#handOff(mode);
  }

  async #handOff(mode: DisplayMode): Promise<void> {
    this.#shell.log.write(`Handing off to browser mode: ${mode}`);
    this.isActive = true;
    await this.#openBrowser(mode);
    await this.#showTray();
    await this.#shell.mainWindow.current?.hide();
  }

  async #askMode(isFirst: boolean): Promise<DisplayMode> {
    const hasFirefox = this.#findFirefox() !== undefined;
    const choices: { mode: DisplayMode; label: string }[] = [
      { mode: 'default', label: 'Open in Default Browser (Recommended)' },
      ...(hasFirefox ? [{ mode: 'firefox' as const, label: 'Open in Firefox' }] : []),
      { mode: 'builtin', label: 'Continue in App' },
    ];
    const { button, isChecked } = await this.#shell.ask({
      type: 'question',
      title: `${this.#shell.settings.applicationName} — Windows 10 Detected`,
      message: 'Windows 10 detected — recommend opening in a browser',
      detail: choiceDetail(isFirst, hasFirefox),
      buttons: choices.map(({ label }) => label),
      cancelButton: choices.length - 1,
      checkbox: isFirst ? undefined : "Don't ask again (use this choice every time)",
    });
    const { mode } = choices[button];
    if (isFirst || isChecked) this.#savePreference({ mode, askEveryTime: isFirst });
    return mode;
  }

  async #openBrowser(mode: DisplayMode): Promise<void> {
    const { log, platform, serverAddress } = this.#shell;
    const firefox = mode === 'firefox' ? this.#findFirefox() : undefined;
    if (mode === 'firefox' && !firefox) log.write('Firefox not found, falling back to default browser');
    try {
      if (!firefox) return await platform.openInBrowser(serverAddress);
      spawn(firefox, [serverAddress], { detached: true, stdio: 'ignore' })
        .on('error', (error) => log.write(`Could not start Firefox: ${messageOf(error)}`))
        .unref();
    } catch (error) {
      log.write(`Could not open the browser: ${messageOf(error)}`);
    }
  }

  #findFirefox(): string | undefined {
    return this.#shell.platform.folders.firefox.find((path) => existsSync(path));
  }

  async #showTray(): Promise<void> {
    const { platform, settings } = this.#shell;
    const name = settings.applicationName;
    const open = () => this.#shell.inBackground(this.#openBrowser(this.#loadPreference()?.mode ?? 'default'));
    this.#tray = await platform.showTray({
      tooltip: `${name} (Browser Mode)`,
      entries: [
        { label: `Open ${name}`, run: open },
        { label: 'Switch to Built-in Viewer', run: () => this.#shell.inBackground(this.#switchToWindow()) },
        { label: 'Quit', run: () => platform.quit() },
      ],
      onDoubleClick: open,
      balloon: {
        title: `${name} is running`,
        text: 'The app is open in your browser. You can also click this tray icon to reopen it, change display mode, or quit.',
      },
    });
  }

  async #switchToWindow(): Promise<void> {
    this.#savePreference({ mode: 'builtin', askEveryTime: false });
    const window = this.#shell.mainWindow.current;
    if (!window) return this.#shell.restart();
    await this.#leave();
    await bringToFront(window);
  }

  async #leave(): Promise<void> {
    this.isActive = false;
    this.#tray?.remove();
    this.#tray = null;
    // Whoever closed it while it was shown for an update would be left with nothing.
    if (!this.#shell.mainWindow.current) await this.#shell.mainWindow.open();
  }

  /** The user started the program again while its page is in a browser. Impatient ones are asked once. */
  async answerSecondStart(): Promise<void> {
    if (this.#isAnswering) return;
    this.#isAnswering = true;
    try {
      await this.#offerWindow();
    } finally {
      this.#isAnswering = false;
    }
  }

  async #offerWindow(): Promise<void> {
    const { log, server, mainWindow, updates } = this.#shell;
    log.write('Second start in browser mode');
    if (!server.isRunning) {
      log.write('Server not running - attempting restart');
      await server.start();
      if (!(await server.waitUntilReady())) {
        const reason = server.problem ?? 'Please check your database connection and try again.';
        return this.#shell.showError('Startup Error', `Server failed to start. ${reason}`);
      }
    }
    if (mainWindow.current) await bringToFront(mainWindow.current);
    this.#shell.inBackground(updates.check());
    await setTimeout(updateCheckMs);
    if (updates.isUnderWay) {
      log.write('The update is handled in the built-in window');
      return this.#leave();
    }
    const mode = this.#isWindows10 ? await this.#askMode(false) : 'builtin';
    log.write(`Second instance - user chose: ${mode}`);
    if (mode === 'builtin') return this.#leave();
    await this.#openBrowser(mode);
    await mainWindow.current?.hide();
  }
}

function choiceDetail(isFirst: boolean, hasFirefox: boolean): string {
  const alternative = hasFirefox ? ' Firefox is also available as an alternative.' : '';
  return [
    'Windows 10 has a known issue with the built-in viewer that may cause the interface to become unresponsive after larger operations.',
    '✅ Any modern browser avoids this issue — Edge, Chrome, and Firefox all work well.',
    `We recommend opening in your default browser for the best experience.${alternative}`,
    isFirst
      ? 'Your choice will be remembered for future sessions. You can change it in Settings → Display Mode.'
      : 'You can change your default in Settings → Display Mode.',
  ].join('\n\n');
}

const isDisplayMode = (mode: unknown): mode is DisplayMode => displayModes.includes(mode as DisplayMode);

/** Windows 11 calls itself 10.0 as well; its builds begin at 22000. */
export function isWindows10Release(release: string): boolean {
  const build = Number.parseInt(release.split('.')[2] ?? '', 10);
  return build > 0 && build < 22_000;
}

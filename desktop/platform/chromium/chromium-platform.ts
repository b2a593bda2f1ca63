// Runs the shell with Chromium windows, for developing and testing it where Electron can't be had. Message boxes and the
// tray icon are small windows, print jobs go to the system's spooler.

import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { release } from 'node:os';
import { dirname, join } from 'node:path';
import { type BrowserContext, chromium, type Page, type Request, type Route } from 'playwright-core';
import { runProgram } from '../../shell/programs.ts';
import type {
  Folders,
  Message,
  MessageAnswer,
  Platform,
  Printer,
  ProgramFiles,
  SecretStore,
  ShellWindow,
  Shortcut,
  Tray,
  TrayOptions,
  WindowOptions,
} from '../platform.ts';
import type { UpdateComponent } from '../updates.ts';
import { ChromiumWindow } from './chromium-window.ts';
import { InstanceLock } from './instance-lock.ts';
import { KeyFileSecrets } from './key-file-secrets.ts';
import { askInWindow } from './message-window.ts';
import { listPrinters } from './spooler.ts';

export interface ChromiumOptions {
  /** Chromium's own program. */
  browser: string;
  headless: boolean;
  program: ProgramFiles;
  folders: Folders;
  version: string;
  /** What a test plays: another system, another release, a release feed. */
  system?: NodeJS.Platform;
  systemRelease?: string;
  updates?: UpdateComponent;
}

export class ChromiumPlatform implements Platform {
  readonly system: NodeJS.Platform;
  readonly systemRelease: string;
  readonly version: string;
  readonly folders: Folders;
  readonly program: ProgramFiles;
  readonly updates: UpdateComponent;
  readonly secrets: SecretStore;
  /** Resolves when the program has ended. */
  readonly ended: Promise<void>;

  #options: ChromiumOptions;
  #context: Promise<BrowserContext> | null = null;
  #lock: InstanceLock;
  #windows = new Set<ChromiumWindow>();
  #hotkeys: Shortcut[] = [];
  #onAllWindowsClosed = () => {};
  #beforeQuit = async () => {};
  #quitting: Promise<void> | null = null;
  #reportEnd = () => {};
  #successor: (() => ChildProcess) | null = null;

  constructor(options: ChromiumOptions) {
    this.#options = options;
    this.system = options.system ?? process.platform;
    this.systemRelease = options.systemRelease ?? release();
    this.version = options.version;
    this.folders = options.folders;
    this.program = options.program;
    this.updates = options.updates ?? withoutFeed;
    this.secrets = new KeyFileSecrets({ user: options.folders.userData, computer: options.folders.sharedData });
    this.#lock = new InstanceLock(options.folders.userData);
    this.ended = new Promise((resolve) => {
      this.#reportEnd = resolve;
    });
  }

  takeInstanceLock(): Promise<boolean> {
    return this.#lock.take();
  }

  onSecondStart(listener: () => void): void {
    this.#lock.onSecondStart = listener;
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    const page = await this.#openPage(options.width, options.height);
    const shortcuts = [...this.#hotkeys, ...(options.shortcuts ?? [])];
    const window = await ChromiumWindow.open(page, { ...options, shortcuts }, (message) => this.showMessage(message));
    this.#windows.add(window);
    window.onClosed(() => {
      this.#windows.delete(window);
      if (this.#windows.size === 0 && !this.#quitting) this.#onAllWindowsClosed();
    });
    return window;
  }

  /** All pages that are open, message boxes included: what a user has on the screen. */
  async pages(): Promise<Page[]> {
    return (await this.#browser()).pages();
  }

  async #openPage(width: number, height: number): Promise<Page> {
    const context = await this.#browser();
    const [first] = context.pages();
    const session = await context.newCDPSession(first);
    // Several windows may open at once: the mark says which page is this one's.
    const url = `about:blank#${randomUUID()}`;
    const [page] = await Promise.all([
      context.waitForEvent('page', (opened) => opened.url() === url),
      session.send('Target.createTarget', { url, newWindow: true, width, height }),
    ]);
    await session.detach();
    return page;
  }

  #browser(): Promise<BrowserContext> {
    this.#context ??= this.#startBrowser();
    return this.#context;
  }

  async #startBrowser(): Promise<BrowserContext> {
    const { browser, headless, folders } = this.#options;
    const context = await chromium.launchPersistentContext(join(folders.userData, 'browser'), {
      executablePath: browser,
      headless,
      viewport: null,
      // Without a language of the system it is very slow in folders with names such as "Jürgen".
      env: { LANG: 'C.UTF-8', ...process.env },
      // Its sandbox works neither for root nor in most containers, and it shows our own pages only.
      chromiumSandbox: false,
    });
    await context.route(
      (url) => [...this.#windows].some((window) => window.route(url.href) !== 'here'),
      (route) => this.#divert(route),
    );
    return context;
  }

  /** Pages that a window may not show go to the system's browser, or nowhere. */
  async #divert(route: Route): Promise<void> {
    const request = route.request();
    if (!request.isNavigationRequest()) return route.fallback();
    const address = request.url();
    const window = await this.#findOwner(request);
    const ways = (window ? [window] : [...this.#windows]).map((candidate) => candidate.route(address));
    if (!ways.includes('browser') && ways.includes('here')) return route.fallback();
    // An aborted page leaves what was there before it; a window that is just being opened has nothing to keep.
    await route.abort(window ? 'aborted' : 'blockedbyclient');
    if (ways.includes('browser')) await this.openInBrowser(address);
  }

  /** Null for the first request of a page that a window is just opening: Chromium doesn't say yet whose it is. */
  async #findOwner(request: Request): Promise<ChromiumWindow | null> {
    try {
      const page = request.frame().page();
      const opener = await page.opener();
      return [...this.#windows].find((window) => window.owns(page) || (opener && window.owns(opener))) ?? null;
    } catch {
      return null;
    }
  }

  onAllWindowsClosed(listener: () => void): void {
    this.#onAllWindowsClosed = listener;
  }

  async showMessage(message: Message): Promise<MessageAnswer> {
    const page = await this.#openPage(480, 340);
    const answer = await askInWindow(page, message);
    await page.close().catch(() => {});
    return answer ?? { button: message.cancelButton ?? 0, isChecked: false };
  }

  async showTray({ tooltip, entries, balloon }: TrayOptions): Promise<Tray> {
    const page = await this.#openPage(320, 260);
    const buttons = entries.map(({ label }) => label);
    const message: Message = { type: 'info', title: tooltip, message: balloon.title, detail: balloon.text, buttons };
    const serve = async () => {
      for (let answer = await askInWindow(page, message); answer; answer = await askInWindow(page, message)) {
        entries[answer.button].run();
      }
    };
    void serve();
    return { remove: () => void page.close() };
  }

  /** Works in the windows that open from now on, not in other programs. */
  registerHotkey(keys: Shortcut): boolean {
    this.#hotkeys.push(keys);
    return true;
  }

  listPrinters(): Promise<Printer[]> {
    return listPrinters();
  }

  async openInBrowser(address: string): Promise<void> {
    const { success, failure } = await runProgram('xdg-open', [address], { timeoutMs: 10_000 });
    if (!success) throw new Error(failure);
  }

  showInFolder(path: string): void {
    void this.openInBrowser(dirname(path));
  }

  beforeQuit(step: () => Promise<void>): void {
    this.#beforeQuit = step;
  }

  quit(): void {
    this.#quitting ??= this.#end();
  }

  async #end(): Promise<void> {
    await this.#beforeQuit();
    await (await this.#context)?.close();
    await this.#lock.release();
    this.#successor?.().unref();
    this.#reportEnd();
  }

  relaunch(): void {
    const [program, ...programArguments] = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
    this.#successor = () => spawn(program, programArguments, { detached: true, stdio: 'ignore' });
    this.quit();
  }
}

const withoutFeed: UpdateComponent = {
  check: async () => null,
  download: async () => {
    throw new Error('There is no release feed');
  },
  install: async () => {
    throw new Error('There is no release feed');
  },
  listen: () => {},
};

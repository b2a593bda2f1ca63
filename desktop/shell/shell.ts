// The desktop program: keeps one instance, runs the server and shows its pages. Without a database it shows the setup.

import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Message, MessageAnswer, Platform, ShellWindow } from '../platform/platform.ts';
import { type ShellSettings, serverAddress } from '../settings.ts';
import { BrowserMode } from './browser-mode.ts';
import { DatabaseSettings } from './database-config.ts';
import { Log } from './log.ts';
import { MainWindow } from './main-window.ts';
import { messageOf } from './secrets.ts';
import { ServerProcess } from './server-process.ts';
import { SetupWindow } from './setup-window.ts';
import { SplashWindow } from './splash-window.ts';
import { Unstick } from './unstick.ts';
import { Updates } from './updates.ts';
import { Zoom } from './zoom.ts';

/** Starts the program, or leaves the work to the instance that runs already: then the answer is null. */
export async function startShell(platform: Platform, settings: ShellSettings): Promise<Shell | null> {
  if (!(await platform.takeInstanceLock())) {
    platform.quit();
    return null;
  }
  const shell = new Shell(platform, settings);
  await shell.start();
  return shell;
}

export class Shell {
  readonly platform: Platform;
  readonly settings: ShellSettings;
  readonly log: Log;
  readonly database: DatabaseSettings;
  readonly server: ServerProcess;
  readonly zoom: Zoom;
  readonly mainWindow: MainWindow;
  readonly splash: SplashWindow;
  readonly setup: SetupWindow;
  readonly unstick: Unstick;
  readonly updates: Updates;
  readonly browserMode: BrowserMode;
  /** The user or the shell is ending the program: the server's end is no news then. */
  isQuitting = false;

  constructor(platform: Platform, settings: ShellSettings) {
    this.platform = platform;
    this.settings = settings;
    this.log = new Log(platform.folders.userData);
    this.database = new DatabaseSettings(platform, this.log);
    this.server = new ServerProcess(this);
    this.zoom = new Zoom(platform.folders.userData, this.log);
    this.mainWindow = new MainWindow(this);
    this.splash = new SplashWindow(this);
    this.setup = new SetupWindow(this);
    this.unstick = new Unstick(this);
    this.updates = new Updates(this);
    this.browserMode = new BrowserMode(this);
  }

  async start(): Promise<void> {
    this.platform.onSecondStart(() => this.inBackground(this.#answerSecondStart()));
    this.platform.onAllWindowsClosed(() => this.endWhenUnused());
    this.platform.beforeQuit(() => this.#cleanUp());
    this.unstick.registerHotkey();

    const config = await this.database.loadDatabaseConfig();
    if (config) {
      this.database.useForServer(config);
      await this.splash.open(`Starting ${this.settings.applicationName}…`);
      this.inBackground(this.server.start());
      await this.openMainWindow();
    } else {
      await this.setup.open();
    }
  }

  async openMainWindow(): Promise<void> {
    await this.mainWindow.open({ mayLeave: true });
    setTimeout(() => this.inBackground(this.#checkAfterStart()), this.settings.updateCheckDelayMs).unref();
  }

  async #checkAfterStart(): Promise<void> {
    if (this.isQuitting) return;
    const isUpdating = await this.updates.checkAtStart();
    if (isUpdating) return this.log.write('Win10: Update in progress — skipping browser mode prompt');
    await this.browserMode.askAtStart();
  }

  async #answerSecondStart(): Promise<void> {
    this.log.write('Second instance detected - focusing existing window');
    if (this.browserMode.isActive) return this.browserMode.answerSecondStart();
    // While the splash is there, the main window has nothing to show yet.
    const window = this.splash.current ?? this.mainWindow.current ?? this.setup.current;
    if (window) await bringToFront(window);
  }

  /** Ends the program when there is neither a window to look at nor a tray icon that leads back to one. */
  endWhenUnused(): void {
    if (this.mainWindow.current || this.setup.current || this.setup.isHandingOver) return;
    if (this.browserMode.isActive) {
      this.log.write('All windows closed - the server keeps running behind the tray icon');
      return;
    }
    this.log.write('All windows closed - cleaning up');
    if (this.platform.system !== 'darwin') this.platform.quit();
  }

  /** Ends the program and starts it again, with the update that waits for the end. */
  async restart(): Promise<void> {
    if (this.updates.isReady) await this.updates.install({ silent: false, restart: true });
    else this.platform.relaunch();
  }

  async #cleanUp(): Promise<void> {
    this.log.write('App before-quit - ensuring cleanup');
    await this.updates.prepareQuit();
    this.isQuitting = true;
    await this.server.stop();
  }

  /** For work that nobody waits for: its failure reaches the log. */
  inBackground(work: Promise<unknown>): void {
    work.catch((error) => this.log.write(`Unexpected failure: ${messageOf(error)}`));
  }

  /** A message with one button. Nobody waits for it. */
  showError(title: string, text: string): void {
    void this.ask({ type: 'error', title, message: text, buttons: ['OK'] });
  }

  /** A box that can't be shown counts as dismissed. */
  async ask(message: Message): Promise<MessageAnswer> {
    try {
      return await this.platform.showMessage(message);
    } catch (error) {
      this.log.write(`Could not show "${message.title}": ${messageOf(error)}`);
      return { button: message.cancelButton ?? 0, isChecked: false };
    }
  }

  /** The address of one of the shell's own pages. */
  page(name: string): string {
    return pathToFileURL(join(this.platform.program.pages, name)).href;
  }

  get serverAddress(): string {
    return serverAddress(this.settings);
  }
}

export async function bringToFront(window: ShellWindow): Promise<void> {
  await window.show();
  if ((await window.state()).isMinimized) await window.restore();
  await window.focus();
}

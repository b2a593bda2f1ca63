import { setTimeout } from 'node:timers/promises';
import { type Answer, startupTimeout } from '../bridge.ts';
import { routeAddress } from './addresses.ts';
import { setupBridge } from './bridge.ts';
import { messageOf } from './secrets.ts';
import { SingleWindow } from './single-window.ts';

/** The new window is there before the old one goes, so that something is always on the screen. */
const closingDelayMs = 1000;

/** Shown when no database is configured. Hands over to the main window when the user has finished. */
export class SetupWindow extends SingleWindow {
  /** Closing the window does not end the program meanwhile. */
  isHandingOver = false;

  async open(): Promise<void> {
    const page = this.shell.page('setup.html');
    const window = await this.shell.platform.openWindow({
      title: `${this.shell.settings.applicationName} - Database Setup`,
      width: 700,
      height: 800,
      resizable: false,
      bridge: setupBridge(this.shell, (progress) => {
        if (!window.isDestroyed) this.shell.inBackground(window.notify('onPostgreSQLInstallProgress', progress));
      }),
      route: (address) => routeAddress(address, [page]),
    });
    this.window = window;
    await window.load(page);
    this.shell.log.write('Database setup window created');
  }

  /** Starts the server on the database that was set up and opens the main window. */
  async launchMainApp(): Promise<Answer> {
    const { log, server } = this.shell;
    if (this.isHandingOver) return { success: false, error: 'The application is being started already' };
    log.write('Launching the main application');
    this.isHandingOver = true;
    try {
      await server.start();
      log.write('Waiting for server to be ready...');
      if (!(await server.waitUntilReady())) {
        log.write('ERROR: Server failed to start');
        this.#endHandOver();
        return {
          success: false,
          error: server.isExpected ? startupTimeout : (server.problem ?? 'The server has stopped.'),
        };
      }
      log.write('Creating main window');
      await this.shell.openMainWindow();
    } catch (error) {
      log.write(`Launch failed: ${error instanceof Error ? error.stack : error}`);
      this.#endHandOver();
      return { success: false, error: messageOf(error) };
    }
    this.shell.inBackground(this.#closeSoon());
    return { success: true };
  }

  async #closeSoon(): Promise<void> {
    await setTimeout(closingDelayMs);
    this.shell.log.write('Closing database setup window');
    try {
      await this.current?.close();
    } finally {
      this.#endHandOver();
    }
  }

  /** The user may have closed the last window meanwhile. */
  #endHandOver(): void {
    this.isHandingOver = false;
    this.shell.endWhenUnused();
  }
}

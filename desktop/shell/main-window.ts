// The window that shows the application: loads the server's page once it answers, and takes the window's own keys.

import { setTimeout } from 'node:timers/promises';
import { paymentOrigins } from '../../app/frame/server/payment-services.ts';
import type { AddressRoute, ShellWindow, Shortcut } from '../platform/platform.ts';
import { routeAddress } from './addresses.ts';
import { mainBridge } from './bridge.ts';
import { messageOf } from './secrets.ts';
import { SingleWindow } from './single-window.ts';
import { limitZoom, percent } from './zoom.ts';

/** A first start creates the whole database before it answers. */
const loadAttempts = 90;
const pollMs = 1000;

export class MainWindow extends SingleWindow {
  /** Whether the application came to be shown. */
  hasLoaded: Promise<boolean> = Promise.resolve(false);

  /**
   * Opens the window; the page follows as soon as the server answers. `mayLeave` opens it where the user wants it at each
   * start, which can be a browser.
   */
  async open({ mayLeave = false } = {}): Promise<void> {
    const { platform, settings, zoom } = this.shell;
    const window = await platform.openWindow({
      title: settings.applicationName,
      width: 1400,
      height: 900,
      hidden: true,
      shortcuts: this.#shortcuts(),
      bridge: mainBridge(this.shell),
      route: (address) => this.#route(address),
    });
    this.window = window;
    await window.setZoomFactor(zoom.factor);
    this.hasLoaded = this.#loadWhenReady(window, mayLeave);
    this.shell.inBackground(this.hasLoaded);
  }

  /** For the page that says why there is no server: it may have ended long ago. */
  async tryAgain(): Promise<void> {
    const window = this.current;
    if (!window) return;
    await this.shell.server.start();
    await this.#loadWhenReady(window);
  }

  async #loadWhenReady(window: ShellWindow, mayLeave = false): Promise<boolean> {
    const { log, server, serverAddress } = this.shell;
    let problem: string | null = null;
    for (let attempt = 1; attempt <= loadAttempts && !window.isDestroyed && server.isExpected; attempt++) {
      log.write(`Attempting to connect to server (attempt ${attempt}/${loadAttempts})...`);
      try {
        if (await server.answers('/', 2000, (status) => status === 200 || status === 304)) {
          log.write('Server is ready - loading app');
          await window.load(serverAddress);
          if (mayLeave) await this.shell.browserMode.openAsChosen();
          if (!this.shell.browserMode.isActive) await window.show();
          await this.shell.splash.close();
          return true;
        }
      } catch (error) {
        problem = messageOf(error);
        log.write(`Error checking server: ${problem}`);
      }
      log.write(`Server not ready yet, retrying in ${pollMs / 1000}s...`);
      await setTimeout(pollMs);
    }
    if (window.isDestroyed) return false;
    log.write(`${server.isExpected ? 'Max attempts reached' : 'Server not running'} - showing error page`);
    const slowStart = 'Server took too long to start. This may happen on first run while the database is being set up.';
    await this.#showServerError(window, problem ?? (server.isExpected ? slowStart : 'The server is not running.'));
    return false;
  }

  async #showServerError(window: ShellWindow, detail: string): Promise<void> {
    const { problem, lastError } = this.shell.server;
    const content = new URLSearchParams({ detail: problem ?? detail, serverError: lastError ?? '' });
    await window.load(`${this.shell.page('connection-error.html')}?${content}`);
    await window.show();
    await this.shell.splash.close();
  }

  /** While our server is down, another program may answer at its address. */
  #route(address: string): AddressRoute {
    const { server, serverAddress } = this.shell;
    if (!server.isServing && URL.parse(address)?.origin === serverAddress) return 'nowhere';
    // Customers approve payments in a window that PayPal opens and then reports to the page.
    return routeAddress(address, [serverAddress, this.shell.page('connection-error.html'), ...paymentOrigins().frames]);
  }

  /** Applies the factor and keeps it. Answers what was applied, or null without a window. */
  async setZoom(factor: number, occasion = 'Zoom set to:'): Promise<number | null> {
    const window = this.current;
    if (!window) return null;
    const applied = limitZoom(factor);
    await window.setZoomFactor(applied);
    this.shell.zoom.save(applied);
    this.shell.log.write(`${occasion} ${percent(applied)}`);
    return applied;
  }

  /** For a database that was moved, or that can't be used. The setup opens a new window when it is done. */
  async changeDatabase(): Promise<void> {
    await this.shell.server.stop();
    await this.shell.setup.open();
    await this.current?.close();
  }

  #shortcuts(): Shortcut[] {
    const { zoom } = this.shell;
    const zoomTo = (factor: number, occasion: string) => this.shell.inBackground(this.setZoom(factor, occasion));
    const toggleDeveloperTools = () => this.current?.toggleDeveloperTools();
    return [
      { keys: ['i'], control: true, shift: true, run: toggleDeveloperTools },
      { keys: ['F12'], run: toggleDeveloperTools },
      { keys: ['p'], control: true, shift: false, alt: false, run: () => this.shell.inBackground(this.#printPage()) },
      { keys: ['+', '='], control: true, run: () => zoomTo(zoom.factor + 0.1, 'Zoom in:') },
      { keys: ['-'], control: true, run: () => zoomTo(zoom.factor - 0.1, 'Zoom out:') },
      { keys: ['0'], control: true, run: () => zoomTo(1, 'Zoom reset to') },
    ];
  }

  async #printPage(): Promise<void> {
    const outcome = await this.current?.print({ silent: false });
    if (outcome && !outcome.success && !outcome.cancelled) {
      this.shell.log.write(`Ctrl+P print failed: ${outcome.reason}`);
    }
  }
}

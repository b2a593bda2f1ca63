import { BrowserWindow, dialog, screen, type WebContents } from 'electron';
import type { Bounds, PrintOptions, PrintOutcome, ShellWindow, WindowOptions, WindowState } from '../platform.ts';
import { findShortcut } from '../shortcuts.ts';
import { noticeChannel, operationsArgument, subscriptionsArgument } from './channels.ts';

/** What a window needs from the program around it. */
export interface Surroundings {
  preload: string;
  icon: string;
  openInBrowser(address: string): Promise<void>;
  isQuitting(): boolean;
}

/** Pages reach nothing of Node.js. Chromium's viewer for PDF files counts as a plugin. */
const pagePreferences = { contextIsolation: true, sandbox: true, nodeIntegration: false, plugins: true };

export class ElectronWindow implements ShellWindow {
  readonly title: string;
  readonly options: WindowOptions;
  #window: BrowserWindow;
  #surroundings: Surroundings;
  #zoomFactor = 1;

  constructor(options: WindowOptions, surroundings: Surroundings) {
    const { preload, icon } = surroundings;
    const { title, resizable = true, frameless = false, hidden = false, bridge } = options;
    this.title = title;
    this.options = options;
    this.#surroundings = surroundings;
    const bridgeArguments = bridge && [
      operationsArgument + bridge.operations.join(','),
      subscriptionsArgument + bridge.subscriptions.join(','),
    ];
    // Windows that can't be resized would have their buttons below the edge of a small screen.
    const { workAreaSize } = screen.getPrimaryDisplay();
    this.#window = new BrowserWindow({
      title,
      width: Math.min(options.width, workAreaSize.width),
      height: Math.min(options.height, workAreaSize.height),
      resizable,
      frame: !frameless,
      show: !hidden,
      icon,
      autoHideMenuBar: true,
      webPreferences: { ...pagePreferences, ...(bridgeArguments && { preload, additionalArguments: bridgeArguments }) },
    });
    const { webContents } = this.#window;
    this.#guardNavigation(webContents);
    this.#askBeforeLoss(this.#window);
    this.#takeKeys(webContents);
    webContents.on('dom-ready', () => webContents.setZoomFactor(this.#zoomFactor));
  }

  /** Whether a call comes from this window's own page, and not from a frame within it. */
  isCaller(contents: WebContents, frame: Electron.WebFrameMain | null): boolean {
    return !this.isDestroyed && contents === this.#window.webContents && frame?.parent === null;
  }

  /** Pages that this window may not show go to the system's browser, or nowhere. */
  #guardNavigation(contents: WebContents): void {
    const divert = (address: string): boolean => {
      const way = this.options.route?.(address) ?? 'nowhere';
      if (way === 'browser') void this.#surroundings.openInBrowser(address).catch(() => {});
      return way !== 'here';
    };
    contents.on('will-navigate', (event) => {
      if (divert(event.url)) event.preventDefault();
    });
    contents.on('will-redirect', (event) => {
      if (event.isMainFrame && divert(event.url)) event.preventDefault();
    });
    contents.setWindowOpenHandler(({ url }) => {
      if (divert(url)) return { action: 'deny' };
      // Without the preload script such a window has no bridge.
      const overrideBrowserWindowOptions = { autoHideMenuBar: true, webPreferences: pagePreferences };
      return { action: 'allow', overrideBrowserWindowOptions };
    });
    contents.on('did-create-window', (opened) => {
      this.#guardNavigation(opened.webContents);
      this.#askBeforeLoss(opened);
    });
  }

  /** Electron doesn't ask as browsers do: a page with unsaved changes would just refuse to close. */
  #askBeforeLoss(window: BrowserWindow): void {
    window.webContents.on('will-prevent-unload', (event) => {
      const mayLeave = () =>
        dialog.showMessageBoxSync(window, {
          type: 'warning',
          title: this.title,
          message: 'Leave without saving?',
          detail: 'Changes that were not saved will be lost.',
          buttons: ['Leave', 'Stay'],
          defaultId: 1,
          cancelId: 1,
          noLink: true,
        }) === 0;
      // The server has ended by then, so nothing could be saved any more.
      if (this.#surroundings.isQuitting() || mayLeave()) event.preventDefault();
    });
  }

  #takeKeys(contents: WebContents): void {
    const { shortcuts = [] } = this.options;
    contents.on('before-input-event', (event, input) => {
      const shortcut = shortcuts[findShortcut(shortcuts, input)];
      if (!shortcut) return;
      event.preventDefault();
      if (input.type === 'keyDown' && !input.isAutoRepeat) shortcut.run();
    });
  }

  get isDestroyed(): boolean {
    return this.#window.isDestroyed();
  }

  load(address: string): Promise<void> {
    return this.#window.loadURL(address);
  }

  async state(): Promise<WindowState> {
    return {
      bounds: this.#window.getBounds(),
      isVisible: this.#window.isVisible(),
      isMinimized: this.#window.isMinimized(),
      isMaximized: this.#window.isMaximized(),
    };
  }

  async setBounds(bounds: Bounds): Promise<void> {
    this.#window.setBounds(bounds);
  }

  async minimize(): Promise<void> {
    this.#window.minimize();
  }

  async restore(): Promise<void> {
    this.#window.restore();
  }

  async show(): Promise<void> {
    this.#window.show();
  }

  async hide(): Promise<void> {
    this.#window.hide();
  }

  async focus(): Promise<void> {
    this.#window.focus();
  }

  async close(): Promise<void> {
    this.#window.close();
  }

  onClosed(listener: () => void): void {
    this.#window.on('closed', listener);
  }

  setOpacity(opacity: number): void {
    this.#window.setOpacity(opacity);
  }

  async setZoomFactor(factor: number): Promise<void> {
    this.#zoomFactor = factor;
    this.#window.webContents.setZoomFactor(factor);
  }

  toggleDeveloperTools(): void {
    this.#window.webContents.toggleDevTools();
  }

  print(options: PrintOptions): Promise<PrintOutcome> {
    return new Promise((resolve) => {
      this.#window.webContents.print({ ...options, printBackground: true }, (success, reason) => {
        resolve({ success, cancelled: !success && /cancell?ed/i.test(reason), reason });
      });
    });
  }

  async notify(subscription: string, notice: unknown): Promise<void> {
    this.#window.webContents.send(noticeChannel, subscription, notice);
  }
}

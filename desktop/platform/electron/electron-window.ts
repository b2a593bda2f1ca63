import { BrowserWindow, type WebContents } from 'electron';
import type { Bounds, PrintOptions, PrintOutcome, ShellWindow, WindowOptions, WindowState } from '../platform.ts';
import { findShortcut } from '../shortcuts.ts';
import { noticeChannel, operationsArgument, subscriptionsArgument } from './channels.ts';

/** What a window needs from the program around it. */
export interface Surroundings {
  preload: string;
  icon: string;
  openInBrowser(address: string): Promise<void>;
}

const closedToNode = { contextIsolation: true, sandbox: true, nodeIntegration: false };

export class ElectronWindow implements ShellWindow {
  readonly title: string;
  readonly options: WindowOptions;
  #window: BrowserWindow;
  #openInBrowser: Surroundings['openInBrowser'];
  #zoomFactor = 1;

  constructor(options: WindowOptions, { preload, icon, openInBrowser }: Surroundings) {
    const { title, width, height, resizable = true, frameless = false, hidden = false, bridge } = options;
    this.title = title;
    this.options = options;
    this.#openInBrowser = openInBrowser;
    const bridgeArguments = bridge && [
      operationsArgument + bridge.operations.join(','),
      subscriptionsArgument + bridge.subscriptions.join(','),
    ];
    this.#window = new BrowserWindow({
      title,
      width,
      height,
      resizable,
      frame: !frameless,
      show: !hidden,
      icon,
      autoHideMenuBar: true,
      webPreferences: { ...closedToNode, ...(bridgeArguments && { preload, additionalArguments: bridgeArguments }) },
    });
    const { webContents } = this.#window;
    this.#guardNavigation(webContents);
    this.#takeKeys(webContents);
    webContents.on('dom-ready', () => webContents.setZoomFactor(this.#zoomFactor));
  }

  /** Whether a call comes from this window's own page, and not from a frame within it. */
  isCaller(contents: WebContents, frame: Electron.WebFrameMain | null): boolean {
    return !this.isDestroyed && contents === this.#window.webContents && frame === contents.mainFrame;
  }

  /** Pages that this window may not show go to the system's browser, or nowhere. */
  #guardNavigation(contents: WebContents): void {
    const divert = (address: string): boolean => {
      const way = this.options.route?.(address) ?? 'here';
      if (way === 'browser') void this.#openInBrowser(address).catch(() => {});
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
      // Without the arguments such a window has no bridge, whatever it takes over from this one.
      const webPreferences = { ...closedToNode, additionalArguments: [] };
      return { action: 'allow', overrideBrowserWindowOptions: { autoHideMenuBar: true, webPreferences } };
    });
    contents.on('did-create-window', (opened) => this.#guardNavigation(opened.webContents));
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

import type { CDPSession, Page } from 'playwright-core';
import type {
  AddressRoute,
  Bounds,
  Message,
  MessageAnswer,
  PrintOptions,
  PrintOutcome,
  ShellWindow,
  Shortcut,
  WindowBridge,
  WindowOptions,
  WindowState,
} from '../platform.ts';
import { findShortcut } from '../shortcuts.ts';
import { printPdf } from './spooler.ts';

type WindowChange =
  { left: number; top: number; width: number; height: number } | { windowState: 'normal' | 'minimized' };
type Ask = (message: Message) => Promise<MessageAnswer>;

export class ChromiumWindow implements ShellWindow {
  readonly title: string;
  #page: Page;
  #session: CDPSession;
  #options: WindowOptions;
  #ask: Ask;
  /** Chromium can't hide a window: a hidden one is minimised. */
  #isHidden = false;
  #zoomFactor = 1;
  /** What the shell itself shows in this window, whatever its pages may open. */
  #loaded = '';

  static async open(page: Page, options: WindowOptions, ask: Ask): Promise<ChromiumWindow> {
    const session = await page.context().newCDPSession(page);
    const window = new ChromiumWindow(page, session, options, ask);
    if (options.shortcuts?.length) await window.#takeKeys(options.shortcuts);
    if (options.bridge) await window.#attachBridge(options.bridge);
    page.on('popup', closeWhenDiverted);
    page.on('domcontentloaded', () => void window.#applyZoom());
    if (options.hidden) await window.hide();
    return window;
  }

  private constructor(page: Page, session: CDPSession, options: WindowOptions, ask: Ask) {
    this.title = options.title;
    this.#page = page;
    this.#session = session;
    this.#options = options;
    this.#ask = ask;
  }

  get isDestroyed(): boolean {
    return this.#page.isClosed();
  }

  owns(page: Page): boolean {
    return page === this.#page;
  }

  route(address: string): AddressRoute {
    if (address === this.#loaded) return 'here';
    return this.#options.route?.(address) ?? 'nowhere';
  }

  async load(address: string): Promise<void> {
    this.#loaded = address.replace(/#.*/, '');
    await this.#page.goto(address);
  }

  async state(): Promise<WindowState> {
    const { bounds } = await this.#session.send('Browser.getWindowForTarget');
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState } = bounds;
    const isMinimized = windowState === 'minimized' && !this.#isHidden;
    const isMaximized = windowState === 'maximized';
    return { bounds: { x, y, width, height }, isVisible: !this.#isHidden, isMinimized, isMaximized };
  }

  setBounds({ x: left, y: top, width, height }: Bounds): Promise<void> {
    return this.#change({ left, top, width, height });
  }

  minimize(): Promise<void> {
    return this.#change({ windowState: 'minimized' });
  }

  restore(): Promise<void> {
    return this.#change({ windowState: 'normal' });
  }

  async show(): Promise<void> {
    if (!this.#isHidden) return;
    await this.restore();
    this.#isHidden = false;
  }

  async hide(): Promise<void> {
    this.#isHidden = true;
    await this.minimize();
  }

  async #change(bounds: WindowChange): Promise<void> {
    const { windowId } = await this.#session.send('Browser.getWindowForTarget');
    await this.#session.send('Browser.setWindowBounds', { windowId, bounds });
  }

  focus(): Promise<void> {
    return this.#page.bringToFront();
  }

  close(): Promise<void> {
    return this.#page.close();
  }

  onClosed(listener: () => void): void {
    this.#page.on('close', listener);
  }

  setOpacity(): void {
    // Chromium's windows are always opaque.
  }

  async setZoomFactor(factor: number): Promise<void> {
    this.#zoomFactor = factor;
    await this.#applyZoom();
  }

  async #applyZoom(): Promise<void> {
    const zoom = (factor: number) => {
      document.documentElement.style.zoom = String(factor);
    };
    // A page that is just being left has nothing to zoom.
    await this.#page.evaluate(zoom, this.#zoomFactor).catch(() => {});
  }

  toggleDeveloperTools(): void {
    // Chromium brings its own keys for them.
  }

  async print({ silent, deviceName }: PrintOptions): Promise<PrintOutcome> {
    if (!silent) {
      const message = `Print to ${deviceName ?? 'the default printer'}?`;
      const buttons = ['Print', 'Cancel'];
      const { button } = await this.#ask({ type: 'question', title: 'Print', message, buttons, cancelButton: 1 });
      if (button === 1) return { success: false, cancelled: true, reason: 'cancelled' };
    }
    return printPdf(await this.#page.pdf({ printBackground: true, preferCSSPageSize: true }), deviceName);
  }

  async notify(subscription: string, notice: unknown): Promise<void> {
    const dispatch = ({ name, detail }: { name: string; detail: unknown }) => {
      window.dispatchEvent(new CustomEvent(`desktop:${name}`, { detail }));
    };
    await this.#page.evaluate(dispatch, { name: subscription, detail: notice });
  }

  async #takeKeys(shortcuts: readonly Shortcut[]): Promise<void> {
    await this.#page.exposeFunction('runShortcut', (place: number) => shortcuts[place]?.run());
    const keys = JSON.stringify(shortcuts);
    await this.#page.addInitScript(`
      const findShortcut = ${findShortcut};
      addEventListener('keydown', (event) => {
        const { key, ctrlKey: control, shiftKey: shift, altKey: alt } = event;
        const place = findShortcut(${keys}, { key, control, shift, alt });
        if (place < 0) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        if (!event.repeat) runShortcut(place);
      }, true);`);
  }

  async #attachBridge(bridge: WindowBridge): Promise<void> {
    await this.#page.exposeBinding('callShell', ({ page, frame }, operation: string, argument: unknown) => {
      if (frame !== page.mainFrame()) throw new Error('Only the page itself may use the desktop bridge');
      return bridge.call(operation, argument, frame.url());
    });
    const { operations, subscriptions } = bridge;
    await this.#page.addInitScript(defineBridge, { operations, subscriptions });
  }
}

type Callback = (value: unknown) => unknown;

/** Runs in the page, before its own scripts. */
function defineBridge({ operations, subscriptions }: Pick<WindowBridge, 'operations' | 'subscriptions'>): void {
  if (window.top !== window) return;
  const page = window as unknown as Record<string, unknown>;
  const callShell = page.callShell as (operation: string, argument: unknown) => Promise<unknown>;
  const call = (name: string) => [name, (argument: unknown) => callShell(name, argument)];
  const subscribe = (name: string) => [
    name,
    (callback: Callback) =>
      window.addEventListener(`desktop:${name}`, (event) => callback((event as CustomEvent).detail)),
  ];
  page.desktopBridge = Object.fromEntries([...operations.map(call), ...subscriptions.map(subscribe)]);
}

/** What was opened elsewhere leaves a window with nothing but Chromium's complaint. */
async function closeWhenDiverted(page: Page): Promise<void> {
  await page.waitForLoadState().catch(() => {});
  if (page.url().startsWith('chrome-error:')) await page.close();
}

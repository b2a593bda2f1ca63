// What the shell needs from the system it runs on. The shell's own logic knows only these types: electron/ implements
// them for the program that users install, chromium/ for development and tests.

import type { UpdateComponent } from './updates.ts';

export interface Platform {
  /** As Node.js names it: 'win32', 'darwin', 'linux'. */
  readonly system: NodeJS.Platform;
  /** The operating system's release, such as 10.0.19045. */
  readonly systemRelease: string;
  /** The running program's version. */
  readonly version: string;
  readonly folders: Folders;
  readonly program: ProgramFiles;
  readonly updates: UpdateComponent;
  readonly secrets: SecretStore;

  /** False when another instance of the program runs; that one is told. */
  takeInstanceLock(): Promise<boolean>;
  onSecondStart(listener: () => void): void;

  openWindow(options: WindowOptions): Promise<ShellWindow>;
  onAllWindowsClosed(listener: () => void): void;
  showMessage(message: Message): Promise<MessageAnswer>;
  showTray(tray: TrayOptions): Promise<Tray>;
  /** False when another program holds the keys. */
  registerHotkey(keys: Shortcut): boolean;
  listPrinters(): Promise<Printer[]>;

  openInBrowser(address: string): Promise<void>;
  showInFolder(path: string): void;

  /** Runs before the program ends, whatever ends it; the program waits for it. */
  beforeQuit(step: () => Promise<void>): void;
  quit(): void;
  /** Ends the program and starts it again. */
  relaunch(): void;
}

export interface Folders {
  /** The signed-in user's data of this program. */
  readonly userData: string;
  readonly temporary: string;
  /** Data that all users of this computer share. */
  readonly sharedData: string;
  /** Where PostgreSQL's version folders may lie. */
  readonly postgres: readonly string[];
  /** Where Firefox's program may lie. */
  readonly firefox: readonly string[];
}

export interface ProgramFiles {
  /** The folder of the shell's own script. */
  readonly folder: string;
  readonly resources: string;
  readonly isPacked: boolean;
  /** Runs a script of the server, so that no runtime has to be installed. */
  readonly runtime: string;
  readonly runtimeEnvironment: Readonly<Record<string, string>>;
  /** The folder of the shell's own pages. */
  readonly pages: string;
}

/** Protects bytes so that only this user, or only this computer, can read them back. */
export interface SecretStore {
  protect(scope: SecretScope, bytes: Uint8Array): Promise<Uint8Array>;
  unprotect(scope: SecretScope, bytes: Uint8Array): Promise<Uint8Array>;
}

export type SecretScope = 'user' | 'computer';

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  resizable?: boolean;
  /** Shown without the system's title bar. */
  frameless?: boolean;
  hidden?: boolean;
  shortcuts?: readonly Shortcut[];
  /** Absent: the window's pages have no bridge. */
  bridge?: WindowBridge;
  /** Where an address goes that a page of this window wants to open. Absent: nowhere. */
  route?(address: string): AddressRoute;
}

/** 'here': the shell's windows may show it. 'browser': the system's browser does. 'nowhere': nobody. */
export type AddressRoute = 'here' | 'browser' | 'nowhere';

export interface WindowBridge {
  readonly operations: readonly string[];
  readonly subscriptions: readonly string[];
  /** `address` is the calling page's own, as the window reports it, and never what the page says about itself. */
  call(operation: string, argument: unknown, address: string): Promise<unknown>;
}

export interface ShellWindow {
  readonly title: string;
  readonly isDestroyed: boolean;
  load(address: string): Promise<void>;
  state(): Promise<WindowState>;
  setBounds(bounds: Bounds): Promise<void>;
  minimize(): Promise<void>;
  restore(): Promise<void>;
  show(): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  close(): Promise<void>;
  onClosed(listener: () => void): void;
  setOpacity(opacity: number): void;
  /** Holds for every page that the window shows from now on. */
  setZoomFactor(factor: number): Promise<void>;
  toggleDeveloperTools(): void;
  print(options: PrintOptions): Promise<PrintOutcome>;
  /** Calls the page's subscribers of that name. */
  notify(subscription: string, notice: unknown): Promise<void>;
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowState {
  bounds: Bounds;
  isVisible: boolean;
  isMinimized: boolean;
  isMaximized: boolean;
}

/** Keys that the shell takes before the page sees them; held keys count once. */
export interface Shortcut {
  /** Names as in KeyboardEvent.key, any of them, compared without regard to case. */
  readonly keys: readonly string[];
  readonly control?: boolean;
  /** Absent: pressed or not. */
  readonly shift?: boolean;
  readonly alt?: boolean;
  run(): void;
}

export interface Printer {
  name: string;
  displayName: string;
  isDefault: boolean;
}

export interface PrintOptions {
  /** True: no dialog. */
  silent: boolean;
  /** Absent: the default printer. */
  deviceName?: string;
}

export interface PrintOutcome {
  success: boolean;
  cancelled: boolean;
  /** Why it failed, in the system's words; may be empty. */
  reason: string;
}

export interface Message {
  type: 'info' | 'warning' | 'error' | 'question';
  title: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The button that stands for Escape and a closed box. */
  cancelButton?: number;
  checkbox?: string;
}

export interface MessageAnswer {
  button: number;
  isChecked: boolean;
}

export interface TrayOptions {
  tooltip: string;
  entries: readonly { label: string; run(): void }[];
  onDoubleClick(): void;
  balloon: { title: string; text: string };
}

export interface Tray {
  remove(): void;
}

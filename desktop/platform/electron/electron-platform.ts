// The program that users install.

import { release } from 'node:os';
import { join } from 'node:path';
import {
  app,
  BrowserWindow,
  dialog,
  globalShortcut,
  type IpcMainInvokeEvent,
  ipcMain,
  Menu,
  shell,
  Tray as TrayIcon,
} from 'electron';
import { runPowerShell } from '../../shell/programs.ts';
import { messageOf } from '../../shell/secrets.ts';
import type {
  Folders,
  Message,
  MessageAnswer,
  Platform,
  Printer,
  ProgramFiles,
  ShellWindow,
  Shortcut,
  Tray,
  TrayOptions,
  WindowOptions,
} from '../platform.ts';
import { type CallResult, callChannel } from './channels.ts';
import { createUpdates } from './electron-updates.ts';
import { ElectronWindow } from './electron-window.ts';
import { windowsSecrets } from './windows-secrets.ts';

export class ElectronPlatform implements Platform {
  readonly system = process.platform;
  readonly systemRelease = release();
  readonly version = app.getVersion();
  readonly folders = userFolders();
  readonly program = installedProgram();
  readonly updates = createUpdates();
  readonly secrets = windowsSecrets;

  #windows = new Set<ElectronWindow>();
  #beforeQuit = async () => {};
  #quitState: 'running' | 'cleaning' | 'done' = 'running';

  constructor() {
    ipcMain.handle(callChannel, (event, operation, argument) => this.#answer(event, operation, argument));
    app.on('before-quit', (event) => this.#holdQuit(event));
    app.on('will-quit', () => globalShortcut.unregisterAll());
  }

  async takeInstanceLock(): Promise<boolean> {
    if (!app.requestSingleInstanceLock()) return false;
    await app.whenReady();
    // Without the view menu, whose zoom the shell would not notice.
    Menu.setApplicationMenu(Menu.buildFromTemplate([{ role: 'editMenu' }, { role: 'windowMenu' }]));
    return true;
  }

  onSecondStart(listener: () => void): void {
    app.on('second-instance', listener);
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    const window = new ElectronWindow(options, {
      preload: join(this.program.folder, 'preload.cjs'),
      icon: this.#icon,
      openInBrowser: (address) => this.openInBrowser(address),
      isQuitting: () => this.#quitState !== 'running',
    });
    this.#windows.add(window);
    window.onClosed(() => this.#windows.delete(window));
    return window;
  }

  get #icon(): string {
    return join(this.program.pages, this.system === 'win32' ? 'icon.ico' : 'icon.png');
  }

  async #answer(event: IpcMainInvokeEvent, operation: unknown, argument: unknown): Promise<CallResult> {
    try {
      const caller = [...this.#windows].find((window) => window.isCaller(event.sender, event.senderFrame));
      const bridge = caller?.options.bridge;
      if (!bridge || !event.senderFrame) throw new Error('This window has no desktop bridge');
      return { value: await bridge.call(String(operation), argument, event.senderFrame.url) };
    } catch (error) {
      return { error: messageOf(error) };
    }
  }

  onAllWindowsClosed(listener: () => void): void {
    app.on('window-all-closed', listener);
  }

  async showMessage({ checkbox, cancelButton, buttons, ...message }: Message): Promise<MessageAnswer> {
    const options = { ...message, buttons: [...buttons], defaultId: 0, cancelId: cancelButton, noLink: true };
    // Windows has none of its own for questions.
    const icon = message.type === 'question' ? this.#icon : undefined;
    const answer = await dialog.showMessageBox({ ...options, icon, checkboxLabel: checkbox });
    return { button: answer.response, isChecked: answer.checkboxChecked };
  }

  async showTray({ tooltip, entries, onDoubleClick, balloon }: TrayOptions): Promise<Tray> {
    const icon = new TrayIcon(this.#icon);
    icon.setToolTip(tooltip);
    const items = entries.flatMap(({ label, run }) => [{ type: 'separator' } as const, { label, click: run }]);
    icon.setContextMenu(Menu.buildFromTemplate(items.slice(1)));
    icon.on('double-click', onDoubleClick);
    icon.displayBalloon({ title: balloon.title, content: balloon.text, iconType: 'info', noSound: true });
    return { remove: () => icon.destroy() };
  }

  registerHotkey({ keys, control, shift, alt, run }: Shortcut): boolean {
    const held = [control && 'CommandOrControl', shift && 'Shift', alt && 'Alt'].filter(Boolean);
    return globalShortcut.register([...held, keys[0].toUpperCase()].join('+'), run);
  }

  async listPrinters(): Promise<Printer[]> {
    const [window] = BrowserWindow.getAllWindows();
    const printers = await window.webContents.getPrintersAsync();
    const defaultName = await findDefaultPrinter();
    return printers.map(({ name, displayName }) => ({ name, displayName, isDefault: name === defaultName }));
  }

  openInBrowser(address: string): Promise<void> {
    return shell.openExternal(address);
  }

  showInFolder(path: string): void {
    shell.showItemInFolder(path);
  }

  beforeQuit(step: () => Promise<void>): void {
    this.#beforeQuit = step;
  }

  quit(): void {
    app.quit();
  }

  /** Whatever wants to end the program waits until the shell has cleaned up. */
  #holdQuit(event: Electron.Event): void {
    if (this.#quitState === 'done') return;
    event.preventDefault();
    if (this.#quitState === 'cleaning') return;
    this.#quitState = 'cleaning';
    void this.#beforeQuit()
      .catch((error) => console.error(`Could not clean up: ${messageOf(error)}`))
      .finally(() => {
        this.#quitState = 'done';
        app.quit();
      });
  }

  relaunch(): void {
    app.relaunch();
    app.quit();
  }
}

function userFolders(): Folders {
  const { ProgramData, LOCALAPPDATA = '' } = process.env;
  const programFolders = ['C:\\Program Files', 'C:\\Program Files (x86)'];
  return {
    userData: app.getPath('userData'),
    temporary: app.getPath('temp'),
    sharedData: join(ProgramData ?? app.getPath('appData'), app.getName()),
    postgres: programFolders.map((folder) => join(folder, 'PostgreSQL')),
    firefox: [...programFolders, LOCALAPPDATA].map((folder) => join(folder, 'Mozilla Firefox', 'firefox.exe')),
  };
}

/** The package holds the shell's script and its pages side by side. */
function installedProgram(): ProgramFiles {
  const folder = app.getAppPath();
  return {
    folder,
    resources: process.resourcesPath,
    isPacked: folder.endsWith('.asar'),
    runtime: process.execPath,
    runtimeEnvironment: { ELECTRON_RUN_AS_NODE: '1' },
    pages: join(folder, 'pages'),
  };
}

/** Electron lists the printers without saying which one is the user's default. */
async function findDefaultPrinter(): Promise<string | undefined> {
  if (process.platform !== 'win32') return undefined;
  const command = '(Get-CimInstance Win32_Printer -Filter "Default = TRUE").Name';
  const { output } = await runPowerShell(command);
  return output.trim();
}

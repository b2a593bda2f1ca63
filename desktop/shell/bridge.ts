// The shell's side of `window.desktopBridge`. Every call is checked against the address that the window reports for the
// calling page, so that a page that strayed into the window reaches nothing.

import { existsSync } from 'node:fs';
import type { ErrorPageOperations, InstallProgress, MainOperations, SetupOperations } from '../bridge.ts';
import type { WindowBridge } from '../platform/platform.ts';
import { isWebAddress, samePage } from './addresses.ts';
import { createDatabaseAndUser, findExistingRole, testDatabaseConnection } from './database-creation.ts';
import { PostgresDetector } from './postgres-detection.ts';
import { PostgresInstaller } from './postgres-installation.ts';
import { printDocument } from './printing.ts';
import { messageOf } from './secrets.ts';
import type { Shell } from './shell.ts';

export function mainBridge(shell: Shell): WindowBridge {
  const operations: MainOperations = {
    getZoomFactor: async () => shell.zoom.factor,
    setZoomFactor: async (factor) => {
      const zoomFactor = Number.isFinite(factor) ? await shell.mainWindow.setZoom(factor) : null;
      return zoomFactor === null ? { success: false } : { success: true, zoomFactor };
    },
    getPrinters: () => listPrinters(shell),
    silentPrint: (job) => printDocument(shell.platform, job),
    showItemInFolder: async (path) => showItemInFolder(shell, path),
    getDisplayMode: async () => shell.browserMode.getDisplayMode(),
    setDisplayMode: async (mode) => shell.browserMode.setDisplayMode(mode),
    restartApp: () => shell.restart(),
    getAppVersion: async () => shell.platform.version,
    checkForUpdates: () => shell.updates.checkNow(),
    downloadUpdate: () => shell.platform.updates.download(),
    getAvailableUpdate: async () => shell.updates.available,
    setAutomaticUpdates: async (enabled) => shell.updates.setAutomatic(enabled !== false),
    autoUnstickTrigger: (stall) => shell.unstick.recover(stall?.rafGap),
    preventiveHitTestNudge: (occasion) => shell.unstick.prevent(occasion?.context),
    getAutoUnstick: async () => ({ enabled: shell.unstick.isEnabled() }),
    setAutoUnstick: async (enabled) => shell.unstick.setEnabled(enabled !== false),
  };
  const isOwnPage = (url: URL) => shell.server.isServing && url.origin === shell.serverAddress;
  const errorPage = new URL(shell.page('connection-error.html'));
  const errorPageOperations: ErrorPageOperations = {
    startServerAgain: () => shell.mainWindow.tryAgain(),
    changeDatabase: () => shell.mainWindow.changeDatabase(),
  };
  return createBridge(
    ['onUpdateAvailableBadge', 'onFreezeHotkeyUsed'],
    { operations, isOwnPage },
    { operations: errorPageOperations, isOwnPage: (url) => samePage(url, errorPage) },
  );
}

export function setupBridge(shell: Shell, report: (progress: InstallProgress) => void): WindowBridge {
  const { platform, settings, log, database } = shell;
  const detector = new PostgresDetector(platform, settings, log);
  const installer = new PostgresInstaller(platform, settings, log, database, detector);
  const operations: SetupOperations = {
    getBranding: async () => ({ app: { name: settings.applicationName } }),
    getDatabaseConfiguration: () => database.loadDatabaseConfig(),
    detectPostgreSQL: () => detector.detect(),
    getSavedPostgresCredentials: () => database.getSavedPostgresCredentials(),
    openExternalUrl: (address) => openExternalUrl(shell, address),
    startPostgreSQLService: (name) => detector.startService(name),
    autoInstallPostgreSQL: () => installer.install(report).catch((error) => ({ success: false, error: error.message })),
    cancelPostgreSQLInstall: async () => installer.cancel(),
    findExistingRole: (request) => findExistingRole(request, log),
    createDatabaseAndUser: (request) => createDatabaseAndUser(request, log),
    saveAppCredentials: (credentials) => database.saveAppCredentials(credentials),
    testDatabaseConnection: (connection) => testDatabaseConnection(connection, log),
    saveDatabaseConfiguration: async (config) => {
      // One that was started on the former database would go on with it.
      await shell.server.stop();
      return database.saveDatabaseConfiguration(config);
    },
    launchMainApp: () => shell.setup.launchMainApp(),
  };
  const setupPage = new URL(shell.page('setup.html'));
  return createBridge(['onPostgreSQLInstallProgress'], { operations, isOwnPage: (url) => samePage(url, setupPage) });
}

interface PageOperations {
  operations: MainOperations | ErrorPageOperations | SetupOperations;
  isOwnPage(url: URL): boolean;
}

/** A window shows several pages, one after the other, and each has operations of its own. */
function createBridge(subscriptions: string[], ...pages: PageOperations[]): WindowBridge {
  const known = new Map(
    pages.flatMap(({ operations, isOwnPage }) =>
      Object.entries<(argument: never) => Promise<unknown>>({ ...operations }).map(
        ([name, run]) => [name, { run, isOwnPage }] as const,
      ),
    ),
  );
  return {
    operations: [...known.keys()],
    subscriptions,
    async call(name, argument, address) {
      const url = URL.parse(address);
      const operation = known.get(name);
      if (!url || !operation?.isOwnPage(url)) throw new Error('This page may not use the desktop bridge');
      return operation.run(argument as never);
    },
  };
}

async function listPrinters(shell: Shell) {
  try {
    return { success: true, printers: await shell.platform.listPrinters() };
  } catch (error) {
    shell.log.write(`Could not list the printers: ${messageOf(error)}`);
    return { success: false };
  }
}

function showItemInFolder(shell: Shell, path: unknown) {
  if (typeof path !== 'string' || !path) return { success: false, error: 'Invalid path' };
  if (!existsSync(path)) return { success: false, error: 'File not found' };
  try {
    shell.platform.showInFolder(path);
    return { success: true };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

/** Anything but a web or mail address could start a program. */
async function openExternalUrl(shell: Shell, address: unknown): Promise<void> {
  const url = URL.parse(String(address));
  if (!url || !isWebAddress(url)) throw new Error('Only web and mail addresses can be opened');
  await shell.platform.openInBrowser(url.href);
}

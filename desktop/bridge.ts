// The contract between the shell and its pages. Pages find it as `window.desktopBridge`, test each member before they
// use it, and work without it in an ordinary browser.

/** What the pages of the main window may call. Operations take at most one argument. */
export interface MainOperations {
  getZoomFactor(): Promise<number>;
  setZoomFactor(factor: number): Promise<{ success: boolean; zoomFactor?: number }>;
  getPrinters(): Promise<{ success: boolean; printers?: Printer[] }>;
  silentPrint(job: PrintJob): Promise<PrintAnswer>;
  showItemInFolder(path: string): Promise<Answer>;
  getDisplayMode(): Promise<{ isWindows10: boolean; currentMode: DisplayMode; firefoxInstalled: boolean }>;
  setDisplayMode(mode: DisplayMode): Promise<Answer & { mode?: DisplayMode; requiresRestart?: boolean }>;
  restartApp(): Promise<void>;
  getAppVersion(): Promise<string>;
  checkForUpdates(): Promise<UpdateCheck | Failure>;
  downloadUpdate(): Promise<void>;
  getAvailableUpdate(): Promise<AvailableUpdate | null>;
  /** Off: the program looks for new versions only when it is asked to. */
  setAutomaticUpdates(enabled: boolean): Promise<void>;
  autoUnstickTrigger(stall: { rafGap?: number; drift?: number }): Promise<UnstickAnswer>;
  preventiveHitTestNudge(occasion: { context?: string }): Promise<UnstickAnswer>;
  getAutoUnstick(): Promise<{ enabled: boolean }>;
  setAutoUnstick(enabled: boolean): Promise<void>;
}

/** What the page may call that says why there is no server. */
export interface ErrorPageOperations {
  /** Resolves when the server answers or has failed again: the window shows another page then. */
  startServerAgain(): Promise<void>;
  changeDatabase(): Promise<void>;
}

/** What only the setup page may call: saved passwords are among it. */
export interface SetupOperations {
  getBranding(): Promise<{ app: { name: string } }>;
  /** What was set up before; null at the first setup. */
  getDatabaseConfiguration(): Promise<DatabaseConfig | null>;
  detectPostgreSQL(): Promise<PostgresDetection>;
  getSavedPostgresCredentials(): Promise<SavedCredentialsAnswer>;
  openExternalUrl(address: string): Promise<void>;
  startPostgreSQLService(serviceName: string): Promise<Answer & { message?: string }>;
  autoInstallPostgreSQL(): Promise<InstallationAnswer | Failure>;
  cancelPostgreSQLInstall(): Promise<void>;
  findExistingRole(request: DatabaseRequest): Promise<Answer & { exists?: boolean }>;
  createDatabaseAndUser(request: DatabaseRequest): Promise<Answer>;
  saveAppCredentials(credentials: AppCredentials): Promise<{ success: boolean }>;
  testDatabaseConnection(connection: DatabaseConfig): Promise<Answer & { message?: string }>;
  saveDatabaseConfiguration(config: DatabaseConfig): Promise<{ success: boolean }>;
  launchMainApp(): Promise<Answer>;
}

/** Each notice calls the callback, for as long as the page lives. */
export interface MainSubscriptions {
  onUpdateAvailableBadge(callback: (update: AvailableUpdate) => void): void;
  onFreezeHotkeyUsed(callback: (notice: FreezeNotice) => void): void;
}

export interface SetupSubscriptions {
  onPostgreSQLInstallProgress(callback: (progress: InstallProgress) => void): void;
}

export type MainBridge = MainOperations & MainSubscriptions;
export type SetupBridge = SetupOperations & SetupSubscriptions;

export interface Answer {
  success: boolean;
  error?: string;
}

export interface Failure {
  success: false;
  error: string;
}

export interface Printer {
  name: string;
  displayName: string;
  isDefault: boolean;
}

export interface PrintJob {
  /** A whole document. */
  html: string;
  deviceName?: string;
  /** Anything but false prints without a dialog. */
  silent?: boolean;
}

export interface PrintAnswer extends Answer {
  cancelled?: boolean;
}

export const displayModes = ['builtin', 'firefox', 'default'] as const;
export type DisplayMode = (typeof displayModes)[number];

export interface AvailableUpdate {
  version: string;
  releaseDate: string | null;
}

export interface UpdateCheck {
  success: true;
  updateAvailable: boolean;
  version: string | null;
  releaseDate: string | null;
  currentVersion: string;
}

export interface UnstickAnswer {
  done: boolean;
  escalated?: boolean;
  reason?: 'disabled' | 'rate-limited' | 'no-window' | 'not-visible' | 'error';
}

export interface FreezeNotice {
  /** The page stopped taking clicks while it still painted, so no stall was ever reported. */
  hitTestClass: boolean;
  msSinceAutoUnstick: number | null;
}

export interface PostgresDetection {
  installed: boolean;
  version: string | null;
  serviceName: string | null;
  binPath: string | null;
  serviceRunning: boolean;
  /** Only leftovers of an uninstalled PostgreSQL were found. */
  staleInstall: boolean;
  /** The shell has an installer for this computer. */
  canInstall: boolean;
}

export interface InstallProgress {
  phase: 'downloading' | 'installing' | 'verifying' | 'complete' | 'error';
  /** Within its phase. Can pass 100 while a download's size is estimated. */
  percent: number;
  message?: string;
  downloaded?: number;
  total?: number;
}

export interface InstallationAnswer {
  success: true;
  /** Of the superuser `postgres`. */
  password: string;
  version: string | null;
  serviceName: string | null;
}

export interface DatabaseRequest {
  host?: string;
  port?: string | number;
  postgresPassword: string;
  database?: string;
  user?: string;
  password: string;
}

export interface AppCredentials {
  password: string;
  user?: string;
  database?: string;
  host?: string;
  port?: string | number;
}

export interface SavedCredentials {
  postgresPassword?: string;
  version?: string | null;
  serviceName?: string | null;
  installedBy?: string;
  appUserPassword?: string;
  appUser?: string;
  appDatabase?: string;
  appHost?: string;
  appPort?: string | number;
  savedAt?: string;
}

export type SavedCredentialsAnswer = { found: boolean } & Omit<SavedCredentials, 'serviceName' | 'installedBy'>;

/** Ports stay the text that was typed. */
export type DatabaseConfig = SingleConnection | DualConnection;

export interface SingleConnection extends DatabaseIdentity {
  connectionMode: 'single' | 'lan' | 'remote';
  host: string;
  port: string;
  setupType: string | null;
}

export interface DualConnection extends DatabaseIdentity {
  connectionMode: 'both';
  /** On the local network; used when it answers. */
  lanHost: string;
  lanPort: string;
  remoteHost: string;
  remotePort: string;
}

interface DatabaseIdentity {
  database: string;
  user: string;
  password: string;
  installationType: string | null;
  databaseLocation: string | null;
}

/** Failures that the setup page knows how to go on from. */
export const wrongPostgresPassword = 'Incorrect postgres password';
export const portRule = 'The port must be from 1 to 65535.';
export const startupTimeout = 'Server startup timeout';

export const defaultDatabase = 'corvanta_pro_db';
export const defaultUser = 'corvanta_pro_user';

// Which database the server connects to, and the passwords that the setup generated.

import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  type AppCredentials,
  type DatabaseConfig,
  defaultDatabase,
  defaultUser,
  type SavedCredentials,
  type SavedCredentialsAnswer,
} from '../bridge.ts';
import type { Platform } from '../platform/platform.ts';
import type { Log } from './log.ts';
import { ProtectedFile } from './protected-file.ts';
import { keepSecret, messageOf } from './secrets.ts';

/** What the update service needs to know of this installation. The setup writes the id once and keeps it. */
export interface InstallationMarks {
  installationId?: string;
  installation_id?: string;
  is_beta?: boolean;
  isBetaTester?: boolean;
}

export type StoredConfig = DatabaseConfig & InstallationMarks;

export class DatabaseSettings {
  #config: ProtectedFile<StoredConfig>;
  #credentials: ProtectedFile<SavedCredentials>;
  #log: Log;
  /** The environment that a server started from now on inherits. */
  readonly serverEnvironment: NodeJS.ProcessEnv = { ...process.env };

  constructor(platform: Pick<Platform, 'folders' | 'secrets'>, log: Log) {
    const { userData, sharedData } = platform.folders;
    this.#config = new ProtectedFile(join(userData, 'database-config.json'), platform.secrets, 'user');
    // Outlives an uninstall, so that a new installation on this computer finds its database again.
    this.#credentials = new ProtectedFile(join(sharedData, 'postgres-credentials.dat'), platform.secrets, 'computer');
    this.#log = log;
  }

  /** Null when nothing usable is stored: the setup is shown then. */
  async loadDatabaseConfig(): Promise<StoredConfig | null> {
    try {
      const config = await this.#config.read();
      keepSecret(config?.password);
      return config;
    } catch (error) {
      this.#log.write(`Failed to load database config: ${messageOf(error)}`);
      return null;
    }
  }

  /** Stores what the setup page sent and prepares the server's environment. A failed save changes nothing. */
  async saveDatabaseConfiguration(config: DatabaseConfig): Promise<{ success: boolean }> {
    keepSecret(config.password);
    try {
      await this.#config.write({ ...config, ...(await this.#installationMarks()) });
    } catch (error) {
      this.#log.write(`Failed to save database config: ${messageOf(error)}`);
      return { success: false };
    }
    this.#log.write('Database configuration saved successfully');
    this.useForServer(config);
    this.#log.write('Database configuration saved and environment variables set');
    return { success: true };
  }

  useForServer(config: DatabaseConfig): void {
    if (config.connectionMode === 'both') {
      this.#log.write(`Dual connection mode: LAN=${config.lanHost}, Remote=${config.remoteHost}`);
    }
    Object.assign(this.serverEnvironment, databaseEnvironment(config));
  }

  async #installationMarks(): Promise<InstallationMarks> {
    const { installationId, installation_id, is_beta, isBetaTester } = (await this.loadDatabaseConfig()) ?? {};
    return { installationId: installationId ?? installation_id ?? randomUUID(), is_beta, isBetaTester };
  }

  async loadCredentials(): Promise<SavedCredentials | null> {
    try {
      const credentials = await this.#credentials.read();
      keepSecret(credentials?.postgresPassword);
      keepSecret(credentials?.appUserPassword);
      this.#log.write(
        credentials
          ? `Loaded PostgreSQL credentials from ProgramData (saved: ${credentials.savedAt})`
          : 'No saved credentials found in ProgramData',
      );
      return credentials;
    } catch (error) {
      this.#log.write(`Failed to load credentials from ProgramData: ${messageOf(error)}`);
      return null;
    }
  }

  async saveCredentials(credentials: SavedCredentials): Promise<boolean> {
    try {
      const folder = dirname(this.#credentials.path);
      if (!existsSync(folder)) {
        mkdirSync(folder, { recursive: true });
        this.#log.write(`Created ProgramData directory: ${folder}`);
      }
      await this.#credentials.write({ ...credentials, savedAt: new Date().toISOString() });
      this.#log.write('Saved PostgreSQL credentials to ProgramData');
      return true;
    } catch (error) {
      this.#log.write(`Failed to save credentials to ProgramData: ${messageOf(error)}`);
      return false;
    }
  }

  /** Takes back a save: these were there before, or none. */
  async restoreCredentials(earlier: SavedCredentials | null): Promise<void> {
    if (earlier) await this.saveCredentials(earlier);
    else rmSync(this.#credentials.path, { force: true });
  }

  async getSavedPostgresCredentials(): Promise<SavedCredentialsAnswer> {
    const credentials = await this.loadCredentials();
    if (!credentials) return { found: false };
    const { serviceName, installedBy, ...answer } = credentials;
    return { found: true, ...answer };
  }

  /** Adds the application's role to the saved credentials and keeps what they hold already. */
  async saveAppCredentials(sent: AppCredentials): Promise<{ success: boolean }> {
    keepSecret(sent.password);
    const success = await this.saveCredentials({
      ...(await this.loadCredentials()),
      appUserPassword: sent.password,
      appUser: sent.user || defaultUser,
      appDatabase: sent.database || defaultDatabase,
      appHost: sent.host || 'localhost',
      appPort: sent.port || 5432,
    });
    return { success };
  }
}

/** In dual mode the server falls back to the remote address, with the same database, role and password. */
export function databaseEnvironment(config: DatabaseConfig): Record<string, string> {
  const { database, user, password } = config;
  const access = { DB_NAME: database, DB_USER: user, DB_PASSWORD: password };
  if (config.connectionMode !== 'both') {
    return { ...access, DB_HOST: config.host, DB_PORT: config.port, DB_CONNECTION_MODE: 'single' };
  }
  return {
    ...access,
    DB_HOST: config.lanHost,
    DB_PORT: config.lanPort,
    DB_HOST_FALLBACK: config.remoteHost,
    DB_PORT_FALLBACK: config.remotePort,
    DB_CONNECTION_MODE: 'dual',
  };
}

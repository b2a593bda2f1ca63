// What differs between installations, and between a user's computer and a test.

export interface ShellSettings {
  applicationName: string;
  serverPort: number;
  /** The server's entry script, as seen from the shell's own. */
  serverScript: string;
  postgresPort: number;
  postgresInstaller: InstallerSource;
  /** Whom an update's installer must be signed by. */
  updatePublisher: string;
  /** Asked whether this installation may have an update yet. Absent: every installation may. */
  rolloutAddress?: string;
  /** How long after the start updates are looked for. */
  updateCheckDelayMs: number;
}

export interface InstallerSource {
  address: string;
  /** Counts when the download doesn't say how long it is. */
  approximateSize: number;
  publisher: string;
}

/** Where the package has the server. */
export const serverScript = 'server/app/main.mjs';

/** The settings of an installed program. The environment can point it to another place for each download. */
export function readSettings(applicationName: string, environment: NodeJS.ProcessEnv): ShellSettings {
  return {
    applicationName,
    serverPort: 3000,
    serverScript,
    postgresPort: 5432,
    postgresInstaller: {
      address:
        environment.POSTGRESQL_INSTALLER_URL ??
        'https://get.enterprisedb.com/postgresql/postgresql-16.16-1-windows-x64.exe',
      approximateSize: 370_000_000,
      publisher: environment.POSTGRESQL_INSTALLER_PUBLISHER ?? 'EnterpriseDB Corporation',
    },
    updatePublisher: environment.UPDATE_PUBLISHER ?? 'Velmora',
    rolloutAddress: environment.UPDATE_ROLLOUT_URL,
    updateCheckDelayMs: 5000,
  };
}

export const serverAddress = (settings: ShellSettings) => `http://localhost:${settings.serverPort}`;

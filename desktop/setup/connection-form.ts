import type { DatabaseConfig } from '../bridge.ts';
import { element, fieldValue } from './elements.ts';
import { type SavedConnection, wizard } from './wizard.ts';

/** The visible form as it will be stored. Ports stay the text that was typed. */
export function readConnection(): DatabaseConfig {
  const { connectionMode, installationType, databaseLocation } = wizard;
  if (connectionMode === 'both') {
    return {
      connectionMode,
      lanHost: fieldValue('lanHost').trim(),
      lanPort: fieldValue('lanPort'),
      remoteHost: fieldValue('remoteHost').trim(),
      remotePort: fieldValue('remotePort'),
      database: fieldValue('dbNameDual').trim(),
      user: fieldValue('dbUserDual').trim(),
      password: fieldValue('dbPasswordDual'),
      installationType,
      databaseLocation,
    };
  }
  return {
    connectionMode: connectionMode ?? 'single',
    ...readSingleForm(),
    setupType: databaseLocation,
    installationType,
    databaseLocation,
  };
}

export function readSingleForm(): SavedConnection {
  return {
    host: fieldValue('dbHost').trim(),
    port: fieldValue('dbPort'),
    database: fieldValue('dbName').trim(),
    user: fieldValue('dbUser').trim(),
    password: fieldValue('dbPassword'),
  };
}

export function fillSingleForm({ host, port, database, user, password }: SavedConnection): void {
  const values = { dbHost: host, dbPort: port, dbName: database, dbUser: user, dbPassword: password };
  for (const [id, value] of Object.entries(values)) element<HTMLInputElement>(id).value = value;
}

/** The first field that must be filled and is not, in words; null when all are. */
export function findMissing(config: DatabaseConfig): string | null {
  const hosts =
    config.connectionMode === 'both'
      ? { 'the local network host': config.lanHost, 'the remote host': config.remoteHost }
      : { 'the database host': config.host };
  const required = { ...hosts, 'the database name': config.database, 'the database user': config.user };
  return Object.entries(required).find(([, value]) => value === '')?.[0] ?? null;
}

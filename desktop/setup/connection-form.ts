import { validatePort } from '../../app/frame/common/ports.ts';
import { type DatabaseConfig, portRule } from '../bridge.ts';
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
  fillFields({ dbHost: host, dbPort: port, dbName: database, dbUser: user, dbPassword: password });
}

/** The form as it was filled for the database that is in use so far. */
export function fillConnection(config: DatabaseConfig): void {
  if (config.connectionMode === 'both') {
    const { lanHost, lanPort, remoteHost, remotePort, database, user, password } = config;
    const identity = { dbNameDual: database, dbUserDual: user, dbPasswordDual: password };
    fillFields({ lanHost, lanPort, remoteHost, remotePort, ...identity });
  } else {
    fillSingleForm(config);
  }
}

function fillFields(values: Record<string, string>): void {
  for (const [id, value] of Object.entries(values)) element<HTMLInputElement>(id).value = value;
}

/** What keeps the form from being tried, in a sentence; null when nothing does. */
export function findMistake(config: DatabaseConfig): string | null {
  const hosts =
    config.connectionMode === 'both'
      ? { 'the local network host': config.lanHost, 'the remote host': config.remoteHost }
      : { 'the database host': config.host };
  const required = { ...hosts, 'the database name': config.database, 'the database user': config.user };
  const missing = Object.entries(required).find(([, value]) => value === '');
  if (missing) return `Enter ${missing[0]}.`;
  const ports = config.connectionMode === 'both' ? [config.lanPort, config.remotePort] : [config.port];
  return ports.every(validatePort) ? null : portRule;
}

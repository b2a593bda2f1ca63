import { join } from 'node:path';
import { startPostgres, withMaintenanceClient } from '../../tools/postgres.ts';
import { releaseAfterTests } from '../../tools/testing/release.ts';
import { makeReleasedFolder, writePrograms } from './shell.ts';

/** A PostgreSQL as its installer leaves it: nothing in it but the superuser. Answers its port. */
export async function startFreshPostgres(superuserPassword: string): Promise<string> {
  const { environment, stop } = await startPostgres(join(makeReleasedFolder(), 'postgres'));
  releaseAfterTests(() => stop());
  await withMaintenanceClient(environment, (client) =>
    client.query(`CREATE ROLE postgres SUPERUSER LOGIN PASSWORD '${superuserPassword}'`),
  );
  return environment.DB_PORT;
}

/**
 * The programs that the setup looks for, since this computer may have none, in the folder that this answers. They say
 * that the server runs, but not at the first look: it is just starting.
 */
export function playInstallation(): string {
  const versions = makeReleasedFolder();
  writePrograms(join(versions, '15', 'bin'), {
    postgres: '',
    pg_isready: 'mkdir "$0.asked" && exit 1; echo accepting connections',
  });
  return versions;
}

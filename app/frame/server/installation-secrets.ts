// Secrets that the installation makes for itself at its first start and keeps in `app_secrets`.
import type { Runner } from './database.ts';

/**
 * Answers the secret of that name; the candidate is taken only if there is none yet. Servers that start at once on a
 * new database all get the one that was stored first.
 */
export async function establishSecret(
  queryFn: Runner['query'],
  name: string,
  candidate: string,
): Promise<string | undefined> {
  await queryFn('INSERT INTO app_secrets (secret_name, secret_value) VALUES ($1, $2) ON CONFLICT DO NOTHING', [
    name,
    candidate,
  ]);
  const { rows } = await queryFn<{ secret_value: string }>(
    'SELECT secret_value FROM app_secrets WHERE secret_name = $1',
    [name],
  );
  return rows[0]?.secret_value;
}

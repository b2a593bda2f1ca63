// Tokens that let somebody in who has no account of the books. The database keeps their digests only: whoever reads a backup
// opens nothing with it.
import { hash, randomBytes } from 'node:crypto';

export function makeToken(bytes = 32): { token: string; digest: string } {
  const token = randomBytes(bytes).toString('hex');
  return { token, digest: digestOf(token) };
}

export const digestOf = (token: string): string => hash('sha256', token);

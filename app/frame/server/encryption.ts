// Encryption of the few values that must never lie in the database as plain text: identity numbers, tokens of
// connected services, signing secrets, mail passwords. One key for the installation, from the environment or
// generated once and kept in `app_secrets`.
import { createCipheriv, createDecipheriv, createHmac, hash, randomBytes } from 'node:crypto';
import type { Runner } from './database.ts';
import { establishSecret } from './installation-secrets.ts';

const ALGORITHM = 'aes-256-cbc';
export const SECRET_NAME = 'payroll_encryption_key';
/** Vector and cipher text in hexadecimal, the cipher text in whole blocks. */
const storedForm = /^[0-9a-f]{32}:([0-9a-f]{32})+$/;

/** Whether a column holds an encrypted value, and not one in plain text. */
export const isEncryptedSql = (column: string) => `${column} ~ '${storedForm.source}'`;

/** The key as text; only its first 64 hexadecimal digits are used. */
let ENCRYPTION_KEY = '';

/** Establishes the key; the server calls it before it listens. */
export async function initEncryptionKey(queryFn: Runner['query']): Promise<string> {
  ENCRYPTION_KEY ||= keyFromEnvironment() || (await storedKey(queryFn));
  return ENCRYPTION_KEY;
}

/** After a restore, which brings the key of its backup along. */
export async function renewEncryptionKey(queryFn: Runner['query']): Promise<void> {
  ENCRYPTION_KEY = keyFromEnvironment() || (await storedKey(queryFn));
}

/** The stored form of a value, different each time; null for an empty one. */
export function encrypt(text: string | null | undefined, key = requireKey()): string | null {
  if (!text) return null;
  const vector = randomBytes(16);
  const cipher = createCipheriv(ALGORITHM, key, vector);
  return `${vector.toString('hex')}:${cipher.update(text, 'utf8', 'hex')}${cipher.final('hex')}`;
}

/** The value behind a stored form; null for an empty one. Throws when the value was written under another key. */
export function decrypt(text: string | null | undefined): string | null {
  if (!text) return null;
  const [vector = '', ...cipherText] = text.split(':');
  const decipher = createDecipheriv(ALGORITHM, requireKey(), Buffer.from(vector, 'hex'));
  return decipher.update(cipherText.join(':'), 'hex', 'utf8') + decipher.final('utf8');
}

/** For columns that held plain text before they were encrypted: a value in plain text is answered as it stands. */
export function decryptOrPlain(text: string | null | undefined): string | null {
  return text && !storedForm.test(text) ? text : decrypt(text);
}

/** Proves that a text was written by this installation, whatever file it has been in since. */
export function sealOf(text: string): string {
  return createHmac('sha256', requireKey()).update(text).digest('hex');
}

/** Tells whether values that come from elsewhere can be read here, and nothing of the key. */
export function encryptionKeyDigest(): string {
  return hash('sha256', requireKey());
}

/** The key itself, for backups alone: without it nobody could read the encrypted fields on another computer. */
export function exportEncryptionKey(): { key: string; isFixed: boolean } {
  return { key: requireKey().toString('hex'), isFixed: keyFromEnvironment() !== '' };
}

function keyFromEnvironment(): string {
  const key = process.env.PAYROLL_ENCRYPTION_KEY ?? '';
  if (key && !/^[0-9a-f]{64}/i.test(key)) {
    throw new Error('PAYROLL_ENCRYPTION_KEY must begin with 64 hexadecimal digits (0-9, a-f).');
  }
  return key;
}

async function storedKey(queryFn: Runner['query']): Promise<string> {
  const key = await establishSecret(queryFn, SECRET_NAME, randomBytes(32).toString('hex'));
  if (!key) throw new Error('Could not establish an encryption key (app_secrets unavailable)');
  return key;
}

function requireKey(): Buffer {
  if (!ENCRYPTION_KEY) {
    throw new Error(
      'Encryption key is not initialized — initEncryptionKey() must run at startup before encrypting or decrypting sensitive fields.',
    );
  }
  return Buffer.from(ENCRYPTION_KEY.slice(0, 64), 'hex');
}

// Backups that only a password opens. The file is bare cipher text; what else reading it takes stands beside it.
import { createCipheriv, createDecipheriv, pbkdf2, randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { badRequest } from '../../../frame/server/refusal.ts';

/** In hexadecimal. */
export interface EncryptionParameters {
  encrypted: true;
  iv: string;
  authTag: string;
  salt: string;
}

const cipherName = 'aes-256-gcm';

export async function startEncryption(password: string) {
  const salt = randomBytes(32);
  const iv = randomBytes(16);
  const cipher = createCipheriv(cipherName, await keyOf(password, salt), iv);
  return {
    cipher,
    /** Once all has gone through the cipher. */
    parameters: (): EncryptionParameters => ({
      encrypted: true,
      iv: iv.toString('hex'),
      authTag: cipher.getAuthTag().toString('hex'),
      salt: salt.toString('hex'),
    }),
  };
}

/** Only when this has succeeded is the output the whole and unchanged original. */
export async function decryptBackup(
  inputPath: string,
  outputPath: string,
  password: string | null,
  parameters: Partial<EncryptionParameters> | null,
): Promise<void> {
  if (!password) throw badRequest('Decryption password is required', { needsPassword: true });
  const { iv, authTag, salt } = parameters ?? {};
  if (!iv || !authTag || !salt) throw badRequest('Encryption metadata is missing or invalid');
  const [ivBytes, tag, saltBytes] = [iv, authTag, salt].map((text) => Buffer.from(text, 'hex')) as [
    Buffer,
    Buffer,
    Buffer,
  ];
  const decipher = createDecipheriv(cipherName, await keyOf(password, saltBytes), ivBytes, { authTagLength: 16 });
  decipher.setAuthTag(tag);
  try {
    await pipeline(createReadStream(inputPath), decipher, createWriteStream(outputPath, { mode: 0o600 }));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    throw badRequest('Decryption failed. Invalid password or corrupted backup.', { needsPassword: true });
  }
}

const keyOf = (password: string, salt: Buffer) => promisify(pbkdf2)(password, salt, 100_000, 32, 'sha256');

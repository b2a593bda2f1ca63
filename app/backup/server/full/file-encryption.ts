// Backups that only a password opens. What else reading one takes stands at the end of the file itself, so that it can be
// carried anywhere. Older files are bare cipher text, and need what was written beside them.
import { createCipheriv, createDecipheriv, pbkdf2, randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { open } from 'node:fs/promises';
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
const sizes = { salt: 32, iv: 16, authTag: 16 };
/** The last bytes of a file that carries its parameters. They follow the cipher text in the order of `sizes`. */
const mark = Buffer.from('encrypted backup');
const endingSize = sizes.salt + sizes.iv + sizes.authTag + mark.length;

export async function startEncryption(password: string) {
  const salt = randomBytes(sizes.salt);
  const iv = randomBytes(sizes.iv);
  const cipher = createCipheriv(cipherName, await keyOf(password, salt), iv);
  return {
    /** The steps of a pipeline. */
    steps: [
      cipher,
      async function* (encrypted: AsyncIterable<Buffer>) {
        yield* encrypted;
        yield Buffer.concat([salt, iv, cipher.getAuthTag(), mark]);
      },
    ] as const,
    /** Once all has gone through the cipher. */
    parameters: (): EncryptionParameters => ({
      encrypted: true,
      iv: iv.toString('hex'),
      authTag: cipher.getAuthTag().toString('hex'),
      salt: salt.toString('hex'),
    }),
  };
}

/** Only when this has succeeded is the output the whole and unchanged original. `noted` is what stands beside the file. */
export async function decryptBackup(
  inputPath: string,
  outputPath: string,
  password: string | null,
  noted: Partial<EncryptionParameters> | null,
): Promise<void> {
  if (!password) throw badRequest('Decryption password is required', { needsPassword: true });
  const { salt, iv, authTag, end } = (await readEnding(inputPath)) ?? readNoted(noted);
  const decipher = createDecipheriv(cipherName, await keyOf(password, salt), iv, { authTagLength: sizes.authTag });
  decipher.setAuthTag(authTag);
  try {
    await pipeline(createReadStream(inputPath, { end }), decipher, createWriteStream(outputPath, { mode: 0o600 }));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    throw badRequest('Decryption failed. Invalid password or corrupted backup.', { needsPassword: true });
  }
}

interface FileParameters {
  salt: Buffer;
  iv: Buffer;
  authTag: Buffer;
  /** The place of the last byte of cipher text. */
  end: number;
}

/** Null for a file that doesn't carry them. */
async function readEnding(path: string): Promise<FileParameters | null> {
  const file = await open(path);
  try {
    const textSize = (await file.stat()).size - endingSize;
    if (textSize <= 0) return null;
    const { buffer: ending } = await file.read(Buffer.alloc(endingSize), 0, endingSize, textSize);
    if (!ending.subarray(-mark.length).equals(mark)) return null;
    const [ivAt, tagAt] = [sizes.salt, sizes.salt + sizes.iv];
    return {
      salt: ending.subarray(0, ivAt),
      iv: ending.subarray(ivAt, tagAt),
      authTag: ending.subarray(tagAt, tagAt + sizes.authTag),
      end: textSize - 1,
    };
  } finally {
    await file.close();
  }
}

function readNoted(noted: Partial<EncryptionParameters> | null): FileParameters {
  const { iv, authTag, salt } = noted ?? {};
  if (!iv || !authTag || !salt) throw badRequest('Encryption metadata is missing or invalid');
  const bytes = (text: string) => Buffer.from(text, 'hex');
  return { salt: bytes(salt), iv: bytes(iv), authTag: bytes(authTag), end: Number.POSITIVE_INFINITY };
}

const keyOf = (password: string, salt: Buffer) => promisify(pbkdf2)(password, salt, 100_000, 32, 'sha256');

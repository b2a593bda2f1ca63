import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SecretScope, SecretStore } from '../platform.ts';

const cipher = 'aes-256-gcm';
const nonceBytes = 12;
const tagBytes = 16;

/** Encrypts with a key in a file that only this user can read. */
export class KeyFileSecrets implements SecretStore {
  #folders: Record<SecretScope, string>;

  constructor(folders: Record<SecretScope, string>) {
    this.#folders = folders;
  }

  async protect(scope: SecretScope, bytes: Uint8Array): Promise<Uint8Array> {
    const nonce = randomBytes(nonceBytes);
    const encryption = createCipheriv(cipher, this.#key(scope), nonce);
    const content = Buffer.concat([encryption.update(bytes), encryption.final()]);
    return Buffer.concat([nonce, encryption.getAuthTag(), content]);
  }

  async unprotect(scope: SecretScope, bytes: Uint8Array): Promise<Uint8Array> {
    const decryption = createDecipheriv(cipher, this.#key(scope), bytes.subarray(0, nonceBytes));
    decryption.setAuthTag(bytes.subarray(nonceBytes, nonceBytes + tagBytes));
    return Buffer.concat([decryption.update(bytes.subarray(nonceBytes + tagBytes)), decryption.final()]);
  }

  #key(scope: SecretScope): Buffer {
    const file = join(this.#folders[scope], 'secret.key');
    if (!existsSync(file)) {
      mkdirSync(this.#folders[scope], { recursive: true });
      writeFileSync(file, randomBytes(32), { mode: 0o600 });
    }
    return readFileSync(file);
  }
}

import { existsSync, readFileSync } from 'node:fs';
import type { SecretScope, SecretStore } from '../platform/platform.ts';
import { replaceFile } from './files.ts';

/** One JSON object, protected by the system and written as Base64. Older files hold the same without protection. */
export class ProtectedFile<Content extends object> {
  readonly path: string;
  #secrets: SecretStore;
  #scope: SecretScope;

  constructor(path: string, secrets: SecretStore, scope: SecretScope) {
    this.path = path;
    this.#secrets = secrets;
    this.#scope = scope;
  }

  /** Null when there is no file. Fails when it can't be read back. */
  async read(): Promise<Content | null> {
    if (!existsSync(this.path)) return null;
    const bytes = Buffer.from(readFileSync(this.path, 'utf8'), 'base64');
    const content = parseObject(bytes) ?? parseObject(await this.#secrets.unprotect(this.#scope, bytes));
    if (!content) throw new Error('The file holds no settings');
    return content as Content;
  }

  async write(content: Content): Promise<void> {
    const bytes = await this.#secrets.protect(this.#scope, Buffer.from(JSON.stringify(content)));
    replaceFile(this.path, Buffer.from(bytes).toString('base64'));
  }
}

function parseObject(bytes: Uint8Array): object | null {
  try {
    const value: unknown = JSON.parse(Buffer.from(bytes).toString('utf8'));
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
}

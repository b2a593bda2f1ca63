import { safeStorage } from 'electron';
import { protectForComputer } from '../../shell/computer-protection.ts';
import type { SecretScope, SecretStore } from '../platform.ts';

/** The user's secrets are kept by Electron, the computer's by Windows' own data protection. */
export const windowsSecrets: SecretStore = {
  async protect(scope: SecretScope, bytes: Uint8Array): Promise<Uint8Array> {
    if (scope === 'computer') return protectForComputer('Protect', bytes);
    return safeStorage.encryptStringAsync(Buffer.from(bytes).toString('utf8'));
  },

  async unprotect(scope: SecretScope, bytes: Uint8Array): Promise<Uint8Array> {
    if (scope === 'computer') return protectForComputer('Unprotect', bytes);
    const { result } = await safeStorage.decryptStringAsync(Buffer.from(bytes));
    return Buffer.from(result, 'utf8');
  },
};

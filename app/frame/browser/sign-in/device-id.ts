// A random number for this browser, by which the server tells the same computer signing in again from another one.
// It derives nothing from the machine.
import { readStored, writeStored } from '../storage.ts';

const key = 'deviceFingerprint';

/** The id, the same at every call; null when the browser's storage can't be used. */
export function getDeviceFingerprint(): string | null {
  const known = readStored(key);
  if (known) return known;
  const id = crypto.randomUUID?.() ?? `dev-${Date.now()}-${Math.random().toString(36).slice(2, 12)}`;
  return writeStored(key, id) ? id : null;
}

// The bridge runs commands for API keys, of which only a digest is stored. It calls this server with a proof that never leaves the
// memory of this process, and is the key's caller for the one request.
import { randomBytes } from 'node:crypto';

const keys = new Map<string, number>();

export const bridgeHeader = 'x-corvanta-bridge';

export async function withProof<T>(keyId: number, work: (proof: string) => Promise<T>): Promise<T> {
  const proof = randomBytes(32).toString('hex');
  keys.set(proof, keyId);
  try {
    return await work(proof);
  } finally {
    keys.delete(proof);
  }
}

/** The id of the key that the request is made for, or null. */
export const keyBehind = (proof: unknown): number | null =>
  typeof proof === 'string' ? (keys.get(proof) ?? null) : null;

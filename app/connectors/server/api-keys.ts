import type { OutsideCaller } from '../../frame/server/callers.ts';
import { Refusal } from '../../frame/server/refusal.ts';
import type { Call } from '../../frame/server/routes.ts';

/** Tells a key from a session token by its marker. */
export function isApiKey(token: string): boolean {
  return /^[a-z]+_(live|test)_/.test(token);
}

export async function apiKeyCaller(_token: string, _call: Call): Promise<OutsideCaller> {
  throw new Refusal(401, 'Invalid API key');
}

import type { Limit } from '../../../admin/server/attempts.ts';

/**
 * Whoever guesses codes is held up by where they are. What comes over the relay all comes from this computer, so there it is the
 * credential, which anybody can change: hence the limit for all of them. It is high, since whoever reaches it on purpose keeps
 * everybody else out, and a code stands against many more guesses.
 */
export function pairingLimits(guesser: string, isRelayed: boolean): Limit[] {
  const ofGuesser = { key: `pairing ${guesser}`, most: 10 };
  return isRelayed ? [ofGuesser, { key: 'pairing over the relay', most: 5000 }] : [ofGuesser];
}

import type { Limit } from '../../admin/server/attempts.ts';
import { isOwnNetwork, networkOf } from '../../frame/server/addresses.ts';

/**
 * How often strangers may do something: so often each link, account or address, and `most` times from one network. Behind a
 * proxy that nobody has named, all of them seem to come from the own network, which therefore counts for nothing.
 */
export function limitsOf(ip: string, what: string, most: number, ofOne: Limit): Limit[] {
  return isOwnNetwork(ip) ? [ofOne] : [{ key: `${what} from ${networkOf(ip)}`, most }, ofOne];
}

/**
 * Wrong passwords for an address. Places where it was signed in before count for themselves, so that strangers who keep guessing
 * lock nobody out there.
 */
export function signInLimits(ip: string, what: string, email: string, isKnownPlace: boolean): Limit[] {
  const place = isKnownPlace ? ` from ${networkOf(ip)}` : '';
  return limitsOf(ip, what, 50, { key: `${what} of ${email.toLowerCase()}${place}`, most: 10 });
}

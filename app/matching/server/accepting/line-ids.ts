import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';

/** The lines that a body names; there must be some. */
export function readLineIds(value: unknown): number[] {
  if (!Array.isArray(value) || value.length === 0) throw badRequest('No transactions specified');
  const ids = value.map(readId);
  if (ids.includes(null)) throw badRequest('One of the transactions is named by something that is no id');
  return ids as number[];
}

// What the database refuses to protect its rows, in words for people.
import type { Refusal } from './refusal.ts';

/** Runs statements that may give a record a name or key which another one has already. */
export function refuseDuplicate<T>(refusal: Refusal, work: () => Promise<T>): Promise<T> {
  return refuseOn('23505', refusal, work);
}

/** Runs statements that may delete a record which others still refer to. */
export function refuseInUse<T>(refusal: Refusal, work: () => Promise<T>): Promise<T> {
  return refuseOn('23503', refusal, work);
}

async function refuseOn<T>(code: string, refusal: Refusal, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw (error as { code?: string }).code === code ? refusal : error;
  }
}

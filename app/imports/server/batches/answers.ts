// Answers of the import routes. Their pages read `success` and `message`, also of a failure.

import { refusalOf } from '../../../frame/server/answers.ts';
import { logError } from '../../../frame/server/health/error-log.ts';
import { Question, Refusal } from '../../../frame/server/refusal.ts';
import { unexpected } from './runs.ts';

/** Wraps a handler, so that whatever refuses the request says why under both names. */
export function answering<Call extends { path: string; method: string }, Result>(
  handle: (call: Call) => Promise<Result>,
  failure = unexpected,
): (call: Call) => Promise<Result> {
  return async (call) => {
    try {
      return await handle(call);
    } catch (error) {
      if (error instanceof Question || !isUnexpected(error)) throw toldTwice(error);
      console.error('An import failed:', error);
      logError(error, { route: call.path, method: call.method });
      throw toldTwice(new Refusal(500, failure));
    }
  };
}

/** What isn't thrown here on purpose may still be the request's own fault, which the frame puts into words. */
function isUnexpected(error: unknown): boolean {
  return !(error instanceof Refusal) && refusalOf(error) === null;
}

function toldTwice(error: unknown): unknown {
  const refusal = error instanceof Question ? error.refusal : refusalOf(error);
  if (!refusal) return error;
  return new Refusal(refusal.status, refusal.message, { success: false, message: refusal.message, ...refusal.flags });
}

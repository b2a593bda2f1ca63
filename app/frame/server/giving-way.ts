// Long computations on the thread that answers everybody.
import { setImmediate } from 'node:timers/promises';

/** Others wait no longer than this, and one more round. */
const longestMs = 20;

/** Await what it answers in each round of the work: whoever waits meanwhile is answered in between. */
export function givingWay(): () => Promise<void> | undefined {
  let startedAt = performance.now();
  return () => {
    if (performance.now() - startedAt <= longestMs) return undefined;
    return setImmediate().then(() => {
      startedAt = performance.now();
    });
  };
}

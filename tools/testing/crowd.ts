import assert from 'node:assert/strict';

/**
 * Lets many clients work side by side until everything that should happen has happened at least once: which of them meets
 * something to do is chance, and one round may pass a kind of step by. Each client gets a number of its own to choose by.
 */
export async function letCrowdWork(
  clients: number,
  work: (seed: number) => Promise<void>,
  missing: () => readonly string[],
): Promise<void> {
  for (let round = 0; round === 0 || (missing().length > 0 && round < 20); round += 1)
    await Promise.all(Array.from({ length: clients }, (_, client) => work(round * clients + client + 1)));
  assert.deepEqual(missing(), [], 'Every kind of step has succeeded');
}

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

/** An answer, or whether the step has succeeded. */
export type Step = (seed: number) => Promise<{ status: number } | boolean>;

/** Each client takes all steps, beginning with another one. Refusals are part of it, errors of the server are not. */
export function letCrowdTakeSteps(clients: number, steps: Readonly<Record<string, Step>>): Promise<void> {
  const succeeded = new Set<string>();
  const names = Object.keys(steps);
  const takeAll = async (seed: number) => {
    for (let turn = 0; turn < names.length; turn += 1) {
      const name = names[(seed + turn) % names.length]!;
      const outcome = await steps[name]!(seed);
      const status = typeof outcome === 'boolean' ? (outcome ? 200 : 409) : outcome.status;
      assert.ok(status < 500, `${name}: ${status}`);
      if (status < 300) succeeded.add(name);
    }
  };
  return letCrowdWork(clients, takeAll, () => names.filter((name) => !succeeded.has(name)));
}

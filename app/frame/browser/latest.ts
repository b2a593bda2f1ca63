// Only the latest answer counts: whoever opens one record after another sees the last one, in whatever order answers come.

const latestAskings = new WeakMap<WeakKey, Asking>();

export interface Asking {
  /** The answer, or undefined once somebody has asked anew. A failure that nobody waits for any more is none. */
  answer<Answer>(reading: Promise<Answer>): Promise<Answer | undefined>;
  isLatest(): boolean;
}

/** Asks about a subject in several steps, and overtakes whoever asked before. The subject is what the answers fill. */
export function askFor(subject: WeakKey): Asking {
  const isLatest = () => latestAskings.get(subject) === asking;
  const asking: Asking = {
    isLatest,
    answer: (reading) =>
      reading.then(
        (answer) => (isLatest() ? answer : undefined),
        (error) => (isLatest() ? Promise.reject(error) : undefined),
      ),
  };
  latestAskings.set(subject, asking);
  return asking;
}

/** As `askFor`, for one answer: `const bill = await latest(modal, request<BillDetail>('GET', path)); if (!bill) return;` */
export const latest = <Answer>(subject: WeakKey, reading: Promise<Answer>): Promise<Answer | undefined> =>
  askFor(subject).answer(reading);

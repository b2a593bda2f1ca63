// The numbers behind the one in the sidebar. Every open page asks for them, and each costs the server a look at the ledger.
import { onCompanyChanged, openBooks } from '../../../frame/browser/state.ts';

const keptForMs = 10 * 60_000;

export interface KeptCount {
  /** Never rejects: what can't be counted is 0, and asked for again by the next. */
  get(): Promise<number>;
  /** For a tab that has just learned it. */
  note(count: number): void;
  /** After a change that makes it another one. */
  forget(): void;
}

export function keptCount(read: () => Promise<number>): KeptCount {
  let kept: { count: number; at: number } | null = null;
  let pending: Promise<number> | null = null;
  const forget = () => {
    kept = null;
    pending = null;
  };
  const note = (count: number) => {
    kept = { count, at: Date.now() };
  };
  const ask = async () => {
    const books = openBooks();
    try {
      const count = await read();
      if (books === openBooks()) note(count);
      return count;
    } catch {
      return 0;
    }
  };
  onCompanyChanged(forget);
  return {
    get() {
      if (kept && Date.now() - kept.at < keptForMs) return Promise.resolve(kept.count);
      if (pending) return pending;
      const asking = ask().finally(() => {
        if (pending === asking) pending = null;
      });
      pending = asking;
      return asking;
    },
    note,
    forget,
  };
}

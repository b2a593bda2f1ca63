// Postings of different requests share a commit. What arrives while others are being written waits for them and is
// then written in one transaction, so a busy server commits a few times a second less and a quiet one at once.
import { isConnectionError, transaction } from '../../frame/server/database.ts';
import { Refusal } from '../../frame/server/refusal.ts';
import { type PostedEntry, type Posting, postEntries } from './journal.ts';

interface Waiting {
  posting: Posting;
  resolve(entry: PostedEntry): void;
  reject(reason: unknown): void;
}

const lanes = Number(process.env.LANES ?? 2);
const largestBatch = 100;

let waiting: Waiting[] = [];
let busyLanes = 0;

/** Posts an entry for good: it is committed when this resolves. */
export function postJointly(posting: Posting): Promise<PostedEntry> {
  return new Promise((resolve, reject) => {
    waiting.push({ posting, resolve, reject });
    if (busyLanes < lanes) void work();
  });
}

async function work(): Promise<void> {
  busyLanes += 1;
  while (waiting.length > 0) {
    const batch = waiting.slice(0, largestBatch);
    waiting = waiting.slice(largestBatch);
    await commit(batch);
  }
  busyLanes -= 1;
}

async function commit(batch: readonly Waiting[]): Promise<void> {
  try {
    const outcomes = await transaction((client) =>
      postEntries(
        client,
        batch.map(({ posting }) => posting),
      ),
    );
    for (const [index, { resolve, reject }] of batch.entries()) {
      const outcome = outcomes[index]!;
      if (outcome instanceof Refusal) reject(outcome);
      else resolve(outcome);
    }
  } catch (error) {
    // Nobody is refused for somebody else's fault. After a lost connection, though, the entries may have been written.
    if (batch.length === 1 || isConnectionError(error)) for (const { reject } of batch) reject(error);
    else await Promise.all(batch.map((each) => commit([each])));
  }
}

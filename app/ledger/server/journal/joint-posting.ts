// Plain postings of different requests, written together. What arrives while others are being written waits for them
// and then shares one statement and one commit, so a busy server writes many entries in the time of one.
// `post_plain_entries` decides what is plain.
import { AsyncLocalStorage } from 'node:async_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { isConnectionError, query } from '../../../frame/server/database.ts';
import { type KeyedRequest, readRequestKey } from '../../../frame/server/request-keys.ts';
import { announceEntry } from './entry-events.ts';
import { type BalancedEntry, entryParameters, postPlainEntries } from './entry-statements.ts';
import { checkPosting } from './journal.ts';
import type { PostedEntry, Posting } from './posting.ts';

interface Waiting extends BalancedEntry {
  postAlone(): Promise<PostedEntry>;
  resolve(entry: PostedEntry | Promise<PostedEntry>): void;
  reject(reason: unknown): void;
}

let waiting: Waiting[] = [];
/** Whose entries are being written. Two batches must not meet at the accounts of a company. */
const heldCompanies = new Set<number>();
let writers = 0;

const mostWriters = 2;
const largestBatch = 100;
const patienceMs = 50;

/**
 * Posts an entry for good: it is committed when this resolves. The request asks for nothing else. `postAlone` does the
 * same for an entry with anything special about it: it opens a closed year, waits for locks, answers what was posted
 * before, or says what is wrong.
 */
export async function postJointly(
  posting: Posting,
  request: KeyedRequest,
  postAlone: () => Promise<PostedEntry>,
): Promise<PostedEntry> {
  // It may be called while the entries of somebody else are written.
  const entry = {
    ...checkPosting(posting),
    postAlone: AsyncLocalStorage.bind(postAlone),
    key: readRequestKey(request),
  };
  return new Promise((resolve, reject) => {
    waiting.push({ ...entry, resolve, reject });
    // Whoever writes for the company takes it along next.
    if (writers === mostWriters || heldCompanies.has(posting.companyId)) return;
    writers += 1;
    // What arrived at the same moment shall not wait for the first of them.
    setImmediate(writeWaiting);
  });
}

async function writeWaiting(): Promise<void> {
  for (let batch = takeBatch(); batch.length > 0; batch = takeBatch()) {
    const companies = new Set(batch.map((entry) => entry.posting.companyId));
    for (const companyId of companies) heldCompanies.add(companyId);
    await write(batch);
    for (const companyId of companies) heldCompanies.delete(companyId);
  }
  writers -= 1;
}

function takeBatch(): Waiting[] {
  const batch: Waiting[] = [];
  const others: Waiting[] = [];
  for (const entry of waiting) {
    const isFree = batch.length < largestBatch && !heldCompanies.has(entry.posting.companyId);
    (isFree ? batch : others).push(entry);
  }
  waiting = others;
  return batch;
}

/**
 * Entries that found their company or accounts held are posted alone, and hold these themselves then. The next batch gives
 * them a moment: otherwise it would find the same, and one lock of somebody else's would end joint postings for long.
 */
async function write(batch: readonly Waiting[]): Promise<void> {
  const alone: Promise<PostedEntry>[] = [];
  const postAlone = (entry: Waiting) => {
    alone.push(entry.postAlone());
    entry.resolve(alone.at(-1)!);
  };
  try {
    const { rows } = await query<{ place: number; id: number }>(postPlainEntries, entryParameters(batch));
    const ids = new Map(rows.map(({ place, id }) => [place, id]));
    for (const [position, entry] of batch.entries()) {
      const id = ids.get(position);
      if (id) announceEntry(id, entry);
      if (id) entry.resolve({ id, reopenedYears: [] });
      else postAlone(entry);
    }
  } catch (error) {
    // After a lost connection the entries may have been written. Anything else is one entry's fault, not everybody's.
    for (const entry of batch) {
      if (isConnectionError(error)) entry.reject(error);
      else postAlone(entry);
    }
  }
  if (alone.length > 0) await Promise.race([Promise.allSettled(alone), delay(patienceMs, undefined, { ref: false })]);
}

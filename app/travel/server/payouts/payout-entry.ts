import type { EntryOwner } from '../../../ledger/server/journal/posting.ts';

/** Owns the entry with which an agent is paid. */
export const payoutOwner = (runId: number): EntryOwner => ({ type: 'commission payout run', id: runId });

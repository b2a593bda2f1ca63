// What an entry form saves at once: the journal entry and its values in the tracking dimensions.
import { type Actor, auditAfterCommit } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import {
  buildFullAssignmentList,
  fetchTrackingAssignments,
  syncTrackingAssignments,
  validateRequiredDimensions,
} from '../dimensions/tracking-assignments.ts';
import { journalTransaction } from '../journal/balances.ts';
import { postJointly } from '../journal/joint-posting.ts';
import { type PostedEntry, postEntry } from '../journal/journal.ts';
import { editEntry } from '../journal/journal-edit.ts';
import { holdEntries } from '../journal/stored-entries.ts';
import type { ReopenedYear } from '../year-end/closings.ts';
import { type EntryBody, readEntryBody } from './entry-body.ts';
import { holdRecords, recordsNamedBy } from './named-records.ts';

export async function saveTransaction(companyId: number, userId: number | null, body: unknown): Promise<PostedEntry> {
  const entry = readEntryBody(body);
  const posting = { companyId, userId, header: entry.header, lines: entry.lines };
  const named = recordsNamedBy(entry);
  if (named.length === 0 && !tellsDimensions(entry)) return postJointly(posting);
  return journalTransaction(async (client) => {
    await holdRecords(client, companyId, named);
    const posted = await postEntry(client, posting);
    if (tellsDimensions(entry)) await saveDimensions(client, companyId, posted.id, entry);
    return posted;
  });
}

export async function changeTransaction(
  companyId: number,
  actor: Actor,
  transactionId: number,
  body: unknown,
): Promise<ReopenedYear[]> {
  const entry = readEntryBody(body);
  return journalTransaction(async (client) => {
    await refuseIfChanged(client, companyId, transactionId, entry.updatedAt);
    await holdRecords(client, companyId, recordsNamedBy(entry));
    await keepHiddenLists(client, companyId, entry.header);
    const reopenedYears = await editEntry(client, companyId, transactionId, entry.header, entry.lines);
    if (tellsDimensions(entry)) await saveDimensions(client, companyId, transactionId, entry);
    auditAfterCommit(client, companyId, actor, 'transaction', transactionId, 'update', 'Transaction updated');
    return reopenedYears;
  });
}

/** Two people may have the same entry open. The second to save would undo unasked what the first one has changed. */
async function refuseIfChanged(
  client: Transaction,
  companyId: number,
  transactionId: number,
  updatedAt: unknown,
): Promise<void> {
  if (updatedAt === undefined) return;
  const [entry] = await holdEntries(client, companyId, [transactionId]);
  if ((entry!.updated_at?.toISOString() ?? null) === updatedAt) return;
  throw new Refusal(409, 'Somebody else has changed this transaction since you opened it.', { changedMeanwhile: true });
}

/** While classes or locations are switched off, no form shows an entry's own, so none can send it back. */
async function keepHiddenLists(client: Transaction, companyId: number, header: EntryBody['header']): Promise<void> {
  if (header.class_id !== null && header.location_id !== null) return;
  const { rows } = await client.query<{ track_classes: boolean; track_locations: boolean }>(
    'SELECT track_classes, track_locations FROM companies WHERE id = $1',
    [companyId],
  );
  if (header.class_id === null && !rows[0]?.track_classes) delete header.class_id;
  if (header.location_id === null && !rows[0]?.track_locations) delete header.location_id;
}

function tellsDimensions({ header, trackingAssignments }: EntryBody): boolean {
  return trackingAssignments !== undefined || 'class_id' in header || 'location_id' in header;
}

/** Only a caller that sends a list knows of the company's dimensions: others keep what is stored and may lack some. */
async function saveDimensions(
  client: Transaction,
  companyId: number,
  transactionId: number,
  { trackingAssignments }: EntryBody,
): Promise<void> {
  const { rows } = await client.query<{ class_id: number | null; location_id: number | null }>(
    'SELECT class_id, location_id FROM transactions WHERE id = $1',
    [transactionId],
  );
  const { class_id, location_id } = rows[0]!;
  const stored = await fetchTrackingAssignments('transaction', transactionId, client);
  const ownDimensions = stored.filter(({ dimension_key }) => dimension_key !== 'class' && dimension_key !== 'location');
  const pairs = trackingAssignments ?? ownDimensions;
  const assignments = await buildFullAssignmentList(companyId, class_id, location_id, pairs, client);
  if (trackingAssignments !== undefined) await validateRequiredDimensions(companyId, assignments, client);
  await syncTrackingAssignments(client, companyId, 'transaction', transactionId, assignments);
}

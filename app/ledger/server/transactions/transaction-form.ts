// What an entry form saves at once: the journal entry and its values in the tracking dimensions.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Actor, auditAfterCommit } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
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
import { type EntryBody, readEntryBody } from './entry-body.ts';
import { holdRecords, recordsNamedBy } from './named-records.ts';

export async function saveTransaction(companyId: number, userId: number | null, body: unknown): Promise<PostedEntry> {
  const entry = readEntryBody(body);
  const posting = { companyId, userId, header: entry.header, lines: entry.lines };
  const request = keyedRequest(companyId, body);
  const named = recordsNamedBy(entry);
  if (named.length === 0 && !tellsDimensions(entry)) return postJointly(posting, request);
  return journalTransaction((client) =>
    answerOnce(client, request, async () => {
      await holdRecords(client, companyId, named);
      const posted = await postEntry(client, posting);
      if (tellsDimensions(entry)) await saveDimensions(client, companyId, posted.id, entry);
      return posted;
    }),
  );
}

export async function changeTransaction(
  companyId: number,
  actor: Actor,
  transactionId: number,
  body: unknown,
): Promise<PostedEntry> {
  const entry = readEntryBody(body);
  const request = keyedRequest(companyId, { ...fieldsOf(body), id: transactionId });
  return journalTransaction((client) =>
    answerOnce(client, request, async () => {
      await holdRecord(client, 'transactions', companyId, transactionId, entry.updatedAt);
      await holdRecords(client, companyId, recordsNamedBy(entry));
      await keepHiddenLists(client, companyId, entry.header);
      const reopenedYears = await editEntry(client, companyId, transactionId, entry.header, entry.lines);
      if (tellsDimensions(entry)) await saveDimensions(client, companyId, transactionId, entry);
      auditAfterCommit(client, companyId, actor, 'transaction', transactionId, 'update', 'Transaction updated');
      return { id: transactionId, reopenedYears };
    }),
  );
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

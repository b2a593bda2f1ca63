// What an entry form saves at once: the journal entry and its values in the tracking dimensions.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Actor } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { holdRecord, requireOwn } from '../../../frame/server/rows.ts';
import { saveTags, type WrittenBy } from '../dimensions/tags.ts';
import { journalTransaction, postOnce } from '../journal/balances.ts';
import { postJointly } from '../journal/joint-posting.ts';
import { postEntry } from '../journal/journal.ts';
import { editEntry } from '../journal/journal-edit.ts';
import type { PostedEntry } from '../journal/posting.ts';
import { auditPostings } from '../journal/posting-audit.ts';
import type { StoredEntry } from '../journal/stored-entries.ts';
import { submitForApproval } from './entry-approval.ts';
import { type EntryBody, readEntryBody } from './entry-body.ts';
import { refuseHiddenPay } from './hidden-pay.ts';
import { recordsNamedBy } from './named-records.ts';

interface Submitter {
  userId: number | null;
  role: string | null;
}

/** `partnerId` is the other company that the entry is with; undefined when the form says nothing of it. */
export async function saveTransaction(
  companyId: number,
  { userId, role }: Submitter,
  body: unknown,
  partnerId?: number | null,
): Promise<PostedEntry> {
  const entry = readEntryBody(body);
  // Runs before a database transaction is opened, so a body without an amount costs no posting
  // work.
  requireAmount(entry);
  const posting = { companyId, userId, header: entry.header, lines: entry.lines };
  const request = keyedRequest(companyId, body);
  // Nothing runs here yet: the closure is either handed to `postJointly` or called directly. All
  // steps inside use the one `client`, so the entry, its dimensions, its partner and its approval
  // are saved or dropped together.
  const post = () =>
    journalTransaction((client) =>
      answerOnce(client, request, async () => {
        const posted = await postTyped(client, companyId, { userId, role }, entry);
        // Undefined, null and 0 all skip this step, because a new entry has no earlier partner to
        // clear.
        if (partnerId) await storePartner(client, posted.id, partnerId);
        return posted;
      }),
    );
  // `posting` carries just the company, the user, the header and the lines. An entry that names
  // records, has dimensions or has a partner needs the further steps of `post`, so it must not be
  // treated as plain.
  const isPlain = !namesRecords(entry) && !isTagged(entry) && !partnerId;
  return isPlain ? postJointly(posting, request, post) : post();
}

/**
 * One line with a debit or credit that is not zero in cents is enough; whether the sides balance
 * is not checked here. Amounts of 0 and 0.001 both come to 0 cents, so an entry holding nothing
 * else is refused.
 */
export function requireAmount({ lines }: EntryBody): void {
  if (!lines.some((line) => toCents(line.debit) || toCents(line.credit)))
    throw badRequest('The transaction has no amount. Enter one.');
}

/** Posts an entry that somebody has typed, here or into a template. */
export async function postTyped(
  client: Transaction,
  companyId: number,
  { userId, role }: Submitter,
  entry: EntryBody,
  by?: WrittenBy,
): Promise<PostedEntry> {
  const { header, lines } = entry;
  // Ownership is settled before the first write. The entry is posted next because the dimensions
  // and the approval both need its id.
  await requireOwn(client, companyId, recordsNamedBy(entry));
  const posted = await postEntry(client, { companyId, userId, header, lines });
  await saveTags(client, companyId, 'transaction', posted.id, tagsOf(entry), 'create', by);
  await submitForApproval(client, companyId, role, [posted.id]);
  return posted;
}

/**
 * Replaces an entry's header and lines under its old id. The stored row is fetched first, since
 * its class and location fill in what the form leaves out. A throw at any step must reach
 * `postOnce`, so nothing here is caught.
 */
export async function changeTransaction(
  companyId: number,
  actor: Actor,
  role: string,
  transactionId: number,
  body: unknown,
  partnerId?: number | null,
): Promise<PostedEntry> {
  const entry = readEntryBody(body);
  // `id` stands after the spread, so the id from the path wins over one in the body.
  return postOnce(companyId, { ...fieldsOf(body), id: transactionId }, async (client) => {
    const stored = await holdRecord<StoredEntry>(client, 'transactions', companyId, transactionId, entry.updatedAt);
    await refuseHiddenPay(client, companyId, role, [transactionId]);
    await requireOwn(client, companyId, recordsNamedBy(entry));
    // The form's header is spread last: stored class 4 stays if the form's header has no
    // `class_id` key, but becomes null if the key is there with null.
    const header = { class_id: stored.class_id, location_id: stored.location_id, ...entry.header };
    const tags = tagsOf({ ...entry, header });
    // What `saveTags` returns overwrites the header, so the dimensions have to be saved before
    // `editEntry` reads it.
    Object.assign(header, await saveTags(client, companyId, 'transaction', transactionId, tags, 'edit'));
    const change = { type: 'transaction', ids: [transactionId], action: 'update', summary: 'Transaction updated' };
    const reopenedYears = await auditPostings(client, companyId, actor, change, () =>
      editEntry(client, companyId, transactionId, header, entry.lines),
    );
    // Unlike on creation, null counts here: it clears the partner, while undefined leaves the
    // stored one alone.
    if (partnerId !== undefined) await storePartner(client, transactionId, partnerId);
    await submitForApproval(client, companyId, role, [transactionId]);
    return { id: transactionId, reopenedYears };
  });
}

/**
 * The update filters by id alone. Callers must pass an entry that they have just posted or fetched
 * for the company.
 */
async function storePartner(client: Runner, transactionId: number, partnerId: number | null): Promise<void> {
  await client.query('UPDATE transactions SET intercompany_partner_company_id = $2 WHERE id = $1', [
    transactionId,
    partnerId,
  ]);
}

/** Of a header, and of the form's pairs of dimension and value, as `saveTags` takes them. */
function tagsOf({
  header,
  trackingAssignments,
  donorRestrictionId,
}: Pick<EntryBody, 'header' | 'trackingAssignments' | 'donorRestrictionId'>) {
  const { class_id, location_id } = header;
  return {
    class_id,
    location_id,
    tracking_assignments: trackingAssignments,
    donor_restriction_id: donorRestrictionId,
  };
}

/**
 * The record lists are flattened one level, and null, undefined and 0 in them do not count as
 * naming a record.
 */
const namesRecords = (entry: EntryBody): boolean => Object.values(recordsNamedBy(entry)).flat().some(Boolean);

/**
 * Null counts as a tag, since it says something about the dimension; undefined means the form was
 * silent.
 */
function isTagged(entry: EntryBody): boolean {
  return Object.values(tagsOf(entry)).some((value) => value !== undefined);
}

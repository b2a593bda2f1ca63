// A migration from the customer's first answers to the hand-over of the finished books.

import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { countOf } from '../../../frame/common/words.ts';
import { actorOf, auditChange } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { holdImports } from '../../../imports/server/batches/runs.ts';
import { requireAdministrator } from '../../../practice/server/remote/grants/administrators.ts';
import {
  type JobAnswer,
  platforms,
  recordDetails,
  type TieoutCheck,
  type TieoutReport,
} from '../../common/migration/answers.ts';
import { whiteGloveCutoverOptions } from '../../common/migration/cutover.ts';
import {
  missingKinds,
  WHITE_GLOVE_FILE_KINDS,
  whiteGloveBaselineKinds,
  whiteGloveImportKinds,
} from '../../common/migration/file-kinds.ts';
import {
  accessOf,
  announceAccess,
  beginWindow,
  closeGrants,
  getWhiteGloveGrant,
  operatorName,
  operatorPass,
  WHITE_GLOVE_ACCESS_DAYS,
} from './grants.ts';
import { isImporting } from './import-claims.ts';
import { findJob, holdJob, listFiles, type StoredJob, shownJob, whiteGloveStartBy } from './jobs.ts';
import { requireOperator } from './operators.ts';
import { openWhiteGloveTicket, postWhiteGloveTicketNote } from './thread.ts';
import { computeWhiteGloveTieout, readNewestReport, storeReport, unreadReports } from './tieout.ts';

/** Which reports the job needs, and which of them nobody has brought. */
export function kindsOfJob(job: StoredJob | null, files: readonly { file_kind: string }[]) {
  // Both lists depend on the job's answers, and the second also on today's date, so what is
  // missing can change without a new upload. That is why it is worked out on each request.
  const requiredImport = whiteGloveImportKinds(job);
  const requiredBaseline = whiteGloveBaselineKinds(job, todayLocal());
  return {
    requiredImport,
    missingImport: missingKinds(requiredImport, files),
    requiredBaseline,
    missingBaseline: missingKinds(requiredBaseline, files),
  };
}

/**
 * Reading also catches up on what the service hasn't received: it opens a ticket that is still
 * missing or announces new access. A company without a job gets an answer as well.
 */
async function readJob({ companyId, user }: CompanyCall): Promise<JobAnswer> {
  const job = await findJob(companyId);
  const [files, grant, company] = await Promise.all([
    listFiles(job?.id),
    getWhiteGloveGrant(companyId),
    database.query<{ fiscal_year_end: string | null }>('SELECT fiscal_year_end FROM companies WHERE id = $1', [
      companyId,
    ]),
  ]);
  const kinds = kindsOfJob(job, files);
  // One or the other, never both: a ticket that is opened here already carries the live grant. The
  // id is written into the job at hand, so that the answer below shows it.
  if (job?.status === 'submitted' && !job.ticket_id) job.ticket_id = await tryTicket(job, user.id);
  else await announceAccess(job, grant, user.id);
  return {
    ...{ job: shownJob(job), files, fileKinds: WHITE_GLOVE_FILE_KINDS, ...kinds },
    cutover: whiteGloveCutoverOptions(company.rows[0]!.fiscal_year_end, todayLocal()),
    access: accessOf(grant),
    accessDays: WHITE_GLOVE_ACCESS_DAYS,
  };
}

/** Null while the service can't be reached: the next reading tries again. */
async function tryTicket(job: StoredJob, userId: number): Promise<string | null> {
  // Everything that fails in here is logged and becomes null. submit relies on that, because its
  // job is already committed when it calls this.
  try {
    const files = await listFiles(job.id);
    const grant = await getWhiteGloveGrant(job.company_id);
    // Null if no grant is live at this moment; the ticket is then opened without access.
    const access = grant && { invitationId: grant.id, pass: await operatorPass(grant) };
    return await openWhiteGloveTicket(job, files, kindsOfJob(job, files).missingBaseline, userId, access);
  } catch (error) {
    console.error('The ticket of a migration could not be opened:', (error as Error).message);
    return null;
  }
}

/**
 * Creates the company's job or overwrites its answers. A submitted job can still be changed until
 * the work starts, and keeps its status.
 */
async function saveIntake(call: CompanyCall) {
  const { platform, cutoverDate, historyDepth, recordDetail, connectedSystems, customerNotes } = fieldsOf(call.body);
  if (!isOneOf(platform, platforms)) throw badRequest('Pick where you are coming from');
  if (!isCalendarDate(cutoverDate)) throw badRequest('Pick a migration date');
  // Today itself is allowed.
  if (cutoverDate > todayLocal()) throw badRequest('The migration date is still to come. Pick one that has passed.');
  if (!isOneOf(recordDetail, recordDetails)) throw badRequest('Choose how invoices and bills should come across');
  // The order is that of the parameters $2 to $7 below. Any history depth other than 'full' is
  // stored as 'standard' instead of being refused.
  const values = [
    ...[platform, cutoverDate, historyDepth === 'full' ? 'full' : 'standard', recordDetail],
    ...[textOrNull(connectedSystems), textOrNull(customerNotes)],
  ];
  return transaction(async (client) => {
    const known = await holdJob(client, call.companyId);
    if (known?.started_at) throw new Refusal(409, 'We are at work on your books already. Write to us below instead.');
    // A company has one job at most, so saving again updates it. through_date is only ever moved
    // forward here: it is raised to a later cutover date, stays when it is already later, and
    // stays null when it was never set.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO white_glove_jobs AS job
         (company_id, platform, cutover_date, history_depth, record_detail, connected_systems, customer_notes, created_by)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8)
       ON CONFLICT (company_id) DO UPDATE SET platform = excluded.platform, cutover_date = excluded.cutover_date,
         history_depth = excluded.history_depth, record_detail = excluded.record_detail,
         connected_systems = excluded.connected_systems, customer_notes = excluded.customer_notes, updated_at = now(),
         through_date = CASE WHEN job.through_date < excluded.cutover_date THEN excluded.cutover_date ELSE job.through_date END
       RETURNING id`,
      [call.companyId, ...values, call.localUserId],
    );
    return { success: true, id: rows[0]!.id };
  });
}

/**
 * Only the object's own keys count, so a word such as 'toString', which every object inherits, is
 * no valid choice.
 */
const isOneOf = (value: unknown, choices: object): value is string =>
  typeof value === 'string' && Object.hasOwn(choices, value);

/**
 * Checks, queue date and status change share one transaction; the ticket follows after it. An
 * unreachable service thus can't undo the submission.
 */
async function submit(call: CompanyCall) {
  const { companyId } = call;
  await requireAdministrator(call, companyId);
  const queue = await transaction(async (client) => {
    const job = await holdJob(client, companyId);
    if (!job) throw notFound('Nothing to submit yet');
    // A second click finds the status 'submitted' and gets the 409, so the date that was promised
    // first stays.
    if (job.status !== 'intake' && job.status !== 'uploaded') throw new Refusal(409, 'Already submitted');
    if (!job.platform) throw badRequest('Tell us which platform you are coming from');
    if (!job.cutover_date) throw badRequest('Pick a migration date');
    if (!(await getWhiteGloveGrant(companyId, client)))
      throw badRequest(
        'We need access to your books before we can start. Grant it in the Access step — it expires by itself and you can revoke it any time.',
        { code: 'WG-SUB-001' },
      );
    // Asked before this job becomes 'submitted' itself, since inFlight is shown to the customer as
    // the number of jobs ahead.
    const queue = await whiteGloveStartBy(client);
    await client.query(
      `UPDATE white_glove_jobs SET status = 'submitted', submitted_at = now(), start_by = $2, updated_at = now()
       WHERE id = $1`,
      [job.id, queue.startBy],
    );
    const summary = 'Handed the books over to be moved in from the other program';
    auditChange(client, companyId, actorOf(call), 'migration', job.id, 'update', summary);
    return queue;
  });
  // Read again, because the row held above still has the old status and no start date.
  const job = (await findJob(companyId))!;
  // Null if the service is out of reach; readJob tries again as long as the job is submitted and
  // has no ticket.
  job.ticket_id = await tryTicket(job, call.user.id);
  // Missing baseline reports don't stop the submission. They only add the reminder to the answer.
  const { missingBaseline } = kindsOfJob(job, await listFiles(job.id));
  const reminder = 'We can start, but we will need these to prove the result ties out to QuickBooks.';
  return {
    job: shownJob(job),
    missingBaseline,
    note: missingBaseline.length > 0 ? reminder : null,
    startBy: queue.startBy,
    queuedAhead: queue.inFlight,
  };
}

const started = "We've started on your books today";
const further = "We'll be in touch here if anything needs a decision from you.";

async function start(call: CompanyCall) {
  await requireOperator(call);
  const { companyId } = call;
  return transaction(async (client) => {
    const job = await holdJob(client, companyId);
    if (!job) throw notFound('No migration in progress');
    // A repeated start answers with the time of the first one and leaves the access window alone.
    // Otherwise each call would give the operator another 7 days, up to the ceiling.
    if (job.started_at) return { alreadyStarted: true, startedAt: job.started_at, job: shownJob(job) };
    await client.query(
      `UPDATE white_glove_jobs SET status = 'in_progress', started_at = now(), updated_at = now() WHERE id = $1`,
      [job.id],
    );
    // Without a live grant this is null. The job starts all the same, and accessExpiresAt is null
    // in the answer.
    const end = await beginWindow(client, companyId);
    auditChange(client, companyId, actorOf(call), 'migration', job.id, 'update', 'Began to move the books in');
    // Needs the client of this transaction: the new status isn't committed yet, and another
    // connection would still see the old one.
    const begun = (await findJob(companyId, client))!;
    // Starting on the promised day itself counts as ahead. Without a promised date nothing is said
    // about it.
    const isAhead = job.start_by !== null && todayLocal() <= job.start_by;
    return {
      job: shownJob(begun),
      startedAt: begun.started_at,
      accessExpiresAt: end?.toISOString() ?? null,
      customerMessage: `${started}${isAhead ? ', ahead of the date we gave you' : ''}. ${further}`,
    };
  });
}

/** An explanation is one of the difference that the last proof has shown, and not of what became of it since. */
function refuseOpenDifferences({ checks }: TieoutReport, shown: TieoutReport | null): void {
  // A check that matches but carries a note counts as a difference too, and needs an explanation
  // like the others.
  const differences = checks.filter((check) => !check.matched || check.note);
  const open = differences.filter((check) => !check.explanation);
  // The message gives the full number, while the list is cut at 50.
  if (open.length > 0)
    throw new Refusal(409, `${countOf(open.length, 'difference')} to the old books still without an explanation`, {
      checks: open.slice(0, 50),
    });
  // The amount is part of the key. If a line was explained at a difference of 120 and is now off
  // by 95, its key is new and the explanation no longer counts.
  const keyOf = ({ checkKind, lineKey, difference }: TieoutCheck) => `${checkKind} ${lineKey} ${difference}`;
  // Without an earlier report the set is empty, so every difference counts as changed and a report
  // has to be made first.
  const seen = new Set(shown?.checks.map(keyOf));
  const changed = differences.filter((check) => !seen.has(keyOf(check)));
  if (changed.length > 0)
    throw new Refusal(
      409,
      `${countOf(changed.length, 'difference')} changed since the last tie-out report. Make a new one, and see whether the explanations still hold.`,
      { checks: changed.slice(0, 50) },
    );
}

/**
 * Ends the job and the operator's access together. The proof is made anew: what was imported since the last one has to tie out
 * as well. Reports that never came hold nobody up, and are named.
 */
async function deliver(call: CompanyCall) {
  await requireOperator(call);
  const { companyId } = call;
  const outcome = await transaction(async (client) => {
    const job = await holdJob(client, companyId);
    if (!job) throw notFound('No migration in progress');
    // A second delivery makes no new report and posts no note; the null report leads to
    // alreadyDelivered in the answer.
    if (job.status === 'delivered') return { job, report: null };
    if (!job.started_at) throw new Refusal(409, 'This migration has not begun yet');
    // What is still being imported would change what is proved here.
    await holdImports(client, companyId);
    // Imports that have no outcome and were noted within the last minute count as running. One
    // that has been silent for longer doesn't block the delivery.
    if (await isImporting(client, job.id))
      throw new Refusal(409, 'A file is still being imported. Wait for its outcome.');
    const unread = await unreadReports(client, job.id);
    if (unread.length > 0) throw new Refusal(409, `Nobody has compared these reports yet: ${unread.join(', ')}`);
    const report = await computeWhiteGloveTieout(job, client);
    // With nothing compared there would be no differences either, and the checks below would let
    // an unproved job pass.
    if (report.summary.total === 0) throw new Refusal(409, 'Nothing was compared with the old books yet');
    // Must come before storeReport. Once the new report is stored it is the newest itself, and
    // comparing it with itself would never show a change.
    refuseOpenDifferences(report, await readNewestReport(client, companyId));
    await storeReport(client, job, report);
    await client.query(
      `UPDATE white_glove_jobs SET status = 'delivered', delivered_at = now(), updated_at = now() WHERE id = $1`,
      [job.id],
    );
    // In the same transaction as the status, so the job can't be delivered with the access left
    // open, nor the access closed for a delivery that failed.
    await closeGrants(client, companyId, 'The migration was delivered', actorOf(call));
    auditChange(client, companyId, actorOf(call), 'migration', job.id, 'update', 'Delivered the books');
    return { job, report };
  });
  const { job, report } = outcome;
  // Only the call that really delivered gets here with a report, and only after the commit, so the
  // customer isn't told of a delivery that was rolled back.
  if (report) {
    const { matched, total } = report.summary;
    const missing = report.missing.length > 0 ? ` These reports never came: ${report.missing.join(', ')}.` : '';
    const note = `The migration was delivered. ${matched} of ${total} figures are those of the old books, and the others are explained in the report.${missing}`;
    const sender = { sender_name: operatorName() };
    await postWhiteGloveTicketNote(job, job.created_by, note, sender, `${job.ticket_key}-delivered`);
  }
  // The job from the transaction was read before its status changed, so it is read anew for the
  // answer.
  const delivered = shownJob(await findJob(companyId));
  return { success: true, job: delivered, ...(report ? { report } : { alreadyDelivered: true }) };
}

const path = '/api/white-glove/job';

export const jobRoutes: Route[] = [
  { method: 'GET', path, failure: 'Failed to read migration status', handle: readJob },
  { method: 'POST', path, failure: 'Could not save', handle: saveIntake },
  { method: 'POST', path: `${path}/submit`, failure: 'Failed to submit', handle: submit },
  { method: 'POST', path: `${path}/start`, failure: 'Failed to start the job', handle: start },
  { method: 'POST', path: `${path}/deliver`, failure: 'Failed to deliver the migration', handle: deliver },
];

/*
 * Answers the requests about consolidation runs: listing and creating them, scanning for pairs,
 * working on their eliminations, posting and unposting. A request for one run goes through a
 * shared wrapper that checks the person, the group's owner and the access to its companies before
 * the answer runs. That first reading takes no lock, so the handlers here that change a run read
 * it again inside their transaction and judge the status by that second reading. The usual course
 * is create, scan, generate, approve, post; unposting leads back to the scanned state.
 */
import { readDate } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, textOrNull } from '../../../frame/common/field-rules.ts';
import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { created, pathId, type Route, readId, type SignedInCall } from '../../../frame/server/routes.ts';
import { type ConsolidationRun, isClosedRun, type RunDetail } from '../../common/runs.ts';
import { _getOwnedGroupOrFail, requireGroupCompanies } from '../groups/groups.ts';
import {
  changeElimination,
  holdOpenRun,
  insertEliminations,
  listEliminations,
  readManualEntry,
  sumEliminations,
} from './eliminations.ts';
import { generateEliminations, isOutdated } from './generation.ts';
import {
  _computeUnmatchedForRun,
  _getOwnedRunOrFail,
  holdRun,
  listRuns,
  type OwnedRun,
  readPairs,
  scanRun,
} from './runs.ts';

const path = '/api/consolidation-runs';

/** A route on the run that the path names, for the owner of its group as long as all of its companies are open to them. */
function runRoute(
  method: Route['method'],
  below: string,
  failure: string,
  answer: (run: OwnedRun, call: SignedInCall) => unknown,
): Route {
  return {
    method,
    path: `${path}/:id${below}`,
    access: 'signedIn',
    failure,
    // Ownership comes before the companies because the group id is only known from the run.
    // Whoever adds a route through this wrapper gets these checks, but must hold the run
    // themselves before changing it.
    handle: async (call) => {
      requireLocalPerson(call);
      const run = await _getOwnedRunOrFail(pathId(call, 'Run not found'), call.user.id);
      await requireGroupCompanies(call, run.group_id);
      return answer(run, call);
    },
  };
}

/**
 * Reads the second id of the path, that of the entry; the run's own id was read by runRoute.
 */
const entryId = (call: SignedInCall) => pathId(call, 'Elimination entry not found', 'eid');

export const runRoutes: Route[] = [
  {
    method: 'GET',
    path,
    access: 'signedIn',
    failure: 'Failed to list runs',
    // The path names no run here, so the checks of runRoute are made by hand on the group from the
    // query. They have to come before listRuns, which asks for no user.
    handle: async (call) => {
      requireLocalPerson(call);
      const groupId = readId(call.query.groupId);
      if (groupId === null) throw badRequest('groupId is required');
      await _getOwnedGroupOrFail(groupId, call.user.id);
      await requireGroupCompanies(call, groupId);
      return listRuns(groupId);
    },
  },
  {
    method: 'POST',
    path,
    access: 'signedIn',
    failure: 'Failed to create run',
    handle: async (call) => created(await createRun(call)),
  },
  runRoute('GET', '', 'Failed to fetch run', async (run): Promise<RunDetail> => {
    // An open run is reported as not outdated without asking the database, since the check on its
    // status comes first.
    return {
      ...run,
      pairs: await readPairs(database, run.id),
      ...(await _computeUnmatchedForRun(run)),
      is_outdated: isClosedRun(run.status) && (await isOutdated(database, run)),
    };
  }),
  runRoute('DELETE', '', 'Failed to delete run', ({ id }, { user }) =>
    transaction(async (client) => {
      // The row is held before its status is looked at, so nobody can post the run between the
      // check and the deletion. Its pairs and entries go with it through the foreign keys.
      const run = await holdRun(client, id, user.id);
      if (isClosedRun(run.status)) throw badRequest('Cannot delete a posted or locked run. Create a new run instead.');
      await client.query('DELETE FROM consolidation_runs WHERE id = $1', [id]);
      return { success: true };
    }),
  ),
  runRoute('POST', '/scan-intercompany', 'Failed to scan', ({ id }, { user }) => scanRun(id, user.id)),
  runRoute('POST', '/generate-eliminations', 'Failed to generate eliminations', ({ id }, { user }) =>
    generateEliminations(id, user.id),
  ),
  runRoute('GET', '/eliminations', 'Failed to list eliminations', ({ id }) => listEliminations(id)),
  runRoute('POST', '/eliminations', 'Failed to save entry', async (run, { user, body }) =>
    created(
      await saveOnce(run.parent_company_id, { ...fieldsOf(body), run_id: run.id }, async (client) => {
        // The run's id is spread in after the body's fields, so a run_id sent in the body can't
        // replace it. The entry is then read against the run as this transaction sees it, not as
        // runRoute found it earlier.
        const held = await holdOpenRun(client, run.id, user.id);
        const [id] = await insertEliminations(client, run.id, [await readManualEntry(client, held, body)]);
        return { id };
      }),
    ),
  ),
  runRoute('PATCH', '/eliminations/:eid', 'Failed to update elimination', ({ id }, call) =>
    transaction(async (client) => {
      const run = await holdOpenRun(client, id, call.user.id);
      return changeElimination(client, run, entryId(call), call.user.id, call.body);
    }),
  ),
  runRoute('DELETE', '/eliminations/:eid', 'Failed to delete elimination', ({ id }, call) =>
    transaction(async (client) => {
      await holdOpenRun(client, id, call.user.id);
      // Both ids have to fit: an entry of another run deletes nothing and is answered like one
      // that doesn't exist.
      const { rowCount } = await client.query('DELETE FROM elimination_entries WHERE id = $2 AND run_id = $1', [
        id,
        entryId(call),
      ]);
      if (rowCount === 0) throw notFound('Elimination entry not found');
      return { success: true };
    }),
  ),
  runRoute('GET', '/eliminations-by-account', 'Failed to fetch eliminations rollup', ({ id }, { query }) => {
    // Parts that aren't ids become 0, which no serial id has, so "3,x,7" asks for 3, 0 and 7
    // instead of failing. Only a missing parameter gives null; an empty one still gives a list.
    const companyIds = query.companyIds?.split(',').map((each) => readId(each) ?? 0);
    return sumEliminations(id, companyIds ?? null);
  }),
  runRoute('POST', '/post', 'Failed to post run', ({ id }, { user }) =>
    transaction(async (client) => {
      // The run stays held from here to the end of the transaction. A scan takes the same lock, so
      // the pairs can't be replaced between the checks below and the change of status.
      const run = await holdRun(client, id, user.id);
      if (run.status === 'posted') throw badRequest('Run is already posted.');
      if (run.status === 'locked') throw badRequest('Run is locked and cannot be re-posted.');
      await requireApproved(client, id);
      if (await isOutdated(client, run))
        throw badRequest(
          'Invoices or bills of this run were changed or paid since its eliminations were generated. Re-scan and generate them again.',
        );
      return setStatus(client, id, 'posted', user.id);
    }),
  ),
  runRoute('POST', '/unpost', 'Failed to unpost run', ({ id }, { user }) =>
    transaction(async (client) => {
      // A locked run is told apart first to get its own message; draft and scanned runs fall to
      // the second check.
      const run = await holdRun(client, id, user.id);
      if (run.status === 'locked') throw badRequest('Run is locked and cannot be unposted.');
      if (run.status !== 'posted') throw badRequest('Only posted runs can be unposted.');
      // Without a poster, setStatus empties both the name and the time of the posting. Pairs and
      // entries stay as they are, and the run can be scanned again.
      return setStatus(client, id, 'scanned', null);
    }),
  ),
];

async function createRun(call: SignedInCall): Promise<ConsolidationRun> {
  requireLocalPerson(call);
  const fields = fieldsOf(call.body);
  const groupId = readId(fields.group_id);
  // Missing fields are refused before the dates are read, so that a missing date and an unreadable
  // one get different messages.
  if (groupId === null || isEmptyField(fields.period_start) || isEmptyField(fields.period_end))
    throw badRequest('group_id, period_start, and period_end are required');
  const group = await _getOwnedGroupOrFail(groupId, call.user.id);
  await requireGroupCompanies(call, groupId);
  const [start, end] = [readDate(fields.period_start), readDate(fields.period_end)];
  if (!start || !end) throw badRequest('period_start and period_end must be dates');
  // Equal dates pass, which makes a period of a single day possible.
  if (end < start) throw badRequest('End date must be on or after start date');
  return saveOnce(group.parent_company_id, call.body, async (client) => {
    // No status is given, so the column's default makes the new run a draft.
    const { rows } = await client.query<ConsolidationRun>(
      `INSERT INTO consolidation_runs (group_id, period_start, period_end, notes) VALUES ($1, $2, $3, $4) RETURNING *`,
      [groupId, start, end, textOrNull(fields.notes)],
    );
    return rows[0]!;
  });
}

async function requireApproved(client: Transaction, runId: number): Promise<void> {
  // An aggregate without GROUP BY gives one row even when the run has no entries, so the row below
  // is there with a total of 0. Five entries, two of them without approval, give 5 and 2 and the
  // message "2 of 5".
  const { rows } = await client.query<{ total: number; unapproved: number }>(
    `SELECT count(*)::integer AS total, count(*) FILTER (WHERE NOT is_approved)::integer AS unapproved
     FROM elimination_entries WHERE run_id = $1`,
    [runId],
  );
  const { total, unapproved } = rows[0]!;
  // With no entries the count of unapproved ones is 0 as well, so the check below would let an
  // empty run pass.
  if (total === 0) throw badRequest('Cannot post a run with no elimination entries. Generate or add entries first.');
  if (unapproved > 0)
    throw badRequest(`Cannot post: ${unapproved} of ${total} eliminations are unapproved. Approve every entry first.`);
}

/** Nobody stands for a run that isn't posted. */
async function setStatus(
  client: Transaction,
  runId: number,
  status: 'posted' | 'scanned',
  posterId: number | null,
): Promise<ConsolidationRun> {
  // The time follows from the poster: with an id it is that of the transaction, with null the CASE
  // has no other branch and gives NULL. The status isn't checked here, so the caller has to hold
  // the run and check it first.
  const { rows } = await client.query<ConsolidationRun>(
    `UPDATE consolidation_runs
     SET status = $2, posted_by = $3, posted_at = CASE WHEN $3::integer IS NOT NULL THEN now() END
     WHERE id = $1 RETURNING *`,
    [runId, status, posterId],
  );
  return rows[0]!;
}

// Brings in the punches that people made on the hosted copy of their page, also while this server was off. Each is stored
// once, at its own time, and one that doesn't fit is kept for the manager: nobody's hours disappear.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdEmployees } from './approved-hours.ts';
import { syncLinks } from './cloud-links.ts';
import { linkDigest } from './links.ts';
import type { PunchContext } from './punch-context.ts';
import { closePunch, openPunch, readPosition, tcDecodePhoto } from './punches.ts';

/**
 * Once a minute this fetches the waiting punches, stores them oldest first and then acknowledges
 * the ids that are on record. Each punch gets its own transaction, in which its key in
 * time_clock_cloud_punches and the punch itself are committed together, so a second delivery adds
 * nothing. A punch goes through openPunch or closePunch where it fits. Otherwise it becomes a row
 * of zero minutes with a note for the manager.
 */
export const cloudPunchJob: Job = {
  name: 'Bring in punches from the cloud',
  schedule: '* * * * *',
  run: processCloudPunchQueue,
};

export async function processCloudPunchQueue(): Promise<void> {
  if (!(await isKnownToCloud()) || !(await hasHadLinks())) return;
  await syncLinks();
  const { ok, status, body } = await callCloud('/api/cloud-punch/sync/punches', { retries: 0 });
  // Nothing has been acknowledged at this point, so the next run simply asks again.
  if (!ok) return console.warn(`Punches from the cloud wait: status ${status}`);
  const { punches } = fieldsOf(body);
  if (!Array.isArray(punches) || punches.length === 0) return;
  // Order decides the result. If an out at 12:00 were handled before its in at 8:00, it would find
  // no shift to close and be kept as a row at 12:00. The in would then fail isFree because of that
  // row.
  const inOrder = punches.map(fieldsOf).sort((a, b) => momentOf(a).getTime() - momentOf(b).getTime());
  const ids: unknown[] = [];
  // One after the other, not in parallel, since a punch out may need the shift that the punch
  // before it opened.
  for (const punch of inOrder) if (await storeCloudPunch(punch)) ids.push(punch.id);
  // If this call fails, a repeated delivery does no harm: the known keys make storeCloudPunch
  // answer true without another row.
  if (ids.length > 0)
    await callCloud('/api/cloud-punch/sync/acknowledge', { method: 'POST', body: { ids }, retries: 0 });
}

/**
 * Ended links count too, since punches made on them may still be waiting.
 */
async function hasHadLinks(): Promise<boolean> {
  const { rows } = await database.query<{ has_links: boolean }>(
    `SELECT EXISTS (SELECT FROM time_clock_pins WHERE self_punch_digest IS NOT NULL)
       OR EXISTS (SELECT FROM time_clock_ended_links) AS has_links`,
  );
  return rows[0]!.has_links;
}

type CloudPunch = Record<string, unknown>;

/** What has no time, happened when it arrived. */
function momentOf({ punched_at }: CloudPunch): Date {
  // String() turns a missing or null time into text that is no date. Without it, null would become
  // the first moment of 1970.
  const moment = new Date(String(punched_at));
  return Number.isNaN(moment.getTime()) ? new Date() : moment;
}

/** Whether it is stored now. The failure of one holds up no other; it comes again with the next pass. */
async function storeCloudPunch(punch: CloudPunch): Promise<boolean> {
  try {
    return await transaction(async (client) => {
      const owner = await findOwner(client, String(punch.token));
      // Nothing is written for an unknown token, and its id stays unacknowledged.
      if (!owner) return false;
      // Comes before keepPunch looks at the employee's other punches, so that what it finds still
      // holds when it writes.
      await holdEmployees(client, owner.company_id, [owner.employee_id]);
      const { rowCount } = await client.query(
        'INSERT INTO time_clock_cloud_punches (cloud_key, company_id) VALUES ($1, $2) ON CONFLICT DO NOTHING',
        [String(punch.id), owner.company_id],
      );
      // A count of 0 means that the key was there already, which still returns true so that the id
      // is acknowledged again. If keepPunch throws, the key is rolled back with it and the next
      // try starts afresh.
      if (rowCount > 0) await keepPunch(client, owner, punch);
      return true;
    });
  } catch (error) {
    console.warn('A punch from the cloud could not be stored yet:', (error as Error).message);
    return false;
  }
}

interface LinkOwner {
  company_id: number;
  employee_id: number;
  /** The link opens nothing any more. */
  is_ended: boolean;
}

/**
 * Finds the owner by the token's digest, among current links and ended ones. A current link also
 * counts as ended while its employee is inactive or has the time clock disabled.
 */
async function findOwner(client: Runner, token: string): Promise<LinkOwner | undefined> {
  const { rows } = await client.query<LinkOwner>(
    `SELECT pin.company_id, employee_id, NOT (is_active AND time_clock_enabled) AS is_ended
     FROM time_clock_pins pin JOIN employees employee ON employee.id = employee_id WHERE self_punch_digest = $1
     UNION ALL
     SELECT company_id, employee_id, TRUE FROM time_clock_ended_links WHERE link_digest = $1`,
    [linkDigest(token)],
  );
  return rows[0];
}

async function keepPunch(client: Runner, owner: LinkOwner, punch: CloudPunch): Promise<void> {
  const { company_id, employee_id, is_ended } = owner;
  const context: PunchContext = { company_id, employee_id, source: 'cloud', device_id: null };
  const moment = momentOf(punch);
  // Whatever isn't exactly 'in' is treated as a punch out.
  const isIn = punch.kind === 'in';
  const arrival = {
    ...readPosition(punch),
    project_id: await findProject(client, company_id, punch.project_id),
    photo: tcDecodePhoto(punch.photo),
  };
  const notes = readText(punch.notes);
  // A punch on an ended link never opens or closes a shift; it goes straight to the row with a
  // note.
  if (!is_ended) {
    if (!isIn && (await closePunch(client, context, moment, { ...arrival, notes }))) return;
    if (isIn && (await isFree(client, employee_id, moment)) && (await openPunch(client, context, moment, arrival)))
      return;
  }
  const done = isIn ? 'Clocked in' : 'Clocked out';
  const cause = is_ended
    ? 'on a punch link that was no longer valid'
    : isIn
      ? 'while already clocked in'
      : 'without having clocked in';
  // The same moment serves as start and end, with 0 minutes, so the row adds no hours and leaves
  // nobody clocked in.
  await client.query(
    `INSERT INTO time_clock_punches (company_id, employee_id, project_id, punch_in_at, punch_out_at, duration_minutes,
       punch_in_latitude, punch_in_longitude, punch_in_accuracy_meters, punch_in_photo, punch_in_source, punch_out_source,
       punch_out_notes, manager_note)
     VALUES ($1, $2, $3, $4, $4, 0, $5, $6, $7, $8, 'cloud', 'cloud', $9, $10)`,
    [
      company_id,
      employee_id,
      arrival.project_id,
      moment,
      arrival.latitude,
      arrival.longitude,
      arrival.accuracy_meters,
      arrival.photo,
      notes,
      `${done} ${cause}. Please correct the times.`,
    ],
  );
}

/** Nothing that the employee did later is on record: otherwise the shift would run into it. */
async function isFree(client: Runner, employeeId: number, moment: Date): Promise<boolean> {
  // With a shift that ended at 12:00 on record, a punch in at 11:59 isn't free but one at 12:00
  // is. An open shift blocks every moment.
  const { rowCount } = await client.query(
    'SELECT FROM time_clock_punches WHERE employee_id = $1 AND (punch_out_at IS NULL OR punch_out_at > $2) LIMIT 1',
    [employeeId, moment],
  );
  return rowCount === 0;
}

async function findProject(client: Runner, companyId: number, id: unknown): Promise<number | null> {
  // A project that is unknown or belongs to another company becomes null, so the punch is kept
  // without it.
  const { rows } = await client.query<{ id: number }>('SELECT id FROM projects WHERE id = $1 AND company_id = $2', [
    readId(id),
    companyId,
  ]);
  return rows[0]?.id ?? null;
}

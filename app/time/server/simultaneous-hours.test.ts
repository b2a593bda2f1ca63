// People clock in and out while managers correct, approve, reject and export their hours, and others bill theirs, all at once.
// Afterwards nobody has two open punches, every approved punch has its hours, overtime is right for each week, and no hour
// is in two payroll files or on two invoices.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';
import { hire } from '../../../tools/testing/time-clock.ts';
import { query } from '../../frame/server/database.ts';

const clients = 10;
const stepsEach = 40;
/**
 * Half the default of 40, so that overtime comes up soon: shifts here last up to 12 hours, and two
 * of those make 24.
 */
const thresholdHours = 20;

/**
 * This session does all that a manager does below; only clocking in and out goes through the
 * logins of the staff.
 */
const books = await (await (await startTestServer()).register()).createCompany();

test('punches, payroll files and invoices agree whatever many clients do at once', async () => {
  // Photo and location are required by default, and the punches below send neither.
  await books.put('/api/time-clock/settings', {
    ot_threshold_weekly_hours: thresholdHours,
    require_photo: false,
    require_geo: false,
  });
  const customer_id = (await books.post('/api/customers', { customerName: 'Harbour Hotel' })).body.id;
  // Each employee is tied to a login of their own by user_id, since the punch requests name
  // nobody. Three people for ten clients make it likely that several requests meet on the same
  // person.
  const staff = await Promise.all(
    ['Anna', 'Carl', 'Dora'].map(async (name) => {
      const login = await books.addMember('viewer');
      return { login, id: await hire(books, name, { user_id: login.userId }) };
    }),
  );
  // Steps that succeeded at least once, over all clients. The crowd is told which ones are still
  // lacking.
  const outcomes = new Set<string>();
  // The hours of each row in each payroll file that a client received, to be held against what the
  // database has marked as exported.
  const payrollHours: number[] = [];

  const work = async (seed: number) => {
    const random = randomNumbers(seed);
    // An empty list gives undefined in spite of the exclamation mark, so callers whose list may be
    // empty fall back to id 1.
    const pick = <Each>(list: readonly Each[]) => list[random(list.length)]!;
    // Gives 2026-03-02 to 2026-03-15, a Monday to a Sunday. So few days make two full weeks, in
    // which shifts pile up past the threshold.
    const day = () => `2026-03-${String(2 + random(14)).padStart(2, '0')}`;
    // A shift starts at 8:00 and lasts 1 to 48 quarters of an hour, so it ends between 8:15 and
    // 20:00 on the same day, within the default limit of 16 hours.
    const times = () => {
      const start = new Date(`${day()}T08:00:00`);
      return [start, new Date(start.getTime() + (1 + random(48)) * 900_000)] as const;
    };
    const punches = async () => (await books.get('/api/time-clock/punches')).body.punches as any[];
    const steps: Record<string, () => Promise<Answer>> = {
      in: () => pick(staff).login.post('/api/time-clock/punch-in'),
      out: () => pick(staff).login.post('/api/time-clock/punch-out'),
      approve: async () => {
        // Takes about a third of the punches as they were a moment ago; others may have changed or
        // exported them by the time the approval arrives.
        const punch_ids = (await punches()).filter(() => random(3) === 0).map(({ id }) => id);
        // Id 0 belongs to no punch, as serial ids start at 1, so each list has one entry that
        // can't be found. Reversed, the ids come in another order than the list gave, which is
        // where requests that lock several rows could block each other.
        return books.post('/api/time-clock/punches/bulk-approve', { punch_ids: [0, ...punch_ids.toReversed()] });
      },
      edit: async () => {
        // Both ends are sent, so an edit can close an open punch as well as move a closed one into
        // the other week, where overtime has to be worked out again for both.
        const [punch_in_at, punch_out_at] = times();
        // Before anybody has clocked in there is nothing to pick. The request for id 1 may then be
        // refused, which the loop below accepts.
        const { id } = pick(await punches()) ?? { id: 1 };
        return books.patch(`/api/time-clock/punches/${id}`, { punch_in_at, punch_out_at });
      },
      reject: async () => books.post(`/api/time-clock/punches/${(pick(await punches()) ?? { id: 1 }).id}/reject`),
      export: async () => {
        // One day is both start and end, so an export often takes part of a week and leaves the
        // rest open. That is the case in which paid hours must keep their split.
        const date = day();
        const path = `/api/time-clock/export-csv?start_date=${date}&end_date=${date}&mark_exported=true`;
        const answer = await books.get(path);
        // Only a 200 carries a file. Its first line is the heading, and the third and fourth
        // columns are added up: a row with 8 and 1.5 there counts as 9.5 hours.
        if (answer.status === 200)
          for (const row of answer.body.trim().split('\r\n').slice(1))
            payrollHours.push(Number(row.split(',')[2]) + Number(row.split(',')[3]));
        return answer;
      },
      record: () =>
        books.post('/api/time-entries', { entry_date: day(), hours: 1 + random(5), hourly_rate: 80, customer_id }),
      bill: async () => {
        const open = (await books.get(`/api/time-entries/unbilled/${customer_id}`)).body.timeEntries as any[];
        // The three picks may name the same entry twice, and another client may bill it between
        // this reading and the request. Neither may put an hour on two invoices.
        const time_entry_ids = [0, 1, 2].map(() => pick(open)?.id ?? 1);
        const body = { customer_id, time_entry_ids, invoice_date: '2026-03-31' };
        return books.post('/api/time-entries/create-invoice', body);
      },
      // Deleting an invoice frees its hours, so the same entry can go through billing several
      // times in one run.
      unbill: async () => {
        const { invoices } = (await books.get('/api/invoices?page=1')).body;
        return books.delete(`/api/invoices/${(pick(invoices as any[]) ?? { id: 1 }).id}`);
      },
    };
    // Each client sees more punches than deletions, so that there is something to bill and to pay.
    const names = [...Object.keys(steps), 'in', 'out', 'edit', 'edit', 'record', 'bill', 'approve'];
    for (let step = 0; step < stepsEach; step++) {
      // Of the 16 names, edit stands there three times and unbill once, so about 3 steps in 16 are
      // edits and 1 in 16 deletes an invoice.
      const name = pick(names);
      const { status, body } = await steps[name]!();
      // Refusals are expected, such as for clocking in twice or billing what is billed already.
      // Only an answer of 500 or more means that the server itself failed.
      assert.ok(status < 500, `${name}: ${JSON.stringify(body)}`);
      if (status < 300) outcomes.add(name);
    }
  };
  const names = ['in', 'out', 'approve', 'edit', 'reject', 'export', 'bill', 'unbill'];
  // The checks below would prove little if, for example, no export had ever gone through. So the
  // callback names the steps that haven't succeeded yet.
  await letCrowdWork(clients, work, () => names.filter((name) => !outcomes.has(name)));

  // The join accepts an entry only if its hours, their split and its employee fit the punch, so a
  // wrong entry counts as none. An approved punch of 90 minutes needs exactly one entry of 1.5
  // hours; with 2 hours the count is 0 instead of 1, and the punch is listed. A punch that isn't
  // approved must have no such entry.
  const { rows: wrong } = await query(
    `SELECT punch.id, approval_status_of.is_approved, count(entry.id) AS entries
     FROM time_clock_punches punch
       CROSS JOIN LATERAL (SELECT punch.approval_status = 'approved' AS is_approved) approval_status_of
       LEFT JOIN time_entries entry ON punch_id = punch.id AND hours = round(duration_minutes / 60.0, 4)
         AND regular_hours + overtime_hours = hours AND entry.employee_id = punch.employee_id
     GROUP BY punch.id, is_approved HAVING count(entry.id) <> is_approved::integer`,
  );
  assert.deepEqual(wrong, []);
  const { rows: open } = await query(
    'SELECT employee_id FROM time_clock_punches WHERE punch_out_at IS NULL GROUP BY employee_id HAVING count(*) > 1',
  );
  assert.deepEqual(open, []);

  // Hours that payroll has keep their split; all others fill up what is left of the regular ones.
  const { rows: weeks } = await query<Record<string, number>>(
    `SELECT sum(hours) FILTER (WHERE NOT exported_to_payroll)::float AS open_hours,
       COALESCE(sum(entry.regular_hours) FILTER (WHERE NOT exported_to_payroll), 0)::float AS open_regular,
       COALESCE(sum(entry.regular_hours) FILTER (WHERE exported_to_payroll), 0)::float AS paid_regular
     FROM time_entries entry JOIN time_clock_punches punch ON punch.id = punch_id
     GROUP BY entry.employee_id, date_trunc('week', entry_date)`,
  );
  for (const { open_hours, open_regular, paid_regular } of weeks) {
    // With 12 regular hours paid and 10 hours open, 8 of the 20 are left, so 8 open hours must be
    // regular and 2 overtime. The sum of open hours is null when payroll has the whole week, hence
    // the 0. The weeks of date_trunc start on Monday, as the default workweek does.
    const expected = Math.min(open_hours ?? 0, Math.max(0, thresholdHours - paid_regular!));
    assert.ok(Math.abs(open_regular! - expected) < 0.001, JSON.stringify(weeks));
  }

  const { rows: paid } = await query<{ hours: number }>(
    `SELECT COALESCE(sum(hours), 0)::float AS hours FROM time_entries JOIN time_clock_punches punch ON punch.id = punch_id
     WHERE exported_to_payroll`,
  );
  const exported = payrollHours.reduce((sum, hours) => sum + hours, 0);
  // An hour in two files would make the files' sum larger than what is marked, and an hour marked
  // without reaching a file would make it smaller. The tolerance is for floating point sums.
  assert.ok(Math.abs(exported - paid[0]!.hours) < 0.001, `${exported} hours in files, ${paid[0]!.hours} marked`);

  // Looks at entries that were typed in, not those from punches. An invoiced entry needs exactly
  // one line with its own hours on its own invoice, and one that isn't invoiced needs none. The
  // second count looks at all invoices, so it also finds a line left on another one.
  const { rows: billed } = await query(
    `SELECT entry.id, invoiced, count(item.id) AS lines FROM time_entries entry
       LEFT JOIN invoice_items item ON time_entry_id = entry.id AND quantity = hours AND item.invoice_id = entry.invoice_id
     WHERE punch_id IS NULL GROUP BY entry.id
     HAVING count(item.id) <> invoiced::integer
       OR (SELECT count(*) FROM invoice_items WHERE time_entry_id = entry.id) <> invoiced::integer`,
  );
  assert.deepEqual(billed, []);
});

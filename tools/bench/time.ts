// How long people wait at the time clock in the morning rush, and how fast many hours are listed.
import { setTimeout } from 'node:timers/promises';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { callFrom, hire } from '../testing/time-clock.ts';
import { startProcess } from './processes.ts';
import { format, median, medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

/**
 * These counts depend on each other: 10 kiosks with 10 people each make 100 employees, and
 * fillHours divides the 1,000 punches by that 100.
 */
const entryCount = 500_000;
const projectCount = 400;
const kioskCount = 10;
const peopleEach = 10;
/** Between two people, so that all of them come within ten seconds: more than any minute brings. */
const pauseMs = 100;
const punchCount = 1000;

/**
 * The kiosks come first for two reasons: their requests are timed while the books are still small,
 * and the people hired for them are the employees for whom fillHours writes punches.
 */
export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const company = await (await register(addresses.url)).createCompany();
  await measureKiosks(addresses.url, company);
  await fillHours(company.companyId);
  // The same kind of grouping, sent to the database directly. Reported beside the list of
  // projects, it shows how much of that time the server adds.
  const byHand = await medianMs(20, () =>
    query(
      `SELECT project_id, sum(hours), sum(hours) FILTER (WHERE billable), sum(total_amount), count(*)
       FROM time_entries WHERE company_id = $1 GROUP BY project_id`,
      [company.companyId],
    ),
  );
  // The hours cover 1,800 days from 2022-01-01, into December 2026, so March 2026 lies within
  // them: about 278 entries a day, some 8,600 in the month, of which the page takes 100.
  const lists: [what: string, path: string, atMost: number, beside?: string][] = [
    ['A month of hours, the first page', '/api/time-entries?start_date=2026-03-01&end_date=2026-03-31&limit=100', 50],
    [`${projectCount} projects with their totals`, '/api/projects', 100, `grouping alone: ${format(byHand)} ms`],
    [`A week of ${punchCount} punches, the first page`, '/api/time-clock/punches?start_date=2026-03-02&limit=500', 100],
  ];
  for (const [what, path, atMost, beside] of lists)
    report({ what, value: await medianMs(20, () => succeed(company.get(path))), unit: 'ms', atMost, beside });
  await closeDatabase();
  await stop();
}

async function succeed(call: Promise<{ status: number; body: any }>): Promise<any> {
  const { status, body } = await call;
  if (status >= 300) throw new Error(`${status}: ${JSON.stringify(body)}`);
  return body;
}

/**
 * Pairs the kiosks and hires their people first, outside the time. Then each person enters a PIN
 * and loads the next screen's data, with the token of their own kiosk.
 */
async function measureKiosks(url: string, company: CompanySession): Promise<void> {
  const kiosks = await Promise.all(
    Array.from({ length: kioskCount }, async (_, number) => {
      const device_name = `Kiosk ${number}`;
      const { device_token } = await succeed(company.post('/api/time-clock/kiosk/pair', { device_name }));
      const people: number[] = [];
      for (let count = 0; count < peopleEach; count++) {
        const id = await hire(company, `Person ${number}.${count}`);
        await succeed(company.post(`/api/employees/${id}/time-clock-pin`, { pin: '1234' }));
        people.push(id);
      }
      return { headers: { 'X-Kiosk-Device-Token': device_token }, people };
    }),
  );
  // Keeps the order of the kiosks: places 0 to 9 belong to the first, 10 to 19 to the second.
  const queue = kiosks.flatMap(({ headers, people }) => people.map((employee_id) => ({ headers, employee_id })));
  const waits: number[] = [];
  await Promise.all(
    queue.map(async ({ headers, employee_id }, place) => {
      // The start depends on the place alone: person 37 begins after 3.7 seconds, whether or not
      // those before have been served. Slow answers therefore overlap, as in a real rush, and the
      // pause isn't part of the wait.
      await setTimeout(place * pauseMs);
      const startedAt = performance.now();
      await succeed(callFrom(url, headers, 'POST', '/api/time-clock/verify-pin', { employee_id, pin: '1234' }));
      // Asked after the PIN was accepted, so the wait is the sum of both requests.
      const path = `/api/time-clock/kiosk/active-for-employee?employee_id=${employee_id}`;
      await succeed(callFrom(url, headers, 'GET', path));
      waits.push(performance.now() - startedAt);
    }),
  );
  const what = `From a PIN to the next screen's data, ${queue.length} people at ${kioskCount} kiosks`;
  // The median is held to the limit; the longest wait is merely shown beside it.
  report({ what, value: median(waits), unit: 'ms', atMost: 300, beside: `longest: ${format(Math.max(...waits))} ms` });
}

async function fillHours(companyId: number): Promise<void> {
  await query(
    `INSERT INTO projects (company_id, name) SELECT $1, 'Project ' || number FROM generate_series(1, $2::integer) number`,
    [companyId, projectCount],
  );
  // Adds 0 to 399 to the lowest project id, which relies on the ids of the insert above following
  // each other without a gap. Each project gets 1,250 entries, and 1.5 hours at 80 make the 120 of
  // each.
  await query(
    `INSERT INTO time_entries (company_id, project_id, entry_date, hours, description, hourly_rate, total_amount)
     SELECT $1, first_id + number % $3::integer, DATE '2022-01-01' + number % 1800, 1.5, 'Work on site', 80, 120
     FROM generate_series(1, $2::integer) number, (SELECT min(id) AS first_id FROM projects WHERE company_id = $1) project`,
    [companyId, entryCount, projectCount],
  );
  // Ten punches for each employee, numbers 0 to 9, twelve hours apart: from March 2 at 08:00 to
  // March 6 at 20:00. Without employees this would insert nothing, and with more than 100 it would
  // exceed the 1,000.
  await query(
    `INSERT INTO time_clock_punches (company_id, employee_id, punch_in_at, punch_out_at, duration_minutes, punch_in_source)
     SELECT $1, employee.id, day, day + interval '4 hours', 240, 'kiosk'
     FROM employees employee, generate_series(0, $2::integer / 100 - 1) number,
       LATERAL (SELECT TIMESTAMPTZ '2026-03-02 08:00' + number * interval '12 hours' AS day) start
     WHERE company_id = $1`,
    [companyId, punchCount],
  );
  await settleBooks();
}

// How fast a company with 1,000,000 journal lines checks a month, sees its board packs with their warnings, and makes one.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { fillReportBooks } from './report-books.ts';

/**
 * Starts a server in a process of its own, fills one company and times its month-end close and
 * then its board packs. The packs build on each other: one is made from a template and generated
 * several times, and the list is measured only after that pack has been copied. Every request
 * passes through a helper that throws on a refusal, so an error cannot pass for a fast answer.
 */
const year = new Date().getFullYear() - 1;
const packCount = 20;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { company } = await filledCompany(await register(addresses.url), fillReportBooks);
  await measureClose(company);
  await measurePacks(company);
  await closeDatabase();
  await stop();
}

async function done(answer: ReturnType<CompanySession['get']>) {
  const { status, body } = await answer;
  if (status >= 300) throw new Error(`${status}: ${JSON.stringify(body)}`);
  return body;
}

async function measureClose(company: CompanySession): Promise<void> {
  const path = `/api/cfo/close?period=${year}-12`;
  // This untimed read supplies the tasks, from which one is picked for the ticks below.
  const { tasks } = await done(company.get(path));
  const value = await medianMs(9, () => done(company.get(path)));
  report({ what: 'A month with all its checks', value, unit: 'ms', atMost: 400 });
  // Takes a task without an automatic check, since that is one a person ticks. If there were none,
  // taking the id would throw.
  const { id } = tasks.find((task: { auto_check_key: string | null }) => task.auto_check_key === null);
  let isDone = false;
  const ticked = await medianMs(9, () => {
    // Turning the tick over each time makes every request change something.
    isDone = !isDone;
    return done(company.put(`/api/cfo/close/tasks/${id}`, { done: isDone }));
  });
  report({ what: 'A tick', value: ticked, unit: 'ms', atMost: 400 });
}

async function measurePacks(company: CompanySession): Promise<void> {
  const { templates } = await done(company.get('/api/boardroom/catalog'));
  // Taking report_filters out by name keeps it from being sent along with the other defaults.
  const { report_filters, ...settings } = templates.find(
    ({ key }: { key: string }) => key === 'quarterly_board',
  ).defaults;
  // The two switches stand after the template's settings and so override them. With insights on,
  // the time would include work that the figure's name excludes.
  const pack = { name: 'Quarterly Board', ...settings, ai_enabled: false, schedule_enabled: false };
  const { id } = (await done(company.post('/api/boardroom/packs', pack))).pack;
  const days = { periodStart: `${year}-07-01`, periodEnd: `${year}-09-30` };
  const value = await medianMs(5, async () => {
    // Raises the data version so that each run has to gather the figures anew.
    await query('UPDATE companies SET data_version = data_version + 1');
    await done(company.post(`/api/boardroom/packs/${id}/generate`, days));
  });
  report({ what: 'A "Quarterly Board" without insights', value, unit: 'ms', atMost: 3000 });
  // Needs the revisions generated above: every copy takes its sections from one of them, and
  // without any the copies would have no revision. The 19 copies and the first pack make 20. Each
  // copy covers 30 days, joined without a gap: copy 1 runs from November 2 to December 1, copy 2
  // from October 3 to November 1.
  await query(copyStatement, [company.companyId, id, packCount - 1, `${year}-12-31`]);
  const listed = await medianMs(9, () => done(company.get('/api/boardroom/packs')));
  report({ what: `The list of ${packCount} packs with their warnings`, value: listed, unit: 'ms', atMost: 500 });
}

/** Each of another month. */
const copyStatement = `
  WITH pack AS (
    INSERT INTO board_packs (company_id, name, reports)
    SELECT company_id, name || ' ' || number, reports FROM board_packs, generate_series(1, $3) number WHERE id = $2
    RETURNING id, company_id
  ), numbered AS (
    SELECT *, row_number() OVER (ORDER BY id) AS number FROM pack
  ), edition AS (
    INSERT INTO board_pack_editions (company_id, pack_id, period_start, period_end, as_of_date, latest_revision)
    SELECT company_id, id, $4::date - 30 * number::integer - 29, $4::date - 30 * number::integer, $4::date - 30 * number::integer, 1
    FROM numbered RETURNING id, pack_id, company_id, as_of_date
  )
  INSERT INTO board_pack_revisions (company_id, pack_id, edition_id, revision_no, as_of_date, data_fingerprint, sections)
  SELECT $1, edition.pack_id, edition.id, 1, edition.as_of_date, data_fingerprint, sections
  FROM edition CROSS JOIN (SELECT * FROM board_pack_revisions WHERE pack_id = $2 LIMIT 1) made`;

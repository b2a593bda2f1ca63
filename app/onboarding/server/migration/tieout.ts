// The proof of a migration: every figure that the old program's reports state, beside that of these books.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, type Route, readId } from '../../../frame/server/routes.ts';
import { isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import { sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { type ReportAccount, readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import { readScope } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { readPayablesAging, readReceivablesAging } from '../../../reports/server/lists/open-documents.ts';
import { findRetainedEarnings } from '../../../reports/server/statements/earnings.ts';
import type { TieoutCheck, TieoutReport } from '../../common/migration/answers.ts';
import { completedYears, WHITE_GLOVE_FILE_KINDS, whiteGloveBaselineKinds } from '../../common/migration/file-kinds.ts';
import { alreadyDelivered, findJob, holdJob, type StoredJob } from './jobs.ts';
import { requireOperator } from './operators.ts';
import { AccountNames, tieoutKey } from './tieout-accounts.ts';

/**
 * The keys of this table decide which kinds may be recorded as a baseline, which files
 * unreadReports looks for, and what a check is called.
 */
export const TIEOUT_CHECK_LABELS = {
  'trial-balance': WHITE_GLOVE_FILE_KINDS['trial-balance'].label,
  'trial-balance-final': WHITE_GLOVE_FILE_KINDS['trial-balance-final'].label,
  'ar-aging': WHITE_GLOVE_FILE_KINDS['ar-aging'].label,
  'ap-aging': WHITE_GLOVE_FILE_KINDS['ap-aging'].label,
  'profit-loss': WHITE_GLOVE_FILE_KINDS['profit-loss'].label,
} as const;
type CheckKind = keyof typeof TIEOUT_CHECK_LABELS;
const isCheckKind = (kind: unknown): kind is CheckKind =>
  typeof kind === 'string' && Object.hasOwn(TIEOUT_CHECK_LABELS, kind);

/** Both sides are whole cents, and half a cent is none. */
const TIEOUT_EPSILON = 0.005;
const longestText = 255;

export interface BaselineLine {
  check_kind: string;
  line_key: string;
  label: string | null;
  amount: string;
  explanation: string | null;
}

/**
 * The order matters: where two lines mean the same account or party, the first one gets the
 * balance. A line that is recorded again keeps its id, and with it its place.
 */
async function readBaseline(client: Runner, jobId: number): Promise<BaselineLine[]> {
  const { rows } = await client.query<BaselineLine>(
    `SELECT check_kind, line_key, label, amount, explanation FROM white_glove_baseline WHERE job_id = $1 ORDER BY id`,
    [jobId],
  );
  return rows;
}

/** The first day of the fiscal year that has this one in it. */
export const whiteGloveFiscalYearStart = (asOfDate: string, fiscalYearEnd: string | null): string =>
  fiscalYearContaining(asOfDate, fiscalYearEnd).start;

/**
 * Account ids with their amounts in whole cents. An account that isn't in the map counts as 0.
 */
type Figures = Map<number, number>;

class Tieout {
  readonly checks: TieoutCheck[] = [];
  unresolved = 0;

  add(line: BaselineLine, ours: number, note: string | null = null): void {
    // The difference is the old figure less ours: 100.00 there and 90.00 here give 10. It is taken
    // in whole cents and turned into a decimal number afterwards, so no rounding errors add up.
    const theirs = toCents(line.amount) ?? 0;
    const difference = centsToNumber(theirs - ours);
    this.checks.push({
      checkKind: line.check_kind,
      checkLabel: TIEOUT_CHECK_LABELS[line.check_kind as CheckKind] ?? line.check_kind,
      lineKey: line.line_key,
      label: line.label || line.line_key,
      quickbooks: centsToNumber(theirs),
      corvanta: centsToNumber(ours),
      difference,
      matched: Math.abs(difference) <= TIEOUT_EPSILON,
      explanation: line.explanation,
      note,
    });
    // A line with a note keeps the proof from passing even where its figures agree. An account
    // that wasn't found, with 0.00 in the old report, is matched at 0 and still unresolved.
    if (note) this.unresolved += 1;
  }

  /** What the old report doesn't name was 0 there. Otherwise invented accounts would pass. */
  addUnnamed(kind: CheckKind, key: string, ours: number): void {
    // Accounts that are 0 here and absent there would only fill the report, so they add no check.
    if (ours !== 0) this.add({ check_kind: kind, line_key: key, label: null, amount: '0', explanation: null }, ours);
  }
}

export async function computeWhiteGloveTieout(job: StoredJob, client: Runner): Promise<TieoutReport> {
  // Kinds without recorded lines are passed over in the comparisons below. If the job should have
  // had them, missingReports names them, and the proof doesn't pass.
  const baseline = Map.groupBy(await readBaseline(client, job.id), (line) => line.check_kind as CheckKind);
  const accounts = await readReportAccounts(client, job.company_id);
  const names = new AccountNames(accounts);
  const tieout = new Tieout();
  // The caller has to make sure that there is a cutover date; `generate` refuses a job without
  // one.
  const cutover = job.cutover_date!;
  const through = job.through_date ?? todayLocal();
  // The first trial balance is compared as of the cutover. The final one is compared as of the day
  // through which the history was brought, or as of today while no such day is set.
  const balances = { 'trial-balance': cutover, 'trial-balance-final': through } as const;
  for (const [kind, day] of Object.entries(balances) as [CheckKind, string][]) {
    const lines = baseline.get(kind);
    if (lines) compareAccounts(tieout, kind, lines, names, await trialBalance(client, job, accounts, day));
  }
  for (const kind of ['ar-aging', 'ap-aging'] as const) {
    const lines = baseline.get(kind);
    if (lines) compareParties(tieout, kind, lines, await agingOf(client, job.company_id, kind, cutover));
  }
  // A line of a profit and loss report begins with the last day of its year: "2025-12-31
  // Sales:Repairs" belongs to the group "2025-12-31". Each year is summed and compared by itself,
  // since the same account may appear in several.
  const yearly = Map.groupBy(baseline.get('profit-loss') ?? [], (line) => line.line_key.slice(0, 10));
  for (const [yearEnd, lines] of yearly) {
    const figures = await profitAndLoss(client, job, accounts, yearEnd);
    compareAccounts(tieout, 'profit-loss', lines, names, figures, `${yearEnd} `);
  }
  const missing = missingReports(job, baseline, yearly);
  const { checks, unresolved } = tieout;
  const matched = checks.filter((check) => check.matched).length;
  // Equal figures alone don't pass. No expected report may be missing, no line may be unresolved,
  // and there must be at least one check, or a job without any figures would pass.
  return {
    passed: missing.length === 0 && unresolved === 0 && checks.length > 0 && matched === checks.length,
    summary: { matched, total: checks.length, unresolved },
    missing,
    checks,
  };
}

/** What should have been compared and wasn't, year by year where a report is of one. */
function missingReports(job: StoredJob, kinds: Map<CheckKind, unknown>, years: Map<string, unknown>): string[] {
  const today = todayLocal();
  return whiteGloveBaselineKinds(job, today).flatMap((kind) => {
    const { label } = WHITE_GLOVE_FILE_KINDS[kind];
    // A kind with no lines at all is named once. Only when some year of the profit and loss was
    // recorded are the others listed one by one, by the last day of each completed year.
    if (!kinds.has(kind as CheckKind)) return label;
    if (kind !== 'profit-loss') return [];
    return completedYears(job.cutover_date!, job.through_date ?? today, job.fiscal_year_end)
      .filter(({ end }) => !years.has(end))
      .map(({ end }) => `${label} of the year to ${end}`);
  });
}

/** Reports for the proof that the customer has brought, and of which no figure was recorded. */
export async function unreadReports(client: Runner, jobId: number): Promise<string[]> {
  const { rows } = await client.query<{ file_kind: CheckKind }>(
    `SELECT DISTINCT file_kind FROM white_glove_files WHERE job_id = $1 AND file_kind = ANY ($2)
       AND file_kind NOT IN (SELECT check_kind FROM white_glove_baseline WHERE job_id = $1)`,
    [jobId, Object.keys(TIEOUT_CHECK_LABELS)],
  );
  // The query admits only kinds from the table of labels, so each row has one.
  return rows.map((row) => TIEOUT_CHECK_LABELS[row.file_kind]);
}

function compareAccounts(
  tieout: Tieout,
  kind: CheckKind,
  lines: readonly BaselineLine[],
  names: AccountNames,
  figures: Figures,
  before = '',
): void {
  const named = new Map<number, string>();
  for (const line of lines) {
    // `before` is the year with its blank, 11 characters as in "2025-12-31 ", and empty for trial
    // balances. What remains is the account's name or path.
    const name = line.line_key.slice(before.length);
    const { id, note } = names.find(name);
    const twin = id === undefined ? null : nameOnce(named, id, name);
    // A line whose account wasn't found, or was already named, is compared with 0. So the old
    // amount shows up as the difference, and the note says why.
    tieout.add(line, twin ? 0 : (figures.get(id ?? 0) ?? 0), twin ?? note);
  }
  // Now the other direction: accounts with a balance here that no line has named. The year goes in
  // front of the path again, so that these keys look like the recorded ones.
  for (const [id, cents] of figures) if (!named.has(id)) tieout.addUnnamed(kind, before + names.pathOf(id), cents);
}

/** Two old lines may be one here. Its balance counts for the first, or each of them would seem to be right. */
function nameOnce<Key>(named: Map<Key, string>, key: Key, name: string): string | null {
  // Only the first name is kept, so a third line for the same account also points to the first.
  // The caller adds the returned text as a note, which leaves the line unresolved.
  const earlier = named.get(key);
  if (earlier !== undefined) return `In Corvanta this is the same as "${earlier}"`;
  named.set(key, name);
  return null;
}

function compareParties(
  tieout: Tieout,
  kind: CheckKind,
  lines: readonly BaselineLine[],
  owed: Map<string, { name: string; cents: number }>,
): void {
  const named = new Map<string, string>();
  // A line called "Total", in any letter case, is compared with the sum over all parties. It is
  // summed before the loop, from the books and not from the lines of the report.
  const totalCents = owed.values().reduce((sum, { cents }) => sum + cents, 0);
  for (const line of lines) {
    const key = tieoutKey(line.line_key);
    const twin = nameOnce(named, key, line.line_key);
    const cents = key === 'total' ? totalCents : (owed.get(key)?.cents ?? 0);
    tieout.add(line, twin ? 0 : cents, twin);
  }
  // Whoever owes or is owed something here and isn't in the old report gets a check against 0.
  for (const [key, { name, cents }] of owed) if (!named.has(key)) tieout.addUnnamed(kind, name, cents);
}

const scopeOf = (companyId: number) =>
  readScope({ companyId, query: {}, body: undefined, userRole: 'admin' }, 'accrual');

/**
 * Debits less credits, as the old program prints them: income and expenses since the year began, and what was earned before
 * in retained earnings. These books leave it in its accounts until a year is closed.
 */
async function trialBalance(
  client: Runner,
  job: StoredJob,
  accounts: readonly ReportAccount[],
  day: string,
): Promise<Figures> {
  const from = whiteGloveFiscalYearStart(day, job.fiscal_year_end);
  // Two sums for each account: all that was booked up to the day, and this fiscal year without the
  // entries that close a year.
  const sums = await sumAccounts(client, scopeOf(job.company_id), {
    accounts: 'all',
    spans: [
      { from: null, to: day },
      { from, to: day, without: ['Year-End Close'] },
    ],
  });
  const figures: Figures = new Map();
  let earlierCents = 0;
  for (const { id, accountType } of accounts) {
    const [all = 0, thisYear = 0] = sums.get(id) ?? [];
    const isIncome = isIncomeStatementType(accountType);
    // An income account with -500 from earlier years and -200 from this one has `all` = -700. It
    // shows -200, and -500 goes to retained earnings. Had this year's closing entry been booked
    // already, `all` would hold 0 and the difference would be +200, which takes the entry out of
    // retained earnings again. The result is the same before and after a closing.
    if (isIncome) earlierCents += all - thisYear;
    figures.set(id, isIncome ? thisYear : all);
  }
  const retained = findRetainedEarnings(accounts);
  // This has to wait for the end of the loop, when the earlier years of all accounts are added up.
  // The account is one of those just gone through, so its own figure is already there.
  if (retained) figures.set(retained.id, figures.get(retained.id)! + earlierCents);
  return figures;
}

/** Income and expenses of a whole year, both above 0 as they are printed. */
async function profitAndLoss(
  client: Runner,
  job: StoredJob,
  accounts: readonly ReportAccount[],
  yearEnd: string,
): Promise<Figures> {
  const from = whiteGloveFiscalYearStart(yearEnd, job.fiscal_year_end);
  // Closing entries bring income and expenses back to 0. With them, a closed year would show
  // nothing to compare.
  const spans = [{ from, to: yearEnd, without: ['Year-End Close'] as const }];
  const sums = await sumAccounts(client, scopeOf(job.company_id), { accounts: 'income', spans });
  // Sums are debits less credits, so income comes out below 0: -1,200.00 is turned into 1,200.00.
  // Types whose name ends in "income", in any letter case, are turned round, and the others keep
  // their sign. Accounts without a sum are left out and count as 0 where a line names them.
  return new Map(
    accounts
      .filter(({ id }) => sums.has(id))
      .map(({ id, accountType }) => [id, sums.get(id)![0]! * (/income$/i.test(accountType) ? -1 : 1)]),
  );
}

async function agingOf(
  client: Runner,
  companyId: number,
  kind: 'ar-aging' | 'ap-aging',
  day: string,
): Promise<Map<string, { name: string; cents: number }>> {
  const call = { companyId, query: {}, body: undefined, userRole: 'admin' };
  // Customers and vendors are brought into the same pairs of name and amount, with the buckets by
  // age laid together: the proof compares what a party owes in all, not how old it is.
  const rows =
    kind === 'ar-aging'
      ? Object.values((await readReceivablesAging(client, call, day)).agingBuckets)
          .flat()
          .map(({ customerName, amountDue }) => [customerName, amountDue])
      : Object.values((await readPayablesAging(client, call, day)).agingBuckets)
          .flat()
          .map(({ vendorName, amountDue }) => [vendorName, amountDue]);
  const owed = new Map<string, { name: string; cents: number }>();
  for (const [party, amount] of rows as [string | null, number][]) {
    const name = party ?? 'Without a name';
    const key = tieoutKey(name);
    // A party may come up many times, once for each open document, and is added up. Spellings that
    // differ only in letter case or blanks fall together, and the last one read gives the name
    // that is shown.
    owed.set(key, { name, cents: (owed.get(key)?.cents ?? 0) + toCents(amount)! });
  }
  return owed;
}

/**
 * `clock_timestamp()` moves on within a transaction, where `now()` stands still. Reports stored in
 * one transaction thus keep their order, on which readNewestReport relies.
 */
export async function storeReport(client: Runner, job: StoredJob, report: TieoutReport): Promise<number> {
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO white_glove_tieout (job_id, company_id, passed, payload, generated_at)
     VALUES ($1, $2, $3, $4, clock_timestamp()) RETURNING id`,
    [job.id, job.company_id, report.passed, JSON.stringify(report)],
  );
  return rows[0]!.id;
}

async function generate(call: CompanyCall) {
  await requireOperator(call);
  const job = await findJob(call.companyId);
  if (!job) throw notFound('No migration in progress');
  if (!job.cutover_date) throw badRequest('The job has no cutover date');
  // All figures are read through the one client of the snapshot, so bookings made meanwhile can't
  // fall between two of the sums. The report is stored afterwards, outside of it.
  const report = await reportSnapshot((client) => computeWhiteGloveTieout(job, client));
  const id = await storeReport(database, job, report);
  const { matched, total, unresolved } = report.summary;
  console.log(
    `Tie-out ${id}: ${report.passed ? 'passed' : 'not passed'}, ${matched}/${total}, ${unresolved} unresolved`,
  );
  return { id, ...report };
}

export async function readNewestReport(
  client: Runner,
  companyId: number,
): Promise<(TieoutReport & { id: number }) | null> {
  const { rows } = await client.query<{ id: number; payload: TieoutReport }>(
    'SELECT id, payload FROM white_glove_tieout WHERE company_id = $1 ORDER BY generated_at DESC, id DESC LIMIT 1',
    [companyId],
  );
  return rows[0] ? { id: rows[0].id, ...rows[0].payload } : null;
}

const readNewest = async ({ companyId }: CompanyCall) => ({ report: await readNewestReport(database, companyId) });

/**
 * The field names are those of the columns that json_to_recordset reads in writeLines. A field
 * renamed here alone would arrive there as null.
 */
interface WrittenLine {
  check_kind: string;
  line_key: string;
  label: string | null;
  amount: string;
  explanation: string | null;
  source_file_id: number | null;
}

async function recordBaseline(call: CompanyCall) {
  await requireOperator(call);
  const { lines, throughDate } = fieldsOf(call.body);
  if (!Array.isArray(lines) || lines.length === 0) throw badRequest('Send an array of baseline lines');
  // The first line of an unknown kind is looked for beforehand, but refused only after the
  // transaction. writeLines stops at that same line, so the ones before it are committed and the
  // caller still gets the error.
  const stranger = lines
    .map(fieldsOf)
    .find(({ checkKind, lineKey }) => checkKind && lineKey && !isCheckKind(checkKind));
  const { written, job } = await transaction(async (client) => {
    const job = await holdJob(client, call.companyId);
    if (!job) throw notFound('No migration in progress');
    if (job.status === 'delivered') throw alreadyDelivered();
    // The date is set in the same transaction as the lines. If an amount further down can't be
    // read, neither is kept.
    if (throughDate !== undefined && throughDate !== null) await setThroughDate(client, job, throughDate);
    return { written: await writeLines(client, job, lines.map(fieldsOf)), job };
  });
  // What stands before it stays.
  if (stranger) throw badRequest(`Unknown check kind: ${stranger.checkKind}`);
  console.log(`${written} baseline lines of migration ${job.id} recorded`);
  return { written };
}

async function setThroughDate(client: Transaction, job: StoredJob, date: unknown): Promise<void> {
  // Dates written as YYYY-MM-DD sort as text in the order of the calendar, so they can be compared
  // as strings. The check of the format has to come first.
  if (!isCalendarDate(date) || date > todayLocal() || (job.cutover_date && date < job.cutover_date))
    throw badRequest('throughDate must be YYYY-MM-DD, on or after the cutover and not in the future');
  await client.query('UPDATE white_glove_jobs SET through_date = $2, updated_at = now() WHERE id = $1', [job.id, date]);
}

/**
 * The key needs a valid date, at least one blank and then a name: "2025-12-31 Sales" passes, while
 * "2025-12-31Sales" and "2025-12-31 " don't.
 */
const isOfYear = (lineKey: string) => isCalendarDate(lineKey.slice(0, 10)) && /^ +\S/.test(lineKey.slice(10));

/** A line that comes again replaces the earlier one, whose label and file stay where the new one has none. */
async function writeLines(client: Transaction, job: StoredJob, lines: Record<string, unknown>[]): Promise<number> {
  // One entry for each kind and key, because PostgreSQL refuses an ON CONFLICT update that would
  // touch the same row twice. `written` counts the lines that came in: three lines of which two
  // share a key give 3, though two rows are stored.
  const fresh = new Map<string, WrittenLine>();
  let written = 0;
  for (const { checkKind, lineKey, label, amount, explanation, sourceFileId } of lines) {
    // Lines without a kind or a key are passed over in silence and aren't counted.
    if (!checkKind || !lineKey) continue;
    if (!isCheckKind(checkKind)) break;
    const cents = toCents(amount as number);
    if (cents === null) throw badRequest(`The amount of ${lineKey} can't be read`);
    // The key is cut before it is checked and looked up, so two names that are alike in their
    // first 255 characters are one line here.
    const line_key = String(lineKey).slice(0, longestText);
    if (checkKind === 'profit-loss' && !isOfYear(line_key))
      throw badRequest(`"${line_key}" names no year. Write its last day first, as in "2025-12-31 Sales:Repairs".`);
    const earlier = fresh.get(`${checkKind} ${line_key}`);
    fresh.set(`${checkKind} ${line_key}`, {
      ...{ check_kind: checkKind, line_key, amount: centsToDecimal(cents), explanation: textOrNull(explanation) },
      label: textOrNull(label)?.slice(0, longestText) ?? earlier?.label ?? null,
      source_file_id: readId(sourceFileId) ?? earlier?.source_file_id ?? null,
    });
    written += 1;
  }
  // The join keeps a file's id only if the file belongs to this job; otherwise the line is stored
  // without a source. On a repeated line the amount and the explanation are replaced, so an
  // explanation that isn't sent again is removed, while label and file survive.
  await client.query(
    `INSERT INTO white_glove_baseline AS known
       (job_id, company_id, check_kind, line_key, label, amount, explanation, source_file_id)
     SELECT $1, $2, check_kind, line_key, label, amount, explanation, file.id
     FROM json_to_recordset($3) AS line (check_kind text, line_key text, label text, amount numeric, explanation text,
       source_file_id integer)
     LEFT JOIN white_glove_files file ON file.id = line.source_file_id AND file.job_id = $1
     ON CONFLICT (job_id, check_kind, line_key) DO UPDATE SET amount = excluded.amount,
       label = COALESCE(excluded.label, known.label), explanation = excluded.explanation,
       source_file_id = COALESCE(excluded.source_file_id, known.source_file_id)`,
    [job.id, job.company_id, JSON.stringify([...fresh.values()])],
  );
  return written;
}

interface Finding {
  severity: 'blocker' | 'warning';
  message: string;
}

async function preflight(call: CompanyCall) {
  await requireOperator(call);
  const job = await findJob(call.companyId);
  if (!job) throw notFound('No migration in progress');
  // Lines and account names may come with the call, to try out figures that aren't recorded yet.
  // Whichever of the two isn't sent as an array is read from the database. Nothing is written
  // here.
  const { baselineLines, accountNames, transactionSummary } = fieldsOf(call.body);
  const lines = Array.isArray(baselineLines)
    ? baselineLines.map(fieldsOf).map(({ checkKind, lineKey, amount }) => {
        return { check_kind: String(checkKind), line_key: String(lineKey), amount: String(amount) };
      })
    : await readBaseline(database, job.id);
  const names = Array.isArray(accountNames)
    ? accountNames.map(String)
    : (await readReportAccounts(database, job.company_id)).map((account) => account.accountName);
  return whiteGlovePreflight(job, lines, names, fieldsOf(transactionSummary));
}

/** What would go wrong, before anything is imported. */
export function whiteGlovePreflight(
  job: StoredJob,
  lines: readonly Pick<BaselineLine, 'check_kind' | 'line_key' | 'amount'>[],
  accountNames: readonly string[],
  transactions: Record<string, unknown>,
): { verdict: 'ready' | 'attention' | 'blocked'; findings: Finding[] } {
  const findings: Finding[] = [];
  const find = (severity: Finding['severity'], message: string) => findings.push({ severity, message });
  const kinds = Map.groupBy(lines, (line) => line.check_kind);
  for (const kind of ['trial-balance', 'trial-balance-final'] as const) {
    // Debits count as positive and credits as negative, so a trial balance has to add up to 0.
    // Lines of 100.00 and -99.50 leave 50 cents, and the finding says 0.50. A kind without lines
    // adds up to 0 and gives no blocker, only the warning below if it is expected.
    const sum = (kinds.get(kind) ?? []).reduce((total, line) => total + (toCents(line.amount) ?? 0), 0);
    if (sum !== 0)
      find('blocker', `${TIEOUT_CHECK_LABELS[kind]}: debits and credits differ by ${centsToDecimal(Math.abs(sum))}.`);
  }
  for (const kind of whiteGloveBaselineKinds(job, todayLocal()))
    if (!kinds.has(kind)) find('warning', `${WHITE_GLOVE_FILE_KINDS[kind].label}: no figures were recorded yet.`);
  // Names are grouped as the comparison reads them, so "1000 · Checking" and "checking" count as
  // two of the same name. The message shows that simplified form.
  for (const [name, same] of Map.groupBy(accountNames, tieoutKey))
    if (same.length > 1)
      find('warning', `${same.length} accounts are called "${name}". Files have to name their paths.`);
  const { lastDate } = transactions;
  // This is a comparison of text and holds for dates written as YYYY-MM-DD. Without a last date or
  // a through date there is nothing to say.
  if (typeof lastDate === 'string' && job.through_date && lastDate < job.through_date)
    find('warning', `The transactions end on ${lastDate}, the final trial balance is of ${job.through_date}.`);
  // One blocker is enough for "blocked". Warnings alone give "attention", and "ready" means that
  // nothing was found.
  const isBlocked = findings.some(({ severity }) => severity === 'blocker');
  return { verdict: isBlocked ? 'blocked' : findings.length > 0 ? 'attention' : 'ready', findings };
}

const path = '/api/white-glove/job';
/**
 * A baseline may hold a line for each account, party and year, so these bodies may have up to 20
 * MiB.
 */
const manyLines = 20 * 1024 * 1024;

export const tieoutRoutes: Route[] = [
  {
    method: 'PUT',
    path: `${path}/baseline`,
    bodyLimit: manyLines,
    failure: 'Failed to record the baseline',
    handle: recordBaseline,
  },
  {
    method: 'POST',
    path: `${path}/preflight`,
    bodyLimit: manyLines,
    failure: 'Failed to run pre-flight checks',
    handle: preflight,
  },
  { method: 'POST', path: `${path}/tieout`, failure: 'Failed to generate the report', handle: generate },
  { method: 'GET', path: `${path}/tieout`, failure: 'Failed to read the report', handle: readNewest },
];

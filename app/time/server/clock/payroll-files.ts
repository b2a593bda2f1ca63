// Approved hours as files for payroll services. No hour goes into two files that count as exported, and each of these is
// kept: if its download got lost, nobody would have the hours.
import Papa from 'papaparse';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { PayrollFile, PayrollFormat } from '../../common/time-clock.ts';
import { holdEmployees } from './approved-hours.ts';

/**
 * Writes approved hours of a period as CSV for Gusto or ADP, and lists and serves the files that
 * were kept. exportHours works in one transaction: it locks the punches, sums their entries and
 * writes the text. When asked to mark them as exported, it also flags those punches and stores the
 * text. Otherwise nothing changes, and the same hours can be fetched again. readPayrollFile serves
 * the stored text as it was, without summing again.
 */
interface Request {
  start: string;
  end: string;
  format: PayrollFormat;
  /** Under which ADP knows the company. */
  companyCode: string | null;
}

/**
 * One line of the file for each employee. The hours stay text, so that two decimals such as 7.50
 * reach the file unchanged.
 */
interface PayrollRow {
  first_name: string;
  last_name: string;
  employee_number: string | null;
  regular_hours: string;
  overtime_hours: string;
}

export function exportHours(
  { companyId, actor }: Author,
  userId: number | null,
  query: Record<string, string | undefined>,
): Promise<ServedFile> {
  const request = readRequest(query);
  const { start, end, format } = request;
  return transaction(async (client) => {
    const punchIds = await holdOpenHours(client, companyId, request);
    // An empty period is refused rather than answered with a file of headings only.
    if (punchIds.length === 0)
      throw new Refusal(409, 'There are no approved hours in this period that payroll does not have yet.');
    // Comes before anything is marked. writeFile can still refuse, and then no punch counts as
    // exported.
    const content = writeFile(await sumHours(client, punchIds), request);
    const name = `timeclock-${start}-to-${end}.csv`;
    // Only the exact text 'true' marks the hours; any other value just gives the file.
    if (query.mark_exported === 'true') {
      // Goes by the locked ids, not by the period again. Hours approved in the meantime would
      // otherwise be marked without being in the file.
      await client.query(
        `UPDATE time_clock_punches SET exported_to_payroll = TRUE, exported_at = now(), updated_at = now()
         WHERE id = ANY ($1)`,
        [punchIds],
      );
      // In the same transaction as the marks, so neither can exist without the other.
      await client.query(
        `INSERT INTO time_clock_payroll_files
           (company_id, file_name, format, start_date, end_date, punch_count, content, created_by)
         VALUES ($1, $2, $3, $4, $5, $6, $7, $8)`,
        [companyId, name, format, start, end, punchIds.length, content, userId],
      );
      const summary = `Hours from ${start} to ${end} exported to payroll`;
      auditChange(client, companyId, actor, 'company', companyId, 'hours_exported', summary);
    }
    return fileOf(name, content);
  });
}

export async function listPayrollFiles(companyId: number): Promise<PayrollFile[]> {
  // The 50 newest files. One whose user can't be found stays in the list, with null as the name.
  const { rows } = await database.query<PayrollFile>(
    `SELECT file.id, file_name, format, start_date, end_date, punch_count, file.created_at, username AS created_by_name
     FROM time_clock_payroll_files file LEFT JOIN users ON users.id = created_by
     WHERE company_id = $1 ORDER BY file.id DESC LIMIT 50`,
    [companyId],
  );
  return rows;
}

export const missingFile = 'Payroll file not found';

export async function readPayrollFile(companyId: number, id: number): Promise<ServedFile> {
  // The company is part of the condition, so the id of another company's file gives the same
  // answer as an unknown one.
  const { rows } = await database.query<{ file_name: string; content: string }>(
    'SELECT file_name, content FROM time_clock_payroll_files WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missingFile);
  return fileOf(rows[0].file_name, rows[0].content);
}

const fileOf = (name: string, content: string): ServedFile => ({
  name,
  type: 'text/csv',
  content: Buffer.from(content),
});

function readRequest(query: Record<string, string | undefined>): Request {
  const [start, end] = [readDate(query.start_date), readDate(query.end_date)];
  // A period of a single day is allowed, since the start may equal the end.
  if (!start || !end || start > end) throw badRequest('Please choose the first and the last day of the pay period');
  // The default applies only if the format is left out. An empty one is refused below.
  const { format = 'gusto' } = query;
  if (format !== 'gusto' && format !== 'adp') throw badRequest('The format must be "gusto" or "adp"');
  const companyCode = readText(query.company_code);
  if (format === 'adp' && !companyCode) throw badRequest('Please enter the company code that ADP has given you');
  return { start, end, format, companyCode };
}

/** Locks the punches, with their people, whose approved hours no file has. */
async function holdOpenHours(client: Runner, companyId: number, { start, end }: Request): Promise<number[]> {
  // Shared by both queries below, so that they choose by the same conditions.
  const open = `FROM time_entries entry JOIN time_clock_punches punch ON punch.id = punch_id
    WHERE entry.company_id = $1 AND entry_date BETWEEN $2 AND $3 AND entry.approval_status = 'approved'
      AND NOT exported_to_payroll`;
  // First finds out whose hours are concerned, because the people are locked before their punches.
  const { rows: people } = await client.query<{ employee_id: number }>(`SELECT DISTINCT entry.employee_id ${open}`, [
    companyId,
    start,
    end,
  ]);
  const ids = people.map((each) => each.employee_id);
  await holdEmployees(client, companyId, ids);
  // Asks again now that the people are held: another export may have marked some punches in the
  // meantime, and these drop out here. The ids keep out anybody whose hours were approved after
  // the first query, since that person isn't locked.
  const { rows } = await client.query<{ id: number }>(
    `SELECT punch.id ${open} AND entry.employee_id = ANY ($4) ORDER BY punch.id FOR UPDATE OF punch`,
    [companyId, start, end, ids],
  );
  return rows.map(({ id }) => id);
}

/** Summed in whole minutes, since hours with four decimals don't always add up. */
async function sumHours(client: Runner, punchIds: readonly number[]): Promise<PayrollRow[]> {
  // An entry of 20 minutes is stored as 0.3333 hours; times 60 that is 19.998, rounded to 20.
  // Three of them make 60 minutes, so 1.00 hours. Grouping by id keeps two people of the same name
  // apart.
  const { rows } = await client.query<PayrollRow>(
    `SELECT first_name, last_name, employee_number, round(sum(round(regular_hours * 60)) / 60, 2) AS regular_hours,
       round(sum(round(overtime_hours * 60)) / 60, 2) AS overtime_hours
     FROM time_entries entry JOIN employees employee ON employee.id = employee_id WHERE punch_id = ANY ($1)
     GROUP BY employee.id ORDER BY last_name, first_name, employee.id`,
    [punchIds],
  );
  return rows;
}

function writeFile(rows: readonly PayrollRow[], { format, companyCode, end }: Request): string {
  if (format === 'gusto')
    return csvOf(
      ['last_name', 'first_name', 'regular_hours', 'overtime_hours'],
      rows.map((row) => [row.last_name, row.first_name, row.regular_hours, row.overtime_hours]),
    );
  // Collects everybody without a number first, so that one message names them all.
  const unnumbered = rows.filter((row) => !row.employee_number);
  if (unnumbered.length > 0) {
    const names = unnumbered.map((row) => `${row.first_name} ${row.last_name}`).join(', ');
    throw badRequest(`ADP knows employees by their numbers. Please enter one for: ${names}`);
  }
  // The batch is the last day without its century: 2024-03-15 becomes 20240315 and then 240315.
  const batch = end.replaceAll('-', '').slice(2);
  return csvOf(
    ['Co Code', 'Batch ID', 'File #', 'Reg Hours', 'O/T Hours'],
    rows.map((row) => [companyCode, batch, row.employee_number, row.regular_hours, row.overtime_hours]),
  );
}

function csvOf(fields: string[], data: unknown[][]): string {
  // escapeFormulae puts an apostrophe before cells that a spreadsheet would run as a formula, such
  // as a name starting with "=". Papa ends the last row without a line break, so one is added.
  return `${Papa.unparse({ fields, data }, { escapeFormulae: true })}\r\n`;
}

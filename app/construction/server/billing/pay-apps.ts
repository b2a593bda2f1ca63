// Applications for payment: what the owner of a job is asked for in a period, by its schedule of values. A part of it is
// withheld until the job is done. Each application drafts an invoice for the rest, and goes when that goes.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, formatMoney, sumPercentages } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { CreatedPayApp, PayApp, PayAppTemplate, ScheduleLine } from '../../common/construction.ts';
import { holdJob, type JobRow } from '../jobs/jobs.ts';
import { insertJobInvoice } from './job-invoices.ts';

/**
 * Prepares and records the pay applications of a job. readNextTemplate rolls the lines of the last
 * application forward for the form; createPayApp checks what comes back, drafts the invoice and
 * stores the application with its lines, all in the caller's transaction. Both find the last
 * application here and number the next one by the same rule, which is how an outdated form is
 * noticed. Amounts are whole cents while they are worked with and decimals in the database. The
 * invoice comes before the application that refers to it, and the application before its lines.
 */
export async function findLastPayApp(client: Runner, companyId: number, jobId: number): Promise<PayApp | undefined> {
  const { rows } = await client.query<PayApp>(
    'SELECT * FROM cn_pay_apps WHERE job_id = $1 AND company_id = $2 ORDER BY application_number DESC LIMIT 1',
    [jobId, companyId],
  );
  return rows[0];
}

/** The schedule of values as the next application begins with it. */
export async function readNextTemplate(companyId: number, jobId: number): Promise<PayAppTemplate> {
  const last = await findLastPayApp(database, companyId, jobId);
  // A line with 5,000 billed before, 3,000 in the last period and 500 stored begins the next
  // application with 8,500 billed before and zeros. The casts to float8 make the amounts arrive as
  // numbers, not as text. For a job without applications the id is null, which equals no row, so
  // the list is empty.
  const { rows } = await query<ScheduleLine>(
    `SELECT description, scheduled_value::float8 AS scheduled_value,
       (previous_billed + this_period + materials_stored)::float8 AS previous_billed, 0 AS this_period, 0 AS materials_stored
     FROM cn_pay_app_lines WHERE pay_app_id = $1 ORDER BY sort_order`,
    [last?.id ?? null],
  );
  return { application_number: numberAfter(last), lines: rows };
}

/**
 * The first application is number 1. Because the last one is found by the highest number, deleting
 * it makes its number free again.
 */
const numberAfter = (last: PayApp | undefined): number => (last?.application_number ?? 0) + 1;

/**
 * The amounts are whole cents, so adding them with + is exact.
 */
interface PricedLine {
  description: string;
  scheduled: number;
  previous: number;
  thisPeriod: number;
  stored: number;
}

export async function createPayApp(
  client: Transaction,
  author: Author,
  jobId: number,
  body: unknown,
): Promise<CreatedPayApp> {
  const fields = fieldsOf(body);
  const { companyId, userId, actor } = author;
  // Comes before the last application is read, since the new number holds only if no other
  // application of this job is added in between.
  const job = await holdJob(client, companyId, jobId);
  await refuseIfReleased(client, job);
  if (job.customer_id === null)
    throw new Refusal(422, `Job ${job.job_number} has no customer yet. Choose whom to bill first.`);
  // A missing day means today, while something that is given but is no day is refused.
  const period_to = isEmptyField(fields.period_to) ? todayLocal() : readDate(fields.period_to);
  if (period_to === null) throw badRequest('period_to must be a day such as 2027-03-31');
  const lines = readSchedule(fields.lines);
  const [done, stored] = [sumOf(lines, 'thisPeriod'), sumOf(lines, 'stored')];
  const work = done + stored;
  // Judged by the sum, not by line: 5,000 on one line and minus 1,000 on another pass as 4,000,
  // while lines that cancel each other out are refused.
  if (work <= 0) throw badRequest('Nothing is billed in this period. Enter work or stored materials.');
  // The percentage is the job's own at this moment; the form does not send one. At 10 percent,
  // 400,000 cents of work leave 40,000 withheld.
  const withheld = sumPercentages([{ cents: work, percent: job.retainage_percent }]);

  const last = await findLastPayApp(client, companyId, jobId);
  // This is the number that gets stored. The one in the body is only compared with it, and a body
  // without one skips that comparison.
  const application_number = numberAfter(last);
  // What was billed before stands in each line as the form has read it.
  if (!isEmptyField(fields.application_number) && Number(fields.application_number) !== application_number)
    throw new Refusal(
      409,
      `This job's applications have changed since the form was opened: the next one is number ${application_number}. Open the form again, so that it begins with what was billed by now.`,
    );
  const title = `Pay Application #${application_number} — ${job.job_number} ${job.job_name}`;
  // Lines that bill nothing now are left off the invoice but are stored with the application. Work
  // of 3,000 and 1,000 at 10 percent makes two lines and a third of minus 400, so the invoice
  // comes to 3,600. Number shortens a percentage such as 10.00 to 10 for the text.
  const invoice = await insertJobInvoice(client, author, job, {
    notes: `${title}, work to ${formatDateOnPaper(period_to)}`,
    lines: [
      ...lines
        .filter((line) => line.thisPeriod + line.stored !== 0)
        .map((line) => ({ description: line.description, cents: line.thisPeriod + line.stored })),
      ...(withheld > 0
        ? [{ description: `Retainage withheld (${Number(job.retainage_percent)}%)`, cents: -withheld }]
        : []),
    ],
  });
  // previous_id links to the application before this one and is null for the first.
  const application = await insertRow<PayApp>(client, 'cn_pay_apps', companyId, {
    job_id: jobId,
    application_number,
    previous_id: last?.id ?? null,
    period_to,
    this_period_total: centsToDecimal(done),
    materials_stored_total: centsToDecimal(stored),
    retainage_this_period: centsToDecimal(withheld),
    invoice_id: invoice.id,
    created_by: userId,
  });
  await insertLines(client, companyId, application.id, lines);
  // The audit entry names the work before retainage, so its sum can be higher than that of the
  // invoice.
  const summary = `${title}: ${formatMoney(work)}, invoice ${invoice.invoice_number}`;
  auditChange(client, companyId, actor, 'cn_pay_app', application.id, 'create', summary);
  return {
    id: application.id,
    pay_app: application,
    invoice,
    net_due: centsToNumber(work - withheld),
    retainage_withheld: centsToNumber(withheld),
  };
}

/** Nothing could ever bill what a later application withholds. */
async function refuseIfReleased(client: Transaction, job: JobRow): Promise<void> {
  // The join makes a release count only while its invoice exists, which is why the message can
  // advise deleting that invoice.
  const { rows } = await client.query<{ invoice_number: string }>(
    `SELECT invoice_number FROM cn_retainage_releases JOIN invoices ON invoices.id = invoice_id WHERE job_id = $1`,
    [job.id],
  );
  if (rows[0])
    throw new Refusal(
      422,
      `The retainage of job ${job.job_number} was released with invoice ${rows[0].invoice_number}. To bill more work, delete that invoice first.`,
    );
}

/**
 * Anything but an array counts as no lines and ends in the same refusal as an empty list.
 */
function readSchedule(given: unknown): PricedLine[] {
  const lines = (Array.isArray(given) ? given : []).map((line) => {
    const fields = fieldsOf(line);
    // An empty amount is 0, but one that cannot be read stops the whole request with the name of
    // its field, so that it does not pass as 0.
    const amount = (name: string) => (isEmptyField(fields[name]) ? 0 : (readCents(fields[name]) ?? unreadable(name)));
    return {
      description: readText(fields.description) ?? '',
      scheduled: amount('scheduled_value'),
      previous: amount('previous_billed'),
      thisPeriod: amount('this_period'),
      stored: amount('materials_stored'),
    };
  });
  // Wholly empty rows are dropped before descriptions are checked, so a blank row in the form does
  // no harm. A row with an amount but no description is kept here and refused below.
  const filled = lines.filter(
    ({ description, scheduled, previous, thisPeriod, stored }) =>
      description !== '' || [scheduled, previous, thisPeriod, stored].some((cents) => cents !== 0),
  );
  if (filled.length === 0) throw badRequest('Add at least one line');
  if (filled.some(({ description }) => description === ''))
    throw badRequest('Describe the work of each line: the owner sees it on the application.');
  return filled;
}

/**
 * A function, because throw cannot stand after ?? in an expression. Its type never lets amount
 * still count as a plain number.
 */
function unreadable(name: string): never {
  throw badRequest(`${name} is not an amount`);
}

const sumOf = (lines: readonly PricedLine[], part: 'thisPeriod' | 'stored') =>
  lines.reduce((sum, line) => sum + line[part], 0);

async function insertLines(
  client: Transaction,
  companyId: number,
  payAppId: number,
  lines: readonly PricedLine[],
): Promise<void> {
  // Gives one column of all lines as an array. All the arrays follow the order of lines, so
  // entries at the same place belong to the same line.
  const amounts = (part: Exclude<keyof PricedLine, 'description'>) => lines.map((line) => centsToDecimal(line[part]));
  // unnest lays the arrays side by side, one row for each line, and WITH ORDINALITY adds the
  // place, counted from 1, as the last column, which becomes sort_order. As line.* is matched by
  // position, the arrays must follow the order of the columns named above.
  await client.query(
    `INSERT INTO cn_pay_app_lines
       (company_id, pay_app_id, description, scheduled_value, previous_billed, this_period, materials_stored, sort_order)
     SELECT $1, $2, line.*
     FROM unnest($3::text[], $4::numeric[], $5::numeric[], $6::numeric[], $7::numeric[]) WITH ORDINALITY AS line`,
    [
      companyId,
      payAppId,
      lines.map(({ description }) => description),
      amounts('scheduled'),
      amounts('previous'),
      amounts('thisPeriod'),
      amounts('stored'),
    ],
  );
}

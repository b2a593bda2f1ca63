// An application for payment on paper, as owners and architects know it: the sums to sign, then the schedule of values.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { formatMoney, sumCents, toCents } from '../../../frame/common/money.ts';
import { readSnapshot } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import {
  drawOrgLetterhead,
  type OrgPaper,
  orgLetterhead,
  pdfToBuffer,
} from '../../../nonprofit/server/papers/org-paper.ts';
import type { PayApp } from '../../common/construction.ts';

/**
 * Turns one stored pay application into a landscape PDF: the sums to sign, then the continuation
 * sheet on a page of its own. drawPayApp reads the application and its lines in one snapshot,
 * fetches the letterhead and passes them to drawSums and drawSchedule, whose calls follow the
 * order on paper. Amounts come from the database as decimal text, are added up in cents through
 * sum or sumCents and become text again only when printed.
 */
interface PrintedPayApp extends PayApp {
  job_number: string;
  job_name: string;
  site_address: string | null;
  contract_amount: string | null;
  customer_name: string | null;
  invoice_number: string;
  /** By this application and those before it. */
  withheld: string;
}

/**
 * The part of a row of cn_pay_app_lines that is printed. The amounts are text, so a plain + would
 * join them instead of adding them.
 */
interface PrintedLine {
  description: string;
  scheduled_value: string;
  previous_billed: string;
  this_period: string;
  materials_stored: string;
}

/**
 * An id that does not exist and one of another company end alike, in not found.
 */
export async function drawPayApp(companyId: number, id: number): Promise<Buffer> {
  const { application, lines } = await readSnapshot(async (client) => {
    // withheld adds up the retainage of this job's applications up to and including this one.
    // Printing number 3 of 5 therefore sums 1 to 3, and later applications do not change it. The
    // customer is joined with LEFT JOIN, so a job without one is still printed, with an empty
    // owner.
    const { rows } = await client.query<PrintedPayApp>(
      `SELECT application.*, job_number, job_name, site_address, contract_amount, customer_name, invoice_number, (
         SELECT sum(retainage_this_period) FROM cn_pay_apps
         WHERE job_id = job.id AND application_number <= application.application_number
       ) AS withheld
       FROM cn_pay_apps application JOIN cn_jobs job ON job.id = job_id
         JOIN invoices invoice ON invoice.id = invoice_id
         LEFT JOIN customers customer ON customer.id = job.customer_id
       WHERE application.id = $1 AND application.company_id = $2`,
      [id, companyId],
    );
    // Has to stay before the next query, which goes by the application's id alone and relies on
    // the company having been checked here.
    if (!rows[0]) throw notFound('Pay application not found');
    const { rows: lines } = await client.query<PrintedLine>(
      'SELECT * FROM cn_pay_app_lines WHERE pay_app_id = $1 ORDER BY sort_order',
      [id],
    );
    return { application: rows[0], lines };
  });
  const org = await orgLetterhead(companyId);
  return pdfToBuffer(
    (document) => {
      drawOrgLetterhead(document, org);
      document.space(18);
      drawSums(document, application, lines);
      document.turnPage();
      drawSchedule(document, application, lines);
    },
    `Application for payment ${application.application_number}, ${application.job_number}`,
    { landscape: true },
  );
}

/**
 * Collects the named parts of all given lines into one list before adding: two lines with three
 * parts make six amounts.
 */
const sum = (lines: readonly PrintedLine[], ...parts: (keyof PrintedLine)[]) =>
  sumCents(lines.flatMap((line) => parts.map((part) => line[part])));

/** G702. The figures add up from line to line. */
function drawSums(document: OrgPaper, application: PrintedPayApp, lines: readonly PrintedLine[]): void {
  document.write('Application and Certificate for Payment (G702)', { size: 15, bold: true });
  document.space(8);
  document.style = { size: 10 };
  document.write(
    `Application No. ${application.application_number}, period to ${formatDateOnPaper(application.period_to)}`,
  );
  document.write(`To owner: ${application.customer_name ?? ''}`);
  document.write(`Project: ${application.job_number} ${application.job_name}`);
  if (application.site_address) document.write(application.site_address);
  document.write(`Invoice: ${application.invoice_number}`);
  document.space(14);
  // For a job without a contract amount, the scheduled values of the lines together stand for it.
  // A contract amount of 0 is kept as 0.
  const contract = toCents(application.contract_amount) ?? sum(lines, 'scheduled_value');
  // previous_billed already includes the materials stored with earlier applications, so
  // materials_stored adds only those of this one.
  const completed = sum(lines, 'previous_billed', 'this_period', 'materials_stored');
  const withheld = toCents(application.withheld)!;
  const work = sumCents([application.this_period_total, application.materials_stored_total]);
  // What this application asks for: with work of 20,000 and 2,000 of it withheld, 18,000 is due.
  const due = work - toCents(application.retainage_this_period)!;
  // With 50,000 completed and 5,000 withheld, 45,000 is earned. Row 5 is worked out backwards as
  // earned less due, here 27,000, so that 4 less 5 always gives the payment due. With a contract
  // of 100,000, row 6 shows 55,000.
  const earned = completed - withheld;
  document.table(
    [{ title: 'Contractor’s application for payment' }, { title: 'Amount', width: 130, isAmount: true }],
    [
      ['1. Contract sum', formatMoney(contract)],
      ['2. Total completed and stored to date', formatMoney(completed)],
      ['3. Retainage', formatMoney(withheld)],
      ['4. Total earned less retainage (2 less 3)', formatMoney(earned)],
      ['5. Less previous applications for payment', formatMoney(earned - due)],
      ['6. Balance to finish, with retainage (1 less 4)', formatMoney(contract - earned)],
      ['CURRENT PAYMENT DUE (4 less 5)', formatMoney(due)],
    ],
    true,
  );
  document.signature('Contractor', 'Date');
  document.signature('Owner or architect: certified for payment', 'Date');
}

/** G703, the continuation sheet. */
function drawSchedule(document: OrgPaper, application: PrintedPayApp, lines: readonly PrintedLine[]): void {
  document.write('Continuation Sheet (G703)', { size: 13, bold: true });
  document.write(
    `Application No. ${application.application_number}, ${application.job_number} ${application.job_name}`,
  );
  document.space(10);
  const column = (title: string, width = 80) => ({ title, width, isAmount: true });
  // Makes both the row of a single line and the total, which is given all the lines. The
  // percentage in the total thus comes from the sums and is not an average of the rows.
  const row = (title: string, part: readonly PrintedLine[]) => {
    const scheduled = sum(part, 'scheduled_value');
    const completed = sum(part, 'previous_billed', 'this_period', 'materials_stored');
    // A line with nothing scheduled gets an empty percentage, which avoids a division by 0. 30,000
    // completed of 40,000 scheduled gives 75% and 10,000 to finish; if more is completed than was
    // scheduled, the last amount is negative.
    return [
      title,
      ...[
        scheduled,
        sum(part, 'previous_billed'),
        sum(part, 'this_period'),
        sum(part, 'materials_stored'),
        completed,
      ].map((cents) => formatMoney(cents, '')),
      scheduled === 0 ? '' : `${Math.round((completed / scheduled) * 100)}%`,
      formatMoney(scheduled - completed, ''),
    ];
  };
  // The eight columns take the values of row by position, so a column added or moved here needs
  // the same change there.
  document.table(
    [
      { title: 'Description of work' },
      column('Scheduled'),
      column('Previous'),
      column('This period'),
      column('Stored'),
      column('Completed'),
      column('%', 36),
      column('To finish'),
    ],
    [...lines.map((line) => row(line.description, [line])), row('Total', lines)],
    true,
  );
}

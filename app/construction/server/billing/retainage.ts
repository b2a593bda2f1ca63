// At the end of a job the owner pays what was withheld from each application. While that invoice stands, nothing more is billed.
import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { ReleasedRetainage } from '../../common/construction.ts';
import { holdJob } from '../jobs/jobs.ts';
import { insertJobInvoice } from './job-invoices.ts';
import { findLastPayApp } from './pay-apps.ts';

/**
 * The job is held before the look for an earlier release, since two requests at once could
 * otherwise both find none and bill the retainage twice. The invoice is written before the release
 * row because that row needs its id. Everything runs on the caller's client, so the invoice and
 * the release stand or fall together.
 */
export async function releaseRetainage(
  client: Transaction,
  author: Author,
  jobId: number,
): Promise<ReleasedRetainage & { id: number }> {
  const { companyId, actor } = author;
  const job = await holdJob(client, companyId, jobId);
  // The select list is empty because the number of rows is enough. A row here blocks any further
  // release until it is gone.
  const { rowCount } = await client.query('SELECT FROM cn_retainage_releases WHERE job_id = $1', [jobId]);
  if (rowCount > 0) throw new Refusal(422, 'Retainage was already released on this job.');
  const last = await findLastPayApp(client, companyId, jobId);
  const cents = await readWithheld(client, jobId);
  // Applications may exist and still have withheld nothing, as on a job with a retainage of 0
  // percent, so the sum is tested as well as the last application.
  if (!last || cents <= 0) throw new Refusal(422, 'No retainage has been withheld on this job.');
  const invoice = await insertJobInvoice(client, author, job, {
    notes: `Retainage release — ${job.job_number} ${job.job_name}`,
    due_date: todayLocal(),
    lines: [{ description: `Release of retainage withheld — ${job.job_number}`, cents }],
  });
  // The release is tied to the last application, and refuseIfBuiltOn follows that link to keep the
  // application's invoice from going first.
  await insertRow(client, 'cn_retainage_releases', companyId, {
    job_id: jobId,
    pay_app_id: last.id,
    invoice_id: invoice.id,
  });
  const summary = `Retainage released on ${job.job_number}: $${centsToDecimal(cents)} (invoice ${invoice.invoice_number})`;
  auditChange(client, companyId, actor, 'cn_job', jobId, 'update', summary);
  return { id: invoice.id, invoice, amount: centsToNumber(cents) };
}

/** What the job's applications have withheld. */
async function readWithheld(client: Transaction, jobId: number): Promise<number> {
  // A sum without GROUP BY gives one row even for a job without applications, and COALESCE turns
  // its null into 0, so neither assertion below can meet a missing value.
  const { rows } = await client.query<{ withheld: string }>(
    'SELECT COALESCE(sum(retainage_this_period), 0) AS withheld FROM cn_pay_apps WHERE job_id = $1',
    [jobId],
  );
  return toCents(rows[0]!.withheld)!;
}

/** An application goes with its invoice, but only the last one of a job. The sentence says which invoice has to go first. */
export async function refuseIfBuiltOn(client: Transaction, invoice: DocumentRow): Promise<void> {
  // An invoice that bills no application finds no row and may go. Nor does the last application
  // while no release exists, since the inner join on invoices then has nothing to match. With
  // applications 1 and 2, the invoice of 1 finds application 2 through previous_id.
  const { rows } = await client.query<{ application: number; later: string; invoice_number: string }>(
    `SELECT application.application_number AS application,
       CASE WHEN next.id IS NULL THEN 'the release of the retainage' ELSE 'application ' || next.application_number END AS later,
       invoice_number
     FROM cn_pay_apps application
       LEFT JOIN cn_pay_apps next ON next.previous_id = application.id
       LEFT JOIN cn_retainage_releases release ON release.pay_app_id = application.id
       JOIN invoices ON invoices.id = COALESCE(next.invoice_id, release.invoice_id)
     WHERE application.invoice_id = $1`,
    [invoice.id],
  );
  const [later] = rows;
  if (later)
    throw badRequest(
      `Invoice ${invoice.invoice_number} bills application ${later.application} of its job, and ${later.later} builds on that. Delete invoice ${later.invoice_number} first.`,
    );
}

/** Jobs count what their applications say, and the next one begins with it: their invoices ask for the same. Tax may be added. */
export async function refuseOtherAmount(client: Transaction, invoice: DocumentRow): Promise<void> {
  // The first half finds an application's net, such as 12,000.17 + 345.50 − 1,234.57 = 11,111.10,
  // and the second the whole sum withheld on a released job. An invoice of neither kind gives no
  // row and passes.
  const { rows } = await client.query<{ billed: string; amount: string }>(
    `SELECT 'application ' || application_number || ' of job ' || job_number AS billed,
       this_period_total + materials_stored_total - retainage_this_period AS amount
     FROM cn_pay_apps application JOIN cn_jobs job ON job.id = job_id WHERE invoice_id = $1
     UNION ALL
     SELECT 'the retainage of job ' || job_number,
       (SELECT sum(retainage_this_period) FROM cn_pay_apps WHERE job_id = job.id)
     FROM cn_retainage_releases JOIN cn_jobs job ON job.id = job_id WHERE invoice_id = $1`,
    [invoice.id],
  );
  const [job] = rows;
  // Tax is taken off before comparing whole cents: a total of 99.75 with 4.75 tax still matches an
  // application of 95.00.
  const beforeTax = toCents(invoice.total_amount)! - toCents(invoice.tax_amount)!;
  if (job && beforeTax !== toCents(job.amount))
    throw badRequest(
      `This invoice bills ${job.billed}, which comes to ${formatMoney(toCents(job.amount)!)}. To ask for another amount, delete the invoice and bill the job again.`,
    );
}

// A year's statements on their way to the donors. Whoever has theirs is left out, so that a run that was interrupted goes on where
// it stopped.
import { markup } from '../../../frame/common/markup.ts';
import { type Author, logAuditEvent } from '../../../frame/server/audit.ts';
import { sendCompanyMail } from '../../../frame/server/company-mail.ts';
import { query, withOwnConnection } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { PreviewedDonor, SentStatements } from '../../common/contribution-statements.ts';
import { getContributionStatementData, type StatementData } from './statement-data.ts';
import { renderContributionStatementPdf } from './statement-pdf.ts';
import { previewStatements } from './statement-preview.ts';

/** So many mails are on their way at once. */
const atOnce = 4;

/**
 * Takes a lock for this company and year, then hands over to sendAll. The lock belongs to the
 * database session, so it must be taken and given back on the same client; that is why a
 * connection of its own is held for the whole run while sendAll makes its queries elsewhere.
 * Another year, or another company, has another key and isn't held up.
 */
export function sendStatements(author: Author, year: number): Promise<SentStatements> {
  const { companyId } = author;
  // Two runs at once would send everybody two statements. The lock ends with the connection, whatever becomes of this server.
  return withOwnConnection(async (client) => {
    // The company seeds the hash and the year is part of the hashed text. Both statements below
    // share these parameters, since an unlock with any other key would leave the lock held.
    const lock = [companyId, year];
    const { rows } = await client.query<{ is_mine: boolean }>(
      "SELECT pg_try_advisory_lock(hashtextextended('contribution statements ' || $2::text, $1)) AS is_mine",
      lock,
    );
    // The try variant answers at once instead of waiting, so a second run is refused with 409
    // rather than queued behind the first.
    if (!rows[0]!.is_mine) throw new Refusal(409, `The statements for ${year} are being sent already.`);
    try {
      return await sendAll(author, year);
    } finally {
      await client.query(
        "SELECT pg_advisory_unlock(hashtextextended('contribution statements ' || $2::text, $1))",
        lock,
      );
    }
  });
}

/**
 * Splits the donors who still lack a statement into those to print for and those to mail, then
 * mails with a few workers in parallel. Donors to be printed for are only reported: no run is
 * noted for them, so they turn up again the next time.
 */
async function sendAll(author: Author, year: number): Promise<SentStatements> {
  const { donors } = await previewStatements(author.companyId, year);
  // Only successful runs count as already sent, so a donor whose mail failed is tried again.
  // Donors set to 'none' appear in neither list.
  const waiting = donors.filter((donor) => donor.already_sent === 0 && donor.statement_delivery !== 'none');
  const needs_printing = waiting.flatMap((donor) => {
    const reason = reasonToPrint(donor);
    return reason ? [{ donor_name: donor.donor_name, reason }] : [];
  });
  const mailed = waiting.filter((donor) => !reasonToPrint(donor));
  const failed: SentStatements['failed'] = [];
  // The workers empty this copy; mailed has to stay whole because the count of sent mails is taken
  // from its length.
  const queue = [...mailed];
  // Shared by the workers. Once one of them learns that no mail can leave, the donors still in the
  // queue are marked as failed with the same error, without building a PDF for each.
  let noServer: string | null = null;
  const work = async () => {
    // Taking a donor off the queue happens without an await in between, so two workers can't get
    // the same one. An empty queue gives undefined, which ends the worker.
    for (let donor = queue.shift(); donor; donor = queue.shift()) {
      const { donor_name } = donor;
      const outcome = noServer ? { error: noServer, isFinal: true } : await sendOne(author, donor, year);
      if (outcome?.isFinal) noServer = outcome.error;
      if (outcome) failed.push({ donor_name, error: outcome.error });
    }
  };
  await Promise.all(Array.from({ length: atOnce }, work));
  // Each mailed donor adds at most one failure, so the difference is what was sent: with 2 mailed
  // and 2 failed it is 0.
  const sent_count = mailed.length - failed.length;
  const summary = `Contribution statements for ${year}: ${sent_count} sent, ${failed.length} failed`;
  await logAuditEvent(author.companyId, author.actor.id, 'contribution_statement', null, 'send', { summary });
  return {
    sent_count,
    print_count: needs_printing.length,
    failed_count: failed.length,
    needs_printing,
    failed: failed.sort((a, b) => a.donor_name.localeCompare(b.donor_name)),
  };
}

/**
 * The wish for paper is looked at first, so a donor who wants print and has no address gets the
 * first reason. Null means that the statement can go by mail, which is what lets sendOne rely on
 * an email being there.
 */
function reasonToPrint({ statement_delivery, email }: PreviewedDonor): string | null {
  if (statement_delivery !== 'email') return 'prefers a printed statement';
  return email ? null : 'no email address';
}

interface Failure {
  error: string;
  /** Nobody else's would leave either. */
  isFinal: boolean;
}

/** Null once the mail server has taken it. */
async function sendOne(author: Author, donor: PreviewedDonor, year: number): Promise<Failure | null> {
  const { companyId } = author;
  try {
    const data = await getContributionStatementData(companyId, donor.donor_id, year);
    const result = await sendCompanyMail(companyId, {
      to: donor.email!,
      ...writtenTo(data),
      attachments: [
        {
          filename: statementFileName(data),
          content: await renderContributionStatementPdf(data),
          contentType: 'application/pdf',
        },
      ],
    });
    // Returns before noteRun, so a missing mail server leaves no row in the history for any donor.
    if (!result.sent && result.cause === 'noMethod')
      return { error: `${result.reason}. Set up your mail server in the company's e-mail settings.`, isFinal: true };
    // A row with status 'sent' is what keeps the donor out of the next run. A failure is noted
    // with its reason but doesn't keep anyone out.
    await noteRun(author, donor, year, result.sent ? null : result.reason);
    return result.sent ? null : { error: result.reason, isFinal: false };
  } catch (error) {
    // An error while reading, drawing or mailing concerns this donor alone. If it were thrown on,
    // Promise.all in sendAll would reject and the summary of the whole run would be lost.
    console.error(`Contribution statement of donor ${donor.donor_id} failed:`, error);
    return { error: (error as Error).message, isFinal: false };
  }
}

function writtenTo({ org, donor, year }: StatementData) {
  const text = [
    `Dear ${donor.salutation || donor.donor_name},`,
    `Attached is your contribution statement for ${year}. Please keep it for your tax records.`,
    `Thank you for your generosity.\n${org.statement_signer_name || org.name}`,
  ];
  // Text and HTML are made from the same paragraphs, so the two versions of the mail can't drift
  // apart.
  return {
    subject: `Your ${year} contribution statement from ${org.name}`,
    text: text.join('\n\n'),
    html: markup`${text.map((paragraph) => markup`<p>${paragraph}</p>`)}`.text,
  };
}

/** 'contribution-statement-2026-A-B-Inc-.pdf' */
export const statementFileName = ({ donor, year }: Pick<StatementData, 'donor' | 'year'>): string =>
  `contribution-statement-${year}-${donor.donor_name.replace(/[^A-Za-z0-9]+/g, '-')}.pdf`;

/**
 * Status follows from error: null is 'sent', anything else 'failed'. The amount is the preview's
 * sum of money gifts, read when the run began, with gifts of goods left out.
 */
async function noteRun(
  { companyId, userId }: Author,
  { donor_id, email, total_cash }: PreviewedDonor,
  year: number,
  error: string | null,
): Promise<void> {
  await query(
    `INSERT INTO contribution_statement_runs
       (company_id, donor_id, tax_year, status, sent_to, total_amount, error, created_by)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8)`,
    [companyId, donor_id, year, error === null ? 'sent' : 'failed', email, total_cash, error, userId],
  );
}

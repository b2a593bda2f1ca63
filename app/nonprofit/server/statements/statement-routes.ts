/*
 * Serves the preview, the history and a single donor's PDF as reads, and the sending as a POST.
 * Each handler turns the raw query, path or body into checked values and passes them on with the
 * company of the call, so that the functions behind it stay within that company. A missing or
 * unreadable year means last year for the preview and the PDF, all years for the history, and a
 * refusal for sending.
 */
import { readCents } from '../../../frame/common/body-columns.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerPdf } from '../../../frame/server/downloads.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type Call, type Route, readId } from '../../../frame/server/routes.ts';
import { readYear } from '../years.ts';
import { getContributionStatementData } from './statement-data.ts';
import { sendStatements, statementFileName } from './statement-mails.ts';
import { renderContributionStatementPdf } from './statement-pdf.ts';
import { previewStatements, readStatementRuns } from './statement-preview.ts';

/** Statements are written for the year that is over. */
const taxYearOf = ({ query }: Call): number => readYear(query.year) ?? Number(todayLocal().slice(0, 4)) - 1;

const path = '/api/contribution-statements';

export const statementRoutes: Route[] = [
  {
    method: 'GET',
    path: `${path}/preview`,
    failure: 'Failed to build contribution statement preview',
    // Without a least amount the limit is 0 cents.
    handle: (call) => previewStatements(call.companyId, taxYearOf(call), readCents(call.query.min_amount) ?? 0),
  },
  {
    method: 'GET',
    path: `${path}/history`,
    failure: 'Failed to load statement history',
    handle: async ({ companyId, query }) => ({ runs: await readStatementRuns(companyId, readYear(query.year)) }),
  },
  {
    method: 'GET',
    path: `${path}/:donorId/statement.pdf`,
    handle: async (call) => {
      const donorId = readId(call.params.donorId);
      // Stops an id such as 'x' before it reaches the database. A well-formed id from another
      // company gets past here and is answered with 404 by the data function.
      if (donorId === null) throw badRequest('Invalid donor id');
      const data = await getContributionStatementData(call.companyId, donorId, taxYearOf(call));
      // Drawn anew on each request. This path doesn't call noteRun, so a downloaded statement
      // doesn't count as sent.
      return answerPdf(call, statementFileName(data), await renderContributionStatementPdf(data));
    },
  },
  {
    method: 'POST',
    path: `${path}/send`,
    failure: 'Failed to send statements',
    handle: (call) => {
      const year = readYear(call.body.year);
      // Mails can't be called back, so the year has to be named here instead of falling back to
      // last year.
      if (year === null) throw badRequest('Choose the year of the statements');
      return sendStatements(authorOf(call), year);
    },
  },
];

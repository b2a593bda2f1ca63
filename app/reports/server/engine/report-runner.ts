// Runs reports from within the server, as board packs and scheduled mails do, within the company of a call that was
// admitted already.
import { Refusal } from '../../../frame/server/refusal.ts';
import { Answer } from '../../../frame/server/routes.ts';
import type { ReportCall } from './report-scope.ts';

type ReportHandler = (call: ReportCall) => unknown;

/**
 * Answers what the handler does for the same call with this query. Pass a call with an empty body where only the query may
 * choose filters. A refusal is thrown with its status as `statusCode`.
 */
export async function runReportHandlerInternally<Result = any>(
  handler: ReportHandler,
  call: ReportCall,
  query: Record<string, string | undefined>,
): Promise<Result> {
  const { companyId, body } = call;
  try {
    const answer = await handler({ companyId, query, body });
    if (!(answer instanceof Answer)) return (answer ?? null) as Result;
    if (answer.status < 400) return answer.body as Result;
    throw new Refusal(answer.status, (answer.body as { error?: string } | null)?.error ?? '');
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const sentence = error.message || `Report failed (HTTP ${error.status})`;
    throw Object.assign(new Error(sentence, { cause: error }), { statusCode: error.status });
  }
}

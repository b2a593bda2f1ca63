// The reports by their paths. The server runs them itself, too, as for board packs and scheduled mails, within the company of
// a call that was admitted already.
import { Refusal } from '../../../frame/server/refusal.ts';
import { Answer, type Route } from '../../../frame/server/routes.ts';
import type { ReportCall } from './report-scope.ts';

type ReportHandler = (call: ReportCall) => unknown;

const base = '/api/reports/';
const handlers = new Map<string, ReportHandler>();

/**
 * Routes for reports of any area, by the last part of their paths. With POST they take what they are about in their body, and
 * change nothing either. `findReportHandler` knows them from then on, and asks for no role: reports that only some members
 * may read are ordinary routes.
 */
export function registerReports(
  reports: Readonly<Record<string, ReportHandler>>,
  method: 'GET' | 'POST' = 'GET',
): Route[] {
  return Object.entries(reports).map(([name, handle]) => {
    handlers.set(base + name, handle);
    return { method, path: base + name, writes: 'viewersToo', handle };
  });
}

/** The handler of a report's path, for `runReportHandlerInternally`. */
export function findReportHandler(path: string): ReportHandler {
  const handler = handlers.get(path);
  if (!handler) throw new Error(`Report route ${path} is not registered`);
  return handler;
}

/**
 * Answers what the handler does for the same call with this query. Pass a call with an empty body where only the query may
 * choose filters. A refusal is thrown with its status as `statusCode`.
 */
export async function runReportHandlerInternally<Result = any>(
  handler: ReportHandler,
  call: ReportCall,
  query: Record<string, string | undefined>,
): Promise<Result> {
  const { companyId, userRole, body } = call;
  try {
    const answer = await handler({ companyId, userRole, query, body });
    if (!(answer instanceof Answer)) return (answer ?? null) as Result;
    if (answer.status < 400) return answer.body as Result;
    throw new Refusal(answer.status, (answer.body as { error?: string } | null)?.error ?? '');
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const sentence = error.message || `Report failed (HTTP ${error.status})`;
    throw Object.assign(new Error(sentence, { cause: error }), { statusCode: error.status });
  }
}

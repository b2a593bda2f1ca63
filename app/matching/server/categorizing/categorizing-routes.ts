/*
 * Binds four POST addresses to the work the language model does on waiting bank lines: proposing
 * accounts, learning from corrections, cleaning descriptions and matching documents. Each handler
 * passes the caller's company on, so that the work stays within its books, and wraps the result
 * for the page. Two of them also take a selection of lines from the body.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { readLineIds } from '../accepting/line-ids.ts';
import { categorizeLines } from './categorizer.ts';
import { cleanDescriptions } from './descriptions.ts';
import { matchByModel } from './enhanced-matching.ts';
import { learnFrom } from './feedback.ts';

/** The lines that are selected on the screen, if any. */
function selectedIds(body: unknown): number[] | undefined {
  const { transaction_ids: ids } = fieldsOf(body);
  // A missing or null list means "no selection", which the work treats differently from a list of
  // ids.
  return ids == null ? undefined : readLineIds(ids);
}

export const categorizingRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/transaction-matching/categorize-ai',
    failure: 'AI categorization failed',
    handle: ({ companyId, body }) => categorizeLines(companyId, selectedIds(body)),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/ai-feedback',
    failure: 'Failed to record feedback',
    handle: async ({ companyId, body }) => {
      const pattern = await learnFrom(companyId, body);
      // Still a success: the line was found, but its text holds nothing to remember, so nothing
      // was stored.
      if (pattern === null) return { success: true, message: 'No pattern to learn from' };
      return { success: true, pattern, message: 'Feedback recorded — AI will learn from this' };
    },
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/ai-clean-descriptions',
    failure: 'Description cleaning failed',
    handle: async ({ companyId, body }) => ({ cleaned: await cleanDescriptions(companyId, selectedIds(body)) }),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/ai-enhanced-match',
    failure: 'AI matching failed',
    handle: async ({ companyId }) => ({ matched: await matchByModel(companyId) }),
  },
];

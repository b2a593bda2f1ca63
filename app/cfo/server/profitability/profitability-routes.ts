/*
 * Answers two GET requests of the CFO center: the income statement broken down by the members of a
 * dimension, and the entries behind a member's figures.
 */
import { forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { readMemberEntries } from './member-entries.ts';
import { SHARED_METHOD } from './methods.ts';
import { readProfitability } from './profitability.ts';

export const profitabilityRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/cfo/profitability',
    failure: 'Failed to calculate profitability',
    handle: async ({ companyId, query }) => {
      const result = await readProfitability(companyId, query);
      const { ties, differences } = result.tie_out;
      // A mismatch doesn't stop the answer: it goes out with its tie_out, and the log gets the
      // differences.
      if (!ties) console.warn(`Profitability of company ${companyId} differs from the income statement:`, differences);
      return { success: true, ...result, method_shared: SHARED_METHOD };
    },
  },
  {
    method: 'GET',
    path: '/api/cfo/profitability/lines',
    failure: 'Failed to read the entries',
    handle: readMemberEntries,
  },
]);

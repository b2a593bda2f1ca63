/*
 * Answers which account subtypes a reporting standard offers, narrowed to one account type if the
 * query names one; an unknown standard or type gets an empty list instead of an error.
 */
import type { Route } from '../../frame/server/routes.ts';
import { ACCOUNT_SUBTYPES_BY_STANDARD } from '../common/account-subtypes.ts';

export const accountSubtypeRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/account-subtypes',
    handle: ({ query }) => answerSubtypes((query.standard || 'gaap').toLowerCase(), query.account_type || null),
  },
];

function answerSubtypes(standard: string, type: string | null) {
  // Own keys only, so that a query such as "constructor" doesn't find an inherited member.
  const known = Object.hasOwn(ACCOUNT_SUBTYPES_BY_STANDARD, standard) && ACCOUNT_SUBTYPES_BY_STANDARD[standard]!;
  if (!known) return { standard, account_type: type, subtypes: [] };
  if (type === null) return { standard, subtypes: known };
  return { standard, account_type: type, subtypes: Object.hasOwn(known, type) ? known[type] : [] };
}

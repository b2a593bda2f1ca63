// Which routes outside programs reach with an API key, and what each of them asks of the key. The first rule that
// fits decides; whatever no rule names is closed to keys, their own management first of all.

import { comparablePath } from '../../frame/server/access/path-rules.ts';
import { branding } from '../../frame/server/branding.ts';

type Scope = 'read' | 'write';

interface Rule {
  method: string;
  pattern: RegExp;
  scope: Scope;
}

export type AllowListAnswer = { allowed: true } | { allowed: false; status: 403; error: string };

/** For people who write programs against the API. */
export const developerDocumentation = `${branding.company.website}/developers`;

/** Lists of records that programs read, create and change, one record at a time. */
const records = 'customers|vendors|products|invoices|estimates|sales-receipts|bills|time-entries|transactions';

export const API_ALLOWLIST: readonly Rule[] = [
  { method: 'GET', pattern: /^\/api\/companies\/current$/, scope: 'read' },
  { method: 'GET', pattern: new RegExp(`^/api/(${records})(/\\d+)?$`), scope: 'read' },
  { method: 'POST', pattern: new RegExp(`^/api/(${records})$`), scope: 'write' },
  { method: 'PUT', pattern: new RegExp(`^/api/(${records})/\\d+$`), scope: 'write' },
  {
    method: 'GET',
    pattern:
      /^\/api\/(accounts|classes|tracking-locations|tracking-dimensions|tax-codes|payment-terms|projects)(\/\d+)?$/,
    scope: 'read',
  },
  { method: 'GET', pattern: /^\/api\/((bill-payments|payments)(\/\d+)?|customers\/\d+\/payments)$/, scope: 'read' },
  { method: 'POST', pattern: /^\/api\/(customers\/\d+\/payments|bill-payments\/batch)$/, scope: 'write' },
  {
    method: 'GET',
    pattern: /^\/api\/reports\/(trial-balance|balance-sheet|income-statement|general-ledger|ar-aging|ap-aging)$/,
    scope: 'read',
  },
];

/** Decides for one request of a key with these scopes (comma text). */
export function checkAllowlist(method: string, path: string, scopes: string): AllowListAnswer {
  const cleanPath = comparablePath(path || '/');
  const rule = API_ALLOWLIST.find((each) => each.method === method && cleanPath && each.pattern.test(cleanPath));
  if (!rule) {
    return refused(
      `This endpoint is not available to API keys. See ${developerDocumentation} for the supported endpoints.`,
    );
  }
  const granted = readScopes(scopes);
  if (granted.includes(rule.scope) || granted.includes('write')) return { allowed: true };
  return refused(`This API key does not have the '${rule.scope}' scope required for ${method} ${cleanPath}.`);
}

/** The scopes that a comma text names; whatever else it holds is dropped. */
export function readScopes(text: string): Scope[] {
  const names = text.split(',').map((name) => name.trim().toLowerCase());
  return names.filter((name) => name === 'read' || name === 'write');
}

function refused(error: string): AllowListAnswer {
  return { allowed: false, status: 403, error };
}

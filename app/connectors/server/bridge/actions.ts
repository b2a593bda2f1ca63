// What automation tools can ask for, and the route that does it. They reach nothing that an API key doesn't reach by itself.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { comparablePath } from '../../../frame/server/access/path-rules.ts';
import type { Fields } from '../runtime/connector.ts';

interface Action {
  /** Null for the one whose method, path and body come from the command. */
  method: 'GET' | 'POST' | 'PUT' | null;
  path: string | ((payload: Fields) => string);
  /** What of the payload is in the path, and no part of the body. */
  meta?: readonly string[];
}

const record = (list: string, name = 'id') => ({
  path: (payload: Fields) => `/api/${list}/${encodeURIComponent(String(payload[name] ?? ''))}`,
  meta: [name],
});
const payments = record('customers', 'customer_id');

export const ACTIONS: Readonly<Record<string, Action>> = {
  create_customer: { method: 'POST', path: '/api/customers' },
  create_vendor: { method: 'POST', path: '/api/vendors' },
  create_invoice: { method: 'POST', path: '/api/invoices' },
  create_estimate: { method: 'POST', path: '/api/estimates' },
  create_sales_receipt: { method: 'POST', path: '/api/sales-receipts' },
  create_bill: { method: 'POST', path: '/api/bills' },
  create_time_entry: { method: 'POST', path: '/api/time-entries' },
  record_payment: { ...payments, method: 'POST', path: (payload) => `${payments.path(payload)}/payments` },
  find_customer: { method: 'GET', path: '/api/customers' },
  find_vendor: { method: 'GET', path: '/api/vendors' },
  find_invoice: { method: 'GET', path: '/api/invoices' },
  update_customer: { method: 'PUT', ...record('customers') },
  update_invoice: { method: 'PUT', ...record('invoices') },
  api_request: { method: null, path: '' },
};

export interface LocalRequest {
  method: string;
  /** As it is checked and as it is sent; null for what is no path of this server. */
  path: string | null;
  /** Begins with "?", or is empty. */
  search: string;
  body: unknown;
}

export function findAction(name: unknown): Action | null {
  const key = String(name ?? '').toLowerCase();
  return Object.hasOwn(ACTIONS, key) ? ACTIONS[key]! : null;
}

export function requestOf(action: Action, payload: Fields): LocalRequest {
  const isGeneric = action.method === null;
  const method = action.method ?? String(payload.method ?? 'GET').toUpperCase();
  const target = isGeneric
    ? String(payload.path ?? '')
    : typeof action.path === 'string'
      ? action.path
      : action.path(payload);
  const search = new URLSearchParams(/\?([^#]*)/.exec(target)?.[1] ?? '');
  if (method === 'GET')
    for (const [name, value] of Object.entries(fieldsOf(payload.query))) search.append(name, String(value));
  const body = payload.body ?? (isGeneric ? undefined : stripMeta(payload, action.meta));
  return {
    method,
    path: comparablePath(target),
    search: search.size > 0 ? `?${search}` : '',
    body: method === 'GET' ? undefined : body,
  };
}

function stripMeta(payload: Fields, meta: readonly string[] = []): Fields {
  return Object.fromEntries(Object.entries(payload).filter(([name]) => !meta.includes(name)));
}

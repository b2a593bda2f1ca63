// How requests switch records on and off. Only true and false count: a text such as "false" would switch on.
import { badRequest } from './refusal.ts';

/** The flag, or null when the request leaves it alone. */
export function readSwitch(fields: Record<string, unknown>, name: string): boolean | null {
  const value = fields[name] ?? null;
  if (value !== null && typeof value !== 'boolean') throw badRequest(`${name} must be a boolean`);
  return value;
}

/** The body with which lists switch many of their records at once. */
export function readStatusChange(body: any): { ids: unknown[]; isActive: boolean } {
  const { ids, isActive } = body;
  if (!Array.isArray(ids) || ids.length === 0) throw badRequest('ids must be a non-empty array');
  if (typeof isActive !== 'boolean') throw badRequest('isActive must be a boolean');
  return { ids, isActive };
}

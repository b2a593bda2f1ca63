import { badRequest } from '../../frame/server/refusal.ts';

/** The body with which lists switch many of their records on or off. */
export function readStatusChange(body: any): { ids: unknown[]; isActive: boolean } {
  const { ids, isActive } = body;
  if (!Array.isArray(ids) || ids.length === 0) throw badRequest('ids must be a non-empty array');
  if (typeof isActive !== 'boolean') throw badRequest('isActive must be a boolean');
  return { ids, isActive };
}

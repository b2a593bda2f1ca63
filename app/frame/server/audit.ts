// The audit log: who changed what in a company's books, with a sentence for people.
import { AsyncLocalStorage } from 'node:async_hooks';
import { query, type Transaction } from './database.ts';
import type { SignedInCall } from './routes.ts';

/** `summary` is the sentence that the audit screen shows; `from` and `to` hold the values of a one-value change. */
export type AuditChanges = Record<string, unknown>;

/** Who changes something, as the audit log keeps it. */
export interface Actor {
  id: number;
  ip: string;
  /**
   * What the user has agreed to, of the consequences that the page asks about: what else there is refuses the change, so
   * that it can ask. Absent from callers that ask nobody.
   */
  agreed?: readonly string[];
}

export function actorOf({ user, ip, query }: SignedInCall): Actor {
  return { id: user.id, ip, ...(query.agreed !== undefined && { agreed: query.agreed.split(',') }) };
}

const actors = new AsyncLocalStorage<Actor>();

/** Does the work in somebody's name: whatever it leads to, however deep, can tell who asked for it. */
export function actAs<T>(actor: Actor, work: () => T): T {
  return actors.run(actor, work);
}

/** Whose request this is; null in background work. For consequences of a change: what is asked for gets its actor. */
export function currentActor(): Actor | null {
  return actors.getStore() ?? null;
}

/** Records a change of the transaction once it is committed. */
export function auditAfterCommit(
  client: Transaction,
  companyId: number,
  actor: Actor,
  entityType: string,
  entityId: number,
  action: string,
  summary: string,
  details: AuditChanges = {},
): void {
  const changes = { summary, ...details };
  client.afterCommit(() => logAuditEvent(companyId, actor.id, entityType, entityId, action, changes, actor.ip));
}

/**
 * Records a change after it was committed, on a connection of its own. Never rejects: what the user did has
 * happened, whether or not it could be recorded.
 */
export async function logAuditEvent(
  companyId: number,
  userId: number | null | undefined,
  entityType: string,
  entityId: number | null | undefined,
  action: string,
  changes?: AuditChanges | null,
  ipAddress?: string | null,
): Promise<void> {
  // A remote accountant works under -1, which is nobody's row in `users`.
  const localUserId = Number.isInteger(userId) && Number(userId) > 0 ? userId : null;
  const changesJson = changes ? JSON.stringify(changes) : null;
  try {
    await query(
      `INSERT INTO accounting_audit_log (company_id, user_id, entity_type, entity_id, action, changes, ip_address)
       VALUES ($1, $2, $3, $4, $5, $6, $7)`,
      [companyId, localUserId, entityType, entityId ?? null, action, changesJson, ipAddress || null],
    );
  } catch (error) {
    console.error('Error logging audit event:', error);
  }
}

// The audit log: who changed what in a company's books, with a sentence for people.
import { query, type Transaction } from './database.ts';
import type { SignedInCall } from './routes.ts';

/** `summary` is the sentence that the audit screen shows; `from` and `to` hold the values of a one-value change. */
export type AuditChanges = Record<string, unknown>;

/** Who changes something, as the audit log keeps it. */
export interface Actor {
  id: number;
  ip: string;
}

export function actorOf(call: SignedInCall): Actor {
  return { id: call.user.id, ip: call.ip };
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
): void {
  client.afterCommit(() => logAuditEvent(companyId, actor.id, entityType, entityId, action, { summary }, actor.ip));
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

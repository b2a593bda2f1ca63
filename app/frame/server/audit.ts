// The audit log: who changed what in a company's books, with a sentence for people.
import { AsyncLocalStorage } from 'node:async_hooks';
import { database, type EndStep, type Runner, type Transaction } from './database.ts';
import type { CompanyCall, SignedInCall } from './routes.ts';

/** `summary` is the sentence that the audit screen shows; `from` and `to` hold the values of a one-value change. */
export type AuditChanges = Record<string, unknown>;

/** Who changes something, as the audit log keeps it. */
export interface Actor {
  id: number;
  ip: string;
  /** Who it is, where the id doesn't tell: a remote accountant has no row among the users. */
  label?: string;
  /**
   * What the user has agreed to, of the consequences that the page asks about: what else there is refuses the change, so
   * that it can ask. Absent from callers that ask nobody.
   */
  agreed?: readonly string[];
}

export function actorOf({ user, ip, query }: SignedInCall): Actor {
  return {
    id: user.id,
    ip,
    ...(user.label && { label: user.label }),
    ...(query.agreed !== undefined && { agreed: query.agreed.split(',') }),
  };
}

/** Who does something in a company: what operations that write are told of their caller. */
export interface Author {
  companyId: number;
  /** For columns that refer to users: null for a remote accountant and for jobs. */
  userId: number | null;
  actor: Actor;
}

export function authorOf(call: CompanyCall): Author {
  return { companyId: call.companyId, userId: call.localUserId, actor: actorOf(call) };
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

/**
 * Records a change with the commit of its transaction: whatever ends the server or the database then, there is no change
 * without its record. A change of one value, `from` and `to`, needs no summary.
 */
export function auditChange(
  client: Transaction,
  companyId: number,
  actor: Actor,
  entityType: string,
  entityId: number,
  action: string,
  summary: string | null,
  details: AuditChanges = {},
): void {
  const { id, ip, label } = actor;
  const changes = signed({ ...(summary !== null && { summary }), ...details }, label);
  client.atEnd(auditing).push(recordOf(companyId, id, entityType, entityId, action, changes, ip));
}

/**
 * Records what happened outside of a transaction, on a connection of its own. Never rejects: what the user did has
 * happened, whether or not it could be recorded.
 */
export async function logAuditEvent(...event: Parameters<typeof recordOf>): Promise<void> {
  try {
    const record = recordOf(...event);
    await storeRecords(database, [{ ...record, changes: signed(record.changes) }]);
  } catch (error) {
    console.error('Error logging audit event:', error);
  }
}

/** Within the request of somebody who is no user here, every change says whose it is. What an area says of them stays. */
function signed(changes: AuditChanges | null, label = currentActor()?.label): AuditChanges | null {
  return label ? { actor: { label }, ...changes } : changes;
}

const readersOfKinds = new Map<string, (role: string) => boolean>();

/** For records that not every member may know of: the log shows their changes to these roles alone. */
export function limitAuditReaders(entityType: string, isFor: (role: string) => boolean): void {
  readersOfKinds.set(entityType, isFor);
}

/** The kinds of records whose changes somebody with this role doesn't get. */
export function hiddenAuditKinds(role: string): string[] {
  return [...readersOfKinds].filter(([, isFor]) => !isFor(role)).map(([entityType]) => entityType);
}

interface AuditRecord {
  company_id: number;
  user_id: number | null;
  entity_type: string;
  entity_id: number | null;
  action: string;
  changes: AuditChanges | null;
  ip_address: string | null;
}

function recordOf(
  companyId: number,
  userId: number | null | undefined,
  entityType: string,
  entityId: number | null | undefined,
  action: string,
  changes?: AuditChanges | null,
  ipAddress?: string | null,
): AuditRecord {
  return {
    company_id: companyId,
    // A remote accountant works under -1, which is nobody's row in `users`.
    user_id: Number.isInteger(userId) && Number(userId) > 0 ? Number(userId) : null,
    entity_type: entityType,
    entity_id: entityId ?? null,
    action,
    changes: changes ?? null,
    ip_address: ipAddress || null,
  };
}

/**
 * Before the journal's end, so that the rows which all postings share are held no longer for it. The moment is that of
 * writing: by the beginnings of their transactions, two changes of one record could be listed the wrong way round.
 */
const auditing: EndStep<AuditRecord[]> = {
  order: 50,
  create: () => [],
  copy: (records) => [...records],
  apply: storeRecords,
};

async function storeRecords(client: Runner, records: readonly AuditRecord[]): Promise<void> {
  await client.query(
    `INSERT INTO accounting_audit_log
       (company_id, user_id, entity_type, entity_id, action, changes, ip_address, created_at)
     SELECT company_id, user_id, entity_type, entity_id, action, changes, ip_address, clock_timestamp()
     FROM json_to_recordset($1) AS record (company_id integer, user_id integer, entity_type text, entity_id integer,
       action text, changes jsonb, ip_address text)`,
    [JSON.stringify(records)],
  );
}

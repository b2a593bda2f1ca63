// What customers and vendors have in common: how they are stored, put aside and deleted.
import { textOrNull } from '../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../frame/server/audit.ts';
import { refuseDuplicate, refuseInUse } from '../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../frame/server/database.ts';
import type { Paging } from '../../frame/server/paging.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { answerOnce, type KeyedRequest } from '../../frame/server/request-keys.ts';
import { readId } from '../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, isChanged, updateRow } from '../../frame/server/rows.ts';
import { emitWebhook } from '../../frame/server/webhooks.ts';
import { invalidateReportCache } from '../../ledger/server/journal/balances.ts';
import type { PartyKind } from '../common/party-kinds.ts';
import { changePrimaryContact } from './contacts.ts';
import { maskTaxNumber } from './tax-numbers.ts';

export interface PartyRow {
  id: number;
  company_id: number;
  email: string | null;
  phone: string | null;
  is_active: boolean;
  [column: string]: unknown;
}

export async function findParty(client: Runner, kind: PartyKind, companyId: number, id: number): Promise<PartyRow> {
  const { rows } = await client.query<PartyRow>(`SELECT * FROM ${kind.table} WHERE id = $1 AND company_id = $2`, [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound(`${kind.word} not found`);
  return maskTaxNumber(rows[0]);
}

export interface PartyFilter {
  includeInactive: boolean;
  /** Found in the names, the e-mail and the phone, in any letter case; empty for all. */
  search: string;
}

/** The condition of a list, whose first parameters are the company, `includeInactive` and `search`. */
export function partyFilterSql({ table, nameColumn }: PartyKind): string {
  const searched = ['company_name', nameColumn, 'email', 'phone'].map((column) => `${table}.${column}`);
  return `${table}.company_id = $1 AND (${table}.is_active OR $2)
    AND ($3 = '' OR strpos(lower(concat_ws(E'\\n', ${searched.join(', ')})), lower($3)) > 0)`;
}

/** The values of LIMIT and OFFSET; without paging the whole list. */
export function rangeOf(paging: Paging | null): [limit: number | null, offset: number] {
  return paging ? [paging.pageSize, (paging.page - 1) * paging.pageSize] : [null, 0];
}

/** Creates a party, or with its id changes one. */
export function saveParty(
  kind: PartyKind,
  companyId: number,
  id: number | null,
  columns: Columns,
  actor: Actor,
  request: KeyedRequest,
): Promise<{ id: number }> {
  const { table, entityType, word } = kind;
  return refuseDuplicate(badRequest(`A ${entityType} with this name already exists`), () =>
    transaction((client) =>
      answerOnce(client, request, async () => {
        const stored = id
          ? await holdRecord<PartyRow & { updated_at: Date | null }>(
              client,
              table,
              companyId,
              id,
              undefined,
              `${word} not found`,
            )
          : null;
        const party = stored
          ? (await updateRow<PartyRow>(client, table, companyId, stored.id, columns))!
          : await insertRow<PartyRow>(client, table, companyId, columns);
        if (stored) await changePrimaryContact(client, kind, party.id, changedAddress(stored, party));
        if (!stored || isChanged(stored, party))
          await noteSavedParty(client, kind, party, id ? 'update' : 'create', actor);
        return { id: party.id };
      }),
    ),
  );
}

function changedAddress(before: PartyRow, after: PartyRow) {
  return {
    ...(before.email !== after.email && { email: after.email }),
    ...(before.phone !== after.phone && { phone: after.phone }),
  };
}

async function noteSavedParty(
  client: Transaction,
  kind: PartyKind,
  party: PartyRow,
  action: 'create' | 'update',
  actor: Actor,
): Promise<void> {
  const { nameColumn, entityType, word } = kind;
  await invalidateReportCache(party.company_id, client);
  const summary = `${word} ${action}d: ${party[nameColumn]}`;
  auditChange(client, party.company_id, actor, entityType, party.id, action, summary);
  client.afterCommit(() => announceParty(kind, party, `${action}d`));
}

/**
 * Creates a party under the first of these names that is free, for programs that nobody can ask for another one. Null when all
 * are taken. Nothing fails on the way, so that the caller's transaction goes on.
 */
export async function createUnderFreeName(
  client: Transaction,
  kind: PartyKind,
  companyId: number,
  names: readonly string[],
  columns: Columns,
  actor: Actor,
): Promise<number | null> {
  const given = Object.keys(columns);
  for (const name of names) {
    const { rows } = await client.query<PartyRow>(
      `INSERT INTO ${kind.table} (${['company_id', kind.nameColumn, ...given].join(', ')})
       VALUES ($1, $2${given.map((_, index) => `, $${index + 3}`).join('')})
       ON CONFLICT (company_id, ${kind.nameColumn}) DO NOTHING RETURNING *`,
      [companyId, name, ...Object.values(columns)],
    );
    if (!rows[0]) continue;
    await noteSavedParty(client, kind, rows[0], 'create', actor);
    return rows[0].id;
  }
  return null;
}

/** Tells other programs of a stored party. Called when it is committed. */
export function announceParty(
  { entityType, nameColumn }: PartyKind,
  party: PartyRow,
  what: 'created' | 'updated',
): void {
  const { id, email, phone, [nameColumn]: name } = party;
  emitWebhook(party.company_id, `${entityType}.${what}`, { id, [nameColumn]: name, email, phone });
}

/** Deletes a party with its contacts and custom fields, unless a document or journal entry names it. */
export async function deleteParty(kind: PartyKind, companyId: number, id: number, actor: Actor): Promise<string> {
  const { entityType, documents } = kind;
  const inUse = badRequest(
    `Cannot delete ${entityType} with existing ${documents} or transactions. ` +
      `Please delete those records first or mark ${entityType} as inactive.`,
  );
  return refuseInUse(inUse, () =>
    transaction(async (client) => {
      // Entries that are being saved hold their parties: this waits for them before it looks for entries.
      await client.query(`SELECT FROM ${kind.table} WHERE id = $1 AND company_id = $2 FOR UPDATE`, [id, companyId]);
      const name = String((await findParty(client, kind, companyId, id))[kind.nameColumn]);
      const { rows } = await client.query<{ is_named: boolean }>(
        `SELECT EXISTS (SELECT FROM transactions WHERE entity_id = $1 AND entity_type = $2 AND company_id = $3)
             OR EXISTS (SELECT FROM transaction_entries WHERE entity_id = $1 AND entity_type = $2 AND company_id = $3)
           AS is_named`,
        [id, entityType, companyId],
      );
      if (rows[0]!.is_named) throw inUse;
      await client.query(`DELETE FROM ${kind.table} WHERE id = $1`, [id]);
      await client.query(
        'DELETE FROM custom_field_values WHERE company_id = $1 AND entity_type = $2 AND entity_id = $3',
        [companyId, entityType, id],
      );
      auditChange(client, companyId, actor, entityType, id, 'delete', `${kind.word} deleted: ${name}`);
      return name;
    }),
  );
}

/** Sets the flag of the listed parties of the company. Answers those that there are. */
export async function setPartiesActive(
  client: Runner,
  kind: PartyKind,
  companyId: number,
  ids: readonly unknown[],
  isActive: boolean,
): Promise<PartyRow[]> {
  const { rows } = await client.query<PartyRow>(
    `UPDATE ${kind.table} SET is_active = $3 WHERE company_id = $1 AND id = ANY($2) RETURNING *`,
    [companyId, ids.map(readId).filter((id) => id !== null), isActive],
  );
  for (const party of rows) announceParty(kind, party, 'updated');
  return rows;
}

/** The address and contact columns, which both kinds of party store alike: what is absent or empty becomes null. */
export function contactColumns(fields: Record<string, unknown>): Columns {
  return {
    email: textOrNull(fields.email),
    phone: textOrNull(fields.phone),
    address: textOrNull(fields.address),
    city: textOrNull(fields.city),
    state: textOrNull(fields.state),
    zip: textOrNull(fields.zipCode),
    country: textOrNull(fields.country),
    notes: textOrNull(fields.notes),
  };
}

/**
 * The fields of a request under their camelCase names: screens send `customerName`, programs that write back what
 * they read send `customer_name`.
 */
export function camelCased(body: object): Record<string, unknown> {
  const fields = Object.entries(body).map(([name, value]) => [
    name === 'zip' ? 'zipCode' : name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase()),
    value,
  ]);
  return Object.fromEntries(fields);
}

/** The active customers and vendors in one list by name; of two with the same name the customer comes first. */
export async function readEntities(
  client: Runner,
  companyId: number,
): Promise<{ id: number; name: string; type: PartyKind['entityType'] }[]> {
  const { rows } = await client.query(
    `SELECT id, customer_name AS name, 'customer' AS type FROM customers WHERE company_id = $1 AND is_active
     UNION ALL
     SELECT id, vendor_name, 'vendor' FROM vendors WHERE company_id = $1 AND is_active`,
    [companyId],
  );
  const { compare } = new Intl.Collator('en');
  return rows.sort((a, b) => compare(a.name, b.name) || compare(a.type, b.type));
}

/**
 * All customers or vendors with what their records hold, but without sums: what forms choose from. The database writes
 * the JSON, in which empty fields are left out; twenty thousand rows would keep the server busy for a second otherwise.
 */
export async function writeBriefParties(
  client: Runner,
  companyId: number,
  { table, nameColumn }: PartyKind,
  includeInactive: boolean,
): Promise<string> {
  // Taxpayer numbers stay here: nobody chooses a vendor by them. An aggregate of JSON that sorts takes three times as long.
  const record = table === 'vendors' ? "to_json(to_jsonb(party) - 'tax_id')" : 'row_to_json(party)';
  const { rows } = await client.query<{ parties: string }>(
    `SELECT '[' || COALESCE(string_agg(json_strip_nulls(${record})::text, ','), '') || ']' AS parties
     FROM (SELECT * FROM ${table} WHERE company_id = $1 AND (is_active OR $2) ORDER BY ${nameColumn}) party`,
    [companyId, includeInactive],
  );
  return rows[0]!.parties;
}

// The people to write to at a customer or vendor. One of them is the primary contact, whose e-mail and phone the party's
// own record repeats for everything that reads only that.
import { fieldsOf, isEmptyField, textOrNull } from '../../frame/common/field-rules.ts';
import { type Runner, type Transaction, transaction } from '../../frame/server/database.ts';
import { notFound } from '../../frame/server/refusal.ts';
import { saveOnce } from '../../frame/server/request-keys.ts';
import { customerKind, type PartyKind, vendorKind } from '../common/party-kinds.ts';

export interface ContactKind {
  party: PartyKind;
  table: 'customer_contacts' | 'vendor_contacts';
  partyColumn: 'customer_id' | 'vendor_id';
  /** Which documents go to the contact. */
  deliveries: string[];
}

export interface ContactRow {
  id: number;
  email: string | null;
  phone: string | null;
  is_primary: boolean;
  [column: string]: unknown;
}

export const customerContacts: ContactKind = {
  party: customerKind,
  table: 'customer_contacts',
  partyColumn: 'customer_id',
  deliveries: ['receives_invoices', 'receives_statements', 'receives_estimates'],
};

export const vendorContacts: ContactKind = {
  party: vendorKind,
  table: 'vendor_contacts',
  partyColumn: 'vendor_id',
  deliveries: ['receives_invoices', 'receives_statements'],
};

export async function readContacts(
  client: Runner,
  kind: ContactKind,
  companyId: number,
  partyId: number,
): Promise<ContactRow[]> {
  const { rows } = await client.query<ContactRow>(
    `SELECT * FROM ${kind.table} WHERE ${kind.partyColumn} = $1 AND company_id = $2
     ORDER BY is_primary DESC, sort_order, id`,
    [partyId, companyId],
  );
  return rows;
}

/**
 * The first contact of a party is its primary one, whatever is sent. An address that the party had before is that first
 * contact, so that its documents still go there.
 */
export function createContact(
  kind: ContactKind,
  companyId: number,
  partyId: number,
  body: unknown,
): Promise<ContactRow> {
  const fields = fieldsOf(body);
  const create = async (client: Transaction) => {
    if (!(await holdParty(client, kind, companyId, partyId))) throw notFound(`${kind.party.word} not found`);
    await keepFormerAddress(client, kind, companyId, partyId, textOrNull(fields.email));
    const isPrimary = Boolean(fields.is_primary) || (await readContacts(client, kind, companyId, partyId)).length === 0;
    if (isPrimary) await clearPrimary(client, kind, partyId);
    const flags = kind.deliveries.map((delivery) => fields[delivery] !== false);
    const { rows } = await client.query<ContactRow>(
      `INSERT INTO ${kind.table}
         (company_id, ${kind.partyColumn}, contact_name, email, phone, role, is_primary, sort_order, notes,
          ${kind.deliveries.join(', ')})
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, ${flags.map((_, index) => `$${index + 10}`).join(', ')})
       RETURNING *`,
      [
        companyId,
        partyId,
        textOrNull(fields.contact_name),
        textOrNull(fields.email),
        textOrNull(fields.phone),
        textOrNull(fields.role) ?? 'Billing',
        isPrimary,
        readSortOrder(fields.sort_order),
        textOrNull(fields.notes),
        ...flags,
      ],
    );
    await syncPrimaryContact(client, kind, companyId, partyId);
    return rows[0]!;
  };
  return saveOnce(companyId, { ...fields, party: [kind.table, partyId] }, create);
}

async function keepFormerAddress(
  client: Runner,
  { party, table, partyColumn }: ContactKind,
  companyId: number,
  partyId: number,
  added: string | null,
): Promise<void> {
  await client.query(
    `INSERT INTO ${table} (company_id, ${partyColumn}, email, phone, role, is_primary)
     SELECT company_id, id, email, phone, 'Billing', true FROM ${party.table}
     WHERE id = $1 AND company_id = $2 AND btrim(email) <> '' AND lower(btrim(email)) IS DISTINCT FROM lower($3)
       AND NOT EXISTS (SELECT FROM ${table} WHERE ${partyColumn} = $1)`,
    [partyId, companyId, added],
  );
}

/**
 * Absent fields stay, except e-mail, phone and notes, which are emptied: forms send them always. Answers the contact as
 * it was sent, also when it becomes primary again for want of another one.
 */
export function updateContact(
  kind: ContactKind,
  companyId: number,
  partyId: number,
  contactId: number,
  body: unknown,
): Promise<ContactRow> {
  const fields = fieldsOf(body);
  const flag = (name: string) => (isEmptyField(fields[name]) ? null : Boolean(fields[name]));
  return transaction(async (client) => {
    if (!(await holdParty(client, kind, companyId, partyId))) throw contactNotFound(kind);
    if (flag('is_primary')) await clearPrimary(client, kind, partyId);
    const { rows } = await client.query<ContactRow>(
      `UPDATE ${kind.table}
       SET contact_name = COALESCE($3, contact_name), role = COALESCE($4, role), email = $5, phone = $6,
           is_primary = COALESCE($7, is_primary), sort_order = COALESCE($8, sort_order), notes = $9, updated_at = now(),
           ${kind.deliveries.map((delivery, index) => `${delivery} = COALESCE($${index + 10}, ${delivery})`).join(', ')}
       WHERE id = $1 AND ${kind.partyColumn} = $2
       RETURNING *`,
      [
        contactId,
        partyId,
        fields.contact_name ?? null,
        fields.role ?? null,
        textOrNull(fields.email),
        textOrNull(fields.phone),
        flag('is_primary'),
        fields.sort_order === undefined ? null : readSortOrder(fields.sort_order),
        textOrNull(fields.notes),
        ...kind.deliveries.map(flag),
      ],
    );
    if (!rows[0]) throw contactNotFound(kind);
    await syncPrimaryContact(client, kind, companyId, partyId);
    return rows[0];
  });
}

export async function deleteContact(
  kind: ContactKind,
  companyId: number,
  partyId: number,
  contactId: number,
): Promise<void> {
  await transaction(async (client) => {
    if (!(await holdParty(client, kind, companyId, partyId))) throw contactNotFound(kind);
    const { rowCount } = await client.query(`DELETE FROM ${kind.table} WHERE id = $1 AND ${kind.partyColumn} = $2`, [
      contactId,
      partyId,
    ]);
    if (rowCount === 0) throw contactNotFound(kind);
    await syncPrimaryContact(client, kind, companyId, partyId);
  });
}

/**
 * Keeps exactly one contact of a party primary, the oldest when none is, and repeats its e-mail in the party's record,
 * and its phone when it has one. A party without contacts keeps what it has.
 */
export async function syncPrimaryContact(
  client: Runner,
  { party, table, partyColumn }: ContactKind,
  companyId: number,
  partyId: number,
): Promise<void> {
  await client.query(
    `UPDATE ${table} SET is_primary = true
     WHERE id = (SELECT min(id) FROM ${table} WHERE ${partyColumn} = $1 AND company_id = $2)
       AND NOT EXISTS (SELECT FROM ${table} WHERE ${partyColumn} = $1 AND company_id = $2 AND is_primary)`,
    [partyId, companyId],
  );
  await client.query(
    `UPDATE ${party.table} SET email = contact.email, phone = COALESCE(contact.phone, ${party.table}.phone)
     FROM (
       SELECT email, phone FROM ${table} WHERE ${partyColumn} = $1 AND company_id = $2 AND is_primary ORDER BY id LIMIT 1
     ) contact
     WHERE id = $1 AND company_id = $2`,
    [partyId, companyId],
  );
}

/**
 * Takes an e-mail or phone over that was changed in the party's own record: the primary contact's next change would bring the
 * old one back, and documents would go to both.
 */
export async function changePrimaryContact(
  client: Runner,
  party: PartyKind,
  partyId: number,
  changes: { email?: unknown; phone?: unknown },
): Promise<void> {
  const { table, partyColumn } = party === vendorKind ? vendorContacts : customerContacts;
  const isPrimary = `${partyColumn} = $1 AND is_primary`;
  if ('email' in changes)
    await client.query(`UPDATE ${table} SET email = $2, updated_at = now() WHERE ${isPrimary}`, [
      partyId,
      changes.email,
    ]);
  // A contact without a phone leaves the record its own.
  if ('phone' in changes)
    await client.query(`UPDATE ${table} SET phone = $2, updated_at = now() WHERE ${isPrimary} AND phone IS NOT NULL`, [
      partyId,
      changes.phone,
    ]);
}

/** Lets the changes to a party's contacts take turns. False when the company has no such party. */
async function holdParty(client: Runner, { party }: ContactKind, companyId: number, partyId: number): Promise<boolean> {
  const { rowCount } = await client.query(
    `SELECT FROM ${party.table} WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE`,
    [partyId, companyId],
  );
  return rowCount > 0;
}

async function clearPrimary(client: Runner, { table, partyColumn }: ContactKind, partyId: number): Promise<void> {
  await client.query(`UPDATE ${table} SET is_primary = false WHERE ${partyColumn} = $1 AND is_primary`, [partyId]);
}

function contactNotFound({ party }: ContactKind) {
  return notFound(party === vendorKind ? 'Vendor contact not found' : 'Contact not found');
}

/** Anything but a whole number counts as 0. */
function readSortOrder(value: unknown): number {
  return Number.parseInt(String(value), 10) || 0;
}

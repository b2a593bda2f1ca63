// One contractor may stand in the books under several vendor rows: from two imports, or once with a middle initial. To the
// tax office they are one recipient: the canonical row, which carries the 1099, and the rows that point at it, one hop deep.
import { type BodyColumns, readColumns, readDate, readText } from '../../../frame/common/body-columns.ts';
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type Columns, updateRow } from '../../../frame/server/rows.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';
import { findParty } from '../../../parties/server/parties.ts';
import { taxNumberColumns } from '../../../parties/server/tax-numbers.ts';
import { tinTypes } from '../../common/contractors.ts';

export interface VendorGroup {
  canonicalId: number;
  /** The canonical row first, then the others by name; `names` in the same order. */
  ids: number[];
  names: string[];
}

/** The recipient to whom a vendor row belongs, or null when the company has no such row. */
export async function vendorGroupIds(
  companyId: number,
  vendorId: number,
  client: Runner = database,
): Promise<VendorGroup | null> {
  const { rows } = await client.query<{ canonical_id: number; id: number; vendor_name: string }>(
    `SELECT named.canonical_id, member.id, member.vendor_name
     FROM (SELECT COALESCE(same_person_as_id, id) AS canonical_id FROM vendors WHERE id = $2 AND company_id = $1) named
     JOIN vendors member ON member.company_id = $1
       AND (member.id = named.canonical_id OR member.same_person_as_id = named.canonical_id)
     ORDER BY member.id <> named.canonical_id, member.vendor_name`,
    [companyId, vendorId],
  );
  if (!rows[0]) return null;
  return {
    canonicalId: rows[0].canonical_id,
    ids: rows.map(({ id }) => id),
    names: rows.map(({ vendor_name }) => vendor_name),
  };
}

/** Tells rows whose numbers have the same digits about each other. Partial numbers never match. */
export function flagSharedTins<Row extends { vendor_name: string; tin: string | null; tin_shared_with?: string[] }>(
  rows: Row[],
): Row[] {
  const digitsOf = ({ tin }: Row) => (tin ?? '').replace(/\D/g, '');
  for (const [digits, sharing] of Map.groupBy(rows, digitsOf)) {
    if (digits.length < 9 || sharing.length < 2) continue;
    for (const row of sharing)
      row.tin_shared_with = sharing.filter((other) => other !== row).map((other) => other.vendor_name);
  }
  return rows;
}

/** Written behind names, and never the whole of one. */
const NAME_SUFFIXES = new Set(['jr', 'sr', 'ii', 'iii', 'iv', 'cpa', 'esq', 'md', 'phd', 'dds', 'rn', 'pe']);

/**
 * The same for 'Lovelace, Ada (old)' and 'Ada B. Lovelace'. Null for a name of one word, which is not enough to call two
 * rows the same person.
 */
export function vendorNameKey(name: string | null | undefined): string | null {
  const letters = (name ?? '')
    .toLowerCase()
    .replace(/\([^)]*\)/g, ' ')
    .replace(/[^a-z, ]/g, ' ');
  const [first = '', ...rest] = letters.split(',');
  const words = `${rest.join(' ')} ${first}`.split(/\s+/).filter((word) => word.length > 1 && !NAME_SUFFIXES.has(word));
  return words.length < 2 ? null : words.toSorted().join('|');
}

interface NamedRow {
  id: number;
  vendor_name: string;
  same_person_as_id: number | null;
  name_matches?: { id: number; vendor_name: string }[];
}

/** Suggests rows that may be the same person. Nothing is linked until somebody does: two people can share a name. */
export function flagNameLookalikes<Row extends NamedRow>(rows: Row[]): Row[] {
  const open = rows.filter((row) => row.same_person_as_id === null);
  for (const [key, alike] of Map.groupBy(open, (row) => vendorNameKey(row.vendor_name))) {
    if (key === null || alike.length < 2) continue;
    for (const row of alike)
      row.name_matches = alike.filter((other) => other !== row).map(({ id, vendor_name }) => ({ id, vendor_name }));
  }
  return rows;
}

const detailColumns: BodyColumns = {
  tin_type: [readTinType],
  w9_received_date: [readDate],
  vendor_1099_type: [readText],
};

/** Changes what the body says, and nothing by an empty field: a form that couldn't show a number must not delete it. */
export async function saveVendorDetails(companyId: number, id: number, fields: Record<string, unknown>, actor: Actor) {
  const given = Object.fromEntries(Object.entries(fields).filter(([, value]) => !isEmptyField(value)));
  const switches = ['is_1099_eligible', 'w9_received'].flatMap((name) => {
    const value = readSwitch(fields, name);
    return value === null ? [] : [[name, value]];
  });
  const columns: Columns = {
    ...readColumns(given, detailColumns),
    ...taxNumberColumns(given.tin),
    ...Object.fromEntries(switches),
  };
  return transaction(async (client) => {
    if (Object.keys(columns).length > 0) await updateRow(client, 'vendors', companyId, id, columns);
    const vendor = await findParty(client, vendorKind, companyId, id);
    // Else a linked row would keep the contractor eligible.
    if (columns.is_1099_eligible === false)
      await client.query('UPDATE vendors SET is_1099_eligible = FALSE WHERE same_person_as_id = $1', [id]);
    auditChange(client, companyId, actor, 'vendor', id, 'update', `1099 details changed: ${vendor.vendor_name}`);
    return { ...vendor, tin: vendor.tax_id ?? null };
  });
}

function readTinType(value: unknown): string {
  if (!tinTypes.includes(value as never)) throw badRequest(`tin_type must be one of ${tinTypes.join(', ')}`);
  return value as string;
}

interface LinkedVendor {
  id: number;
  vendor_name: string;
  is_active: boolean;
  same_person_as_id: number | null;
}

/** Lets a vendor row count as the contractor who carries the 1099, or with an empty target for itself. */
export async function linkSamePerson(companyId: number, id: number, target: unknown, actor: Actor) {
  return transaction(async (client) => {
    const targetId = isEmptyField(target) ? null : Number.parseInt(String(target), 10);
    const rows = await holdVendors(client, companyId, [id, targetId]);
    const vendor = rows.get(id);
    if (!vendor) throw notFound('Vendor not found');
    if (targetId !== null) await checkLink(client, companyId, id, targetId, rows);
    await client.query('UPDATE vendors SET same_person_as_id = $2 WHERE id = $1', [id, targetId]);
    const summary =
      targetId === null
        ? `1099 no longer joined with another vendor's: ${vendor.vendor_name}`
        : `1099 of ${vendor.vendor_name} joined with that of ${rows.get(targetId)!.vendor_name}`;
    auditChange(client, companyId, actor, 'vendor', id, 'update', summary);
    return { success: true, vendor: { id, vendor_name: vendor.vendor_name, same_person_as_id: targetId } };
  });
}

/** Both are locked: two links at one moment could otherwise make a chain. */
async function holdVendors(
  client: Transaction,
  companyId: number,
  ids: readonly (number | null)[],
): Promise<Map<number, LinkedVendor>> {
  const { rows } = await client.query<LinkedVendor>(
    `SELECT id, vendor_name, is_active, same_person_as_id FROM vendors
     WHERE company_id = $1 AND id = ANY ($2::bigint[]) ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids.filter((id) => Number.isSafeInteger(id))],
  );
  return new Map(rows.map((row) => [row.id, row]));
}

async function checkLink(
  client: Transaction,
  companyId: number,
  id: number,
  targetId: number,
  rows: Map<number, LinkedVendor>,
): Promise<void> {
  if (Number.isNaN(targetId)) throw badRequest('Invalid vendor');
  if (targetId === id) throw badRequest('A contractor cannot be linked to themselves');
  const target = rows.get(targetId);
  if (!target) throw notFound('That contractor was not found');
  if (!target.is_active) throw badRequest('Link to an active contractor — an inactive one is left off the 1099 list');
  if (target.same_person_as_id !== null)
    throw badRequest('That contractor is already linked to someone else — link to the one carrying the 1099 instead');
  const { rowCount } = await client.query(
    'SELECT FROM vendors WHERE company_id = $1 AND same_person_as_id = $2 LIMIT 1',
    [companyId, id],
  );
  if (rowCount > 0)
    throw badRequest(
      'Other contractors are linked to this one — unlink them first, or link them to the same person instead',
    );
}

// One contractor may stand in the books under several vendor rows: from two imports, or once with a middle initial. To the
// tax office they are one recipient: the canonical row, which carries the 1099, and the rows that point at it, one hop deep.
import { type BodyColumns, readColumns, readDate, readText } from '../../../frame/common/body-columns.ts';
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { isMask } from '../../../frame/server/identity-numbers.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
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
    ...taxNumberColumns(readTin(given.tin)),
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

/** The tax office has no others, and refuses a whole file over one. */
function readTin(value: unknown): unknown {
  if (value === undefined || isMask(value)) return value;
  if (!/^\d{9}$/.test(String(value).replace(/[\s-]/g, ''))) throw badRequest('A taxpayer number has nine digits');
  return value;
}

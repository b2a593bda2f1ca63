// Which customer or vendor a file means. The other product writes jobs behind their customer: 'Harbor Tile:Job 7'.
import type { Runner } from '../../../frame/server/database.ts';
import { customerKind, type PartyKind, vendorKind } from '../../../parties/common/party-kinds.ts';

export type PartyType = PartyKind['entityType'];

export interface NamedLine {
  entity_type?: string | null;
  entity_id?: number | null;
  entity_name?: string | null;
}

/** The party of a journal line, by its id or else by its name. */
export async function qbResolveJournalEntity(
  client: Runner,
  kind: PartyType,
  companyId: number,
  line: NamedLine,
): Promise<number | null> {
  if (line.entity_id && line.entity_type === kind) return line.entity_id;
  const names = namesToTry(line.entity_name ?? '');
  if (names.length === 0) return null;
  const { table, nameColumn } = kind === 'customer' ? customerKind : vendorKind;
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM ${table} WHERE company_id = $1 AND lower(btrim(${nameColumn})) = ANY ($2)
     ORDER BY array_position($2, lower(btrim(${nameColumn}))), id LIMIT 1`,
    [companyId, names],
  );
  return rows[0]?.id ?? null;
}

/** The same for thousands of lines. */
export interface PartyFinder {
  find(kind: PartyType, name: string): number | null;
  /**
   * Whom a transaction of this type names. A line on a receivable means a customer and one on a payable a vendor; elsewhere the
   * type says who is likelier.
   */
  findNamed(name: string, type: string, side: PartyType | null): { kind: PartyType; id: number } | null;
}

/** What somebody earns is known to few; the checks of other products name it openly. */
export const isPay = (type: string): boolean => /^(pay ?check|payroll)\b/i.test(type);

const purchases = /bill|check|expense|vendor|credit card|^credit$/i;

export async function readPartyFinder(client: Runner, companyId: number): Promise<PartyFinder> {
  const { rows } = await client.query<{ kind: PartyType; id: number; name: string }>(
    `SELECT 'customer' AS kind, id, lower(btrim(customer_name)) AS name FROM customers WHERE company_id = $1
     UNION ALL
     SELECT 'vendor', id, lower(btrim(vendor_name)) FROM vendors WHERE company_id = $1
     ORDER BY id DESC`,
    [companyId],
  );
  // The lowest id comes last, and stays.
  const ids = new Map(rows.map(({ kind, id, name }) => [`${kind} ${name}`, id]));
  const find = (kind: PartyType, written: string): number | null => {
    for (const name of namesToTry(written)) {
      const id = ids.get(`${kind} ${name}`);
      if (id !== undefined) return id;
    }
    return null;
  };
  return {
    find,
    findNamed(name, type, side) {
      // Some employees are vendors as well, whose page shows everybody what they were paid for.
      if (isPay(type) && !side) return null;
      const kinds: PartyType[] = side ? [side] : purchases.test(type) ? ['vendor', 'customer'] : ['customer', 'vendor'];
      for (const kind of kinds) {
        const id = find(kind, name);
        if (id !== null) return { kind, id };
      }
      return null;
    },
  };
}

/**
 * The whole name, then what stands before the first colon. Headings of lists are letters: as a parent they name nobody, while
 * a vendor may well be called "3M".
 */
function namesToTry(written: string): string[] {
  const name = written.trim().toLowerCase();
  if (name === '') return [];
  const [parent = ''] = name.split(':');
  const isParent = parent !== name && parent.trim().length > 2;
  return isParent ? [name, parent.trim()] : [name];
}

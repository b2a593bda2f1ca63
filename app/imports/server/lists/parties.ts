// Customers, vendors, employees and classes of another product, by the thousand.
import { validateEmail } from '../../../frame/common/field-rules.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { createEntry, trackingLists, updateEntry } from '../../../ledger/server/dimensions/tracking-lists.ts';
import { customerKind, type PartyKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import { splitPersonName } from '../../common/list-records.ts';
import { type ListRecord, textOf } from '../../common/master-lists.ts';

/** Answers the ids of the new ones. Names that are taken stay as they are. */
export async function createParties(
  client: Transaction,
  companyId: number,
  kind: PartyKind,
  records: readonly ListRecord[],
): Promise<number[]> {
  // Cuts by code points, not by UTF-16 units, so an emoji at the limit is kept or dropped whole.
  // Empty text becomes null.
  const short = (value: unknown, length: number) => [...textOf(value)].slice(0, length).join('') || null;
  // A field that can't be used does not cost the whole record: an email that fails the check
  // becomes null and the party still comes. Only a record without a name is dropped. Parties are
  // active unless the record says false outright.
  const given = records
    .map((record) => ({
      name: textOf(record[kind.nameColumn] || record.name),
      company_name: short(record.company_name, 100),
      first_name: textOf(record.first_name) || null,
      last_name: textOf(record.last_name) || null,
      email: validateEmail(textOf(record.email)) ? textOf(record.email) : null,
      phone: textOf(record.phone) || null,
      address: short(record.address, 255),
      city: short(record.city, 50),
      state: short(record.state, 50),
      zip: textOf(record.zip_code || record.zip) || null,
      country: textOf(record.country) || null,
      notes: textOf(record.notes) || null,
      payment_terms: textOf(record.payment_terms) || null,
      is_active: record.is_active !== false,
    }))
    .filter((record) => record.name !== '');
  // The columns that one kind has and the other lacks. The same text goes into the column list and
  // into the SELECT, which keeps both in the same order.
  const own = kind === customerKind ? 'first_name, last_name' : 'payment_terms';
  // One statement takes all records as a single JSON parameter, so thousands of rows need neither
  // thousands of queries nor thousands of placeholders. RETURNING yields only the rows that were
  // inserted, so a name in conflict has no id here and is counted as skipped by the caller.
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO ${kind.table} (company_id, ${kind.nameColumn}, company_name, email, phone, address, city, state, zip, country,
       notes, is_active, ${own})
     SELECT $1, name, company_name, email, phone, address, city, state, zip, country, notes, is_active, ${own}
     FROM json_to_recordset($2) AS given (
       name text, company_name text, first_name text, last_name text, email text, phone text, address text, city text,
       state text, zip text, country text, notes text, payment_terms text, is_active boolean
     )
     ON CONFLICT (company_id, ${kind.nameColumn}) DO NOTHING RETURNING id`,
    [companyId, JSON.stringify(given)],
  );
  return rows.map((row) => row.id);
}

export const kindOfList = { customers: customerKind, vendors: vendorKind } as const;

/**
 * Employees are matched by first and last name without regard to case, and those that the company
 * has are left as they are.
 */
export async function createEmployees(
  client: Transaction,
  companyId: number,
  records: readonly ListRecord[],
): Promise<number[]> {
  const given = records.flatMap((record) => {
    // Separate name fields win over the single one. If one of the two is missing, "-" takes its
    // place. When splitPersonName finds no name, the record is dropped below.
    const isNamed = textOf(record.first_name) || textOf(record.last_name);
    const name = isNamed
      ? { first_name: textOf(record.first_name) || '-', last_name: textOf(record.last_name) || '-' }
      : splitPersonName(textOf(record.name));
    const { email, phone, hire_date, is_active } = record;
    const contact = { email: textOf(email) || null, phone: textOf(phone) || null, hire_date: hire_date || null };
    return name ? [{ ...name, ...contact, is_active: is_active !== false }] : [];
  });
  // Two guards are needed. NOT EXISTS sees the employees from before this statement, not the rows
  // that it is inserting, so DISTINCT ON has to reduce a name repeated in the list to one row.
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO employees (company_id, first_name, last_name, email, phone, hire_date, is_active)
     SELECT DISTINCT ON (lower(first_name), lower(last_name)) $1::integer, first_name, last_name, email, phone, hire_date, is_active
     FROM json_to_recordset($2) AS given (
       first_name text, last_name text, email text, phone text, hire_date date, is_active boolean
     )
     WHERE NOT EXISTS (
       SELECT FROM employees known WHERE known.company_id = $1
         AND lower(known.first_name) = lower(given.first_name) AND lower(known.last_name) = lower(given.last_name)
     )
     RETURNING id`,
    [companyId, JSON.stringify(given)],
  );
  return rows.map((row) => row.id);
}

/** Names are taken once in the whole company here: the second "Boston" is called "East - Boston". */
export async function createClasses(
  client: Transaction,
  companyId: number,
  records: readonly ListRecord[],
): Promise<number[]> {
  const list = trackingLists.find((each) => each.kind === 'class')!;
  const { rows } = await client.query<{ id: number; name: string; parent_id: number | null }>(
    'SELECT id, name, parent_id FROM classes WHERE company_id = $1',
    [companyId],
  );
  const byId = new Map(rows.map((row) => [row.id, row]));
  // Climbs to the root and joins the names in lower case: Boston under East gives "east:boston".
  // An id of null gives an empty text, which filter removes.
  const pathOf = (id: number | null): string => {
    const entry = id === null ? undefined : byId.get(id);
    return entry ? [pathOf(entry.parent_id), entry.name.toLowerCase()].filter(Boolean).join(':') : '';
  };
  // Two indexes with two purposes: known tells by path whether a class is there already, names
  // tells whether a bare name is still free in the company.
  const known = new Map(rows.map((row) => [pathOf(row.id), row.id]));
  const names = new Set(rows.map((row) => row.name.toLowerCase()));
  const ids: number[] = [];
  // Parents go first, because a child looks up its parent's id in known. The sort is stable, so
  // classes of equal depth keep the order of the file.
  const sorted = records.toSorted((one, other) => depthOf(one) - depthOf(other));
  for (const record of sorted) {
    const parentPath = textOf(record.parent_full_name).toLowerCase();
    const name = textOf(record.name);
    const path = [parentPath, name.toLowerCase()].filter(Boolean).join(':');
    if (name === '' || known.has(path)) continue;
    const parent = textOf(record.parent_full_name).split(':').at(-1);
    // With East, East:Boston and West:Boston, the first Boston finds its name free and keeps it.
    // For the second the name is taken, so it becomes "West - Boston". A class at the top has no
    // parent to borrow from and keeps its name.
    const free = names.has(name.toLowerCase()) && parent ? `${parent} - ${name}` : name;
    // If the longer name is taken too, the class is left out rather than numbered.
    if (names.has(free.toLowerCase())) continue;
    // A parent that is not known puts the class at the top level.
    const entry = await createEntry(client, list, companyId, free, known.get(parentPath) ?? null);
    if (record.is_active === false) await updateEntry(client, list, companyId, entry.id, { isActive: false });
    names.add(free.toLowerCase());
    // Filed under the path of the list, not under the new name, so that children of West:Boston
    // still find it.
    known.set(path, entry.id);
    ids.push(entry.id);
  }
  return ids;
}

/**
 * Empty segments are dropped because splitting an empty text gives one empty piece: no parent is
 * depth 0, "East" is 1, "East:Boston" is 2.
 */
const depthOf = (record: ListRecord): number => textOf(record.parent_full_name).split(':').filter(Boolean).length;

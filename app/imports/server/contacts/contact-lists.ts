// Customers and vendors from a spreadsheet: those that are new, and those that are on file and stay as they are.
import { join } from 'node:path';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, isConnectionError, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { Answer, created, type UploadCall } from '../../../frame/server/routes.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import { customerKind, type PartyKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import { announceParty, type PartyRow } from '../../../parties/server/parties.ts';
import type { CommittedContacts, PreviewedContacts } from '../../common/list-imports.ts';
import type { ReadContacts, readContactFile } from './contact-file-worker.ts';

/**
 * What sets customers and vendors apart for the code below, which is otherwise the same for both.
 * The table and name column of `kind` and the names in `own` are written into SQL as they are, so
 * they must come from constants and never from a request.
 */
export interface ContactList {
  kind: PartyKind;
  /** Columns that only this list has. */
  own: readonly string[];
  /**
   * The cells of the template's example row, in the order of its headings: one missing or too many
   * would shift the rest under wrong headings.
   */
  sample: readonly string[];
}

/**
 * The last heading, Notes, has no cell in `bakery`, which ends with the country; each list adds
 * its own note after it.
 */
const address = ['Email', 'Phone', 'Address', 'City', 'State', 'Zip', 'Country', 'Notes'];
const bakery = ['orders@harborbakery.example', '555-0142', '12 Quay Street', 'Portland', 'ME', '04101', 'USA'];

export const contactLists: readonly ContactList[] = [
  {
    kind: customerKind,
    own: ['company_name', 'first_name', 'last_name'],
    sample: ['Harbor Bakery', 'Harbor Bakery LLC', ...bakery, 'Delivers before six'],
  },
  { kind: vendorKind, own: [], sample: ['Harbor Bakery', ...bakery, 'Pays on delivery'] },
];

/**
 * Cells are joined by bare commas without quoting, so no sample may contain a comma or a line
 * break.
 */
export function contactImportTemplate({ kind, sample }: ContactList) {
  const headings = [kind.word, ...(kind === customerKind ? ['Company'] : []), ...address];
  const content = Buffer.from(`${headings.join(',')}\n${sample.join(',')}\n`);
  return { name: `${kind.table}-import-template.csv`, type: 'text/csv; charset=utf-8', content };
}

/**
 * The worker gets the path of the module and the name of its function. Above, the function is
 * imported as a type only, so the parsing code isn't loaded here.
 */
const reader = join(import.meta.dirname, 'contact-file-worker.ts');
export const readingLimits = { timeoutMs: 60_000, tooMuch: 'This file is too large or damaged.' };

/**
 * Compares the file with what is on file and writes nothing. The caller sends the `to_create` it
 * gets here back to `commitContacts`, which checks the names again through the insert.
 */
export async function previewContacts(
  list: ContactList,
  { companyId, files }: UploadCall,
): Promise<(PreviewedContacts & Pick<ReadContacts, 'detected'> & { entity: string }) | Answer> {
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  const asked = { path: file.path, filename: file.filename, list: list.kind.table };
  const read = await runInWorker<typeof readContactFile>(reader, 'readContactFile', asked, readingLimits);
  const { contacts, detected } = read;
  if (contacts.length === 0) return new Answer(400, { error: whyNone(list, detected), detected });
  const { table, nameColumn } = list.kind;
  const { rows } = await database.query<{ id: number; name: string; email: string | null }>(
    `SELECT id, ${nameColumn} AS name, email FROM ${table} WHERE company_id = $1`,
    [companyId],
  );
  // Keyed by lower-case name, so "HARBOR BAKERY" in the file finds "Harbor Bakery" on file.
  const known = new Map(rows.map((row) => [row.name.toLowerCase(), row]));
  // A name that the file has twice is listed and counted twice here; the insert later keeps one of
  // them.
  const to_create = contacts.filter(({ name }) => !known.has(name.toLowerCase()));
  const already_exists = contacts.flatMap((contact) => {
    const party = known.get(contact.name.toLowerCase());
    return party ? [{ ...contact, existing_id: party.id, existing_email: party.email }] : [];
  });
  return {
    success: true,
    entity: list.kind.table,
    total_in_file: contacts.length,
    to_create_count: to_create.length,
    already_exists_count: already_exists.length,
    to_create,
    already_exists,
    detected,
  };
}

/**
 * An empty file is told apart first, since a file with only headings has no rows to count. One row
 * under "Shoe size, Email" gives 1 row without a name, and the headings seen show why.
 */
function whyNone({ kind }: ContactList, detected: ReadContacts['detected']): string {
  const { empty, blank_name_rows: rows, columns_seen } = detected;
  const none = `No ${kind.table} found in file. `;
  if (empty) return `${none}The file appears to be empty.`;
  const columns = columns_seen.join(', ');
  if (rows === 0) return `${none}Columns seen: ${columns}. A "${kind.word}" or "Name" column is required.`;
  const hint = `Add a "${kind.word}" or "Name" column (or First Name + Last Name).`;
  return `${none}Found ${rows} row(s) but none had a name. Columns seen: ${columns}. ${hint}`;
}

/**
 * Stores what the preview offered, or whatever else the request holds: each entry is reduced to
 * known columns first. Refused contacts don't fail the call; they come back in `errors` beside the
 * number created.
 */
export async function commitContacts(list: ContactList, author: Author, body: unknown): Promise<Answer> {
  const { to_create: asked } = fieldsOf(body);
  if (!Array.isArray(asked) || asked.length === 0) throw badRequest('to_create[] is required');
  const contacts = asked.map(fieldsOf).map((entry) => columnsOf(list, entry));
  const named = contacts.filter(({ name }) => name !== '');
  const answer = await transaction(async (client): Promise<CommittedContacts> => {
    const errors: CommittedContacts['errors'] = [];
    const parties = await insertContacts(client, author.companyId, list, named, errors);
    // Neither created nor refused: those already on file, repeated names and entries without a
    // name. Of 5 entries with 2 created and 1 refused, 2 are skipped.
    const skipped = contacts.length - parties.length - errors.length;
    const summary = `Imported ${parties.length} ${list.kind.table} from spreadsheet (${skipped} already existed)`;
    auditChange(client, author.companyId, author.actor, list.kind.entityType, 0, 'imported', summary);
    // Told only once the rows are committed, so that nobody hears of a party that a rollback takes
    // away.
    client.afterCommit(() => {
      for (const party of parties) announceParty(list.kind, party, 'created');
    });
    return { success: true, created: parties.length, skipped, errors };
  });
  return created({ entity: list.kind.table, ...answer });
}

/**
 * These are both the keys read from an entry and the columns of the tables, so each must exist
 * under the same name in both.
 */
const columns = ['email', 'phone', 'address', 'city', 'state', 'zip', 'country', 'notes'];

type ContactColumns = { name: string; is_active: boolean } & Record<string, unknown>;

/**
 * Keys that aren't listed are dropped here, so a request can't set other columns. Missing or empty
 * values become null, and only an explicit `false` makes a contact inactive.
 */
function columnsOf({ own }: ContactList, entry: Record<string, unknown>): ContactColumns {
  const texts = [...own, ...columns].map((column) => [
    column,
    textOf(entry[column]) ? textOf(entry[column]).trim() : null,
  ]);
  return { ...Object.fromEntries(texts), name: textOf(entry.name).trim(), is_active: entry.is_active !== false };
}

/**
 * Numbers count as text, so a phone sent as 5550142 is kept, and 0 becomes "0". Objects, booleans
 * and null become an empty text.
 */
export const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

/** One that the database refuses is found by halves, and the others are stored nevertheless. */
async function insertContacts(
  client: Transaction,
  companyId: number,
  list: ContactList,
  contacts: readonly ContactColumns[],
  errors: CommittedContacts['errors'],
): Promise<PartyRow[]> {
  // Reached when no entry has a name. The halves below are never empty, as only lists of two or
  // more are split.
  if (contacts.length === 0) return [];
  const { table, nameColumn } = list.kind;
  const texts = [...list.own, ...columns];
  try {
    // In PostgreSQL a failed statement spoils the whole transaction. The savepoint takes back just
    // this attempt, so that the halves can still be tried.
    return await client.savepoint(async () => {
      // The contacts travel as one JSON parameter, however many there are. `RETURNING` gives only
      // rows that were really inserted, so names that conflict are missing from the result and
      // later count as skipped.
      const { rows } = await client.query<PartyRow>(
        `INSERT INTO ${table} (company_id, ${nameColumn}, is_active, ${texts.join(', ')})
         SELECT $1, name, is_active, ${texts.join(', ')}
         FROM json_to_recordset($2) AS given (name text, is_active boolean, ${texts.map((column) => `${column} text`).join(', ')})
         ON CONFLICT (company_id, ${nameColumn}) DO NOTHING RETURNING *`,
        [companyId, JSON.stringify(contacts)],
      );
      return rows;
    });
  } catch (error) {
    // Without a connection the halves would fail as well, and each contact would be blamed for it.
    if (isConnectionError(error)) throw error;
    if (contacts.length === 1) {
      errors.push({ name: contacts[0]!.name, error: (error as Error).message });
      return [];
    }
    // With 4 contacts of which the third is bad, all 4 fail, the first 2 go in, the last 2 fail,
    // then the third is noted and the fourth goes in. The halves run one after the other because
    // they share the client's transaction, which also keeps `errors` in the order of the list.
    const half = Math.ceil(contacts.length / 2);
    const first = await insertContacts(client, companyId, list, contacts.slice(0, half), errors);
    return [...first, ...(await insertContacts(client, companyId, list, contacts.slice(half), errors))];
  }
}

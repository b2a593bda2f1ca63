// Brings the file of a company into a company of this installation: in place of its books, or beside what they hold. All
// of it is one transaction, so whatever ends it leaves the books as they were.
import { existsSync } from 'node:fs';
import { openCompany } from '../../../admin/server/companies.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { encrypt, encryptionKeyDigest, isEncryptedSql } from '../../../frame/server/encryption.ts';
import { emitImportProgress, notifyDataReplaced } from '../../../frame/server/events.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { answerOnce, type KeyedRequest } from '../../../frame/server/request-keys.ts';
import { recalculateAllAccountBalances } from '../../../ledger/server/journal/balances.ts';
import { markPayOfCompany } from '../../../ledger/server/journal/journal-view.ts';
import { completeOlderBooks } from '../../../repair/server/older-books.ts';
import { type BooksPart, openBooks, readBooks } from '../books-file/read-books.ts';
import { storedColumns } from '../books-file/stored-rows.ts';
import { type Catalog, readCatalog, refersTo, transferableTables } from '../tables/catalog.ts';
import { type ImportLog, openImportLog } from './import-log.ts';
import { type Incoming, incomingName, takeIn } from './incoming.ts';
import { type Destination, insertRows, translate } from './insert-rows.ts';
import { refuseClosedPeriods, refuseUnbalanced } from './journal-rules.ts';
import { renumberJson } from './json-ids.ts';
import { recognizeRecords } from './known-records.ts';
import { keepIds, putLinksAside, takeLinksUp } from './outside-links.ts';
import { recognizePeople, tellsMaker } from './people.ts';
import { auditLog, removeBooks } from './remove-books.ts';

export interface ImportOptions {
  targetCompanyId: number;
  /** The company is created with its books, or not at all, where the target's administrator has asked for a new one. */
  isNew?: boolean;
  /** Sent again after a lost answer, it gets that of the first time. */
  request?: KeyedRequest;
  actor: Actor;
  /** The file takes the place of the company's books; otherwise its rows come to what is there. */
  overwriteExisting: boolean;
  newCompanyName?: string | null;
  /** The original does nothing by itself, so that the copy need not rest. */
  goesOn?: boolean;
}

export interface ImportResult {
  company_id: number;
  company_name: string;
  /** Of the file's rows, those that the company has got by it: all that an export has counted, where nothing stayed behind. */
  records_imported: number;
  /** Rows that the company had already, or that are part of one: its own were kept. */
  records_known: number;
  /** Encrypted fields that only the installation of the file can read, such as "payment_gateway_settings.api_key_secret". */
  emptied_fields: string[];
  /** Tables with rows that were switched off, since the original may go on with the same work. */
  paused: string[];
}

export async function importCompanyData(filePath: string, options: ImportOptions): Promise<ImportResult> {
  if (!existsSync(filePath)) throw notFound(`File not found: ${filePath}`);
  return importBooks(readBooks(openBooks(filePath)), options);
}

/** For a file that has arrived as an object. */
export function importCompanyDataFromJson(books: unknown, options: ImportOptions): Promise<ImportResult> {
  const text = (async function* () {
    yield JSON.stringify(books);
  })();
  return importBooks(readBooks(text), options);
}

async function importBooks(parts: AsyncIterable<BooksPart>, options: ImportOptions): Promise<ImportResult> {
  const log = openImportLog();
  log(`Into company ${options.targetCompanyId}, ${options.overwriteExisting ? 'in place of' : 'beside'} its books`);
  try {
    const watched = watchProgress(parts, options.actor.id, log);
    const result = await transaction((client) =>
      options.request
        ? answerOnce(client, options.request, () => importInto(client, watched, options))
        : importInto(client, watched, options),
    );
    log(`${result.records_imported} records imported`);
    return result;
  } catch (error) {
    log(`Nothing was imported: ${(error as Error).message}`);
    throw error;
  }
}

async function importInto(
  client: Transaction,
  parts: AsyncIterable<BooksPart>,
  options: ImportOptions,
): Promise<ImportResult> {
  if (!options.isNew) return importCompanyCore(client, parts, options);
  const { id } = await openCompany(client, { name: options.newCompanyName! }, false, options.actor);
  return importCompanyCore(client, parts, { ...options, targetCompanyId: id, overwriteExisting: true });
}

/** How far reading is when the rows have been read: writing them into their tables takes the rest. */
const readPercent = 60;

/** Moves the progress bar of whoever imports. */
async function* watchProgress(
  parts: AsyncIterable<BooksPart>,
  userId: number,
  log: ImportLog,
): AsyncGenerator<BooksPart> {
  let [total, current, percentage, table] = [0, 0, 0, ''];
  for await (const part of parts) {
    yield part;
    if ('metadata' in part) {
      total = Number(part.metadata.total_records) || 0;
      continue;
    }
    if (part.table !== table) log(`Reading ${part.table}`);
    table = part.table;
    current += part.count;
    const reached = total > 0 ? Math.floor((readPercent * current) / total) : 0;
    if (reached > percentage) emitImportProgress(userId, { stage: 'processing', current, total, percentage: reached });
    percentage = reached;
  }
  emitImportProgress(userId, { stage: 'finalizing', current, total, percentage: readPercent });
}

export async function importCompanyCore(
  client: Transaction,
  parts: AsyncIterable<BooksPart>,
  { targetCompanyId: companyId, actor, overwriteExisting, newCompanyName, goesOn = false }: ImportOptions,
): Promise<ImportResult> {
  const catalog = await readCatalog(client);
  const incoming = await takeIn(client, catalog, parts, [
    ...transferableTables(catalog),
    catalog.tables.get('companies')!,
  ]);
  // The new ids of all entries fit into memory then, where their lines look for them.
  await client.query("SET LOCAL work_mem = '64MB'; SET CONSTRAINTS ALL DEFERRED");
  const isOwnFile = await holdCompany(client, companyId, incoming);
  const destination: Destination = { companyId, userId: actor.id, isOwnFile };
  await recognizePeople(client, incoming.metadata, actor.id);
  await leavePrivateRowsOut(client, incoming);
  await leaveStrangeLinksOut(client, incoming, companyId);
  const emptied_fields = await emptySecrets(client, incoming);
  await encryptPlainValues(client, incoming);
  const keptEvents = isOwnFile ? await leaveLogOut(client, incoming) : 0;
  const paused = isOwnFile ? [] : await calmCopy(client, incoming, goesOn);
  await refuseUnbalanced(client, incoming);
  let records_known = 0;
  if (overwriteExisting) {
    if (isOwnFile) await putLinksAside(client, catalog, companyId);
    await removeBooks(client, catalog, companyId);
    if (isOwnFile) await keepIds(client, incoming);
  } else {
    await refuseClosedPeriods(client, incoming, companyId);
    records_known = await recognizeRecords(client, catalog, incoming, destination);
  }
  await renumberJson(client, catalog, incoming);
  let records_imported = await insertRows(client, catalog, incoming, destination);
  if (overwriteExisting && isOwnFile) await takeLinksUp(client, catalog, companyId);
  if (overwriteExisting) records_imported += keptEvents + (await takeSettings(client, catalog, incoming, destination));
  await client.query('SET CONSTRAINTS ALL IMMEDIATE');
  await completeOlderBooks(client, companyId, incoming.tables.has('tracking_dimensions'));
  const { rows } = await client.query<{ name: string }>(
    'UPDATE companies SET name = COALESCE($2, name), closings_made = closings_made + 1 WHERE id = $1 RETURNING name',
    [companyId, newCompanyName?.trim() || null],
  );
  await recalculateAllAccountBalances(client, companyId);
  await markPayOfCompany(client, companyId);
  const source = String(incoming.metadata.company_name ?? 'another company');
  const what = overwriteExisting ? 'Books replaced by' : 'Added to the books:';
  const summary = `${what} the file of ${source}, ${records_imported} records`;
  auditChange(client, companyId, actor, 'company', companyId, 'import', summary);
  client.afterCommit(() => notifyDataReplaced(companyId));
  return {
    company_id: companyId,
    company_name: rows[0]!.name,
    records_imported,
    records_known,
    emptied_fields,
    paused,
  };
}

/**
 * Keeps everybody else out of the company's books until the end. Answers whether the file is the company's own, from this
 * installation: then it is no copy, and everything goes on as it was.
 */
async function holdCompany(client: Runner, companyId: number, { metadata }: Incoming): Promise<boolean> {
  const { rows } = await client.query<{ created_at: string }>(
    'SELECT to_json(created_at) AS created_at FROM companies WHERE id = $1 FOR UPDATE',
    [companyId],
  );
  if (!rows[0]) throw notFound(`Target company (ID: ${companyId}) does not exist`);
  return metadata.company_id === companyId && metadata.company_created_at === rows[0].created_at;
}

/** The company still has all that its own file knows of what was done. Answers how many rows that is. */
async function leaveLogOut(client: Runner, { tables }: Incoming): Promise<number> {
  if (!tables.delete(auditLog)) return 0;
  const { rows } = await client.query<{ count: number }>(`SELECT count(*)::integer FROM ${incomingName(auditLog)}`);
  return rows[0]!.count;
}

/** Such as the personal reports of somebody who isn't here: nobody else may see them. */
async function leavePrivateRowsOut(client: Runner, { tables }: Incoming): Promise<void> {
  for (const { name, columns, facts } of tables.values()) {
    for (const column of columns) {
      const isAboutUser = refersTo(column, 'users') && column.isRequired && !tellsMaker(column);
      if (!isAboutUser && column.name !== facts.private) continue;
      await client.query(
        `DELETE FROM ${incomingName(name)} WHERE ${column.name} NOT IN (SELECT id FROM ${incomingName('people')})`,
      );
    }
  }
}

/** Links to banks and the like open what is others', unless the company has them now. What belongs to one goes with it. */
async function leaveStrangeLinksOut(client: Runner, { tables }: Incoming, companyId: number): Promise<void> {
  for (const { name, facts } of tables.values()) {
    if (!facts.reaches) continue;
    const reached = (row: string) => `(${facts.reaches!.map((column) => `${row}.${column}`).join(', ')})`;
    await client.query(
      `DELETE FROM ${incomingName(name)} theirs WHERE NOT EXISTS (
         SELECT FROM ${name} mine WHERE company_id = $1 AND ${reached('mine')} IS NOT DISTINCT FROM ${reached('theirs')})`,
      [companyId],
    );
    for (const part of tables.values()) {
      const owner = part.columns.find((column) => column.isRequired && refersTo(column, name));
      if (!owner) continue;
      await client.query(
        `DELETE FROM ${incomingName(part.name)} WHERE ${owner.name} NOT IN (SELECT id FROM ${incomingName(name)})`,
      );
    }
  }
}

/** What another installation has encrypted can't be read here, and would fail whoever tries. */
async function emptySecrets(client: Runner, { metadata, tables }: Incoming): Promise<string[]> {
  if (metadata.key_digest === encryptionKeyDigest()) return [];
  const emptied: string[] = [];
  for (const { name, columns } of tables.values()) {
    for (const column of columns.filter((each) => each.isEncrypted)) {
      const { rowCount } = await client.query(
        `UPDATE ${incomingName(name)} SET ${column.name} = ${column.isRequired ? "''" : 'NULL'}
         WHERE ${isEncryptedSql(column.name)}`,
      );
      if (rowCount > 0) emptied.push(`${name}.${column.name}`);
    }
  }
  return emptied;
}

/** An older version may have kept them as they were typed. */
async function encryptPlainValues(client: Runner, { tables }: Incoming): Promise<void> {
  for (const { name, columns } of tables.values()) {
    for (const column of columns.filter((each) => each.isEncrypted)) {
      const { rows } = await client.query<{ plain: string }>(
        `SELECT DISTINCT ${column.name} AS plain FROM ${incomingName(name)}
         WHERE ${column.name} <> '' AND NOT ${isEncryptedSql(column.name)}`,
      );
      if (rows.length === 0) continue;
      const values = rows.map(({ plain }) => plain);
      await client.query(
        `UPDATE ${incomingName(name)} SET ${column.name} = given.stored
         FROM unnest($1::text[], $2::text[]) AS given (plain, stored) WHERE ${column.name} = given.plain`,
        [values, values.map((value) => encrypt(value))],
      );
    }
  }
}

/** The original goes on billing and reminding the same customers. Answers the tables in which that has switched something off. */
async function calmCopy(client: Runner, { tables }: Incoming, goesOn: boolean): Promise<string[]> {
  const paused: string[] = [];
  for (const { name, facts } of tables.values()) {
    // What is emptied or made anew may exist only once, whatever the copy does.
    const changes = Object.entries(facts.inCopies ?? {}).filter(
      ([, sql]) => !goesOn || sql === 'NULL' || sql.includes('gen_random_uuid'),
    );
    if (changes.length === 0) continue;
    // What is only emptied, such as the address of a page for customers, is made anew when somebody needs it.
    const switched = changes
      .filter(([, sql]) => sql !== 'NULL')
      .map(([column, sql]) => `${column} IS DISTINCT FROM ${sql}`);
    const { rows } = await client.query<{ is_paused: boolean }>(
      `SELECT EXISTS (SELECT FROM ${incomingName(name)} WHERE ${switched.join(' OR ') || 'false'}) AS is_paused`,
    );
    if (rows[0]!.is_paused) paused.push(name);
    await client.query(
      `UPDATE ${incomingName(name)} SET ${changes.map(([column, sql]) => `${column} = ${sql}`).join(', ')}`,
    );
  }
  return paused;
}

/** What the company is to this installation, whatever the file says. */
const notSettings = ['id', 'name', 'created_by', 'created_at', 'is_active', 'is_demo', 'data_version', 'closings_made'];

/** Fiscal year, lock date, tax number and the like. Answers how many rows say them: one, or none. */
async function takeSettings(
  client: Runner,
  catalog: Catalog,
  incoming: Incoming,
  destination: Destination,
): Promise<number> {
  const table = incoming.tables.get('companies');
  if (!table) return 0;
  const { columns, source, params } = await translate(client, catalog, incoming, table, destination);
  const names = storedColumns(table).map((column) => column.name);
  const settings = names.filter((name) => !notSettings.includes(name));
  const { rowCount } = await client.query(
    `UPDATE companies SET ${settings.map((name) => `${name} = theirs.${name}`).join(', ')}
     FROM (SELECT ${columns} FROM ${source} LIMIT 1) theirs WHERE companies.id = $${params.length + 1}`,
    [...params, destination.companyId],
  );
  return rowCount;
}

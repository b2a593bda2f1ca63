// Memorized transactions as people keep them: listed, written, put into order and deleted.
import { isDeepStrictEqual } from 'node:util';
import { parseTemplateData } from '../../../documents/common/template-totals.ts';
import { namedRecords } from '../../../documents/server/document-header.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Actor, type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, query, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { recordsNamedBy } from '../../../ledger/server/transactions/named-records.ts';
import {
  calculateMemorizedTransactionDates,
  findMissed,
  runsByItself,
  waitsForAnswer,
} from '../../common/template-dates.ts';
import {
  isFrequency,
  type ListedTemplate,
  type MemorizedTransaction,
  type TemplateData,
  type TemplateKind,
  templateKinds,
} from '../../common/templates.ts';
import { holdDue } from '../due.ts';

/** A row of `memorized_transactions`. */
export interface TemplateRow
  extends Omit<MemorizedTransaction, 'entity_name' | 'missed' | 'created_at' | 'updated_at' | 'template_data'> {
  /** Older ones hold the object as a text. */
  template_data: unknown;
  sort_order: number;
  /**
   * Set to today when an edit lets the template run by itself again without moving its date, and
   * cleared when the date moves or the template is replaced.
   */
  resumed_on: string | null;
  /**
   * The user who last changed the content. An edit that only touches the name, the frequency or
   * the status leaves it alone, while a new party or document date counts as new content.
   */
  written_by: number | null;
  created_at: Date;
  updated_at: Date;
}

export const missingTemplate = 'Memorized transaction not found';

/**
 * Both joins test entity_type as well, because a customer and a vendor can have the same id. They
 * also compare company_id, so a stale id can't bring in a name from other books. LEFT JOIN keeps
 * templates that have no party, whose entity_name is then null.
 */
const selectTemplates = `
  SELECT template.*, COALESCE(customer_name, vendor_name) AS entity_name,
    (SELECT count(*)::text FROM memorized_transaction_history WHERE memorized_transaction_id = template.id)
      AS instances_created
  FROM memorized_transactions template
    LEFT JOIN customers customer
      ON template.entity_type = 'customer' AND customer.id = entity_id AND customer.company_id = template.company_id
    LEFT JOIN vendors vendor
      ON template.entity_type = 'vendor' AND vendor.id = entity_id AND vendor.company_id = template.company_id`;

type SelectedRow = TemplateRow & Pick<ListedTemplate, 'entity_name' | 'instances_created'>;

/**
 * Null parameters switch their filter off, so one statement serves all combinations of the two
 * filters. Positions that are equal, as in a list nobody has ordered, fall back to the next date,
 * then the name, then the id.
 */
export async function listTemplates(
  companyId: number,
  { transaction_type: kind, is_active: isActive }: Record<string, string | undefined>,
): Promise<ListedTemplate[]> {
  const { rows } = await query<SelectedRow>(
    `${selectTemplates}
     WHERE template.company_id = $1 AND ($2::text IS NULL OR transaction_type = $2)
       AND ($3::boolean IS NULL OR template.is_active = $3)
     ORDER BY sort_order, next_date, template_name, template.id`,
    [companyId, kind || null, isActive === undefined ? null : isActive === 'true'],
  );
  // Rows don't leave as they are stored: answerOf drops the internal columns and adds the
  // calculated dates.
  return rows.map(answerOf);
}

/**
 * Inside a transaction the caller must pass its client, or the read would miss rows that aren't
 * committed yet. The id of another company's template is refused just like one that doesn't exist.
 */
export async function readTemplate(companyId: number, id: number, runner: Runner = database): Promise<ListedTemplate> {
  const { rows } = await runner.query<SelectedRow>(
    `${selectTemplates} WHERE template.company_id = $1 AND template.id = $2`,
    [companyId, id],
  );
  if (!rows[0]) throw notFound(missingTemplate);
  return answerOf(rows[0]);
}

/**
 * Takes resumed_on and written_by out of the row so that they don't reach the answer. The first is
 * handed back to waitsForAnswer alone, which needs it to tell whether missed dates are to be
 * shown.
 */
function answerOf({ resumed_on, written_by, ...row }: SelectedRow): ListedTemplate {
  const { invoiceDate, dueDate, processingDate } = calculateMemorizedTransactionDates(row);
  const today = todayLocal();
  const data = contentOf(row);
  return {
    ...row,
    // Older ones hold a moment there.
    template_data: data.original_invoice_date ? { ...data, original_invoice_date: invoiceDate } : data,
    missed: waitsForAnswer({ ...row, resumed_on }, today) ? findMissed(row, today) : null,
    calculated_dates: { invoice_date: invoiceDate, due_date: dueDate, processing_date: processingDate },
    created_at: row.created_at.toISOString(),
    updated_at: row.updated_at.toISOString(),
  };
}

/** The template's data. The column says whose it is: an id within JSON may be left from other books. */
export function contentOf({
  template_data,
  transaction_type: kind,
  entity_id,
}: Pick<TemplateRow, 'template_data' | 'transaction_type' | 'entity_id'>): TemplateData {
  // The column may hold an object or, in older rows, a text, so content is read through this
  // function and not from the column itself.
  const data = parseTemplateData(template_data) as TemplateData;
  // For invoices and bills the entity_id column overrides the one within the data, and a 0 there,
  // which means no party, becomes null. The two other kinds keep their data untouched.
  return partyOf[kind] === 'none' ? data : { ...data, entity_id: entity_id || null };
}

/**
 * The values do double duty: readTemplateFields adds an "s" to them to get the table in which the
 * party is looked up, so "customer" leads to customers.
 */
const partyOf: Record<TemplateKind, MemorizedTransaction['entity_type']> = {
  invoice: 'customer',
  bill: 'vendor',
  transaction: 'none',
  journal_entry: 'none',
};

/** Stores a new template, or puts it in the place of the one that `replace_id` names, which keeps its history. */
export function createTemplate(author: Author, body: unknown): Promise<ListedTemplate> {
  return saveOnce(author.companyId, body, (client) => insertTemplate(client, author, fieldsOf(body)));
}

/**
 * Runs in the caller's transaction. Kind, dates, name, frequency and named records are read first,
 * so a refused body has written nothing.
 */
export async function insertTemplate(
  client: Transaction,
  { companyId, userId, actor }: Author,
  fields: Record<string, unknown>,
): Promise<ListedTemplate> {
  const kind = templateKinds.find((each) => each === fields.transaction_type);
  if (!kind) throw badRequest(`transaction_type must be one of: ${templateKinds.join(', ')}`);
  const start = readDay(fields.start_date, 'start date');
  const asked = await readTemplateFields(client, companyId, kind, fields);
  // Read here without the check for undefined that readTemplateFields makes, because a new
  // template can't do without a name and a frequency, whereas an edit may leave them out.
  const usual = { frequency: readFrequency(fields.frequency), template_name: readName(fields.template_name) };
  // The order of the spreads matters. Defaults come first, then what the body says, then what it
  // may not decide: a new template starts active even if the body says 'ended', and a manual one
  // doesn't create by itself.
  const columns = {
    transaction_type: kind,
    entity_type: partyOf[kind],
    entity_id: 0,
    days_in_advance: 0,
    end_date: null,
    template_data: {},
    ...asked,
    ...usual,
    auto_create: asked.auto_create === true && usual.frequency !== 'manual',
    status: 'active',
    is_active: true,
    created_by: userId,
    written_by: userId,
  };
  const dated = { ...columns, ...datesFor(columns, start) };
  const replacedId = readId(fields.replace_id);
  // A replaced template is given no sort_order, so it stays where it was in the list. Only a new
  // row asks for a position.
  const id = replacedId
    ? await replaceTemplate(client, companyId, replacedId, dated)
    : (
        await insertRow<TemplateRow>(client, 'memorized_transactions', companyId, {
          ...dated,
          sort_order: await lastPosition(client, companyId),
        })
      ).id;
  const summary = `Memorized transaction ${usual.template_name} ${replacedId ? 'replaced' : 'created'}`;
  await invalidateReportCache(companyId, client);
  auditChange(client, companyId, actor, 'memorized_transaction', id, replacedId ? 'update' : 'create', summary);
  // Read through the same client, since the row isn't visible to other connections until the
  // commit.
  return readTemplate(companyId, id, client);
}

/**
 * Keeps the row and its id, on which the history rows depend, and overwrites the rest. The last
 * created date, the resumption and the last failure belong to the former template and are cleared.
 */
async function replaceTemplate(client: Transaction, companyId: number, id: number, columns: Columns): Promise<number> {
  await holdRecord<TemplateRow>(client, 'memorized_transactions', companyId, id, undefined, missingTemplate);
  const fresh = { last_created_date: null, resumed_on: null, last_failure: null, updated_at: new Date() };
  await updateRow(client, 'memorized_transactions', companyId, id, { ...columns, ...fresh });
  return id;
}

/** Whoever has put the list into an order finds new templates at its end. */
async function lastPosition(client: Runner, companyId: number): Promise<number> {
  // NULLIF makes a list without an order, where the highest position is 0, look the same as a
  // company without templates.
  const { rows } = await client.query<{ last: number | null }>(
    'SELECT NULLIF(max(sort_order), 0) AS last FROM memorized_transactions WHERE company_id = $1',
    [companyId],
  );
  // Without an order the new template gets 0 and is sorted by its date among the others. With a
  // highest position of 7 it gets 8.
  return rows[0]!.last === null ? 0 : rows[0]!.last + 1;
}

/**
 * Changes what the body names. A template that begins to run by itself again waits with what it has missed, unless its
 * date was changed as well.
 */
export function changeTemplate(companyId: number, actor: Actor, userId: number | null, id: number, body: unknown) {
  return transaction(async (client): Promise<ListedTemplate> => {
    const fields = fieldsOf(body);
    const stored = await holdRecord<TemplateRow>(
      client,
      'memorized_transactions',
      companyId,
      id,
      fields.updated_at,
      missingTemplate,
    );
    // The kind comes from the stored row, so an edit can't turn an invoice into a bill.
    const asked = await readTemplateFields(client, companyId, stored.transaction_type, fields);
    // The row as it will be, used to work out dates and whether it runs by itself. Only the asked
    // columns and those derived from them are written back.
    const changed = { ...stored, ...asked } as TemplateRow;
    // Written even if the body doesn't name auto_create, so that a change to manual also turns it
    // off.
    if (changed.frequency === 'manual') changed.auto_create = false;
    const before = calculateMemorizedTransactionDates(stored).invoiceDate;
    // Without a date in the body the document keeps its date and only the day of making it shifts.
    // With a document date of 2027-03-10, a change to 5 days in advance moves next_date to
    // 2027-03-05.
    const dated = datesFor(changed, nextDocumentDate(fields, changed.days_in_advance) ?? before);
    // Compares the template before and after the edit, so one that was already running isn't
    // marked as resumed again.
    const isResumed = !runsByItself(stored) && runsByItself(changed);
    // Looks at the document date and not at next_date, so a change of the days in advance alone
    // doesn't count as a move.
    const isMoved = dated.template_data.original_invoice_date !== before;
    // The stored content is brought into the same shape first, with the party from the column and
    // the calculated date. Otherwise an older row that holds a text or a moment would look
    // rewritten by an edit that left it alone.
    const isRewritten = !isDeepStrictEqual(dated.template_data, {
      ...contentOf(stored),
      original_invoice_date: before,
    });
    // A moved date wins over a resumption: the user has said where to go on, so nothing waits. An
    // edit that does neither keeps the stored day. Any edit clears the last failure.
    await updateRow(client, 'memorized_transactions', companyId, id, {
      ...asked,
      ...dated,
      auto_create: changed.auto_create,
      resumed_on: isMoved ? null : isResumed ? todayLocal() : stored.resumed_on,
      ...(isRewritten && { written_by: userId }),
      last_failure: null,
      updated_at: new Date(),
    });
    const summary = `Memorized transaction ${changed.template_name} updated`;
    await invalidateReportCache(companyId, client);
    auditChange(client, companyId, actor, 'memorized_transaction', id, 'update', summary);
    return readTemplate(companyId, id, client);
  });
}

/** The date that an edit gives the next document, by itself or by the day on which it is to be made. */
function nextDocumentDate({ start_date, next_date }: Columns, daysInAdvance: number): string | null {
  // If the body has both dates, start_date decides. A next_date is moved forward by the new days
  // in advance, and datesFor takes the same days off again, so 2027-03-05 with 5 days gives a
  // document of 2027-03-10 and is stored as entered.
  if (!isEmptyField(start_date)) return readDay(start_date, 'start date');
  return isEmptyField(next_date) ? null : addDays(readDay(next_date, 'next date'), daysInAdvance);
}

/**
 * Keeps the two dates in step: next_date lies days_in_advance before the document date in the
 * data. Writing one without the other would break that distance.
 */
function datesFor(template: Parameters<typeof contentOf>[0] & { days_in_advance: number }, documentDate: string) {
  return {
    next_date: addDays(documentDate, -template.days_in_advance),
    template_data: { ...contentOf(template), original_invoice_date: documentDate },
  };
}

/** The columns of which the body says something. Whatever else it has, such as a whole template as it was read, is ignored. */
async function readTemplateFields(
  client: Transaction,
  companyId: number,
  kind: TemplateKind,
  fields: Record<string, unknown>,
): Promise<Columns> {
  // Holds only what the body names, so an update leaves the other columns alone and insertTemplate
  // can lay this over its defaults.
  const columns: Columns = {};
  const read = (name: string, reader: (value: unknown) => unknown) => {
    // Undefined means not mentioned. A null does reach the reader, which lets a body clear the end
    // date or set the days in advance back to 0.
    if (fields[name] !== undefined) columns[name] = reader(fields[name]);
  };
  read('template_name', readName);
  read('frequency', readFrequency);
  read('days_in_advance', readDaysInAdvance);
  read('end_date', (value) => (isEmptyField(value) ? null : readDay(value, 'end date')));
  // Only a real true turns this on; the text 'true' doesn't. For is_active it is the other way
  // round, and only a real false turns it off.
  read('auto_create', (value) => value === true);
  read('is_active', (value) => value !== false);
  read('status', readStatus);
  const party = partyOf[kind];
  if (fields.entity_id !== undefined && party !== 'none') {
    // What can't be read as an id becomes 0, no party, and needs no check. Any other id must
    // belong to this company.
    columns.entity_id = readId(fields.entity_id) ?? 0;
    if (columns.entity_id) await requireOwn(client, companyId, { [`${party}s`]: [columns.entity_id] });
  }
  if (fields.template_data !== undefined) {
    // The order counts. Tags that are gone are emptied before requireOwnRecords runs, which looks
    // up the same three columns and would otherwise refuse the whole template because of one
    // deleted class.
    const data = await withoutDeletedTags(client, companyId, withoutOrigin(parseTemplateData(fields.template_data)));
    await requireOwnRecords(client, companyId, data);
    columns.template_data = data;
  }
  return columns;
}

/** What ties a line to the document that it was memorized from. */
const ties = new Set([
  'id',
  'invoice_id',
  'bill_id',
  'transaction_id',
  'time_entry_id',
  'cost_bill_id',
  'estimate_item_id',
]);

/**
 * Takes these fields from the lines only; the top level of the data keeps its own. A line { id: 9,
 * product_id: 4, quantity: 2 } becomes { product_id: 4, quantity: 2 }.
 */
const withoutOrigin = (data: TemplateData): TemplateData =>
  changeLines(data, (line) => Object.fromEntries(Object.entries(line).filter(([name]) => !ties.has(name))));

/** Changes the lines of a template, whichever kind it has. */
function changeLines(data: TemplateData, change: (line: Columns) => Columns): TemplateData {
  // A list that the data doesn't have is not added as an empty one. The result is a new object,
  // and the data passed in stays as it was.
  const lists = ['items', 'line_items', 'entries'].flatMap((name) => {
    const lines = data[name];
    return Array.isArray(lines) ? [[name, lines.map((line) => change(fieldsOf(line)))]] : [];
  });
  return { ...data, ...Object.fromEntries(lists) };
}

/**
 * Names the same three lists as changeLines. A list added to one and not to the other would be
 * checked but not cleaned, or the reverse.
 */
const linesOf = (data: TemplateData): Columns[] =>
  [data.items, data.line_items, data.entries].flatMap((list) => (Array.isArray(list) ? list.map(fieldsOf) : []));

/**
 * The table names go straight into the statement below, so they must stay constants and never come
 * from a request.
 */
const tags = { class_id: 'classes', location_id: 'tracking_locations', sales_rep_id: 'sales_reps' };

/** A class that was deleted, or a sales rep who has left, keeps no template from going on without them. */
export async function withoutDeletedTags(client: Runner, companyId: number, data: TemplateData): Promise<TemplateData> {
  let content = data;
  for (const [column, table] of Object.entries(tags)) {
    // The header of the template can carry a tag just as its lines can, so both are searched. If
    // nobody names this tag, the query is spared.
    const named = [content, ...linesOf(content)].map((place) => readId(place[column])).filter((id) => id !== null);
    if (named.length === 0) continue;
    const { rows } = await client.query<{ id: number }>(
      `SELECT id FROM ${table} WHERE company_id = $1 AND id = ANY ($2)`,
      [companyId, named],
    );
    const isThere = (place: Columns) => rows.some(({ id }) => id === readId(place[column]));
    // With classes 5 and 6 named and only 6 found, a line with class 5 gets null and one with
    // class 6 is returned unchanged.
    const clean = <Place extends Columns>(place: Place): Place =>
      place[column] && !isThere(place) ? { ...place, [column]: null } : place;
    // Each round goes on from the result of the one before, so all three tags end up cleaned in
    // the same content.
    content = changeLines(clean(content), clean);
  }
  return content;
}

const recordsOfLines = {
  account_id: 'accounts',
  product_id: 'products',
  tax_code_id: 'tax_codes',
  class_id: 'classes',
  location_id: 'tracking_locations',
  ar_account_id: 'accounts',
  sales_rep_id: 'sales_reps',
};

/** Refuses accounts, products and other records that the company doesn't have. They are looked at again when they are used. */
async function requireOwnRecords(client: Transaction, companyId: number, data: TemplateData): Promise<void> {
  const lines = linesOf(data);
  // Header and lines are read alike, each for all of these columns; those that a place lacks come
  // out as null.
  const named = [data, ...lines].map((place) =>
    Object.fromEntries(Object.keys(recordsOfLines).map((name) => [name, readId(place[name])])),
  );
  await requireOwn(client, companyId, namedRecords(named, recordsOfLines));
  // Lines and the party of the data may name a customer or vendor by type and id. They are put
  // into the shape of transaction lines so that recordsNamedBy can sort them by table; their
  // accounts were already covered by the check above.
  const parties = [fieldsOf(data.party), ...lines].map((place) => ({
    account_id: 0,
    entity_type: readText(place.entity_type),
    entity_id: readId(place.entity_id),
  }));
  await requireOwn(client, companyId, recordsNamedBy({ header: { transaction_date: '' }, lines: parties }));
}

function readName(value: unknown): string {
  const name = readText(value);
  if (!name) throw badRequest('Please enter a name for the template');
  if (name.length > 255) throw badRequest('The name of a template can have at most 255 characters');
  return name;
}

function readFrequency(value: unknown): string {
  if (!isFrequency(value)) throw badRequest('Please choose how often the transaction repeats');
  return value;
}

function readStatus(value: unknown): string {
  if (value !== 'active' && value !== 'ended') throw badRequest("The status must be 'active' or 'ended'");
  return value;
}

function readDaysInAdvance(value: unknown): number {
  // An empty value counts as 0 and a text such as '5' as 5. Both 0 and 366 pass, while 2.5, -1,
  // 367 and words are refused.
  const days = isEmptyField(value) ? 0 : Number(value);
  if (!Number.isInteger(days) || days < 0 || days > 366)
    throw badRequest('The days in advance must be a whole number from 0 to 366');
  return days;
}

function readDay(value: unknown, name: string): string {
  if (!validateDate(value, todayLocal())) throw badRequest(`A valid ${name} is required`);
  // The assertion relies on the check above: a value that validateDate refuses doesn't get this
  // far.
  return readDate(value)!;
}

export async function deleteTemplate(companyId: number, actor: Actor, id: number): Promise<void> {
  await transaction(async (client) => {
    // Deleting and asking for the name in one statement shows whether there was such a template
    // and gives the name for the audit entry, which couldn't be read afterwards.
    const { rows } = await client.query<{ template_name: string }>(
      'DELETE FROM memorized_transactions WHERE company_id = $1 AND id = $2 RETURNING template_name',
      [companyId, id],
    );
    if (!rows[0]) throw notFound(missingTemplate);
    const { template_name: name } = rows[0];
    const summary = `Memorized transaction ${name} deleted`;
    await invalidateReportCache(companyId, client);
    auditChange(client, companyId, actor, 'memorized_transaction', id, 'delete', summary);
    // Waits for the commit, so a deletion that is rolled back isn't logged as done.
    client.afterCommit(() => console.log(`✓ Memorized transaction deleted: ${name}`));
  });
}

/** Gives the templates these positions. What is no id keeps its place free. */
export async function reorderTemplates(companyId: number, order: unknown): Promise<void> {
  if (!Array.isArray(order) || order.length === 0)
    throw badRequest('order must be a non-empty array of memorized transaction IDs');
  // Positions are taken before the filter, which is what leaves the gaps: [4, 'x', 9] puts
  // template 4 at 0 and template 9 at 2.
  const places = order.map((value, position) => ({ id: readId(value), position })).filter(({ id }) => id !== null);
  const ids = places.map(({ id }) => id as number);
  await transaction(async (client) => {
    await holdDue(client, 'memorized_transactions', companyId, ids);
    // unnest pairs the two arrays by index, so ids and positions must have the same length and
    // order. An id from another company matches no row and is passed over.
    await client.query(
      `UPDATE memorized_transactions SET sort_order = position, updated_at = now()
       FROM unnest($2::integer[], $3::integer[]) AS place (id, position)
       WHERE company_id = $1 AND memorized_transactions.id = place.id`,
      [companyId, ids, places.map(({ position }) => position)],
    );
  });
}

export async function readTemplateHistory(companyId: number, id: number): Promise<unknown[]> {
  // Called only for its refusal: an unknown template is answered as not found and not with an
  // empty history.
  await readTemplate(companyId, id);
  const { rows } = await query(
    `SELECT * FROM memorized_transaction_history WHERE company_id = $1 AND memorized_transaction_id = $2
     ORDER BY created_date DESC, id DESC`,
    [companyId, id],
  );
  return rows;
}

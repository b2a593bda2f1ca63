// The list of all entries of a company, with its filters, page by page or as a whole for an export.
import { centsToDecimal, parseAmount } from '../../frame/common/money.ts';
import { database } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { isReconcilableSql } from '../common/account-types.ts';
import { partyNameSql } from './journal-read.ts';

/** As the page sends them; an empty text sets no condition. */
export interface EntryFilters {
  dateFrom?: string;
  /**
   * Both dates are inclusive, so the same day in both finds the entries of that day.
   */
  dateTo?: string;
  accountId?: string;
  /** 'customer-12' or 'vendor-7'. */
  entityFilter?: string;
  amountFrom?: string;
  amountTo?: string;
  /**
   * Wins over `amountFrom` and `amountTo`, which aren't even read when this is set.
   */
  amountExact?: string;
  /** 'true': the amounts are those of any line instead of the entry's total. */
  amountMatchAnyLine?: string;
  search?: string;
}

export interface ListedEntry {
  id: number;
  transaction_date: string;
  entity_name: string | null;
  /** How far its lines on bank, credit card and line-of-credit accounts are reconciled: 0, 1 or 2. */
  reconciliation_status: number;
  /**
   * The query selects `entry.*`, so the table's other columns come along untyped.
   */
  [column: string]: unknown;
}

export interface ExportedEntry extends ListedEntry {
  /**
   * For an entry without lines the database answers null here, not an empty list, since `json_agg`
   * over no rows is null.
   */
  entries: { account_name: string; entity_name: string | null; debit: number; credit: number; memo: string | null }[];
}

export interface FoundEntries {
  transactions: ListedEntry[];
  totalCount: number;
}

/** Newest first, `limit` entries after skipping `offset`. */
export async function findEntries(
  companyId: number,
  filters: EntryFilters,
  limit: number,
  offset: number,
): Promise<FoundEntries> {
  const { where, values } = conditionsOf(companyId, filters);
  // Both statements get the same `values`. PostgreSQL refuses parameters that a statement doesn't
  // use, so limit and offset, which the count lacks, stand in the text, where `Number` lets
  // nothing but a number through.
  const [{ rows }, counted] = await Promise.all([
    database.query<ListedEntry>(
      `SELECT ${listedColumns} FROM transactions entry WHERE ${where}
       ORDER BY transaction_date DESC, id DESC LIMIT ${Number(limit)} OFFSET ${Number(offset)}`,
      values,
    ),
    database.query<{ count: number }>(`SELECT count(*) FROM transactions entry WHERE ${where}`, values),
  ]);
  return { transactions: rows, totalCount: counted.rows[0]!.count };
}

/** All entries that match, with their lines, a batch at a time: an export has no largest size. */
export async function* exportEntries(companyId: number, filters: EntryFilters): AsyncGenerator<ExportedEntry[]> {
  const { where, values } = conditionsOf(companyId, filters);
  // The position takes the two placeholders after those of the filters: with only `dateFrom` set,
  // `values` holds two, so these are $3 and $4.
  const [day, id] = [`$${values.length + 1}`, `$${values.length + 2}`];
  // Every calendar date lies before 'infinity', so the first batch starts at the newest entry.
  // Later ones go on below the last row: after 5 March with id 41 come that day's ids under 41,
  // then earlier days. Entries posted meanwhile shift nothing, as they would with an offset.
  let last: Pick<ExportedEntry, 'transaction_date' | 'id'> = { transaction_date: 'infinity', id: 0 };
  while (true) {
    const { rows } = await database.query<ExportedEntry>(
      `SELECT ${listedColumns}, ${exportedLinesSql} AS entries FROM transactions entry
       WHERE ${where} AND (transaction_date, id) < (${day}::date, ${id}::integer)
       ORDER BY transaction_date DESC, id DESC LIMIT ${exportBatch}`,
      [...values, last.transaction_date, last.id],
    );
    // A batch may be empty: when nothing matches, or after exactly 2000 matches, where only the
    // next query shows that the end is reached.
    yield rows;
    if (rows.length < exportBatch) return;
    last = rows.at(-1)!;
  }
}

const exportBatch = 2000;

/**
 * The least reconciled line decides: lines at 2 and 0 give 0. An entry without such a line also
 * gives 0.
 */
const listedColumns = `entry.*, ${partyNameSql} AS entity_name, (
  SELECT COALESCE(min(line.is_reconciled), 0)
  FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
  WHERE line.transaction_id = entry.id AND ${isReconcilableSql}
) AS reconciliation_status`;

const exportedLinesSql = `(
  SELECT json_agg(json_build_object('account_name', account.account_name, 'entity_name', line.entity_name,
    'debit', line.debit, 'credit', line.credit, 'memo', line.memo) ORDER BY line.debit DESC, line.credit DESC, line.id)
  FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
  WHERE line.transaction_id = entry.id)`;

function conditionsOf(companyId: number, filters: EntryFilters): { where: string; values: unknown[] } {
  const values: unknown[] = [companyId];
  // `push` answers the new length, which is the number of the value just added. The company is $1,
  // so the first filter gets $2.
  const bind = (value: unknown) => `$${values.push(value)}`;
  const conditions = ['entry.company_id = $1'];
  const { dateFrom, dateTo, accountId, entityFilter, search } = filters;
  if (dateFrom) conditions.push(`entry.transaction_date >= ${bind(dateFrom)}`);
  if (dateTo) conditions.push(`entry.transaction_date <= ${bind(dateTo)}`);
  if (accountId) conditions.push(hasLine(`line.account_id = ${bind(accountId)}`));
  if (entityFilter) {
    // Nine digits at most keep the id within PostgreSQL's integer. Text of another form leaves
    // `type` undefined and is refused instead of being ignored.
    const [, type, id] = /^(customer|vendor)-(\d{1,9})$/.exec(entityFilter) ?? [];
    if (!type) throw badRequest('The entity filter names no customer or vendor');
    const party = `(${bind(type)}, ${bind(id)}::integer)`;
    // The party may stand on the entry or on one of its lines. The outer brackets keep the OR
    // together when the conditions are joined with AND.
    conditions.push(
      `((entry.entity_type, entry.entity_id) = ${party} OR ${hasLine(`(line.entity_type, line.entity_id) = ${party}`)})`,
    );
  }
  const amounts = amountConditions(filters, bind);
  if (amounts) conditions.push(amounts);
  if (search?.trim()) {
    const pattern = bind(containing(search.trim()));
    conditions.push(`(${entryMatchesSql('$1', pattern)} OR ${lineMatchesSql(pattern)})`);
  }
  return { where: conditions.join(' AND '), values };
}

/**
 * Each call makes an EXISTS of its own, so an account filter and a party filter may be met by
 * different lines of one entry. The condition must call the line `line`.
 */
const hasLine = (condition: string) =>
  `EXISTS (SELECT FROM transaction_entries line WHERE line.transaction_id = entry.id AND ${condition})`;

function amountConditions(filters: EntryFilters, bind: (value: unknown) => string): string | null {
  const anyLine = filters.amountMatchAnyLine === 'true';
  // Adding both sides lets one comparison serve either: a line with debit 0 and credit 50 counts
  // as 50.
  const amount = anyLine ? '(line.debit + line.credit)' : 'entry.total_amount';
  const bounds = filters.amountExact
    ? [{ operator: '=', text: filters.amountExact }]
    : [
        { operator: '>=', text: filters.amountFrom },
        { operator: '<=', text: filters.amountTo },
      ];
  const conditions = bounds.flatMap(({ operator, text }) => {
    if (!text) return [];
    const cents = parseAmount(text);
    if (cents === null) throw badRequest('The amount to look for is not a number');
    return [`${amount} ${operator} ${bind(centsToDecimal(cents))}`];
  });
  if (conditions.length === 0) return null;
  // Both bounds go into one EXISTS, so a single line must meet them. From 50 to 60, an entry with
  // lines of 40 and 100 isn't found, though separate checks would each find a line.
  return anyLine ? hasLine(conditions.join(' AND ')) : conditions.join(' AND ');
}

/**
 * Whether a text stands in `entry` itself or in the name of its party. Both arguments are parameters such as '$1'. What
 * doesn't depend on the entry is looked up once, not for each entry.
 */
export function entryMatchesSql(company: string, pattern: string): string {
  // The statement around this must call the transactions table `entry`. Type and id are compared
  // together because a customer and a vendor may share a number. Payments are also found through
  // the invoice or bill they pay, so the entry needn't name the party itself.
  return `(
    entry.description ILIKE ${pattern} OR entry.reference_number ILIKE ${pattern} OR entry.transaction_type ILIKE ${pattern}
    OR (entry.entity_type, entry.entity_id) IN (
      SELECT 'customer', id FROM customers WHERE company_id = ${company} AND customer_name ILIKE ${pattern}
      UNION ALL
      SELECT 'vendor', id FROM vendors WHERE company_id = ${company} AND vendor_name ILIKE ${pattern}
    )
    OR entry.id IN (
      SELECT payment.transaction_id FROM customers customer
      JOIN invoices invoice ON invoice.customer_id = customer.id
      JOIN invoice_payments payment ON payment.invoice_id = invoice.id
      WHERE customer.company_id = ${company} AND customer_name ILIKE ${pattern} AND payment.transaction_id IS NOT NULL
      UNION ALL
      SELECT payment.transaction_id FROM vendors vendor
      JOIN bills bill ON bill.vendor_id = vendor.id
      JOIN bill_payments payment ON payment.bill_id = bill.id
      WHERE vendor.company_id = ${company} AND vendor_name ILIKE ${pattern} AND payment.transaction_id IS NOT NULL
    )
  )`;
}

/**
 * Takes the company from $1 directly, so it fits only statements that bind the company first, as
 * `conditionsOf` does.
 */
const lineMatchesSql = (pattern: string) => `entry.id IN (
  SELECT line.transaction_id FROM accounts account JOIN transaction_entries line ON line.account_id = account.id
  WHERE account.company_id = $1 AND (line.memo ILIKE ${pattern} OR line.entity_name ILIKE ${pattern})
)`;

/** The pattern for ILIKE that finds a text anywhere, taking its own % and _ as they are. */
export function containing(text: string): string {
  // The backslash is escaped too, or one at the end of the text would turn the closing % into a
  // literal. '50%' becomes '%50\%%'.
  return `%${text.replace(/[\\%_]/g, '\\$&')}%`;
}

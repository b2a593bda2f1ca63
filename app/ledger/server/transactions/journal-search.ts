// The list of all entries of a company, with its filters, page by page or as a whole for an export.
import { centsToDecimal, parseAmount } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { isReconcilableSql } from '../../common/account-types.ts';
import type { JournalView } from '../journal/journal-view.ts';
import { keptCounts } from '../journal/kept-figures.ts';
import { lineNameSql, partyNameSql } from './journal-read.ts';

/** As the page sends them; an empty text sets no condition. */
export interface EntryFilters {
  dateFrom?: string;
  dateTo?: string;
  accountId?: string;
  /** 'customer-12' or 'vendor-7'. */
  entityFilter?: string;
  amountFrom?: string;
  amountTo?: string;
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
  [column: string]: unknown;
}

export interface ExportedEntry extends ListedEntry {
  entries: { account_name: string; entity_name: string | null; debit: number; credit: number; memo: string | null }[];
}

export interface FoundEntries {
  transactions: ListedEntry[];
  totalCount: number;
}

/** Newest first, `limit` entries after skipping `offset`. */
export async function listEntries(
  companyId: number,
  journal: JournalView,
  filters: EntryFilters,
  limit: number,
  offset = 0,
): Promise<ListedEntry[]> {
  const { where, ways, values } = conditionsOf(companyId, journal, filters);
  const newest = ways.map(
    (way) => `(SELECT id FROM ${journal.entries} entry WHERE ${where} AND ${way}
      ORDER BY transaction_date DESC, id DESC LIMIT ${Number(offset) + Number(limit)})`,
  );
  const { rows } = await database.query<ListedEntry>(
    `SELECT ${listedColumns(journal)} FROM ${journal.entries} entry WHERE id IN (${newest.join(' UNION ALL ')})
     ORDER BY transaction_date DESC, id DESC LIMIT ${Number(limit)} OFFSET ${Number(offset)}`,
    values,
  );
  return rows;
}

/** The same, with how many there are in all. */
export async function findEntries(
  companyId: number,
  journal: JournalView,
  filters: EntryFilters,
  limit: number,
  offset: number,
): Promise<FoundEntries> {
  const { where, ways, values } = conditionsOf(companyId, journal, filters);
  const counts = ways.map((way, index) => {
    // An entry that is found in several ways counts once.
    const counted = ways.slice(0, index).map((earlier) => `AND (${earlier}) IS NOT TRUE`);
    return `(SELECT count(*) FROM ${journal.entries} entry WHERE ${where} AND ${way} ${counted.join(' ')})`;
  });
  const count = async () => {
    const { rows } = await database.query<{ count: number }>(`SELECT ${counts.join(' + ')} AS count`, values);
    return rows[0]!.count;
  };
  const transactions = await listEntries(companyId, journal, filters, limit, offset);
  // A page that isn't full is the last one: a text that few entries hold is looked for only once.
  const isLast = transactions.length < limit && (transactions.length > 0 || offset === 0);
  const totalCount = isLast
    ? offset + transactions.length
    : await keptCounts.read(database, companyId, [counts, values], count);
  return { transactions, totalCount };
}

/** All entries that match, with their lines, a batch at a time: an export has no largest size. */
export async function* exportEntries(
  companyId: number,
  journal: JournalView,
  filters: EntryFilters,
): AsyncGenerator<ExportedEntry[]> {
  const { where, ways, values } = conditionsOf(companyId, journal, filters);
  const [day, id] = [`$${values.length + 1}`, `$${values.length + 2}`];
  let last: Pick<ExportedEntry, 'transaction_date' | 'id'> = { transaction_date: 'infinity', id: 0 };
  while (true) {
    const { rows } = await database.query<ExportedEntry>(
      `SELECT ${listedColumns(journal)}, ${exportedLinesSql(journal)} AS entries FROM ${journal.entries} entry
       WHERE ${where} AND (${ways.join(' OR ')}) AND (transaction_date, id) < (${day}::date, ${id}::integer)
       ORDER BY transaction_date DESC, id DESC LIMIT ${exportBatch}`,
      [...values, last.transaction_date, last.id],
    );
    yield rows;
    if (rows.length < exportBatch) return;
    last = rows.at(-1)!;
  }
}

const exportBatch = 2000;

/** Many entries name their parties on their lines alone: an entry for several of them lists the first three. */
const lineNamesSql = (journal: JournalView) => `(
  SELECT string_agg(name, ', ') FROM (
    SELECT DISTINCT ${lineNameSql} AS name
    FROM ${journal.lines} line
    WHERE line.transaction_id = entry.id AND (line.entity_name IS NOT NULL OR line.entity_id IS NOT NULL)
    ORDER BY name LIMIT 3
  ) named)`;

const listedColumns = (
  journal: JournalView,
) => `entry.*, COALESCE(${partyNameSql}, ${lineNamesSql(journal)}) AS entity_name, (
  SELECT COALESCE(min(line.is_reconciled), 0)
  FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
  WHERE line.transaction_id = entry.id AND ${isReconcilableSql}
) AS reconciliation_status`;

const exportedLinesSql = (journal: JournalView) => `(
  SELECT json_agg(json_build_object('account_name', account.account_name, 'entity_name', ${lineNameSql},
    'debit', line.debit, 'credit', line.credit, 'memo', line.memo) ORDER BY line.debit DESC, line.credit DESC, line.id)
  FROM ${journal.lines} line JOIN accounts account ON account.id = line.account_id
  WHERE line.transaction_id = entry.id)`;

interface Conditions {
  /** Holds for every entry of the list. */
  where: string;
  /** At least one of them holds too. Looked for one by one, a text is found in a tenth of the time. */
  ways: string[];
  values: unknown[];
}

function conditionsOf(companyId: number, journal: JournalView, filters: EntryFilters): Conditions {
  const values: unknown[] = [companyId];
  const bind = (value: unknown) => `$${values.push(value)}`;
  const conditions = ['entry.company_id = $1'];
  const { dateFrom, dateTo, accountId, entityFilter, search } = filters;
  if (dateFrom) conditions.push(`entry.transaction_date >= ${bind(dateFrom)}`);
  if (dateTo) conditions.push(`entry.transaction_date <= ${bind(dateTo)}`);
  if (accountId) conditions.push(hasLine(journal, `line.account_id = ${bind(accountId)}`));
  if (entityFilter) {
    const [, type, id] = /^(customer|vendor)-(\d{1,9})$/.exec(entityFilter) ?? [];
    if (!type) throw badRequest('The entity filter names no customer or vendor');
    const party = `(${bind(type)}, ${bind(id)}::integer)`;
    conditions.push(
      `((entry.entity_type, entry.entity_id) = ${party} OR ${hasLine(journal, `(line.entity_type, line.entity_id) = ${party}`)})`,
    );
  }
  const amounts = amountConditions(journal, filters, bind);
  if (amounts) conditions.push(amounts);
  const ways = search?.trim() ? searchConditions(journal, search.trim(), bind) : ['true'];
  return { where: conditions.join(' AND '), ways, values };
}

function searchConditions(journal: JournalView, text: string, bind: (value: unknown) => string): string[] {
  const pattern = textPattern(text, bind);
  return [
    ...waysToMatch('$1', pattern),
    `entry.id IN (SELECT transaction_id FROM transaction_entries WHERE ${lineHoldsText(journal, '$1', pattern)})`,
  ];
}

/** Finds rows of `transaction_entries`. An index has the lines with any text. */
export const lineHoldsText = (journal: JournalView, company: string, pattern: string) =>
  `company_id = ${company} AND COALESCE(memo, entity_name) IS NOT NULL AND ${journal.tellsText}
    AND (memo ILIKE ${pattern} OR entity_name ILIKE ${pattern})`;

const hasLine = (journal: JournalView, condition: string) =>
  `EXISTS (SELECT FROM ${journal.lines} line WHERE line.transaction_id = entry.id AND ${condition})`;

function amountConditions(
  journal: JournalView,
  filters: EntryFilters,
  bind: (value: unknown) => string,
): string | null {
  const anyLine = filters.amountMatchAnyLine === 'true';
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
  return anyLine ? hasLine(journal, conditions.join(' AND ')) : conditions.join(' AND ');
}

/**
 * One of them holds for an `entry` that has a text itself or in the name of its party. What doesn't depend on the entry is
 * looked up once, not for each entry. Only payments of the older model have entries
 * that don't name their customer.
 */
export const waysToMatch = (company: string, pattern: string) => [
  `(entry.description ILIKE ${pattern} OR entry.reference_number ILIKE ${pattern} OR entry.transaction_type ILIKE ${pattern})`,
  `(entry.entity_type, entry.entity_id) IN (
    SELECT 'customer', id FROM customers WHERE company_id = ${company} AND customer_name ILIKE ${pattern}
    UNION ALL
    SELECT 'vendor', id FROM vendors WHERE company_id = ${company} AND vendor_name ILIKE ${pattern}
  )`,
  `entry.id IN (
    SELECT payment.transaction_id FROM customers customer
    JOIN invoices invoice ON invoice.customer_id = customer.id
    JOIN invoice_payments payment ON payment.invoice_id = invoice.id
    WHERE customer.company_id = ${company} AND customer_name ILIKE ${pattern} AND payment.transaction_id IS NOT NULL
    UNION ALL
    SELECT payment.transaction_id FROM vendors vendor
    JOIN bills bill ON bill.vendor_id = vendor.id
    JOIN bill_payments payment ON payment.bill_id = bill.id
    WHERE vendor.company_id = ${company} AND vendor_name ILIKE ${pattern} AND payment.transaction_id IS NOT NULL
  )`,
];

/** What finds a text anywhere when it stands after ILIKE, taking the text's own % and _ as they are. */
export function textPattern(text: string, bind: (value: unknown) => string): string {
  const isPlain = /^[\x20-\x7e]*$/.test(text);
  // Plain letters are compared several times faster without the rules of a language, and the same is found.
  return `${bind(`%${text.replace(/[\\%_]/g, '\\$&')}%`)}${isPlain ? ' COLLATE "C"' : ''}`;
}

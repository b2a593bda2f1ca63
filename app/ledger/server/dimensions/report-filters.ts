// Reports can be cut by tracking dimension and by sales rep. These functions turn the two request parameters,
// `tracking_filters` and `sales_rep_ids`, into further conditions of a report's query, and read its dates.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Call, readId } from '../../../frame/server/routes.ts';

export interface ReportFilter {
  /** Conditions that begin with AND, to stand after those of the query; empty without filters. */
  sql: string;
  /** The values of the conditions, which are numbered from the first parameter that was given. */
  params: unknown[];
  hasFilters: boolean;
  nextParamIdx: number;
  trackingFilters: unknown[];
  salesRepIds?: number[];
}

type Request = Pick<Call, 'query' | 'body'>;

/**
 * For journal entries. An entry matches by its own values, or by those of the invoice or bill that posted it; a sales
 * rep by the invoice that it posted or paid. Aliases come from the code, never from a request.
 */
export function parseReportTrackingFilters(request: Request, txnAlias = 't', startParamIdx = 1): ReportFilter {
  return entryFilter(request, `${txnAlias}.id`, startParamIdx);
}

/** The same for rows that name their entry in `entryId`, such as journal lines. */
export function entryFilter(request: Request, entryId: string, startParamIdx = 1): ReportFilter {
  const conditions = new Conditions(startParamIdx);
  const trackingFilters = readTrackingFilters(request);
  const salesRepIds = readSalesRepIds(request);
  // Sets, which the database reads once. Asked for each entry by itself, they would take minutes in large books. OFFSET 0 has the
  // few documents with a value looked up, where the planner would rather read those of all companies.
  for (const [dimensionId, valueIds] of groupByDimension(trackingFilters)) {
    const chosen = `value.dimension_id = ${conditions.parameter(dimensionId)}
      AND value.value_id = ANY(${conditions.parameter(valueIds)}::int[])`;
    conditions.add(`${entryId} IN (
      SELECT entity_id FROM tracking_assignments value WHERE ${chosen} AND entity_type = 'transaction'
      UNION ALL
      SELECT entry.id FROM tracking_assignments value CROSS JOIN LATERAL (
        SELECT id FROM transactions WHERE owner_id = value.entity_id AND owner_type = value.entity_type OFFSET 0) entry
      WHERE ${chosen} AND value.entity_type IN ('invoice', 'bill')
      UNION ALL
      SELECT transaction_id FROM tracking_assignments value CROSS JOIN LATERAL (
        SELECT transaction_id FROM invoices WHERE id = value.entity_id OFFSET 0) document
      WHERE ${chosen} AND value.entity_type = 'invoice'
      UNION ALL
      SELECT transaction_id FROM tracking_assignments value CROSS JOIN LATERAL (
        SELECT transaction_id FROM bills WHERE id = value.entity_id OFFSET 0) document
      WHERE ${chosen} AND value.entity_type = 'bill')`);
  }
  if (salesRepIds.length > 0) {
    const isTheirs = `invoice.sales_rep_id = ANY(${conditions.parameter(salesRepIds)}::int[])`;
    conditions.add(`${entryId} IN (
      SELECT transaction_id FROM invoices invoice WHERE ${isTheirs}
      UNION ALL
      SELECT entry.id FROM invoices invoice JOIN transactions entry
        ON entry.owner_id = invoice.id AND entry.owner_type = 'invoice' WHERE ${isTheirs}
      UNION ALL
      SELECT payment.transaction_id FROM invoices invoice JOIN invoice_payment_rows payment
        ON payment.invoice_id = invoice.id WHERE ${isTheirs})`);
  }
  return { ...conditions.result(), trackingFilters, salesRepIds };
}

export function parseReportInvoiceFilters(request: Request, invAlias = 'inv', startParamIdx = 1): ReportFilter {
  const conditions = new Conditions(startParamIdx);
  const trackingFilters = readTrackingFilters(request);
  const salesRepIds = readSalesRepIds(request);
  addClassAndLocation(conditions, request, invAlias);
  addDocumentFilters(conditions, trackingFilters, 'invoice', invAlias);
  if (salesRepIds.length > 0)
    conditions.add(`${invAlias}.sales_rep_id = ANY(${conditions.parameter(salesRepIds)}::int[])`);
  return { ...conditions.result(), trackingFilters, salesRepIds };
}

/** Bills have no sales rep. */
export function parseReportBillFilters(request: Request, billAlias = 'b', startParamIdx = 1): ReportFilter {
  const conditions = new Conditions(startParamIdx);
  const trackingFilters = readTrackingFilters(request);
  addClassAndLocation(conditions, request, billAlias);
  addDocumentFilters(conditions, trackingFilters, 'bill', billAlias);
  return { ...conditions.result(), trackingFilters };
}

/** The class and the location that a request names, by their columns. An id that can be nobody's finds nothing, instead of everything. */
export function readClassAndLocation(request: Request): [column: 'class_id' | 'location_id', id: number][] {
  const sent = { class_id: parameterOf(request, 'classId'), location_id: parameterOf(request, 'locationId') };
  return (['class_id', 'location_id'] as const).flatMap((column) =>
    sent[column] ? [[column, readId(sent[column]) ?? 0]] : [],
  );
}

/** The date as 'YYYY-MM-DD', or null. Years typed with two digits lie between 1969 and 2068, also when padded with zeros. */
export function normalizeReportDate(value: unknown): string | null {
  const [, yearText, month, day] = /^(\d{1,4})-(\d{1,2})-(\d{1,2})/.exec(String(value ?? '').trim()) ?? [];
  if (!yearText || !month || !day) return null;
  const year = Number(yearText);
  const fullYear = year < 69 ? year + 2000 : year < 100 ? year + 1900 : year;
  const date = `${fullYear}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isCalendarDate(date) ? date : null;
}

/** Collects conditions and numbers their parameters. */
class Conditions {
  private readonly conditions: string[] = [];
  private readonly params: unknown[] = [];
  private readonly firstIndex: number;

  constructor(firstIndex: number) {
    this.firstIndex = firstIndex;
  }

  parameter(value: unknown): string {
    this.params.push(value);
    return `$${this.firstIndex + this.params.length - 1}`;
  }

  add(condition: string): void {
    this.conditions.push(`AND ${condition}`);
  }

  result(): Omit<ReportFilter, 'trackingFilters' | 'salesRepIds'> {
    return {
      sql: this.conditions.join('\n'),
      params: this.params,
      hasFilters: this.conditions.length > 0,
      nextParamIdx: this.firstIndex + this.params.length,
    };
  }
}

function addClassAndLocation(conditions: Conditions, request: Request, alias: string): void {
  for (const [column, id] of readClassAndLocation(request))
    conditions.add(`${alias}.${column} = ${conditions.parameter(id)}`);
}

function addDocumentFilters(
  conditions: Conditions,
  trackingFilters: unknown[],
  entityType: 'invoice' | 'bill',
  alias: string,
): void {
  for (const [dimensionId, valueIds] of groupByDimension(trackingFilters)) {
    const dimension = conditions.parameter(dimensionId);
    const values = conditions.parameter(valueIds);
    conditions.add(`EXISTS (
      SELECT FROM tracking_assignments ta WHERE ta.dimension_id = ${dimension} AND ta.value_id = ANY(${values}::int[])
        AND ta.entity_type = '${entityType}' AND ta.entity_id = ${alias}.id)`);
  }
}

/** Values of one dimension are alternatives; the dimensions come by rising id. */
function groupByDimension(filters: unknown[]): [dimensionId: number, valueIds: number[]][] {
  const groups = new Map<number, number[]>();
  for (const filter of filters) {
    const { dimension_id, value_id } = fieldsOf(filter);
    const [dimensionId, valueId] = [readId(dimension_id), readId(value_id)];
    if (dimensionId === null || valueId === null) continue;
    groups.set(dimensionId, [...(groups.get(dimensionId) ?? []), valueId]);
  }
  return [...groups].sort(([a], [b]) => a - b);
}

function readTrackingFilters(request: Request): unknown[] {
  const sent = parameterOf(request, 'tracking_filters');
  if (Array.isArray(sent)) return sent;
  try {
    const parsed = JSON.parse(String(sent ?? ''));
    return Array.isArray(parsed) ? parsed : [];
  } catch {
    return [];
  }
}

function readSalesRepIds(request: Request): number[] {
  const sent = parameterOf(request, 'sales_rep_ids');
  const parts = Array.isArray(sent) ? sent : String(sent ?? '').split(',');
  return parts.map(readId).filter((id) => id !== null);
}

function parameterOf({ query, body }: Request, name: string): unknown {
  return query[name] ?? fieldsOf(body)[name];
}

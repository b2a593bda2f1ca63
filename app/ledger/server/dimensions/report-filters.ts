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
  const conditions = new Conditions(startParamIdx);
  const trackingFilters = readTrackingFilters(request);
  const salesRepIds = readSalesRepIds(request);
  for (const [dimensionId, valueIds] of groupByDimension(trackingFilters)) {
    const dimension = conditions.parameter(dimensionId);
    const values = conditions.parameter(valueIds);
    conditions.add(`EXISTS (
      SELECT FROM tracking_assignments ta WHERE ta.dimension_id = ${dimension} AND ta.value_id = ANY(${values}::int[])
        AND (ta.entity_type = 'transaction' AND ta.entity_id = ${txnAlias}.id
          OR ta.entity_type = 'invoice'
            AND ta.entity_id IN (SELECT id FROM invoices WHERE transaction_id = ${txnAlias}.id)
          OR ta.entity_type = 'bill'
            AND ta.entity_id IN (SELECT id FROM bills WHERE transaction_id = ${txnAlias}.id)))`);
  }
  if (salesRepIds.length > 0) {
    const reps = conditions.parameter(salesRepIds);
    conditions.add(`(
      EXISTS (SELECT FROM invoices i WHERE i.transaction_id = ${txnAlias}.id AND i.sales_rep_id = ANY(${reps}::int[]))
      OR EXISTS (
        SELECT FROM invoice_payment_rows ip JOIN invoices i ON i.id = ip.invoice_id
        WHERE ip.transaction_id = ${txnAlias}.id AND i.sales_rep_id = ANY(${reps}::int[])))`);
  }
  return { ...conditions.result(), trackingFilters, salesRepIds };
}

export function parseReportInvoiceFilters(request: Request, invAlias = 'inv', startParamIdx = 1): ReportFilter {
  const conditions = new Conditions(startParamIdx);
  const trackingFilters = readTrackingFilters(request);
  const salesRepIds = readSalesRepIds(request);
  addDocumentFilters(conditions, trackingFilters, 'invoice', invAlias);
  if (salesRepIds.length > 0)
    conditions.add(`${invAlias}.sales_rep_id = ANY(${conditions.parameter(salesRepIds)}::int[])`);
  return { ...conditions.result(), trackingFilters, salesRepIds };
}

/** Bills have no sales rep. */
export function parseReportBillFilters(request: Request, billAlias = 'b', startParamIdx = 1): ReportFilter {
  const conditions = new Conditions(startParamIdx);
  const trackingFilters = readTrackingFilters(request);
  addDocumentFilters(conditions, trackingFilters, 'bill', billAlias);
  return { ...conditions.result(), trackingFilters };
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

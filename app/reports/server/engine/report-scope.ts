// What a request asks of the books: whose, on which basis, and which of their lines. Statements and ledgers read it alike.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import {
  entryFilter,
  normalizeReportDate,
  readClassAndLocation,
} from '../../../ledger/server/dimensions/report-filters.ts';
import { type JournalView, journalFor, wholeJournal } from '../../../ledger/server/journal/journal-view.ts';
import type { AccountingMethod } from '../../common/statements.ts';

/** All that handlers read of a call, which background jobs have too. Without a role, lines of payroll are left out. */
export type ReportCall = Pick<CompanyCall, 'companyId' | 'query' | 'body'> & Partial<Pick<CompanyCall, 'userRole'>>;

export interface LineFilter {
  /** Conditions on `line`, a row of `transaction_entries`, that begin with AND; empty without filters. */
  sql: string;
  /** Numbered from the first parameter that was asked for. */
  params: unknown[];
}

export interface ReportScope {
  companyId: number;
  basis: AccountingMethod;
  /** What reports that list entries or lines read. */
  journal: JournalView;
  /**
   * 'other classes' and the like, where lines are chosen one by one. An entry may have its other side there, so debits and
   * credits needn't be equal.
   */
  others: string | null;
  /** The conditions with their parameters numbered from there on. */
  filterFrom(firstParameter: number): LineFilter;
  /** Tells scopes of one company apart. */
  key: string;
}

export interface ReportCompany {
  name: string;
  fiscalYearEnd: string | null;
  basis: AccountingMethod;
}

export async function readReportCompany(client: Runner, companyId: number): Promise<ReportCompany> {
  const { rows } = await client.query<{ name: string; fiscal_year_end: string | null; accounting_method: string }>(
    'SELECT name, fiscal_year_end, accounting_method FROM companies WHERE id = $1',
    [companyId],
  );
  const { name, fiscal_year_end, accounting_method } = rows[0]!;
  return { name, fiscalYearEnd: fiscal_year_end, basis: accounting_method === 'cash' ? 'cash' : 'accrual' };
}

/** `basis` holds for calls that name none. */
export function readScope(call: ReportCall, basis: AccountingMethod): ReportScope {
  const method = parameter(call, 'accountingMethod');
  if (method && method !== 'cash' && method !== 'accrual')
    throw badRequest("accountingMethod must be 'cash' or 'accrual'");
  const tags = readClassAndLocation(call);
  const filterFrom = (first: number): LineFilter => {
    const onLine = tags.map(([column], index) => `AND line.${column} = $${first + index}`);
    const onEntry = entryFilter(call, 'line.transaction_id', first + tags.length);
    return {
      sql: [...onLine, onEntry.sql].join('\n').trim(),
      params: [...tags.map(([, id]) => id), ...onEntry.params],
    };
  };
  const chosen = (method || basis) as AccountingMethod;
  const journal = journalFor(call.userRole);
  const key = keyOf(chosen, tags, filterFrom(1)) + (journal === wholeJournal ? '' : '_without-pay');
  const others = tags.length > 0 ? `other ${tags.map(([column]) => tagged[column]).join(' and ')}` : null;
  return { companyId: call.companyId, basis: chosen, journal, others, filterFrom, key };
}

const tagged = { class_id: 'classes', location_id: 'locations' };

function keyOf(basis: string, tags: readonly (readonly [string, number])[], { params }: LineFilter): string {
  return [basis, tags.map(([column]) => column).join('+'), params.length > 0 ? JSON.stringify(params) : ''].join('_');
}

/** The date that a call names, or null when it names none. */
export function readReportDate(call: ReportCall, name: string): string | null {
  const sent = parameter(call, name);
  if (!sent) return null;
  const date = normalizeReportDate(sent);
  if (!date) throw badRequest(`${name} is no valid date`);
  return date;
}

export interface ReportPeriod {
  from: string;
  to: string;
  /** False when today had to stand in for a date, so that the answer is another one tomorrow. */
  isNamed: boolean;
}

/** Without dates it is this year up to today. */
export function readPeriod(call: ReportCall, names: readonly [string, string] = ['dateFrom', 'dateTo']): ReportPeriod {
  const [from, to] = [readReportDate(call, names[0]), readReportDate(call, names[1])];
  const today = todayLocal();
  const period = { from: from ?? `${(to ?? today).slice(0, 4)}-01-01`, to: to ?? today };
  if (period.from > period.to) throw badRequest('The period ends before it begins');
  return { ...period, isNamed: from !== null && to !== null };
}

function parameter({ query, body }: ReportCall, name: string): string | undefined {
  const value = query[name] ?? fieldsOf(body)[name];
  return value === undefined || value === null ? undefined : String(value);
}

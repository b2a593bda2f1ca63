// Customers: whom the company invoices.
import { type BodyColumns, readColumns, readText } from '../../frame/common/body-columns.ts';
import { fieldsOf, textOrNull } from '../../frame/common/field-rules.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import type { Pagination } from '../../frame/common/pagination.ts';
import { type Actor, auditChange } from '../../frame/server/audit.ts';
import { type Runner, transaction } from '../../frame/server/database.ts';
import { type Paging, paginationOf } from '../../frame/server/paging.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { type Columns, updateRow } from '../../frame/server/rows.ts';
import type { PartyTotals } from '../common/party-account.ts';
import { customerKind } from '../common/party-kinds.ts';
import { contactColumns, findParty, type PartyFilter, type PartyRow, partyFilterSql, rangeOf } from './parties.ts';

/** When a customer is reminded of payments; null leaves it to the company's settings. */
export interface ReminderOverride {
  enabled: boolean;
  days_before_due: number | null;
  days_after_due: (number | null)[] | null;
}

/** For people who record hours for customers and know nothing else of them. */
export async function readCustomerNames(
  client: Runner,
  companyId: number,
  includeInactive: boolean,
): Promise<PartyRow[]> {
  const { rows } = await client.query<PartyRow>(
    `SELECT id, customer_name, is_active FROM customers WHERE company_id = $1 AND (is_active OR $2) ORDER BY customer_name`,
    [companyId, includeInactive],
  );
  return rows;
}

export async function readCustomers(client: Runner, companyId: number, filter: PartyFilter): Promise<PartyRow[]> {
  const { rows } = await client.query<PartyRow>(
    `SELECT *, 0 AS balance FROM customers WHERE ${partyFilterSql(customerKind)} ORDER BY customer_name`,
    [companyId, filter.includeInactive, filter.search],
  );
  return rows;
}

/** What a row of `invoices` comes to, in US dollars. */
export const invoiceDollarsSql =
  'COALESCE(base_currency_total, round(total_amount / COALESCE(NULLIF(exchange_rate, 0), 1), 2))';

/**
 * What is still owed of it. Each payment of an invoice in another currency was rounded by itself, so they are summed as they
 * were booked; only what no such row tells of is converted.
 */
export const invoiceBalanceSql = `CASE WHEN COALESCE(exchange_rate, 1) IN (0, 1) THEN ${invoiceDollarsSql} - amount_paid ELSE (
  SELECT ${invoiceDollarsSql} - COALESCE(sum(dollars), 0) - round((amount_paid - COALESCE(sum(amount), 0)) / exchange_rate, 2)
  FROM (
    SELECT amount_applied AS amount, base_currency_amount AS dollars FROM customer_payment_applications
    WHERE invoice_id = invoices.id AND NOT is_reversed
    UNION ALL
    SELECT amount_applied, base_currency_amount FROM customer_credit_applications
    WHERE invoice_id = invoices.id AND NOT is_reversed
    UNION ALL
    SELECT -refund_amount, -base_currency_amount FROM payment_refunds
    WHERE invoice_id = invoices.id AND transaction_id IS NOT NULL
  ) applied
) END`;

/** Invoices that somebody still owes. Drafts count as they are written. */
const isOwed = "total_amount > amount_paid AND lower(status) NOT IN ('paid', 'void', 'voided', 'cancelled')";

/** Customers with what they owe, in US dollars, and how much of it is overdue. */
export async function summarizeCustomers(
  client: Runner,
  companyId: number,
  filter: PartyFilter,
  paging: Paging | null,
): Promise<PartyRow[]> {
  const { rows } = await client.query<PartyRow>(
    `SELECT customers.*, COALESCE(outstanding, 0)::float8 AS outstanding, COALESCE(overdue, 0)::float8 AS overdue
     FROM (
       SELECT * FROM customers WHERE ${partyFilterSql(customerKind)} ORDER BY customer_name LIMIT $5 OFFSET $6
     ) customers CROSS JOIN LATERAL (
       SELECT sum(${invoiceBalanceSql}) AS outstanding, sum(${invoiceBalanceSql}) FILTER (WHERE due_date < $4) AS overdue
       FROM invoices WHERE company_id = $1 AND customer_id = customers.id AND ${isOwed}
     ) owed
     ORDER BY customer_name`,
    [companyId, filter.includeInactive, filter.search, todayLocal(), ...rangeOf(paging)],
  );
  return rows;
}

/** One page of them, with sums over all that match. */
export async function readCustomerPage(
  client: Runner,
  companyId: number,
  filter: PartyFilter,
  paging: Paging,
): Promise<{ customers: PartyRow[]; pagination: Pagination; summary: PartyTotals }> {
  const { rows } = await client.query<PartyTotals>(
    `SELECT count(*)::integer AS count, COALESCE(sum(outstanding), 0)::float8 AS outstanding,
       COALESCE(sum(overdue), 0)::float8 AS overdue
     FROM customers LEFT JOIN (
       SELECT customer_id, sum(${invoiceBalanceSql}) AS outstanding,
         sum(${invoiceBalanceSql}) FILTER (WHERE due_date < $4) AS overdue
       FROM invoices WHERE company_id = $1 AND ${isOwed} GROUP BY customer_id
     ) owed ON owed.customer_id = customers.id
     WHERE ${partyFilterSql(customerKind)}`,
    [companyId, filter.includeInactive, filter.search, todayLocal()],
  );
  const summary = rows[0]!;
  const customers = await summarizeCustomers(client, companyId, filter, paging);
  return { customers, pagination: paginationOf(paging, summary.count), summary };
}

/** The columns that a request to create or update a customer stores. Beyond name and contact, only what it carries. */
export function customerColumns(fields: Record<string, unknown>): Columns {
  return { customer_name: fields.customerName, ...contactColumns(fields), ...readColumns(fields, furtherColumns) };
}

const furtherColumns: BodyColumns = {
  company_name: [readText, 'companyName'],
  first_name: [readText, 'firstName'],
  last_name: [readText, 'lastName'],
  contact_type: [readText, 'contactType'],
  default_restrict_payment_methods: [readPaymentMethods, 'defaultRestrictPaymentMethods'],
  default_pass_processing_fee: [readFeeRule, 'defaultPassProcessingFee'],
  client_type: [readText, 'client_type', 'clientType'],
  coi_related_parties: [readRelatedParties, 'coi_related_parties', 'coiRelatedParties'],
};

export async function readReminderOverride(client: Runner, companyId: number, id: number): Promise<ReminderOverride> {
  const customer = await findParty(client, customerKind, companyId, id);
  const stored = customer.reminder_override as ReminderOverride | null;
  return stored ?? { enabled: true, days_before_due: null, days_after_due: null };
}

export function saveReminderOverride(
  companyId: number,
  id: number,
  override: ReminderOverride,
  actor: Actor,
): Promise<ReminderOverride> {
  return transaction(async (client) => {
    const customer = await updateRow<PartyRow>(client, 'customers', companyId, id, {
      reminder_override: JSON.stringify(override),
    });
    if (!customer) throw notFound('Customer not found');
    const state = override.enabled ? 'enabled' : 'disabled';
    const summary = `Reminder settings updated for ${customer.customer_name}: ${state}`;
    auditChange(client, companyId, actor, 'customer', id, 'update', summary);
    return override;
  });
}

export function readOverrideBody(body: any): ReminderOverride {
  return {
    enabled: body.enabled !== false,
    days_before_due: wholeNumberOrNull(body.days_before_due),
    days_after_due: Array.isArray(body.days_after_due) ? body.days_after_due.map(numberOrNull) : null,
  };
}

/** People and firms whose interests are the customer's: lawyers look for them before they take a case. */
function readRelatedParties(value: unknown): string | null {
  if (value === null) return null;
  if (!Array.isArray(value)) throw badRequest('The related parties must be a list.');
  const parties = value.map(fieldsOf).map(({ name, relationship, notes }) => ({
    name: readText(name),
    relationship: readText(relationship),
    notes: readText(notes),
  }));
  return JSON.stringify(parties.filter((party) => party.name !== null));
}

function readPaymentMethods(value: unknown): string | null {
  const methods = textOrNull(value);
  if (methods !== null && !['ach_only', 'card_only', 'all'].includes(methods))
    throw badRequest('The payment methods must be ach_only, card_only or all.');
  return methods;
}

/** True: the customer pays the card fee. Selects send the flag as text. */
function readFeeRule(value: unknown): boolean | null {
  if (value === true || value === 'true') return true;
  if (value === false || value === 'false') return false;
  return null;
}

function wholeNumberOrNull(value: unknown): number | null {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? null : number;
}

function numberOrNull(value: unknown): number | null {
  const number = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '') ? Number(value) : NaN;
  return Number.isFinite(number) ? number : null;
}

// Invoices among the kinds of documents: their columns, their statuses and what they post.

import type { DocumentKind, DocumentRow } from '../../../documents/server/document-kind.ts';
import { type BodyColumns, readDate, readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { findIncomeAccounts } from '../income-accounts.ts';
import { receivableOfInvoice } from '../receivable-accounts.ts';
import { buildInvoiceJournalEntries, type PostedInvoice, type PostedLine } from './invoice-journal.ts';

/** Statuses of invoices that are in nobody's books. All but drafts come from imports. */
export const unissuedStatuses = ['draft', 'void', 'voided', 'cancelled'];

/**
 * Holds for a row of `invoices` that somebody may still owe: the condition of lists, sums and reminders alike. By the rules
 * of a language `lower` would take longer than all the rest.
 */
export const isOwedSql = (alias = 'invoices'): string =>
  `COALESCE(lower(${alias}.status COLLATE "C"), 'draft') NOT IN ('draft', 'void', 'voided', 'cancelled')`;

const columns: BodyColumns = {
  due_date: [readDate],
  payment_terms: [readText],
  notes: [readText],
  internal_notes: [readText],
  sales_rep_id: [readId],
  tax_code_id: [readId],
  class_id: [readId],
  location_id: [readId],
  ar_account_id: [readId],
  template_id: [readId],
  matter_id: [readReference],
  custom_fields: [readObject],
  restrict_payment_methods: [readRestriction],
  pass_processing_fee_to_customer: [(value) => (typeof value === 'boolean' ? value : null)],
  deposit_type: [(value) => (value === 'percent' || value === 'fixed' ? value : null)],
  deposit_value: [(value) => readDecimal(value)],
};

export const invoiceKind: DocumentKind = {
  type: 'invoice',
  tagged: 'invoice',
  table: 'invoices',
  itemTable: 'invoice_items',
  itemOwner: 'invoice_id',
  // Charges of imported journal entries are called after their lines.
  number: { column: 'invoice_number', prefix: 'INV-', notCounted: 'QBJ-' },
  dateColumn: 'invoice_date',
  party: { column: 'customer_id', table: 'customers', type: 'customer', mayBePartner: true },
  columns,
  itemColumns: { tax_code_id: [readId], from_group_id: [readId], time_entry_id: [readId], cost_bill_id: [readId] },
  references: {
    sales_rep_id: 'sales_reps',
    tax_code_id: 'tax_codes',
    ar_account_id: 'accounts',
    matter_id: 'matters',
    from_group_id: 'products',
    cost_bill_id: 'bills',
    class_id: 'classes',
    location_id: 'tracking_locations',
  },
  statusAfter: (asked, stored) => {
    if (stored && stored !== 'draft') return stored;
    if (asked === 'draft' || (asked === undefined && stored)) return 'draft';
    return 'sent';
  },
  refuseChange,
  settle: async (client, companyId, { row }, stored) => {
    refuseSurplus(row, stored);
    if (stored) await keepReceivable(client, companyId, row, stored);
    if (row.matter_id !== null) await settleMatter(client, row, stored);
  },
  posting: {
    entryType: 'Invoice',
    goods: 'sold',
    isIssued: (status) => !unissuedStatuses.includes(status.toLowerCase()),
    findAccounts: findIncomeAccounts,
    journalLines: async (client, companyId, { row, lines }) =>
      (await buildInvoiceJournalEntries(companyId, row as unknown as PostedInvoice, lines as PostedLine[], client))
        .lines,
  },
};

/** What was paid belongs to one customer, and is counted in one currency at one rate. */
function refuseChange(stored: DocumentRow, fields: Record<string, unknown>): void {
  if (unissuedStatuses.includes(stored.status.toLowerCase()) && stored.status !== 'draft')
    throw badRequest(`A ${stored.status} invoice cannot be changed`);
  if (fields.status === 'draft' && stored.status !== 'draft')
    throw badRequest('This invoice is in the books already and cannot become a draft again');
  if (fields.status !== stored.status && unissuedStatuses.slice(1).includes(String(fields.status).toLowerCase()))
    throw badRequest('Invoices are not voided. Please delete this one, or write a credit memo.');
  if (Number(stored.amount_paid) === 0) return;
  const customerId = readId(fields.customer_id);
  const currency = readText(fields.currency ?? fields.currency_code)?.toUpperCase();
  if ((customerId && customerId !== stored.customer_id) || (currency && currency !== (stored.currency || 'USD')))
    throw badRequest('An invoice with payments keeps its customer and its currency. Remove the payments first.');
  const isForeign = stored.currency && stored.currency !== 'USD';
  if (isForeign && !isEmptyField(fields.exchange_rate) && Number(fields.exchange_rate) !== Number(stored.exchange_rate))
    throw badRequest('An invoice with payments keeps its exchange rate. Remove the payments first.');
}

/** What an invoice owes its customer, no payment could ever use up. Imported ones that do so already may stay as they are. */
function refuseSurplus(row: DocumentRow, stored: DocumentRow | null): void {
  const [total, paid] = [Number(row.total_amount), Number(row.amount_paid)];
  if (total >= paid || (stored && total >= Number(stored.total_amount))) return;
  if (paid === 0) throw badRequest('An invoice cannot come to less than zero. Please write a credit memo instead.');
  throw badRequest(
    `Invoice ${row.invoice_number} cannot come to less than the ${row.amount_paid} that were paid on it. ` +
      'Apply less of the payment to it first, or write a credit memo.',
  );
}

/** What was paid stands on the account that the invoice was owed on. On another one both would stay open for ever. */
async function keepReceivable(
  client: Transaction,
  companyId: number,
  row: DocumentRow,
  stored: DocumentRow,
): Promise<void> {
  if (row.ar_account_id === stored.ar_account_id || Number(stored.amount_paid) === 0) return;
  const accountOf = ({ ar_account_id }: DocumentRow) => receivableOfInvoice(client, companyId, { ar_account_id });
  if ((await accountOf(row)) !== (await accountOf(stored)))
    throw badRequest('An invoice with payments keeps its receivable account. Remove the payments first.');
}

/** Lawyers bill a matter to its own client. An invoice that goes to somebody else leaves its matter behind. */
async function settleMatter(client: Transaction, row: DocumentRow, stored: DocumentRow | null): Promise<void> {
  const { rowCount } = await client.query('SELECT FROM matters WHERE id = $1 AND customer_id = $2', [
    row.matter_id,
    row.customer_id,
  ]);
  if (rowCount > 0) return;
  if (stored?.matter_id !== row.matter_id) throw badRequest('This matter belongs to another client');
  await client.query('UPDATE invoices SET matter_id = NULL WHERE id = $1', [row.id]);
  row.matter_id = null;
}

/** Columns of JSON, such as the values of a company's own fields. */
export function readObject(value: unknown): string | null {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? JSON.stringify(value) : null;
}

function readRestriction(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  if (!['all', 'ach_only', 'card_only'].includes(String(value)))
    throw badRequest("restrict_payment_methods must be 'all', 'ach_only' or 'card_only'");
  return String(value);
}

// What a job's owner is asked for, by an application or for the retainage, is an ordinary invoice.
import { holdSeries } from '../../../documents/server/numbers.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { invoiceKind } from '../../../sales/server/invoices/invoice-kind.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import type { JobRow } from '../jobs/jobs.ts';

/** What invoices of jobs credit. */
export async function ensureCnAccounts(client: Transaction, companyId: number): Promise<{ contract_income: number }> {
  // The account is looked up whenever a job is invoiced and created if need be, so a company need
  // not set it up beforehand.
  const income = { name: 'Contract Revenue', type: 'Income', number: 4140, keepsNumber: true } as const;
  return { contract_income: await findOrCreateAccount(client, companyId, income) };
}

/**
 * Amounts are whole cents and may be negative: createPayApp passes the retainage as a negative
 * line, which brings the invoice down to what is due.
 */
interface JobInvoice {
  notes: string;
  due_date?: string;
  lines: readonly { description: string; cents: number }[];
}

/** Drafts an invoice to the job's owner, whose lines credit Contract Revenue. */
export async function insertJobInvoice(
  client: Transaction,
  author: Author,
  job: JobRow,
  { lines, ...header }: JobInvoice,
): Promise<{ id: number; invoice_number: string }> {
  // Comes before insertInvoice, which gives the invoice its number, and in the same transaction.
  await holdSeries(client, author.companyId, invoiceKind);
  const accounts = await ensureCnAccounts(client, author.companyId);
  // Each line is one piece at its full amount, without tax: -40,000 cents become a quantity of 1
  // at minus 400.
  const items = lines.map(({ description, cents }) => ({
    ...{ description, quantity: 1, unit_price: centsToDecimal(cents), tax_rate: 0 },
    account_id: accounts.contract_income,
  }));
  // customer_id is passed on unchecked, so the caller has to make sure that the job has a
  // customer, as createPayApp does. The invoice is dated today even when the period ended earlier;
  // the period is told in the notes.
  const draft = { ...header, customer_id: job.customer_id, invoice_date: todayLocal(), status: 'draft', items };
  const { id, invoice_number } = await insertInvoice(client, author, draft, 'program');
  return { id, invoice_number };
}

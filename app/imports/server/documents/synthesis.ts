// Builds the bills and invoices, and what was paid on them, that the imported history tells of.
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { BuiltDocuments, UnbuiltDocuments } from '../../common/migration-answers.ts';
import { holdImports } from '../batches/runs.ts';
import { isMigratedSql } from './imported-lines.ts';
import { settleDocuments } from './settling.ts';
import { documentTypes } from './source-types.ts';

/** Entries that a document has, or that are one themselves, as payments of bills are. */
const documentedSql = `
  SELECT transaction_id AS id FROM invoices WHERE company_id = $1
  UNION SELECT transaction_id FROM bills WHERE company_id = $1
  UNION SELECT transaction_id FROM customer_payments WHERE company_id = $1
  UNION SELECT transaction_id FROM invoice_payments WHERE company_id = $1
  UNION SELECT transaction_id FROM bill_payments WHERE company_id = $1
  UNION SELECT transaction_id FROM transaction_entries WHERE id IN (
    SELECT journal_line_id FROM invoices WHERE company_id = $1
    UNION ALL SELECT journal_line_id FROM bills WHERE company_id = $1
    UNION ALL SELECT journal_line_id FROM customer_payments WHERE company_id = $1
  )`;

interface EntryCounts {
  type: string;
  built: number;
  unbuilt: number;
}

async function countEntries(client: Runner, companyId: number, condition = 'TRUE') {
  const { rows } = await client.query<EntryCounts>(
    `SELECT transaction_type AS type, count(documented.id)::integer AS built,
       count(*) FILTER (WHERE documented.id IS NULL)::integer AS unbuilt
     FROM transactions entry LEFT JOIN (${documentedSql}) documented ON documented.id = entry.id
     WHERE company_id = $1 AND NOT is_voided AND transaction_type = ANY ($2) AND ${condition}
     GROUP BY transaction_type`,
    [companyId, Object.values(documentTypes).flat()],
  );
  const sum = (types: readonly string[], count: 'built' | 'unbuilt') =>
    rows.filter(({ type }) => types.includes(type)).reduce((total, row) => total + row[count], 0);
  return {
    unbuilt: (group: keyof typeof documentTypes) => sum(documentTypes[group], 'unbuilt'),
    built: (group: keyof typeof documentTypes) => sum(documentTypes[group], 'built'),
  };
}

export async function previewSynthesis(companyId: number): Promise<UnbuiltDocuments> {
  const { unbuilt } = await countEntries(database, companyId);
  return {
    orphan_bills: unbuilt('bills'),
    orphan_bill_payments: unbuilt('billPayments'),
    orphan_invoices: unbuilt('invoices'),
    orphan_invoice_payments: unbuilt('invoicePayments'),
  };
}

export async function synthesizeDocuments(author: Author): Promise<BuiltDocuments> {
  const { companyId, actor } = author;
  return journalTransaction(async (client) => {
    await holdImports(client, companyId);
    const before = await countEntries(client, companyId, isMigratedSql());
    const settled = await settleDocuments(client, author, { builds: true });
    const after = await countEntries(client, companyId, isMigratedSql());
    const { invoices, invoicePayments, bills, onBills, onInvoices } = settled;
    const summary = `Built ${invoices} invoices and ${bills} bills from the imported history`;
    if (invoices + bills + invoicePayments > 0) auditChange(client, companyId, actor, 'import', 0, 'create', summary);
    return {
      billsCreated: bills,
      billItemsCreated: settled.billItems,
      billPaymentsCreated: before.unbuilt('billPayments') - after.unbuilt('billPayments'),
      billsAlreadySynthesized: before.built('bills'),
      billPaymentsAlreadySynthesized: before.built('billPayments'),
      billPaymentsSkipped: after.unbuilt('billPayments'),
      invoicesCreated: invoices,
      invoiceItemsCreated: settled.invoiceItems,
      invoicePaymentsCreated: invoicePayments,
      invoicesAlreadySynthesized: before.built('invoices'),
      invoicePaymentsAlreadySynthesized: before.built('invoicePayments'),
      invoicePaymentsSkipped: after.unbuilt('invoicePayments'),
      placeholderBillsCreated: settled.olderBills,
      placeholderInvoicesCreated: settled.olderInvoices,
      vendorCreditsLeftOpen: onBills.unusedCredits,
      vendorCreditsApplied: onBills.credits,
      // A bill that is built stays as people have it since.
      billsRemovedForRebuild: 0,
      customerCreditsApplied: onInvoices.credits,
      errors: settled.errors,
    };
  });
}

// Invoices that older versions made from memorized templates: without a journal entry, or over nothing.
import type { DocumentRow } from '../../../../documents/server/document-kind.ts';
import { readStoredLines } from '../../../../documents/server/document-lines.ts';
import { holdRecord } from '../../../../frame/server/rows.ts';
import { postEntry } from '../../../../ledger/server/journal/journal.ts';
import {
  buildInvoiceJournalEntries,
  type PostedInvoice,
  type PostedLine,
} from '../../../../sales/server/invoices/invoice-journal.ts';
import { invoiceKind, isOwedSql } from '../../../../sales/server/invoices/invoice-kind.ts';
import { customerNameSql, type FoundRow, invoiceDocument, type RepairKind, usd } from '../kind.ts';
import { planDate } from '../plans.ts';
import { keepRows } from '../snapshot.ts';
import { refuseUnlessWhole } from './invoice-entries.ts';

/**
 * Both kinds in this area share these columns. The amount means the invoice total in the first
 * kind and the total worked out from the template in the second.
 */
interface TemplateInvoice extends FoundRow {
  date: string;
  invoice_number: string;
}

/** Older versions noted only the template and the day: then customer and date tell the invoice. */
const madeFromTemplate = (further = '') => `
  FROM invoices invoice
  JOIN memorized_transaction_history made ON made.company_id = invoice.company_id AND CASE
    WHEN document_id IS NULL THEN made.created_date = invoice_date
    ELSE document_type = 'invoice' AND document_id = invoice.id
  END
  JOIN memorized_transactions template ON template.id = memorized_transaction_id AND template.transaction_type = 'invoice'
    AND (document_id IS NOT NULL OR template.entity_id = invoice.customer_id)
  LEFT JOIN customers customer ON customer.id = customer_id ${further}
  WHERE invoice.company_id = $1 AND ($2::integer[] IS NULL OR invoice.id = ANY ($2)) AND ${isOwedSql('invoice')}`;

/**
 * An invoice qualifies if it has a total other than zero, no linked entry, and no invoice journal
 * of the company under its number. That last test keeps an invoice from being posted twice when
 * its journal exists but was never linked. DISTINCT is needed because several history rows can
 * match the same invoice, above all when they match by customer and date.
 */
export const templatesWithoutEntry: RepairKind<TemplateInvoice> = {
  key: 'template_no_journal',
  title: 'Invoices from templates that were never posted',
  what: 'Invoices made from a memorized template that have no journal entry, so that nobody owes them in the books.',
  why: 'Earlier versions saved the invoices of templates without posting them.',
  prefix: 'inv',
  itemType: 'invoice',
  find: `
    SELECT DISTINCT invoice.id, invoice_number, invoice_date AS date, total_amount AS amount, ${customerNameSql} AS party
    ${madeFromTemplate()} AND total_amount <> 0 AND invoice.transaction_id IS NULL AND NOT EXISTS (
      SELECT FROM transactions entry
      WHERE entry.company_id = $1 AND lower(transaction_type) = 'invoice' AND reference_number = invoice_number
    )`,
  describe: ({ id, invoice_number, amount }) => ({
    document: invoiceDocument(id, invoice_number),
    problem: `The invoice (${usd(amount)}) has no journal entry.`,
  }),
  // The plan builds the entry that the invoice should have had, from its own stored header and
  // lines, and shows the same lines that carryOut later posts.
  async plan(client, { companyId, userId, lockDate }, { id, invoice_number, date }) {
    // The scan row holds only what the list shows. The posting also needs customer, class and
    // location, so the full invoice is read here.
    const invoice = await holdRecord<DocumentRow & PostedInvoice>(client, 'invoices', companyId, id);
    const items = (await readStoredLines(client, invoiceKind, id)) as PostedLine[];
    // This check comes before the journal lines are built, so that an invoice it refuses never
    // reaches the posting.
    refuseUnlessWhole(invoice, items);
    const { lines } = await buildInvoiceJournalEntries(companyId, invoice, items, client);
    // An invoice dated in a locked period is posted on the first open day. The date on the invoice
    // itself stays as it was, because carryOut writes only its transaction_id.
    const planned = planDate(date, lockDate);
    const owner = { type: 'invoice', id };
    return {
      action: 'post',
      ...planned,
      description: `Invoice ${invoice_number}, posted as it stands`,
      lines,
      async carryOut() {
        // The entry is typed and numbered as an invoice journal and names the invoice as its
        // owner, so that later scans by number or by owner can match the two.
        const header = {
          transaction_date: planned.date,
          reference_number: invoice_number,
          transaction_type: 'Invoice',
          entity_type: 'customer',
          entity_id: invoice.customer_id,
          class_id: invoice.class_id,
          location_id: invoice.location_id,
          owner,
        };
        // Only the link to the entry changes on the invoice, so this is the one column to keep. A
        // further column written in the callback would have to be named here too, or the snapshot
        // would lack its old value.
        const watched = [{ table: 'invoices', ids: [id], columns: ['transaction_id'] }];
        const { result, rows } = await keepRows(client, watched, async () => {
          // The invoice may be old, and its accounts may have been set inactive since.
          const posting = { companyId, userId, header, lines, takesInactiveAccounts: true };
          const entry = await postEntry(client, posting);
          // The link can be written only once the entry has its id. It also takes the invoice off
          // the list, since the scan asks for a transaction_id that is null.
          await client.query('UPDATE invoices SET transaction_id = $2 WHERE id = $1', [id, entry.id]);
          return entry;
        });
        // The snapshot names the new entry together with its owner, beside the kept rows of the
        // invoice.
        const posted = [{ id: result.id, owner }];
        return { correctingId: result.id, reopenedYears: result.reopenedYears, snapshot: { rows, posted } };
      },
    };
  },
};

/** A figure within JSON; what is none counts as 0. */
const figure = (json: string, name: string) =>
  `CASE WHEN ${json} ->> '${name}' ~ '^-?[0-9]{1,12}([.][0-9]+)?$' THEN (${json} ->> '${name}')::numeric ELSE 0 END`;

/**
 * A template keeps its lines under one of two names. A filled "items" array wins; if it is empty
 * or no array, "line_items" is used, and failing that an empty list. The type tests matter because
 * jsonb_array_elements raises an error on anything but an array.
 */
const templateLines = `CASE WHEN jsonb_typeof(template_data -> 'items') = 'array' AND template_data -> 'items' <> '[]'
  THEN template_data -> 'items' WHEN jsonb_typeof(template_data -> 'line_items') = 'array' THEN template_data -> 'line_items'
  ELSE '[]' END`;

/**
 * A line counts with its amount, or with quantity times unit price where the amount is missing or
 * 0; a missing or zero quantity counts as 1. Tax is added to the sum before the discount comes
 * off. Lines of 40 and of 3 at 20, with 10 percent tax and a discount of 5, give 100 * 1.10 - 5 =
 * 105.00. A template without lines sums to null, which fails the later test for expected > 0.
 */
const templateTotal = `CROSS JOIN LATERAL (
  SELECT round(sum(COALESCE(
    NULLIF(${figure('line', 'amount')}, 0),
    COALESCE(NULLIF(${figure('line', 'quantity')}, 0), 1) * ${figure('line', 'unit_price')}
  )) * (1 + ${figure('template_data', 'tax_rate')} / 100) - ${figure('template_data', 'discount_amount')}, 2) AS expected
  FROM jsonb_array_elements(${templateLines}) line
) template_total`;

/** Whoever knows the customer decides whether to bill what was left out. */
export const templatesOverNothing: RepairKind<TemplateInvoice & { template_name: string }> = {
  key: 'template_zero_amount',
  title: 'Invoices of 0.00 from templates',
  what: 'Invoices over nothing whose memorized template comes to an amount.',
  why: 'Earlier versions took the stored total of the template, which could be missing, in place of its lines.',
  prefix: 'inv',
  itemType: 'invoice',
  find: `
    SELECT DISTINCT ON (invoice.id) invoice.id, invoice_number, invoice_date AS date, expected AS amount, template_name,
      ${customerNameSql} AS party
    ${madeFromTemplate(templateTotal)} AND total_amount = 0 AND document_id IS NULL AND expected > 0
    ORDER BY invoice.id`,
  // The amount shown is the template's, as the invoice itself has none. This kind offers a
  // description but no plan, so nothing is posted from here.
  describe: ({ id, invoice_number, amount, template_name }) => ({
    document: invoiceDocument(id, invoice_number),
    problem: `The invoice comes to $0.00, its template "${template_name}" to ${usd(amount)}.`,
  }),
};

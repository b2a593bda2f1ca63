// Everything that the papers of invoices and estimates show, read as it stands at one moment.
import type {
  DocumentRecord,
  EstimateRecord,
  InvoiceRecord,
  RecordLine,
} from '../../documents/common/paper/document-record.ts';
import { readDocumentLines } from '../../documents/server/document-reads.ts';
import { readLook } from '../../documents/server/paper/look.ts';
import { readPaymentBlock } from '../../documents/server/paper/payment-block-store.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import { type Runner, readSnapshot } from '../../frame/server/database.ts';
import { readTaxCodes } from '../../tax/server/tax-codes.ts';
import type { EstimateLine } from '../common/estimates.ts';
import { depositCents, type InvoiceDetail, type InvoiceLine } from '../common/invoices.ts';
import { estimateKind } from './estimates/estimate-kind.ts';
import { invoiceKind } from './invoices/invoice-kind.ts';
import { readSchedule } from './payment-schedule.ts';

/** Whose document it is and for whom, in the names of its record. */
const parties = `customer.customer_name, customer.company_name AS customer_company, customer.email AS customer_email,
  customer.phone AS customer_phone, customer.address AS billing_address, customer.city AS billing_city,
  customer.state AS billing_state, customer.zip AS billing_zip, customer.country AS billing_country,
  company.name AS company_name, company.address AS company_address, company.city AS company_city,
  company.state AS company_state, company.zip AS company_zip, company.country AS company_country,
  company.phone AS company_phone, company.email AS company_email, company.website AS company_website,
  company.tax_id AS company_tax_id, rep.name AS sales_rep_name`;

/** Null when the company has no such invoice. */
export function loadInvoiceForPdf(companyId: number, invoiceId: number): Promise<InvoiceRecord | null> {
  // All reads below share one snapshot, so a payment that arrives meanwhile can't show up in the
  // payment list and be lacking in the amount paid, or the other way round.
  return readSnapshot(async (client) => {
    // Customer and sales rep are left joins: an invoice without them still loads, with nulls in
    // their columns. The company id in the condition makes another company's invoice count as
    // absent.
    const { rows } = await client.query<InvoiceRecord & DepositTerms & Templated>(
      `SELECT invoices.*, ${parties}
       FROM invoices JOIN companies company ON company.id = invoices.company_id
         LEFT JOIN customers customer ON customer.id = invoices.customer_id
         LEFT JOIN sales_reps rep ON rep.id = invoices.sales_rep_id
       WHERE invoices.id = $1 AND invoices.company_id = $2`,
      [invoiceId, companyId],
    );
    if (!rows[0]) return null;
    const { rows: payments } = await client.query<{ payment_date: string; payment_method: string; amount: string }>(
      `SELECT payment_date, payment_method, amount FROM invoice_payment_rows
       WHERE invoice_id = $1 ORDER BY payment_date, id`,
      [invoiceId],
    );
    const items = await readInvoiceLines(client, invoiceId);
    const scheduleItems = await readSchedule(client, companyId, 'invoice', invoiceId);
    const payment_block = await readPaymentBlock(client, companyId);
    // The deposit is reckoned from the raw row, as its terms and the amount paid are columns of
    // the invoice itself.
    const record = { ...rows[0], deposit_due: depositDue(rows[0]), items, scheduleItems };
    return { ...(await complete(client, companyId, record)), payments, payment_block };
  });
}

type DepositTerms = Pick<InvoiceDetail, 'status' | 'total_amount' | 'amount_paid' | 'deposit_type' | 'deposit_value'>;

/** What comes in first pays the deposit. */
function depositDue({ status, total_amount, amount_paid, deposit_type, deposit_value }: DepositTerms): string | null {
  // Without a deposit type nothing was asked for, and a cancelled or voided invoice asks for
  // nothing any more. The status is compared in lower case, so its spelling in the row doesn't
  // matter.
  if (!deposit_type || ['void', 'voided', 'cancelled'].includes(status.toLowerCase())) return null;
  const [total, paid] = [toCents(total_amount) ?? 0, toCents(amount_paid) ?? 0];
  // The deposit is capped at the total, so a fixed 500.00 on an invoice of 300.00 asks for 300.00
  // at most. In cents: 30 % of 206158 is 61847, and with 10000 paid, 51847 are still due.
  const due = Math.min(depositCents(total, deposit_type, deposit_value), total) - paid;
  // A deposit that is covered or overpaid gives null rather than zero or a negative amount.
  return due > 0 ? centsToDecimal(due) : null;
}

/** With what an estimate had quoted for them. */
async function readInvoiceLines(client: Runner, invoiceId: number): Promise<RecordLine[]> {
  const lines = await readDocumentLines<InvoiceLine & { estimate_item_id: number | null }>(
    client,
    invoiceKind,
    invoiceId,
  );
  // Lines that come from no estimate drop out here, because flatMap flattens the empty array away.
  const quotedIds = lines.flatMap((line) => line.estimate_item_id ?? []);
  if (quotedIds.length === 0) return lines;
  const { rows } = await client.query<{ id: number; quantity: string; unit_price: string }>(
    'SELECT id, quantity, unit_price FROM estimate_items WHERE id = ANY ($1)',
    [quotedIds],
  );
  // A line without an estimate item, or whose item is no longer stored, gets an undefined quoted
  // and otherwise stays as it is. The order of the lines is kept.
  return lines.map((line) => ({ ...line, quoted: rows.find(({ id }) => id === line.estimate_item_id) }));
}

/** Null when the company has no such estimate, or nobody whom it is for. */
export function loadEstimateForPdf(companyId: number, estimateId: number): Promise<EstimateRecord | null> {
  return readSnapshot(async (client) => {
    // Unlike for invoices, the customer is an inner join: an estimate without one yields no row
    // and so null.
    const { rows } = await client.query<EstimateRecord & Templated>(
      `SELECT estimates.*, ${parties}
       FROM estimates JOIN companies company ON company.id = estimates.company_id
         JOIN customers customer ON customer.id = estimates.customer_id
         LEFT JOIN sales_reps rep ON rep.id = estimates.sales_rep_id
       WHERE estimates.id = $1 AND estimates.company_id = $2`,
      [estimateId, companyId],
    );
    if (!rows[0]) return null;
    const items = await readDocumentLines<EstimateLine>(client, estimateKind, estimateId);
    const scheduleItems = await readSchedule(client, companyId, 'estimate', estimateId);
    return complete(client, companyId, { ...rows[0], items, scheduleItems });
  });
}

/**
 * The column that complete needs from the row to pick the look, besides what the record itself
 * declares.
 */
interface Templated {
  template_id: number | null;
}

/** Adds the look, and the names of the taxes. */
async function complete<Row extends DocumentRecord & Templated>(
  client: Runner,
  companyId: number,
  record: Row,
): Promise<Row> {
  // Codes are gathered from the document and from each of its lines, since a line can have one of
  // its own. Nulls drop out, and the set below asks for a repeated code once.
  const codes = [record, ...record.items].flatMap((each) => each.tax_code_id ?? []);
  const tax_codes = codes.length > 0 ? await readTaxCodes(client, companyId, [...new Set(codes)]) : [];
  // The look is spread last, so where it has a field of the same name as the record, the look
  // wins.
  return { ...record, tax_codes, ...(await readLook(client, companyId, record.template_id)) };
}

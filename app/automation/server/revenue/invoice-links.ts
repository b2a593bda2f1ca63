// Which invoices billed a contract. Invoices know nothing of contracts; what was billed and what was earned is compared here.
// Contracts are in US dollars like the books, so invoices in other currencies count with what they are worth there.
import { readAmount } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { INCOME_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import type { ListedContract } from '../../common/revenue/contracts.ts';
import type {
  BoundInvoice,
  ContractReconciliation,
  EligibleInvoice,
  IncomeLine,
  InvoiceLink,
  ListedInvoiceLink,
} from '../../common/revenue/disclosures.ts';
import { _getOwnedContractOrFail } from './contracts.ts';
import { readObligationId } from './estimates.ts';

/**
 * The SQL pieces here refer to the invoice by the alias "invoice", so each query that uses them
 * must name it so. Without a base currency total the plain total is taken.
 */
const totalSql = 'COALESCE(invoice.base_currency_total, invoice.total_amount)';
/**
 * Converts a part of an invoice by the ratio of its two totals: a tax of 20 on a total of 120 that
 * is worth 132 in the books gives 20 * 132 / 120 = 22.00. A total of zero has no ratio, so the
 * amount is taken as it is, and a missing amount counts as 0.
 */
const inDollarsSql = (amount: string) =>
  `COALESCE(ROUND(${amount} * ${totalSql} / NULLIF(invoice.total_amount, 0), 2), ${amount}, 0)`;
/**
 * Adds up the links of all contracts to this invoice, not just those of the one at hand.
 */
const boundSql = `(SELECT COALESCE(sum(amount), 0) FROM contract_invoice_links WHERE invoice_id = invoice.id)`;

/** Lines without an account credit that of their product, or the company's usual one. */
const creditedAccounts = `invoice_items item JOIN companies company ON company.id = item.company_id
  LEFT JOIN products product ON product.id = item.product_id
  LEFT JOIN accounts account
    ON account.id = COALESCE(item.account_id, product.income_account_id, company.default_income_account_id)`;

/** The customer's, whatever is still unbound of them. */
export async function listEligibleInvoices(client: Runner, contract: ListedContract): Promise<EligibleInvoice[]> {
  // An invoice without a status counts as a draft and is listed. One that is bound in full is
  // listed too; already_bound beside total_amount shows what is left.
  const { rows } = await client.query<EligibleInvoice>(
    `SELECT id, invoice_number, invoice_date, ${totalSql} AS total_amount, ${inDollarsSql('invoice.tax_amount')} AS sales_tax,
       status, ${boundSql}::float AS already_bound
     FROM invoices invoice
     WHERE company_id = $1 AND customer_id = $2 AND lower(COALESCE(status, 'draft')) NOT IN ('void', 'voided')
     ORDER BY invoice_date DESC, id DESC`,
    [contract.company_id, contract.customer_id],
  );
  return rows;
}

export async function listLinks(client: Runner, contract: ListedContract): Promise<ListedInvoiceLink[]> {
  // income_discount is what the invoice's posting took off income accounts as a discount.
  // deferred_surplus compares the lines credited to a deferred revenue account of any contract of
  // the company with all that is bound of the invoice: 1000 credited and 800 bound leave 200. It
  // is negative when more is bound than was credited there.
  const { rows } = await client.query<ListedInvoiceLink>(
    `SELECT link.*, invoice_number, invoice_date, ${totalSql} AS invoice_total,
       invoice.status AS invoice_status, obligation.name AS obligation_name, (
         SELECT COALESCE(sum(debit - credit), 0)
         FROM transaction_entries line JOIN accounts account ON account.id = account_id
         WHERE line.transaction_id = invoice.transaction_id AND memo = 'Invoice discount' AND account_type IN ${INCOME_TYPES_SQL}
       ) AS income_discount, (
         SELECT ${inDollarsSql('sum(item.amount)')} FROM ${creditedAccounts}
         WHERE item.invoice_id = invoice.id
           AND account.id IN (SELECT deferred_revenue_account_id FROM revenue_contracts WHERE company_id = $2)
       ) - ${boundSql} AS deferred_surplus
     FROM contract_invoice_links link JOIN invoices invoice ON invoice.id = link.invoice_id
       LEFT JOIN performance_obligations obligation ON obligation.id = link.obligation_id
     WHERE link.contract_id = $1 ORDER BY invoice_date DESC, link.id`,
    [contract.id, contract.company_id],
  );
  return withIncomeLines(client, contract, rows);
}

export function bindInvoice(companyId: number, contractId: number, body: unknown): Promise<BoundInvoice> {
  const fields = fieldsOf(body);
  return saveOnce(companyId, { ...fields, contractId }, async (client) => {
    const contract = await _getOwnedContractOrFail(client, contractId, companyId);
    const [invoiceId, cents] = [readId(fields.invoice_id), readAmount(fields.amount)];
    if (invoiceId === null || cents === null) throw badRequest('invoice_id and a positive amount are required');
    // Two amounts that are bound at once would both find the same rest.
    const { rowCount } = await client.query(
      'SELECT FROM invoices WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
      [invoiceId, companyId],
    );
    // An invoice of another company gets the same answer as one that does not exist.
    if (rowCount === 0) throw notFound('Invoice not found');
    // This has to be a statement after the lock. Read before it, the rest could miss a binding
    // that commits during the wait.
    const { rows: rests } = await client.query<{ rest: string }>(
      `SELECT ${totalSql} - ${boundSql} AS rest FROM invoices invoice WHERE id = $1`,
      [invoiceId],
    );
    const rest = rests[0]!.rest;
    // One cent of tolerance: with 100.00 unbound, 100.01 is accepted and 100.02 is refused.
    if (cents > toCents(rest)! + 1)
      throw badRequest(`Cannot bind $${centsToDecimal(cents)} — only $${rest} of this invoice is unbound.`);
    const obligationId = await readObligationId(client, contractId, fields.obligation_id);
    // Binding an invoice again to the same obligation replaces the amount and does not add to it:
    // 300 after 200 leaves 300. Insert and update both return the row, so there is one to answer
    // with.
    const { rows } = await client.query<InvoiceLink>(
      `INSERT INTO contract_invoice_links (contract_id, invoice_id, obligation_id, amount) VALUES ($1, $2, $3, $4)
       ON CONFLICT (invoice_id, obligation_id) DO UPDATE SET amount = excluded.amount RETURNING *`,
      [contractId, invoiceId, obligationId, centsToDecimal(cents)],
    );
    return (await withIncomeLines(client, contract, rows))[0]!;
  });
}

async function withIncomeLines<Link extends InvoiceLink>(
  client: Runner,
  { company_id, deferred_revenue_account_id }: ListedContract,
  links: readonly Link[],
): Promise<(Link & BoundInvoice)[]> {
  // One query serves all links. Headings, subtotals and lines of zero are left out, and so are
  // lines that credit an account of another type than income. A line for which no account is found
  // stays in, with account_name null.
  const { rows } = await client.query<IncomeLine & { invoice_id: number }>(
    `SELECT item.invoice_id, item.id, item.description, ${inDollarsSql('item.amount')} AS amount, account_name
     FROM ${creditedAccounts} JOIN invoices invoice ON invoice.id = item.invoice_id
     WHERE item.company_id = $1 AND item.invoice_id = ANY ($2) AND item.amount <> 0
       AND item.line_type NOT IN ('subtotal', 'group_header', 'info')
       AND (account.id IS NULL OR account_type IN ${INCOME_TYPES_SQL})
     ORDER BY item.sort_order, item.id`,
    [company_id, links.map((link) => link.invoice_id)],
  );
  const byInvoice = Map.groupBy(rows, (line) => line.invoice_id);
  // Order and number of the links are kept. Two links to one invoice get the same lines, and an
  // invoice without such lines gets an empty list. invoice_id served the grouping and is taken off
  // the lines.
  return links.map((link) => ({
    ...link,
    deferred_revenue_account_id,
    income_lines: (byInvoice.get(link.invoice_id) ?? []).map(({ invoice_id, ...line }) => line),
  }));
}

/**
 * Needs a contract that the caller has already checked, since no company is looked at here. A link
 * of another contract counts as not found.
 */
export async function unbindInvoice(client: Runner, contractId: number, id: number): Promise<void> {
  const { rowCount } = await client.query('DELETE FROM contract_invoice_links WHERE id = $1 AND contract_id = $2', [
    id,
    contractId,
  ]);
  if (rowCount === 0) throw notFound('Link not found');
}

export async function reconcileContract(client: Runner, contract: ListedContract): Promise<ContractReconciliation> {
  const { rows } = await client.query<{ billed: string }>(
    'SELECT COALESCE(sum(amount), 0) AS billed FROM contract_invoice_links WHERE contract_id = $1',
    [contract.id],
  );
  // Links without an obligation count in billed_total but under none of the obligations, so these
  // sums can stay below the total.
  const { rows: obligations } = await client.query<ContractReconciliation['obligations'][number]>(
    `SELECT id, name, allocated_amount, recognized_amount, (
       SELECT COALESCE(sum(amount), 0)::float FROM contract_invoice_links WHERE obligation_id = obligation.id
     ) AS billed_to_obligation
     FROM performance_obligations obligation WHERE contract_id = $1 ORDER BY display_order, id`,
    [contract.id],
  );
  // What was recognized comes from the contract as the caller read it, while what was billed is
  // summed up here.
  const [billed, recognized] = [toCents(rows[0]!.billed)!, toCents(contract.recognized_amount)!];
  const value = toCents(contract.contract_value)!;
  // Billed and recognized are netted, so at most one of asset and liability is above zero: 500
  // recognized and 300 billed give an asset of 200 and a liability of 0. A transaction price that
  // is missing or zero gives way to the contract value.
  return {
    contract_id: contract.id,
    contract_value: centsToNumber(value),
    transaction_price: centsToNumber(toCents(contract.transaction_price) || value),
    billed_total: centsToNumber(billed),
    recognized_total: centsToNumber(recognized),
    contract_asset: centsToNumber(Math.max(recognized - billed, 0)),
    contract_liability: centsToNumber(Math.max(billed - recognized, 0)),
    obligations,
  };
}

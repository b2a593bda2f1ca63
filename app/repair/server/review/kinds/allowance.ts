// What customers owe, posted to the allowance for doubtful accounts: many charts type that as a receivable too.
import { toCents } from '../../../../frame/common/money.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import { contraReceivableSql, getSystemArAccountId } from '../../../../ledger/server/accounts/posting-accounts.ts';
import { validateArAccountId } from '../../../../sales/server/receivable-accounts.ts';
import { customerNameSql, documentLabel, type FoundRow, isSettledSql, type RepairKind, usd } from '../kind.ts';
import { correctingPlan } from '../plans.ts';
import { refuseWhollyWrong } from '../whole-entries.ts';

/**
 * One entry on one allowance account. An entry that touches two such accounts gives two rows, told
 * apart by `account_id` in their keys.
 */
interface MisplacedReceivable extends FoundRow {
  date: string;
  account_id: number;
  account_name: string;
  /** Debits less credits. */
  net: string;
  reference: string | null;
  type: string;
  /**
   * Set only when the entry is of the type invoice and its reference is the number of an invoice
   * of this company.
   */
  invoice_id: number | null;
  ar_account_id: number | null;
  /**
   * Comes from the invoice, or else from the entry's own customer; null when neither names one.
   */
  customer_id: number | null;
}

const labelOf = ({ type, reference }: MisplacedReceivable) => documentLabel(type, reference);

/**
 * The inner query nets each entry per allowance account and drops what comes to less than half a
 * cent. What remains must be an invoice or a customer's payment that isn't voided or already
 * settled by another repair. An invoice with an item booked to the allowance is left out, since
 * there the account was chosen on the invoice itself.
 */
export const allowance: RepairKind<MisplacedReceivable> = {
  key: 'ar_allowance',
  title: 'Receivables booked to the allowance for doubtful accounts',
  what: 'Sales and customer payments that were posted to the allowance instead of Accounts Receivable.',
  why: 'Earlier versions took the first account of the type Accounts Receivable, even where that was the allowance.',
  prefix: 'tx',
  itemType: 'transaction',
  // An entry that has a line of its own on the allowance, beside the receivable, uses it as it is meant.
  find: `
    SELECT entry.id, allowance.id AS account_id, account_name, transaction_date AS date, abs(moved.net) AS amount, moved.net,
      entry.reference_number AS reference, transaction_type AS type, invoice.id AS invoice_id, invoice.ar_account_id,
      customer.id AS customer_id, ${customerNameSql} AS party, entry.id AS source_transaction_id
    FROM (
      SELECT transaction_id, account_id, sum(debit - credit) AS net FROM transaction_entries
      WHERE account_id IN (
        SELECT id FROM accounts WHERE company_id = $1 AND account_type = 'Accounts Receivable' AND ${contraReceivableSql()}
      ) AND ($2::integer[] IS NULL OR transaction_id = ANY ($2))
      GROUP BY transaction_id, account_id HAVING abs(sum(debit - credit)) >= 0.005
    ) moved
    JOIN accounts allowance ON allowance.id = moved.account_id
    JOIN transactions entry ON entry.id = moved.transaction_id
    LEFT JOIN invoices invoice
      ON invoice.company_id = $1 AND invoice_number = reference_number AND lower(transaction_type) = 'invoice'
    LEFT JOIN customers customer
      ON customer.id = COALESCE(invoice.customer_id, CASE WHEN entry.entity_type = 'customer' THEN entry.entity_id END)
    WHERE NOT is_voided AND owner_type IS DISTINCT FROM 'voided transaction' AND NOT ${isSettledSql('entry')}
      AND (lower(transaction_type) = 'invoice' OR transaction_type IN ('Customer Payment', 'Invoice Payment')
        OR (lower(transaction_type) = 'payment' AND entry.entity_type = 'customer'))
      AND NOT EXISTS (SELECT FROM invoice_items WHERE invoice_id = invoice.id AND account_id = allowance.id)
      AND NOT EXISTS (
        SELECT FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
        WHERE line.transaction_id = entry.id AND account_type = 'Accounts Receivable' AND NOT ${contraReceivableSql()}
      )`,
  describe: (row) => {
    const label = labelOf(row);
    // An entry of the type invoice may have no invoice that matches its reference; then the entry
    // itself is the document.
    const document = row.invoice_id
      ? { type: 'invoice', id: row.invoice_id, label }
      : { type: 'transaction', id: row.id, label };
    const subject = row.type.toLowerCase() === 'invoice' ? 'The invoice' : 'The entry';
    // The sign tells the direction: a net of 250 was debited as a sale, a net of -80 was credited
    // as a payment. The amount in the text is without sign.
    const done = Number(row.net) > 0 ? `${subject} debited` : 'The payment credited';
    return {
      document,
      problem: `${done} ${row.account_name} ${usd(row.amount)} instead of Accounts Receivable.`,
    };
  },
  async plan(client, scope, row) {
    const { companyId } = scope;
    // Its answer isn't used: it can stop this plan only by throwing, so it comes before any
    // account is chosen.
    await refuseWhollyWrong(client, scope, row);
    // The account named on the invoice goes first, if it passes the check. Payments have no
    // invoice here, so they go straight to the company's own receivable account.
    const receivable =
      (row.ar_account_id && (await validateArAccountId(companyId, row.ar_account_id, client))) ||
      (await getSystemArAccountId(companyId, client));
    if (!receivable)
      throw badRequest(
        'This company has no Accounts Receivable account other than the allowance. Add one in the Chart of Accounts, then scan again.',
      );
    // Moving the amount from an account to itself would change nothing, yet the finding would be
    // logged as repaired.
    if (receivable === row.account_id) throw badRequest("The allowance is still the company's A/R account.");
    const memo = `Correction: receivable posted to the allowance on ${labelOf(row)}`;
    // Only the receivable line names the customer; the line that clears the allowance doesn't.
    const customer = row.customer_id ? { entity_type: 'customer', entity_id: row.customer_id } : {};
    // The sign is kept. A net of 250 debits the receivable and credits the allowance with 250; a
    // net of -80 puts -80 on both lines, which means the opposite move.
    const cents = toCents(row.net)!;
    // The wrong entry is corrected by a second one that names it. Without a reference, entry 40
    // gives 'CORR-40'.
    return correctingPlan(client, scope, {
      day: row.date,
      description: `${memo} (corrects journal #${row.id})`,
      reference: `CORR-${row.reference || row.id}`,
      customerId: row.customer_id,
      lines: [
        { account_id: receivable, debit: cents / 100, memo, ...customer },
        { account_id: row.account_id, credit: cents / 100, memo },
      ],
    });
  },
};

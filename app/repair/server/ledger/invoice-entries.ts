// Entries of invoices that an import left out of balance. They are mended where the books say for certain what is wrong,
// and balance afterwards.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { type RepairAnswer, repairEach } from './repair-run.ts';

/**
 * What `mendEntry` needs to know of an entry. Both searches below select these columns.
 */
interface DamagedEntry {
  invoice_id: number;
  invoice_number: string;
  transaction_id: number;
  transaction_date: string;
}

export interface WrongCredit extends DamagedEntry {
  /** The line's. */
  entry_id: number;
  account_id: number;
  account_name: string;
  account_type: string;
  debit: string;
  credit: string;
  memo: string | null;
}

/**
 * Credits of liabilities that should have been debits, such as a deposit that an invoice uses up: the entry is short on
 * debits by exactly twice the line. Sales tax is credited to a liability too, and rightly.
 */
export async function findWrongCredits(companyId: number): Promise<WrongCredit[]> {
  // An invoice of 1000 that uses up a deposit of 200 should debit 800 to receivables and 200 to
  // the deposit. With the deposit credited, credits are 1200 against debits of 800: short by 400,
  // twice the line. In an entry that balances the difference is 0, so none of its credits can
  // match, and that keeps sales tax out.
  const { rows } = await database.query<WrongCredit>(
    `SELECT line.id AS entry_id, line.transaction_id, line.account_id, line.credit, line.debit, line.memo,
       account_name, account_type, invoice_number, invoice.id AS invoice_id, entry.transaction_date
     FROM invoices invoice
     JOIN transactions entry ON entry.id = invoice.transaction_id AND entry.transaction_type = 'Invoice'
     JOIN transaction_entries line ON line.transaction_id = entry.id AND line.credit > 0
     JOIN accounts account ON account.id = line.account_id
     WHERE invoice.company_id = $1 AND account_type ~* 'liabilit|payable'
       AND system_account_type IS DISTINCT FROM 'accounts_receivable'
       AND 2 * line.credit = (SELECT sum(credit - debit) FROM transaction_entries WHERE transaction_id = entry.id)
     ORDER BY invoice_number, line.id`,
    [companyId],
  );
  return rows;
}

export async function turnWrongCredits(author: Author): Promise<RepairAnswer> {
  const found = await findWrongCredits(author.companyId);
  // Two credits of the same amount can both be half of what is missing, so an entry may be found
  // more than once.
  const ofEntries = Map.groupBy(found, (line) => line.transaction_id);
  const repairs = found.map((wrong) => ({
    day: wrong.transaction_date,
    number: wrong.invoice_number,
    names: { entry_id: wrong.entry_id, invoice_number: wrong.invoice_number },
    run: async () => {
      // If 400 is missing and there are two credits of 200, turning either would balance the
      // entry, and nothing tells which is right. Then neither is turned. Thrown within `run`, the
      // refusal concerns this repair and not the making of the list.
      if (ofEntries.get(wrong.transaction_id)!.length > 1)
        throw badRequest('More than one line of this entry could be the wrong one');
      // Swapping the sides of a credit of 200 moves the difference by 400. The lines are read anew
      // by then: had somebody turned this one meanwhile, it would be turned back, and the entry,
      // no longer in balance, refused.
      return mendEntry(author, wrong, (lines) =>
        lines.map((line) => (line.id === wrong.entry_id ? { ...line, debit: line.credit, credit: line.debit } : line)),
      );
    },
  }));
  return repairEach(author.companyId, repairs, (counts) => `Repaired ${counts} invoice liability entries`);
}

export interface MissingDiscount extends DamagedEntry {
  discount_amount: string;
  currency: string;
  /**
   * In dollars and already a number, whereas `discount_amount` is text in the invoice's currency.
   */
  missing_debit_usd: number;
}

/**
 * Serves both to recognize a discount line and to mark the added one, so that a mended invoice
 * isn't found again.
 */
const discountMemo = 'Invoice discount';

/** Invoices with a discount whose entry is short on debits by just that and has no line for it. */
export async function findMissingDiscounts(companyId: number): Promise<MissingDiscount[]> {
  // The discount is divided by the exchange rate: 50 at a rate of 1.25 are 40 dollars, and a
  // shortfall of 40.02 still matches, being less than 0.05 off. An invoice without a currency
  // counts as one in dollars. An entry without lines has no sum and is left out.
  const { rows } = await database.query<MissingDiscount>(
    `SELECT invoice.id AS invoice_id, invoice_number, transaction_id, discount_amount, COALESCE(currency, 'USD') AS currency,
       missing::float AS missing_debit_usd, entry.transaction_date
     FROM invoices invoice JOIN transactions entry ON entry.id = invoice.transaction_id
     CROSS JOIN LATERAL (
       SELECT sum(credit - debit) AS missing, count(*) FILTER (WHERE memo = $2) AS discounts
       FROM transaction_entries WHERE transaction_id = entry.id
     ) lines
     WHERE invoice.company_id = $1 AND discount_amount > 0 AND discounts = 0 AND missing > 0.005 AND abs(
       missing - discount_amount / CASE WHEN currency <> 'USD' AND exchange_rate > 0 THEN exchange_rate ELSE 1 END
     ) < 0.05
     ORDER BY invoice.id`,
    [companyId, discountMemo],
  );
  return rows;
}

export async function addMissingDiscounts(author: Author): Promise<RepairAnswer> {
  const found = await findMissingDiscounts(author.companyId);
  const repairs = found.map((invoice) => ({
    day: invoice.transaction_date,
    number: invoice.invoice_number,
    names: { invoice_number: invoice.invoice_number },
    run: () =>
      mendEntry(author, invoice, async (lines, client) => {
        const discounts = { name: 'Sales Discounts', type: 'Income' } as const;
        // Uses the client of the repair, so that an account created here belongs to the same
        // transaction as the line that needs it.
        const account_id = await findOrCreateAccount(client, author.companyId, discounts);
        // The new line names the same party as the first line of the entry.
        const { entity_type, entity_id } = lines[0] ?? {};
        // Takes what the entry lacks, not the converted discount, which may differ by some cents
        // and would leave the entry out of balance. Going through cents removes the inexactness of
        // the float.
        const debit = centsToDecimal(toCents(invoice.missing_debit_usd)!);
        return [...lines, { account_id, debit, memo: discountMemo, entity_type, entity_id }];
      }),
  }));
  return repairEach(author.companyId, repairs, (counts) => `Repaired ${counts} invoices missing their discount entry`);
}

/** Replaces the lines of an invoice's entry. One that wouldn't balance then is refused, and stays as it was. */
function mendEntry(
  { companyId, actor }: Author,
  { invoice_id, invoice_number, transaction_id, transaction_date }: DamagedEntry,
  mend: (lines: EntryLine[], client: Transaction) => EntryLine[] | Promise<EntryLine[]>,
): Promise<ReopenedYear[]> {
  const owner = { type: 'invoice', id: invoice_id };
  const summary = `Entry of invoice ${invoice_number} repaired`;
  return journalTransaction(async (client) => {
    // The invoice is held before the lines are read, so that `mend` works on what is there now and
    // not on what the search saw earlier.
    await holdRecord(client, 'invoices', companyId, invoice_id);
    return auditPostings(
      client,
      companyId,
      actor,
      { ...owner, ids: [invoice_id], action: 'update', summary },
      async () => {
        // The lines given to `editEntry` replace the old ones, so all that a line should keep,
        // such as its class and location, has to be read here.
        const { rows: lines } = await client.query<EntryLine>(
          `SELECT id, account_id, debit, credit, memo, entity_type, entity_id, entity_name, class_id, location_id
         FROM transaction_entries WHERE transaction_id = $1 ORDER BY id`,
          [transaction_id],
        );
        // The date is passed on as it was found, since the repair changes lines only.
        return editEntry(client, companyId, transaction_id, { transaction_date }, await mend(lines, client), owner);
      },
    );
  });
}

// Entries that tell another story than their invoice. What counts is what the invoice itself stores, never today's settings:
// a new usual account for income must not rewrite the years before it.

import { postedLines } from '../../../../documents/common/line-types.ts';
import { dollarCents } from '../../../../documents/common/totals.ts';
import type { DocumentRow } from '../../../../documents/server/document-kind.ts';
import { readStoredLines } from '../../../../documents/server/document-lines.ts';
import { toCents } from '../../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../../frame/server/database.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import { holdRecord } from '../../../../frame/server/rows.ts';
import { INCOME_TYPES_SQL } from '../../../../ledger/common/account-types.ts';
import { contraReceivableSql } from '../../../../ledger/server/accounts/posting-accounts.ts';
import { editEntry } from '../../../../ledger/server/journal/journal-edit.ts';
import type { EntryLine } from '../../../../ledger/server/journal/journal-lines.ts';
import {
  buildInvoiceJournalEntries,
  type PostedInvoice,
  type PostedLine,
} from '../../../../sales/server/invoices/invoice-journal.ts';
import { invoiceKind, isOwedSql } from '../../../../sales/server/invoices/invoice-kind.ts';
import { customerNameSql, type FoundRow, invoiceDocument, type RepairKind, usd } from '../kind.ts';
import { correctingPlan, netOf, refuseCorrected, refuseDuplicated } from '../plans.ts';
import { keepRows } from '../snapshot.ts';

/**
 * The invoice together with the journal entry it points to now. `entry_date` decides whether that
 * entry may be edited, and `is_owned` whether an owner is passed on when it is.
 */
interface ToldInvoice extends FoundRow {
  invoice_number: string;
  entry_id: number;
  entry_date: string;
  entry_type: string;
  entry_reference: string | null;
  is_owned: boolean;
}

/**
 * The square of the id is used because plain ids cancel out too easily: 100 booked to accounts 11
 * and 12 instead of 10 and 13 gives the same sum, as 23 = 23, while the squares give 265 against
 * 269. The cast to numeric comes first, since the square of an id above 46340 no longer fits an
 * integer. Receivables weigh 0 and are compared separately as `owed`.
 */
const accountsOfCompany = `
  SELECT id, account_type = 'Accounts Receivable' AS is_receivable,
    CASE WHEN account_type = 'Accounts Receivable' THEN 0 ELSE id::numeric * id END AS weight
  FROM accounts WHERE company_id = $1`;

/**
 * All but the invoices whose entry is surely right. One figure tells that: the amounts of the entry, each times a number that
 * only its account has.
 */
const doubtfulInvoices = `
  WITH account AS MATERIALIZED (${accountsOfCompany})
  SELECT invoice.id FROM invoices invoice
  LEFT JOIN (
    SELECT transaction_id, sum(credit - debit) AS balance, sum(debit - credit) FILTER (WHERE is_receivable) AS owed,
      sum((credit - debit) * weight) FILTER (
        WHERE memo IS NULL OR NOT (memo LIKE 'Sales tax%' OR memo = 'Invoice discount')
      ) AS figure
    FROM transaction_entries JOIN account ON account.id = account_id
    WHERE company_id = $1 GROUP BY transaction_id
  ) entry ON entry.transaction_id = invoice.transaction_id
  LEFT JOIN (
    SELECT invoice_id, sum(amount * weight) AS figure, COALESCE(sum(amount) FILTER (WHERE is_receivable), 0) AS owed
    FROM invoice_items JOIN account ON account.id = account_id
    WHERE company_id = $1 GROUP BY invoice_id
  ) item ON invoice_id = invoice.id
  WHERE company_id = $1 AND invoice.transaction_id IS NOT NULL AND (
    COALESCE(exchange_rate, 1) = 1 AND balance = 0 AND entry.owed = total_amount - item.owed AND entry.figure = item.figure
  ) IS NOT TRUE`;

/**
 * Puts the entry's receivable lines under the same key as the negative total that the query below
 * adds for each invoice. Take items of 100 on account 7, a discount of 10 and a total of 90:
 * account 0 is told -90 and booked -90. If the discount was debited to account 7 too, that account
 * is told 100 and booked 90, so 10 is missing, and adding `as_discount` of -10 brings it to 0. An
 * account the invoice doesn't name, such as that of the tax, is not compared.
 */
const accountOfLine = "CASE WHEN account_type = 'Accounts Receivable' THEN 0 ELSE account_id END";

/**
 * Sums by invoice and account, all receivables as account 0. A line's own text may begin like that of a tax or a discount, so
 * either reading of such lines will do.
 */
const mismatchedInvoices = `
  WITH posted AS MATERIALIZED (
    SELECT invoice.id, entry.id AS entry_id, CASE WHEN exchange_rate > 0 THEN exchange_rate ELSE 1 END AS rate,
      invoice.total_amount
    FROM invoices invoice JOIN transactions entry ON entry.id = invoice.transaction_id
    WHERE invoice.company_id = $1 AND ${isOwedSql('invoice')} AND NOT is_voided AND invoice.id = ANY ($2::integer[])
  ), line AS (
    -- Grouped below instead of joined: after an import all invoices may be doubtful, and each would be compared with all others.
    SELECT id, rate, 0 AS account, -total_amount AS told, 0 AS booked, NULL AS memo FROM posted
    UNION ALL
    SELECT posted.id, rate, ${accountOfLine}, amount, 0, NULL
    FROM posted JOIN invoice_items item ON invoice_id = posted.id JOIN accounts account ON account.id = account_id
    WHERE amount <> 0 AND NOT EXISTS (
      SELECT FROM invoice_items WHERE invoice_id = posted.id AND account_id IS NULL AND amount <> 0
    )
    UNION ALL
    SELECT posted.id, rate, ${accountOfLine}, NULL, credit - debit, memo
    FROM posted JOIN transaction_entries ON transaction_id = entry_id JOIN accounts account ON account.id = account_id
  ), compared AS MATERIALIZED (
    SELECT id, rate, count(told) > 0 AS is_told, COALESCE(sum(told), 0) / rate - sum(booked) AS missing, sum(booked) AS booked,
      COALESCE(sum(booked) FILTER (WHERE memo ILIKE 'sales tax%'), 0) AS as_tax,
      COALESCE(sum(booked) FILTER (WHERE memo = 'Invoice discount'), 0) AS as_discount
    FROM line GROUP BY id, rate, account
  )
  SELECT id FROM compared
  CROSS JOIN LATERAL (
    -- Cents that converting left went to the largest line.
    SELECT CASE WHEN rate = 1 THEN 0.004 ELSE 0.02 + 0.01 * (SELECT count(*) FROM invoice_items WHERE invoice_id = compared.id) END AS allowed
  ) tolerance
  WHERE is_told AND abs(missing) > allowed AND abs(missing + as_tax) > allowed AND abs(missing + as_discount) > allowed
    AND abs(missing + as_tax + as_discount) > allowed
  UNION
  SELECT id FROM compared GROUP BY id HAVING sum(booked) <> 0`;

/**
 * Works in two passes: `candidates` sorts out the invoices that one figure proves right, and
 * `find` compares the rest account by account. Unlike other kinds, `find` has no branch for a null
 * `$2`, so without a list of ids it yields nothing. If an item with an amount has no account, none
 * of that invoice's items are compared, only its total and whether the entry balances. In a
 * foreign currency three items allow a difference of 0.05.
 */
export const invoiceEntries: RepairKind<ToldInvoice> = {
  key: 'invoice_journal_mismatch',
  title: "Invoice entries that don't match the invoice",
  what: 'Invoices whose journal entry has other amounts or accounts than the invoice itself.',
  why: 'Earlier versions left out discounts and negative lines, or kept the entry as it was when the invoice was edited.',
  prefix: 'inv',
  itemType: 'invoice',
  candidates: doubtfulInvoices,
  find: `
    SELECT invoice.id, invoice_number, invoice_date AS date, invoice.total_amount AS amount, ${customerNameSql} AS party,
      entry.id AS source_transaction_id, entry.id AS entry_id, transaction_date AS entry_date,
      transaction_type AS entry_type, reference_number AS entry_reference, owner_type IS NOT NULL AS is_owned
    FROM (${mismatchedInvoices}) wrong
    JOIN invoices invoice ON invoice.id = wrong.id
    JOIN transactions entry ON entry.id = invoice.transaction_id
    LEFT JOIN customers customer ON customer.id = invoice.customer_id`,
  describe: ({ id, invoice_number, entry_id }) => ({
    document: invoiceDocument(id, invoice_number),
    problem: `Journal #${entry_id} has other amounts or accounts than the invoice.`,
  }),
  async plan(client, scope, row) {
    const { companyId, lockDate } = scope;
    // Both refusals come before anything is read or rebuilt, so an entry that can't be judged on
    // its own gets no plan.
    await refuseDuplicated(client, companyId, row.entry_type, row.entry_reference);
    await refuseCorrected(client, companyId, row.entry_id);
    const current = await readEntry(client, row.entry_id);
    const rebuilt = await rebuildEntry(client, companyId, row.id, current);
    // Needed on both paths: in a locked period these lines are what gets posted, otherwise they
    // only show the user what will change.
    const differences = differencesOf(current, rebuilt);
    const shown = { journal_id: row.entry_id, current, differences };
    const label = `Invoice ${row.invoice_number}`;
    const description = `Correction: journal of ${label} brought in line with the invoice`;
    // The dates are compared as text, which gives the right order only for year-month-day strings.
    // An entry dated on the lock date itself counts as locked.
    if (lockDate !== null && row.entry_date <= lockDate) {
      // The locked entry stays as it is and a second one adds what it lacks. If the old entry
      // doesn't balance, neither do the differences: with debits of 110 and credits of 100 its net
      // is 1000 cents, so against a balanced rebuild the new lines net to -1000. `completesCents`
      // announces that amount.
      const plan = correctingPlan(client, scope, {
        day: row.entry_date,
        description: `${description} (corrects journal #${row.entry_id})`,
        reference: `CORR-${row.invoice_number}`,
        lines: differences.map((line) => ({ ...line, memo: description })),
        completesCents: -netOf(current),
      });
      return { ...plan, ...shown, rebuilt };
    }
    return {
      action: 'replace',
      date: row.entry_date,
      adjusted: false,
      note: `Journal #${row.entry_id} keeps its number and its date, and gets the lines of the invoice.`,
      description,
      lines: rebuilt,
      ...shown,
      async carryOut() {
        // The header is watched by its own id, but the lines by `transaction_id`, because the edit
        // replaces the set of lines and not just values in them.
        const ids = [row.entry_id];
        const watched = [
          { table: 'transactions', ids, columns: headerColumns },
          { table: 'transaction_entries', by: 'transaction_id', ids },
        ];
        // An entry without a recorded owner is edited without naming one, so the repair doesn't
        // claim it for the invoice.
        const owner = row.is_owned ? { type: 'invoice', id: row.id } : undefined;
        const { result, rows } = await keepRows(client, watched, () =>
          editEntry(client, companyId, row.entry_id, { transaction_date: row.entry_date }, rebuilt, owner),
        );
        return { replacedId: row.entry_id, reopenedYears: result, snapshot: { rows } };
      },
    };
  },
};

/** What editing an entry writes of its header. */
const headerColumns = [
  'transaction_date',
  'description',
  'reference_number',
  'transaction_type',
  'entity_type',
  'entity_id',
  'class_id',
  'location_id',
  'total_amount',
  'updated_at',
];

/**
 * The kind tells `rebuildEntry` which posted lines it may take accounts from: the receivable, the
 * income of an item, or the tax among the others.
 */
interface CurrentLine extends EntryLine {
  kind: 'receivable' | 'income' | 'other';
}

/**
 * Sorted by line id, so that wherever `rebuildEntry` takes the first line of a kind, it gets the
 * same one each time. A contra account of type Accounts Receivable is not marked `receivable`, or
 * its account could end up on the line for the invoice total.
 */
async function readEntry(client: Runner, entryId: number): Promise<CurrentLine[]> {
  const { rows } = await client.query<CurrentLine>(
    `SELECT line.id, account_id, debit, credit, memo, entity_type, entity_id, entity_name, class_id, location_id,
       CASE WHEN account_type = 'Accounts Receivable' AND NOT ${contraReceivableSql()} THEN 'receivable'
         WHEN account_type IN ${INCOME_TYPES_SQL} THEN 'income' ELSE 'other' END AS kind
     FROM transaction_entries line JOIN accounts ON accounts.id = account_id
     WHERE transaction_id = $1 ORDER BY line.id`,
    [entryId],
  );
  return rows;
}

/** The entry as the invoice tells it. What the invoice doesn't say stays as it was posted. */
async function rebuildEntry(
  client: Transaction,
  companyId: number,
  invoiceId: number,
  current: readonly CurrentLine[],
): Promise<EntryLine[]> {
  const invoice = await holdRecord<DocumentRow & PostedInvoice>(client, 'invoices', companyId, invoiceId);
  const items = (await readStoredLines(client, invoiceKind, invoiceId)) as (PostedLine & { id: number })[];
  // Stops here if the invoice contradicts itself, as an entry built from it could not balance.
  refuseUnlessWhole(invoice, items);
  const income = current.filter((line) => line.kind === 'income');
  for (const item of items) {
    // An item without an account takes that of the income line whose memo equals its description,
    // or else of the first income line. If the entry has no income line the account stays null.
    // Accounts stored on the item are left alone.
    const same = income.find((line) => line.memo === item.description) ?? income[0];
    item.account_id ??= same?.account_id ?? null;
  }
  const { lines } = await buildInvoiceJournalEntries(companyId, invoice, items, client);
  const receivable = current.find((line) => line.kind === 'receivable');
  // Relies on the builder putting the receivable line first. Keeping the posted account stops a
  // changed setting from moving old receivables.
  if (receivable) lines[0]!.account_id = receivable.account_id;
  // Skips the receivable line and one line for each posted item, so with two items the search for
  // taxes starts at index 3. Otherwise an item described as "Sales tax advice" would be taken for
  // a tax.
  const beforeTaxes = 1 + postedLines(items).length;
  const taxes = lines.slice(beforeTaxes).filter((line) => /^sales tax/i.test(line.memo ?? ''));
  const postedTaxes = current.filter((line) => line.kind === 'other' && /^sales tax/i.test(line.memo ?? ''));
  // Tax accounts may have changed since, so posted tax lines are kept as long as their sum is
  // right. One rebuilt line of 8.00 gives way to posted lines of 5.00 and 3.00, but if only 7.00
  // was posted the rebuilt line stays.
  if (taxes.length === 0 || netOf(taxes) !== netOf(postedTaxes)) return lines;
  // The taxes go to the end, which leaves the receivable at index 0, where `differencesOf` reads
  // the customer.
  return [...lines.filter((line) => !taxes.includes(line)), ...postedTaxes];
}

/**
 * Adds up in cents of the invoice's own currency, with blank amounts as 0, and converts only the
 * difference to dollars. At a rate of 1, lines of 100.00 with tax of 8.00 and a discount of 5.00
 * come to 103.00: a total of 103.01 passes, 103.02 is refused.
 */
export function refuseUnlessWhole(invoice: PostedInvoice, items: readonly PostedLine[]): void {
  const cents = (amount: string | number | null | undefined) => toCents(amount) ?? 0;
  const sum = items.reduce((total, item) => total + cents(item.amount), 0);
  const told = sum + cents(invoice.tax_amount) - cents(invoice.discount_amount);
  const total = cents(invoice.total_amount);
  if (Math.abs(dollarCents(told - total, invoice.exchange_rate)) < 1.5) return;
  throw badRequest(
    `The journal can't be rebuilt: its lines, tax and discount come to ${usd(told / 100)} but its total is ${usd(total / 100)}, so the invoice itself does not add up. Open the invoice to correct it.`,
  );
}

/** What each account lacks, as lines. */
function differencesOf(current: readonly EntryLine[], rebuilt: readonly EntryLine[]): EntryLine[] {
  // The first rebuilt line lends its customer to all the differences, so `rebuilt` must not be
  // empty.
  const { entity_type, entity_id } = rebuilt[0]!;
  // Takes the accounts of both sides, since an account that only the old entry used must be
  // brought back to zero.
  const accounts = [...new Set([...rebuilt, ...current].map((line) => line.account_id))];
  return accounts.flatMap((account_id) => {
    const ofAccount = (lines: readonly EntryLine[]) => netOf(lines.filter((line) => line.account_id === account_id));
    // Positive means a missing debit, negative a missing credit. Income rebuilt at -10000 and
    // posted at -9000 gives -1000, which becomes a credit of 10.00.
    const cents = ofAccount(rebuilt) - ofAccount(current);
    if (cents === 0) return [];
    return [{ account_id, debit: Math.max(cents, 0) / 100, credit: Math.max(-cents, 0) / 100, entity_type, entity_id }];
  });
}

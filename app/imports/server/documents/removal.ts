// Takes the documents of an import back. Money that users received on them since stays theirs.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { refuseInUse } from '../../../frame/server/conflicts.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { takeBackApplications } from '../../../purchases/server/credits/credit-uses.ts';
import { adjustBillsPaid } from '../../../purchases/server/payments/paid-amounts.ts';
import { moveAmountsPaid } from '../../../sales/server/invoices/paid-state.ts';

/** Documents go with their batch, and those that were made of its entries with these. */
const documentsOfBatch = (table: string) => `(
  ${table}.company_id = $1 AND (
    import_batch_id = $2
    OR transaction_id IN (SELECT id FROM transactions WHERE import_batch_id = $2)
    OR journal_line_id IN (
      SELECT line.id FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id
      WHERE entry.import_batch_id = $2
    )
  )
)`;

/**
 * A payment of one import may have paid an invoice of another. Whichever goes, the other one stays as if they had never met.
 * Answers how many links were removed.
 */
export async function undoCrossImportPaymentApplications(
  client: Transaction,
  companyId: number,
  batchId: number,
): Promise<number> {
  // Both ids come back with each deleted link, so the side that stays can be corrected afterwards.
  // Where the payment or the invoice has no import batch, <> yields null and the link is left
  // alone.
  const { rows } = await client.query<{
    payment_id: number;
    invoice_id: number;
    amount: string;
    is_reversed: boolean;
    payment_goes: boolean;
  }>(
    `DELETE FROM customer_payment_applications application USING customer_payments payment, invoices invoice
     WHERE application.company_id = $1 AND payment.id = payment_id AND invoice.id = invoice_id
       AND payment.import_batch_id <> invoice.import_batch_id
       AND $2 IN (payment.import_batch_id, invoice.import_batch_id)
     RETURNING payment_id, invoice_id, amount_applied AS amount, is_reversed, payment.import_batch_id = $2 AS payment_goes`,
    [companyId, batchId],
  );
  // Reversed links are deleted and counted like the others, but they move no amounts.
  const live = rows.filter((row) => !row.is_reversed);
  // When the payment goes, the invoice stays and has less paid on it; when the invoice goes, the
  // payment stays and has more left to apply.
  await freeInvoices(
    client,
    companyId,
    live.filter((row) => row.payment_goes),
  );
  await freePayments(
    client,
    live.filter((row) => !row.payment_goes),
  );
  return rows.length;
}

interface Applied {
  payment_id: number;
  invoice_id: number;
  amount: string;
}

async function freeInvoices(client: Transaction, companyId: number, applied: readonly Applied[]): Promise<void> {
  // Several links to one invoice become one negative move: 30.00 and 20.00 on invoice 7 give a
  // single move of -5000 cents.
  const moves = sumBy(applied, (each) => each.invoice_id).map(([invoice_id, cents]) => ({ invoice_id, cents: -cents }));
  if (moves.length > 0) await moveAmountsPaid(client, companyId, moves);
}

/**
 * Call this after the links are deleted: the status is worked out from the live links still in the
 * table, so a link not yet deleted would leave the payment at 'partial'.
 */
async function freePayments(client: Transaction, applied: readonly Applied[]): Promise<void> {
  // One sum for each payment is required, because UPDATE ... FROM changes a row once even if
  // several source rows match it, and the other amounts would be lost.
  const sums = sumBy(applied, (each) => each.payment_id);
  await client.query(
    `UPDATE customer_payments payment SET unapplied_amount = unapplied_amount + given.amount, updated_at = now(),
       status = CASE WHEN EXISTS (
         SELECT FROM customer_payment_applications WHERE payment_id = payment.id AND NOT is_reversed
       ) THEN 'partial' ELSE 'unapplied' END
     FROM unnest($1::integer[], $2::numeric[]) AS given (id, amount) WHERE payment.id = given.id`,
    [sums.map(([id]) => id), sums.map(([, cents]) => centsToDecimal(cents))],
  );
}

function sumBy(applied: readonly Applied[], idOf: (each: Applied) => number): [number, number][] {
  const sums = new Map<number, number>();
  // Adding whole cents instead of decimals keeps the sums exact.
  for (const each of applied) sums.set(idOf(each), (sums.get(idOf(each)) ?? 0) + toCents(each.amount)!);
  return [...sums];
}

/** Whatever else names a document, such as a refund or a plan, keeps the whole import. */
export async function removeDocumentsOf(client: Transaction, companyId: number, batchId: number): Promise<void> {
  const inUse = badRequest(
    'Some of the imported invoices or bills are used by other records, such as refunds or payment plans. Remove those first.',
  );
  await refuseInUse(inUse, async () => {
    await removeCustomerDocuments(client, companyId, batchId);
    await removeBills(client, companyId, batchId);
  });
}

async function removeCustomerDocuments(client: Transaction, companyId: number, batchId: number): Promise<void> {
  // Both lists are read and locked before anything is deleted, because the statements below tell
  // by them which side of a link goes and which stays.
  const [payments, invoices] = await Promise.all([
    holdIds(client, 'customer_payments', companyId, batchId),
    holdIds(client, 'invoices', companyId, batchId),
  ]);
  // Links whose invoice goes while the payment stays. With no payments in the import, <> ALL of
  // the empty list is true, so every live link of these invoices counts.
  const { rows: received } = await client.query<Applied>(
    `DELETE FROM customer_payment_applications
     WHERE invoice_id = ANY ($1) AND payment_id <> ALL ($2) AND company_id = $3 AND NOT is_reversed
     RETURNING payment_id, invoice_id, base_currency_amount AS amount`,
    [invoices, payments, companyId],
  );
  await freePayments(client, received);
  // The mirror case: the payment goes and the invoice stays, so the applied amount comes off what
  // that invoice has been paid.
  const { rows: paid } = await client.query<Applied>(
    `DELETE FROM customer_payment_applications
     WHERE payment_id = ANY ($2) AND invoice_id <> ALL ($1) AND company_id = $3 AND NOT is_reversed
     RETURNING payment_id, invoice_id, amount_applied AS amount`,
    [invoices, payments, companyId],
  );
  await freeInvoices(client, companyId, paid);
  // Applications are summed by credit before the update, since one credit may have been used on
  // several of these invoices. Live uses of 40 and 10 and a reversed one of 5 put 50 back on the
  // balance; the reversed one is deleted without giving anything back.
  await client.query(
    `WITH application AS (
       DELETE FROM customer_credit_applications WHERE invoice_id = ANY ($1) RETURNING credit_id, base_currency_amount, is_reversed
     )
     UPDATE customer_credits credit SET remaining_balance = remaining_balance + amount, status = 'open', updated_at = now()
     FROM (
       SELECT credit_id, sum(base_currency_amount) AS amount FROM application WHERE NOT is_reversed GROUP BY credit_id
     ) freed WHERE credit.id = credit_id`,
    [invoices],
  );
  // What is left are the links between two documents that both go, and reversed links. Neither
  // changes an amount on a document that stays.
  await client.query('DELETE FROM customer_payment_applications WHERE invoice_id = ANY ($1) OR payment_id = ANY ($2)', [
    invoices,
    payments,
  ]);
  // A bank deposit that somebody made of imported payments would hold money that was never there.
  const { rowCount } = await client.query(
    'SELECT FROM customer_payments WHERE id = ANY ($1) AND bank_deposit_id IS NOT NULL LIMIT 1',
    [payments],
  );
  // By now links are deleted and amounts moved, so the caller must let this error roll the
  // transaction back.
  if (rowCount > 0) throw badRequest('Imported payments are part of a bank deposit. Take them out there first.');
  // Entries point at their document by type and id, so they are released while the lists of ids
  // are at hand and before the documents are deleted.
  await releaseEntries(client, 'payment', payments);
  await releaseEntries(client, 'invoice', invoices);
  await client.query('DELETE FROM customer_payments WHERE id = ANY ($1)', [payments]);
  await removeTagged(client, companyId, 'invoice', invoices);
}

async function removeBills(client: Transaction, companyId: number, batchId: number): Promise<void> {
  const bills = await holdIds(client, 'bills', companyId, batchId);
  // There is one row for each application, so a credit used on two of these bills comes twice.
  // Sorting by credit makes concurrent runs lock the credits in the same order.
  const { rows: credits } = await client.query(
    `SELECT application.id AS application_id, credit.* FROM vendor_credit_applications application
     JOIN vendor_credits credit ON credit.id = credit_id
     WHERE bill_id = ANY ($1) ORDER BY credit.id, application.id FOR NO KEY UPDATE OF credit`,
    [bills],
  );
  for (const { application_id, ...credit } of credits)
    await takeBackApplications(client, companyId, credit, application_id);
  // This takes payments from both directions: those made on bills that go, and those that entries
  // of this import made on bills that stay.
  const { rows: payments } = await client.query<{ bill_id: number; transaction_id: number | null; amount: string }>(
    `DELETE FROM bill_payments WHERE company_id = $1 AND (
       bill_id = ANY ($2) OR transaction_id IN (SELECT id FROM transactions WHERE import_batch_id = $3)
     ) RETURNING bill_id, transaction_id, amount`,
    [companyId, bills, batchId],
  );
  const gone = new Set(bills);
  const freed = new Map<number, number>();
  // Bills that go need no correction. If 30.00 was paid on bill 5, which goes, and 20.00 on bill
  // 9, which stays, the map holds just 9 with -2000.
  for (const { bill_id, amount } of payments)
    if (!gone.has(bill_id)) freed.set(bill_id, (freed.get(bill_id) ?? 0) - toCents(amount)!);
  if (freed.size > 0) await adjustBillsPaid(client, companyId, freed);
  // A payment that pays nothing any more is a plain entry, and may pay imported bills again.
  const entryIds = payments.map((payment) => payment.transaction_id);
  // This has to follow the deletion above, or NOT EXISTS would still find the deleted payments. An
  // entry that also pays a bill that stays keeps its owner. Null ids in the list match nothing.
  await client.query(
    `UPDATE transactions entry SET owner_type = NULL, owner_id = NULL
     WHERE id = ANY ($1) AND owner_type = 'bill payment'
       AND NOT EXISTS (SELECT FROM bill_payments WHERE transaction_id = entry.id)`,
    [entryIds],
  );
  await client.query('UPDATE import_source_transactions SET is_applied = FALSE WHERE transaction_id = ANY ($1)', [
    entryIds,
  ]);
  await releaseEntries(client, 'bill', bills);
  await removeTagged(client, companyId, 'bill', bills);
}

async function holdIds(
  client: Transaction,
  table: 'invoices' | 'bills' | 'customer_payments',
  companyId: number,
  batchId: number,
): Promise<number[]> {
  // A table name cannot be a query parameter, so it goes into the text, and the union type limits
  // it to three tables. The row locks keep other transactions from changing or deleting these
  // documents until this one ends.
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM ${table} WHERE ${documentsOfBatch(table)} ORDER BY id FOR NO KEY UPDATE`,
    [companyId, batchId],
  );
  return rows.map((row) => row.id);
}

/** Documents of a list may have the entries of another import, which stay as plain ones. */
async function releaseEntries(
  client: Transaction,
  documentType: 'invoice' | 'bill' | 'payment',
  ids: readonly number[],
): Promise<void> {
  // There is no company condition here, so the ids must already belong to the company, as those
  // from holdIds do. An empty list changes nothing.
  await client.query(
    'UPDATE transactions SET owner_type = NULL, owner_id = NULL WHERE owner_type = $1 AND owner_id = ANY ($2)',
    [documentType, ids],
  );
}

async function removeTagged(
  client: Transaction,
  companyId: number,
  kind: 'invoice' | 'bill',
  ids: readonly number[],
): Promise<void> {
  // Tags name their document by kind and id, so the kind is needed as well: an invoice and a bill
  // may share an id.
  await client.query(
    'DELETE FROM tracking_assignments WHERE company_id = $1 AND entity_type = $2 AND entity_id = ANY ($3)',
    [companyId, kind, ids],
  );
  // The table name is the kind with an s added, so a new kind must follow that pattern.
  await client.query(`DELETE FROM ${kind}s WHERE id = ANY ($1)`, [ids]);
}

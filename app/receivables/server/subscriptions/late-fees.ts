// Fees for being late, as payment terms and payment plans say: once for each overdue invoice or installment, as a small
// invoice of its own.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, multiplyCents, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { actAs } from '../../../frame/server/audit.ts';
import { query } from '../../../frame/server/database.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import { authorOfCompany } from '../company-author.ts';
import { installmentsSql } from '../plans/payment-plans.ts';
import { sendInvoice } from './renewals.ts';

/**
 * One thing that is late: a whole invoice when installment_id is null, otherwise one installment
 * of its plan. Amounts are decimal strings and are turned into cents before any arithmetic.
 */
interface DueFee {
  company_id: number;
  invoice_id: number;
  installment_id: number | null;
  invoice_number: string;
  customer_id: number;
  currency: string | null;
  exchange_rate: string | null;
  /** What is late. */
  open: string;
  /**
   * 'flat' makes late_fee_amount a sum of money. With any other value, null included, it is a
   * percentage of what is open.
   */
  late_fee_type: string | null;
  late_fee_amount: string;
}

/**
 * Both halves of the UNION ALL below begin with these columns. UNION matches columns by position,
 * so what follows them must also keep the same order in both halves.
 */
const invoiceColumns =
  'invoice.company_id, invoice.id AS invoice_id, invoice_number, invoice.customer_id, currency, exchange_rate';

/**
 * Terms count from the day on which they were written, and an invoice with a plan is late by its installments only. A new
 * plan stands in place of the former one.
 */
const dueFeesSql = `
  SELECT * FROM (
    SELECT DISTINCT ON (invoice.id) ${invoiceColumns}, NULL::integer AS installment_id, total_amount - amount_paid AS open,
      late_fee_type, late_fee_amount
    FROM payment_terms term JOIN invoices invoice
      ON invoice.company_id = term.company_id AND lower(btrim(payment_terms)) = lower(btrim(term_name))
    WHERE late_fee_enabled AND is_active AND late_fee_amount > 0 AND due_date + grace_period_days < $1::date
      AND invoice_date >= term.created_at::date
      AND NOT EXISTS (SELECT FROM payment_plans WHERE invoice_id = invoice.id)
      AND total_amount > amount_paid AND ${isOwedSql('invoice')}
    ORDER BY invoice.id, is_default DESC, term.id
  ) by_terms
  UNION ALL
  SELECT ${invoiceColumns}, installment.id, installment.open, late_fee_type, late_fee_amount
  FROM payment_plans plan JOIN invoices invoice ON invoice.id = plan.invoice_id
    JOIN ${installmentsSql} installment ON payment_plan_id = plan.id
  WHERE installment.open > 0 AND late_fee_amount > 0
    AND installment.due_date + grace_period_days < $1::date
    AND NOT EXISTS (SELECT FROM payment_plans newer WHERE newer.invoice_id = plan.invoice_id AND newer.id > plan.id)
    AND invoice.total_amount > invoice.amount_paid AND ${isOwedSql('invoice')}`;

/**
 * Finds what is late and not yet charged, then charges one fee at a time. The late_fees table is
 * the memory between runs: a row there keeps its invoice or installment from being charged again.
 */
export async function processLateFees(): Promise<void> {
  try {
    // With a due date of 1 May and 5 days of grace, 6 May is not yet before today on the 6th, so
    // the fee comes on 7 May. IS NOT DISTINCT FROM is needed because the installment is null for a
    // whole invoice, and NULL = NULL is not true: such invoices would be picked again on each run.
    // The last NOT EXISTS leaves out invoices that are fees themselves, so no fee is charged on a
    // fee.
    const { rows } = await query<DueFee>(
      `SELECT fee.* FROM (${dueFeesSql}) fee JOIN companies company ON company.id = fee.company_id AND company.is_active
       WHERE customer_id IS NOT NULL
         AND NOT EXISTS (
           SELECT FROM late_fees charged
           WHERE charged.invoice_id = fee.invoice_id AND charged.installment_id IS NOT DISTINCT FROM fee.installment_id
         )
         AND NOT EXISTS (SELECT FROM late_fees WHERE fee_invoice_id = fee.invoice_id)
       ORDER BY company_id, invoice_id, installment_id`,
      [todayLocal()],
    );
    for (const fee of rows) {
      // A fee that fails rolls back its row in late_fees with the rest of its transaction, so the
      // next run finds it again.
      try {
        await chargeFee(fee);
      } catch (error) {
        console.error(`No late fee for invoice ${fee.invoice_number}:`, (error as Error).message);
      }
    }
  } catch (error) {
    console.error('Late fees could not be charged:', error);
  }
}

async function chargeFee(fee: DueFee): Promise<void> {
  const { company_id: companyId, invoice_id, installment_id, invoice_number, customer_id } = fee;
  const cents = feeCentsOf(fee);
  // Nothing is written to late_fees either, so the invoice is looked at again on the next run.
  if (cents <= 0) return;
  const author = await authorOfCompany(companyId);
  const today = todayLocal();
  await actAs(author.actor, async () => {
    const invoiceId = await journalTransaction(async (client) => {
      // The row is a claim and comes before the invoice. late_fees is unique by invoice and
      // installment, with nulls counted as equal, so a second run at the same moment waits here
      // for the first to commit, gets no row back and leaves without a second invoice.
      const { rows } = await client.query<{ id: number }>(
        'INSERT INTO late_fees (company_id, invoice_id, installment_id) VALUES ($1, $2, $3) ON CONFLICT DO NOTHING RETURNING id',
        [companyId, invoice_id, installment_id],
      );
      if (!rows[0]) return null;
      const account_id = await findOrCreateAccount(client, companyId, { name: 'Late Fee Income', type: 'Income' });
      const description = `Late fee for invoice ${invoice_number}`;
      // Currency and rate come from the late invoice, because feeCentsOf answers in that currency.
      // The fee is due on the day it is written and carries no tax.
      const invoice = {
        customer_id,
        invoice_date: today,
        due_date: today,
        currency: fee.currency,
        exchange_rate: fee.exchange_rate,
        items: [{ description, quantity: 1, unit_price: centsToDecimal(cents), tax_rate: 0, account_id }],
      };
      const saved = await insertInvoice(client, author, invoice, 'program');
      // This link is what tells the query in processLateFees that the new invoice is a fee. It is
      // set in the transaction that writes the invoice, so that no fee invoice stands without it.
      await client.query('UPDATE late_fees SET fee_invoice_id = $2 WHERE id = $1', [rows[0].id, saved.id]);
      return saved.id;
    });
    // Sent only after the transaction has ended, so that no customer gets a message about an
    // invoice that was rolled back. Null means that another run had the claim.
    if (invoiceId !== null) await sendInvoice(author, invoiceId);
  });
}

/** In the currency of the invoice, as the installments of a plan are. The terms of all invoices name US dollars. */
function feeCentsOf({ late_fee_type, late_fee_amount, open, installment_id, exchange_rate }: DueFee): number {
  // A flat fee of 25.00 from the terms, on an invoice with a rate of 0.9, gives 2500 × 0.9 = 2250
  // cents, or 22.50 in the currency of the invoice. A missing rate counts as 1. The flat fee of a
  // plan is taken as it stands.
  if (late_fee_type === 'flat')
    return multiplyCents(toCents(late_fee_amount)!, installment_id === null ? (exchange_rate ?? 1) : 1);
  // The base is what is still open, not the total: with 200.00 open and 1.5 percent, 20000 cents
  // give a fee of 300.
  return sumPercentages([{ cents: toCents(open)!, percent: late_fee_amount }]);
}

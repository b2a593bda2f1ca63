// Plans by which customers pay an invoice in installments. They say what is due when; the money itself comes as payments.

import { readAmount, readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { Installment, PaymentPlan } from '../../common/payment-plans.ts';
import { type HeldInvoice, holdInvoices, isOwed } from '../payments/applications.ts';

/** A typing slip must not make a million of them. */
const mostInstallments = 1000;

/**
 * Count, start date and amount are checked before the transaction begins. The invoice is read
 * inside it, so the open sum, the plan and its installments are settled together or not at all.
 */
export function createPaymentPlan(
  { companyId, userId }: Author,
  invoiceId: number,
  body: unknown,
): Promise<PaymentPlan> {
  const fields = fieldsOf(body);
  const count = wholeNumber(fields.number_of_installments) ?? 0;
  // Stands before `dueDates`, which builds a list of this length in memory.
  if (count > mostInstallments) throw badRequest(`A payment plan has at most ${mostInstallments} installments`);
  const start = readDate(fields.start_date);
  if (!start) throw badRequest('A valid start date is required');
  const cents = readCents(fields.installment_amount) ?? 0;
  const frequency = readText(fields.frequency);
  // The invoice is named in the path and not in the form, so its id is added to what marks the
  // request. It comes after the spread and so wins over an `invoice_id` in the body.
  return once(companyId, { ...fields, invoice_id: invoiceId }, async (client) => {
    const invoice = (await holdInvoices(client, companyId, [invoiceId])).get(invoiceId);
    if (!invoice) throw notFound('Invoice not found');
    refuseIfVoid(invoice);
    // What is open now, in cents: 100.00 with 40.00 paid gives 60.00. It is stored as the plan's
    // total and later serves `installmentsSql` as the mark from which new money on the invoice is
    // counted.
    const total = toCents(invoice.total_amount)! - toCents(invoice.amount_paid)!;
    const plan = await insertRow<PaymentPlan>(client, 'payment_plans', companyId, {
      customer_id: invoice.customer_id,
      invoice_id: invoiceId,
      plan_name: readText(fields.plan_name),
      total_amount: centsToDecimal(total),
      installment_amount: centsToDecimal(cents),
      number_of_installments: count,
      frequency,
      start_date: start,
      next_due_date: start,
      late_fee_type: readText(fields.late_fee_type),
      late_fee_amount: decimalOrNull(fields.late_fee_amount),
      grace_period_days: wholeNumber(fields.grace_period_days) ?? 0,
      memo: readText(fields.memo),
      created_by: userId,
    });
    // One statement writes the whole list. `WITH ORDINALITY` numbers the dates from 1, so the
    // number that equals the count is the last installment, and it alone gets the adjusted amount.
    await client.query(
      `INSERT INTO payment_plan_installments (company_id, payment_plan_id, installment_number, due_date, amount_due)
       SELECT $1, $2, number, due_date, CASE WHEN number = $5 THEN $6 ELSE $4 END::numeric
       FROM unnest($3::date[]) WITH ORDINALITY AS due (due_date, number)`,
      [
        companyId,
        plan.id,
        dueDates(start, count, frequency),
        centsToDecimal(cents),
        count,
        centsToDecimal(lastInstallment(total, cents, count)),
      ],
    );
    return plan;
  });
}

/** The last one takes the cents that equal parts leave over or take too much. */
function lastInstallment(total: number, cents: number, count: number): number {
  // For 100.00 in three parts of 33.33, 10000 - 9999 leaves 1 and the last is 33.34. For 200.00 in
  // parts of 66.67, 20000 - 20001 leaves -1 and the last is 66.66.
  const left = total - cents * count;
  // Rounding moves each part by less than a cent, so a real remainder stays below the count. A
  // larger gap means that the parts were not meant to make up the total: 100.00 in three parts of
  // 30.00 leaves 1000 cents, and the last stays 30.00.
  return Math.abs(left) < count ? cents + left : cents;
}

/** One transaction, whose work is done once for each form that is sent. */
const once = <Answer extends object>(
  companyId: number,
  asked: object,
  work: (client: Transaction) => Promise<Answer>,
): Promise<Answer> => saveOnce(companyId, asked, work);

/** Nobody owes a void invoice. A draft may be planned ahead. */
function refuseIfVoid(invoice: HeldInvoice): void {
  // The status is compared in lower case, so that the spelling of the stored word does not decide
  // whether a draft passes.
  if (!isOwed(invoice) && invoice.status.toLowerCase() !== 'draft')
    throw badRequest(`Invoice ${invoice.invoice_number} is ${invoice.status}: nothing is owed on it`);
}

/** The first day and those after it. A month that is too short hands its days on: March 3 follows January 31. */
export function dueDates(start: string, count: number, frequency: string | null): string[] {
  // A frequency found in neither table, or none, gives a step of zero, and the installments then
  // share the start date.
  const days = { weekly: 7, biweekly: 14 }[frequency ?? ''] ?? 0;
  const months = { monthly: 1, quarterly: 3 }[frequency ?? ''] ?? 0;
  const dates: string[] = [];
  // Each date is counted from the one before and not from the start, so a shift out of a short
  // month stays: January 31, March 3, April 3.
  for (let date = start; dates.length < count; date = months > 0 ? rollMonths(date, months) : addDays(date, days))
    dates.push(date);
  return dates;
}

function rollMonths(date: string, months: number): string {
  // Months are counted from 1 in the text but from 0 in `Date.UTC`, hence the `- 1` below. Staying
  // in UTC keeps the server's time zone from moving the day. For 2026-11-30 and three months,
  // February 30 of 2027 rolls over to 2027-03-02.
  const [year, month, day] = date.split('-').map(Number) as [number, number, number];
  return new Date(Date.UTC(year, month - 1 + months, day)).toISOString().slice(0, 10);
}

/**
 * Installments with what is still `open` of each. What the invoice has got since the plan was made pays the first of them,
 * whether or not somebody has noted it there.
 */
export const installmentsSql = `(
  SELECT installment.*, CASE WHEN installment.status = 'paid' THEN 0 ELSE GREATEST(0, LEAST(
      amount_due - installment.amount_paid,
      sum(amount_due) OVER (PARTITION BY payment_plan_id ORDER BY installment_number)
        - plan.total_amount + invoice.total_amount - invoice.amount_paid
    )) END AS open
  FROM payment_plan_installments installment JOIN payment_plans plan ON plan.id = payment_plan_id
    LEFT JOIN invoices invoice ON invoice.id = plan.invoice_id
)`;

/**
 * Date and status are worked out from what is open and come after `plan.*`, so they replace the
 * stored columns of the same names. For a plan of 90 in three parts whose invoice has since got
 * 45, the second part has 60 - 90 + 90 - 45 = 15 open and is the next due. The aggregate gives one
 * row even without installments, so the join drops no plan.
 */
const planSql = `SELECT plan.*, customer_name, invoice_number, due.next_due_date, due.status
  FROM payment_plans plan LEFT JOIN customers customer ON customer.id = plan.customer_id
    LEFT JOIN invoices invoice ON invoice.id = plan.invoice_id
    CROSS JOIN LATERAL (
      SELECT min(due_date) FILTER (WHERE open > 0) AS next_due_date,
        CASE WHEN bool_and(open = 0) THEN 'completed' ELSE 'active' END AS status
      FROM ${installmentsSql} installment WHERE payment_plan_id = plan.id
    ) due`;

/**
 * The id settles the order of plans that were made at the same moment.
 */
export async function listPaymentPlans(companyId: number): Promise<PaymentPlan[]> {
  const { rows } = await database.query<PaymentPlan>(
    `${planSql} WHERE plan.company_id = $1 ORDER BY plan.created_at DESC, plan.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * Takes the runner from its caller, so that `payInstallment` can read inside its own transaction
 * and see what it has just written.
 */
export async function readPaymentPlan(
  client: Runner,
  companyId: number,
  id: number,
): Promise<{ plan: PaymentPlan; installments: Installment[] }> {
  const { rows } = await client.query<PaymentPlan>(`${planSql} WHERE plan.company_id = $1 AND plan.id = $2`, [
    companyId,
    id,
  ]);
  if (!rows[0]) throw notFound('Payment plan not found');
  // This query does not ask for the company, so it must come after the check above. Here too the
  // calculated columns follow `*` and replace the stored ones: 30 due with 15 open reads as 15
  // paid and `partial`. Zero is tested first, so nothing open means `paid` whatever was due.
  const installments = await client.query<Installment>(
    `SELECT *, amount_due - open AS amount_paid,
       CASE open WHEN 0 THEN 'paid' WHEN amount_due THEN 'pending' ELSE 'partial' END AS status
     FROM ${installmentsSql} installment WHERE payment_plan_id = $1 ORDER BY installment_number`,
    [id],
  );
  return { plan: rows[0], installments: installments.rows };
}

/** Notes what came in for an installment, and which payment brought it. */
export function payInstallment(companyId: number, planId: number, installmentId: number | null, body: unknown) {
  const fields = fieldsOf(body);
  const cents = readAmount(fields.amount_paid);
  if (cents === null) throw badRequest('Please enter the amount that was paid');
  const paidDate = readDate(fields.paid_date);
  if (!paidDate) throw badRequest('Please enter the day of the payment');
  return once(companyId, { ...fields, installment_id: installmentId }, async (client) => {
    // Locks the plan until the transaction ends, so that two payments for it take turns. Without
    // this both could read 30 as left and both add 20. For another company's plan it locks
    // nothing, and the reading that follows refuses it.
    await client.query('SELECT FROM payment_plans WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE', [
      planId,
      companyId,
    ]);
    const { plan, installments } = await readPaymentPlan(client, companyId, planId);
    const installment = installments.find((each) => each.id === installmentId);
    if (!installment) throw notFound('Installment not found');
    // The paid amount read here includes what the invoice has got, so `left` is what is still open
    // and not just what was never noted.
    const left = toCents(installment.amount_due)! - toCents(installment.amount_paid)!;
    if (cents > left) throw badRequest(`${formatMoney(left)} of this installment are left to pay`);
    const paymentId = await findPayment(client, companyId, plan, fields.payment_id);
    // Adds to the stored amount, which may stay below the amount due when the invoice has covered
    // a part: with 15 of 30 covered, noting 15 more stores 15 and `paid`. `installmentsSql` goes
    // by that status and leaves nothing open. `COALESCE` keeps an earlier payment when none is
    // named now.
    await client.query(
      `UPDATE payment_plan_installments SET amount_paid = amount_paid + $2, paid_date = $3,
         payment_id = COALESCE($4, payment_id), status = $5 WHERE id = $1`,
      [installmentId, centsToDecimal(cents), paidDate, paymentId, cents === left ? 'paid' : 'partial'],
    );
    // Goes by the stored statuses, so it must run after the update above. Without unpaid rows the
    // count is 0 and `min` gives null, which completes the plan and clears its date.
    await client.query(
      `UPDATE payment_plans SET next_due_date = open.due_date, status = CASE WHEN open.count = 0 THEN 'completed' ELSE 'active' END
       FROM (
         SELECT min(due_date) AS due_date, count(*) FROM payment_plan_installments
         WHERE payment_plan_id = $1 AND status <> 'paid'
       ) open WHERE id = $1`,
      [planId],
    );
    // Read again, because the answer should show the calculated amounts and not the ones found
    // before the update.
    return readPaymentPlan(client, companyId, planId);
  });
}

/**
 * A payment may be named only if it belongs to the same company and to the plan's customer and is
 * not voided. No payment at all is allowed and gives null.
 */
async function findPayment(
  client: Transaction,
  companyId: number,
  plan: PaymentPlan,
  given: unknown,
): Promise<number | null> {
  if (isEmptyField(given)) return null;
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM customer_payments WHERE id = $1 AND company_id = $2 AND customer_id = $3 AND voided_at IS NULL',
    [readId(given), companyId, plan.customer_id],
  );
  if (!rows[0]) throw notFound('This customer has no such payment');
  return rows[0].id;
}

/**
 * An empty field gives null, so each caller picks its own default. Text such as `12` becomes 12,
 * while `1.5` and `abc` are refused.
 */
export function wholeNumber(value: unknown): number | null {
  if (isEmptyField(value)) return null;
  const number = Number(value);
  if (!Number.isInteger(number)) throw badRequest('A whole number is expected');
  return number;
}

/**
 * Keeps an empty field as null, so that no fee given stays distinct from a fee of 0.00.
 */
function decimalOrNull(value: unknown): string | null {
  const cents = readCents(value);
  return cents === null ? null : centsToDecimal(cents);
}

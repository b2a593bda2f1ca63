// What an invoice says of itself as money comes in: amount paid, balance, statuses. Payments, credits and whatever takes
// them back move it through here alone, so that two of them at the same moment both count.
import { announceDocument } from '../../../documents/server/document-events.ts';
import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { reachedByIdSql } from '../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { invoiceKind } from './invoice-kind.ts';

export interface PaidState extends DocumentRow {
  amount_paid: string;
  balance_due: string;
  payment_status: string;
}

/** A payment or credit that an invoice gets, above 0, or that is taken back, below 0: in the invoice's currency. */
export interface PaidMove {
  invoice_id: number;
  cents: number;
}

/** Moves the amount paid of one invoice. Answers null when the company has no such invoice. */
export async function applyInvoicePaymentDelta(
  client: Transaction,
  companyId: number,
  invoiceId: number,
  delta: number | string,
  { paymentDate }: { paymentDate?: string | null } = {},
): Promise<PaidState | null> {
  const moves = [{ invoice_id: invoiceId, cents: toCents(delta) ?? 0 }];
  return (await moveAmountsPaid(client, companyId, moves, paymentDate))[0] ?? null;
}

/** The same for many invoices, each named once. Whoever moves several has locked them by id before. */
export async function moveAmountsPaid(
  client: Transaction,
  companyId: number,
  moves: readonly PaidMove[],
  paymentDate?: string | null,
): Promise<PaidState[]> {
  const { rows } = await client.query<PaidState & { was_open: boolean }>(
    `UPDATE invoices SET amount_paid = GREATEST(amount_paid + move.delta, 0),
       status = ${statusSql('GREATEST(amount_paid + move.delta, 0)')},
       last_payment_date = CASE WHEN move.delta > 0 THEN COALESCE($4, last_payment_date) ELSE last_payment_date END,
       updated_at = now()
     FROM unnest($2::integer[], $3::numeric[]) AS move (invoice_id, delta)
     WHERE invoices.id = move.invoice_id AND ${reachedByIdSql('invoices')}
     RETURNING invoices.*, move.delta > 0 AND total_amount - amount_paid + move.delta > 0.005 AS was_open`,
    [
      companyId,
      moves.map((move) => move.invoice_id),
      moves.map((move) => centsToDecimal(move.cents)),
      paymentDate ?? null,
    ],
  );
  await invalidateReportCache(companyId, client);
  for (const invoice of rows)
    if (invoice.was_open && invoice.status === 'paid')
      announceDocument(client, invoiceKind, companyId, invoice, 'paid');
  return rows;
}

/** For money of the past that an import brings, each with its own day: nobody hears of it. */
export async function settlePaidHistory(
  client: Transaction,
  companyId: number,
  moves: readonly (PaidMove & { paid_on: string })[],
): Promise<void> {
  await client.query(
    `UPDATE invoices SET amount_paid = amount_paid + paid.amount, status = ${statusSql('amount_paid + paid.amount')},
       last_payment_date = GREATEST(last_payment_date, paid.day), updated_at = now()
     FROM (
       SELECT invoice_id, sum(amount) AS amount, max(day) AS day
       FROM unnest($2::integer[], $3::numeric[], $4::date[]) AS move (invoice_id, amount, day) GROUP BY invoice_id
     ) paid
     WHERE invoices.id = paid.invoice_id AND ${reachedByIdSql('invoices')}`,
    [
      companyId,
      moves.map((move) => move.invoice_id),
      moves.map((move) => centsToDecimal(move.cents)),
      moves.map((move) => move.paid_on),
    ],
  );
  await invalidateReportCache(companyId, client);
}

/** Brings the status in line after an invoice with payments was finalized or has got another total, in place. */
export async function settleStatus(client: Transaction, companyId: number, invoice: DocumentRow): Promise<void> {
  const { rows } = await client.query<{ status: string }>(
    `UPDATE invoices SET status = ${statusSql('amount_paid')} WHERE id = $1 RETURNING status`,
    [invoice.id],
  );
  const isNewlyPaid = invoice.status !== 'paid' && rows[0]!.status === 'paid';
  invoice.status = rows[0]!.status;
  if (isNewlyPaid) announceDocument(client, invoiceKind, companyId, invoice, 'paid');
}

/** Invoices that are in nobody's books keep their status, whatever is paid on them. */
const statusSql = (paid: string): string => `CASE
  WHEN lower(status) IN ('draft', 'void', 'voided', 'cancelled') THEN status
  WHEN ${paid} > 0 AND total_amount - (${paid}) <= 0.005 THEN 'paid'
  WHEN ${paid} > 0 THEN 'partial'
  WHEN status IN ('paid', 'partial') THEN 'sent'
  ELSE status
END`;

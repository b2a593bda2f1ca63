// Charges under way. A row is written before a gateway takes money, so that a lost answer or a crash loses no payment.
import { randomUUID } from 'node:crypto';
import { hasLength, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { GatewayProvider } from '../../common/gateways.ts';
import type { Booking } from './bookings.ts';

export interface KeptCharge {
  id: number;
  company_id: number;
  request_key: string;
  gateway_provider: GatewayProvider;
  /** Stripe's payment intent or PayPal's order. */
  gateway_charge_id: string;
  booking: Booking;
  user_id: number | null;
  created_at: Date;
  settled_at: Date | null;
}

/** The key of a form that moves money; one of its own for callers that send none. */
export function readChargeKey(value: unknown): string {
  if (isEmptyField(value)) return randomUUID();
  if (!hasLength(value, 8, 100)) throw badRequest('request_key must be a text of 8 to 100 characters');
  return value as string;
}

export async function findCharge(companyId: number, requestKey: string): Promise<KeptCharge | null> {
  const { rows } = await database.query<KeptCharge>(
    'SELECT * FROM gateway_charges WHERE company_id = $1 AND request_key = $2',
    [companyId, requestKey],
  );
  return rows[0] ?? null;
}

/** What was asked of a gateway for one invoice, and is neither booked nor given up. */
export async function findInvoiceCharges(
  companyId: number,
  provider: GatewayProvider,
  invoiceId: number,
): Promise<KeptCharge[]> {
  const { rows } = await database.query<KeptCharge>(
    `SELECT * FROM gateway_charges
     WHERE company_id = $1 AND gateway_provider = $2 AND settled_at IS NULL AND (booking ->> 'invoiceId')::int = $3
     ORDER BY id DESC`,
    [companyId, provider, invoiceId],
  );
  return rows;
}

/** Called before money moves. The same request again replaces what is to be recorded, as long as nothing was taken. */
export async function keepCharge(
  charge: Pick<
    KeptCharge,
    'company_id' | 'request_key' | 'gateway_provider' | 'gateway_charge_id' | 'booking' | 'user_id'
  >,
): Promise<KeptCharge> {
  const { rows } = await database.query<KeptCharge>(
    `INSERT INTO gateway_charges (company_id, request_key, gateway_provider, gateway_charge_id, booking, user_id)
     VALUES ($1, $2, $3, $4, $5, $6)
     ON CONFLICT (company_id, request_key) DO UPDATE SET
       gateway_charge_id = EXCLUDED.gateway_charge_id, booking = EXCLUDED.booking, settled_at = NULL
     RETURNING *`,
    [
      charge.company_id,
      charge.request_key,
      charge.gateway_provider,
      charge.gateway_charge_id,
      JSON.stringify(charge.booking),
      charge.user_id,
    ],
  );
  return rows[0]!;
}

/** Nothing was taken, and nothing will be. */
export async function dropCharge({ id }: KeptCharge): Promise<void> {
  await database.query('UPDATE gateway_charges SET settled_at = now() WHERE id = $1', [id]);
}

/** Its money is booked or in the list of unbooked payments. While it is in neither, the charge stays open. */
export async function settleCharge({ id }: KeptCharge, transactionId: string): Promise<void> {
  await database.query(
    `UPDATE gateway_charges charge SET settled_at = now()
     WHERE id = $1 AND EXISTS (
       SELECT FROM customer_payments WHERE company_id = charge.company_id AND gateway_transaction_id = $2
       UNION ALL
       SELECT FROM sales_receipts WHERE company_id = charge.company_id AND gateway_transaction_id = $2
       UNION ALL
       SELECT FROM gateway_payments_unbooked WHERE company_id = charge.company_id AND gateway_transaction_id = $2
     )`,
    [id, transactionId],
  );
}

const patienceMinutes = 2;

/** Those whose request is over, one way or another. */
export async function readOpenCharges(): Promise<KeptCharge[]> {
  const { rows } = await database.query<KeptCharge>(
    `SELECT * FROM gateway_charges WHERE settled_at IS NULL AND created_at < now() - make_interval(mins => $1) ORDER BY id`,
    [patienceMinutes],
  );
  return rows;
}

/** Nobody comes back to a form after a day. */
export const isAbandoned = ({ created_at }: KeptCharge): boolean => Date.now() - created_at.getTime() > 86_400_000;

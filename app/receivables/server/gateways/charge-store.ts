// Charges under way. A row is written before a gateway takes money, so that a lost answer or a crash loses no payment, and so
// that nobody pays meanwhile what somebody else is paying.
import { randomUUID } from 'node:crypto';
import { hasLength, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { GatewayProvider } from '../../common/gateways.ts';
import { type Application, holdInvoices, openCents } from '../payments/applications.ts';
import { type Booking, sharesOf } from './bookings.ts';

export interface KeptCharge {
  id: number;
  company_id: number;
  request_key: string;
  gateway_provider: GatewayProvider;
  /** Stripe's payment intent or PayPal's order. */
  gateway_charge_id: string;
  booking: Booking;
  /** In the currency of what it pays. */
  amount: string;
  user_id: number | null;
  /** Rises whenever the gateway is asked for money again: only the latest attempt knows that nothing will be taken. */
  attempt: number;
  /** Of the latest attempt. */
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

export type NewCharge = Pick<
  KeptCharge,
  'company_id' | 'request_key' | 'gateway_provider' | 'gateway_charge_id' | 'booking' | 'user_id'
> & {
  cents: number;
  /** The gateway has the money: whatever is open, it is to be booked. */
  isTaken?: boolean;
  /** Refuses when what is to be paid has changed since the caller looked. */
  check?: (client: Transaction) => Promise<void>;
};

/**
 * Called before money moves, with the invoices held: whoever else wants to pay them sees this charge, and null is the answer
 * when they and the payments so far leave too little open. The same request again replaces what is to be recorded, as long as
 * nothing was taken.
 */
export function keepCharge(charge: NewCharge): Promise<KeptCharge | null> {
  const { company_id: companyId, cents, isTaken, check, ...columns } = charge;
  return transaction(async (client) => {
    await check?.(client);
    const shares = sharesOf(charge.booking, cents);
    const ids = shares.map((share) => share.invoice_id);
    const invoices = await holdInvoices(client, companyId, ids);
    const pending = ids.length > 0 ? await readPendingShares(client, companyId, charge.request_key) : [];
    const isOpen = shares.every(({ invoice_id: id, cents }) => {
      const invoice = invoices.get(id);
      return invoice && cents <= openCents(invoice) - sumOfInvoice(pending, id);
    });
    if (!isOpen && !isTaken) return null;
    const { rows } = await client.query<KeptCharge>(
      `INSERT INTO gateway_charges
         (company_id, request_key, gateway_provider, gateway_charge_id, booking, amount, user_id)
       VALUES ($1, $2, $3, $4, $5, $6, $7)
       ON CONFLICT (company_id, request_key) DO UPDATE SET
         gateway_charge_id = EXCLUDED.gateway_charge_id, booking = EXCLUDED.booking, amount = EXCLUDED.amount,
         attempt = gateway_charges.attempt + 1, created_at = now(), settled_at = NULL
       RETURNING *`,
      [
        companyId,
        columns.request_key,
        columns.gateway_provider,
        columns.gateway_charge_id,
        JSON.stringify(columns.booking),
        centsToDecimal(cents),
        columns.user_id,
      ],
    );
    return rows[0]!;
  });
}

/** What charges under way and money that waits to be booked pay of invoices, without the charge of that request. */
async function readPendingShares(client: Runner, companyId: number, requestKey: string): Promise<Application[]> {
  const { rows } = await client.query<{ booking: Booking; amount: string }>(
    'SELECT booking, amount FROM gateway_charges WHERE company_id = $1 AND settled_at IS NULL AND request_key <> $2',
    [companyId, requestKey],
  );
  const underWay = rows.flatMap(({ booking, amount }) => sharesOf(booking, toCents(amount)!));
  return [...underWay, ...(await readUnbookedShares(client, companyId))];
}

async function readUnbookedShares(client: Runner, companyId: number): Promise<Application[]> {
  const { rows } = await client.query<{ booking: Booking | null; amount: string; invoice_id: number | null }>(
    `SELECT booking -> 'booking' AS booking, amount, invoice_id FROM gateway_payments_unbooked WHERE company_id = $1`,
    [companyId],
  );
  return rows.flatMap(({ booking, amount, invoice_id }) => {
    const cents = toCents(amount)!;
    if (booking) return sharesOf(booking, cents);
    return invoice_id === null ? [] : [{ invoice_id, cents }];
  });
}

const sumOfInvoice = (shares: readonly Application[], id: number) =>
  shares.reduce((sum, share) => (share.invoice_id === id ? sum + share.cents : sum), 0);

/** What was taken for an invoice and is not in the books yet. */
export async function readUnbookedCents(client: Runner, companyId: number, invoiceId: number): Promise<number> {
  return sumOfInvoice(await readUnbookedShares(client, companyId), invoiceId);
}

/** Nothing was taken, and nothing will be: what the charge was to pay is open again. */
export async function dropCharge({ id, attempt }: KeptCharge): Promise<void> {
  await database.query('UPDATE gateway_charges SET settled_at = now() WHERE id = $1 AND attempt = $2', [id, attempt]);
}

/** Its money is booked or in the list of unbooked payments. While it is in neither, the charge stays open. Never rejects. */
export async function settleCharge({ id }: KeptCharge, transactionId: string): Promise<void> {
  const settled = database.query(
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
  // What became of the money is the news, and an open charge is asked for again.
  await settled.catch(() => {});
}

const patienceMs = 120_000;

/** Those whose request is over, one way or another. */
export async function readOpenCharges(): Promise<KeptCharge[]> {
  const { rows } = await database.query<KeptCharge>(
    'SELECT * FROM gateway_charges WHERE settled_at IS NULL ORDER BY id',
  );
  return rows.filter(isLeft);
}

/** What others are paying, or have paid, of the invoices that this charge is for. */
export async function readChargesBeside(charge: NewCharge): Promise<KeptCharge[]> {
  const { rows } = await database.query<KeptCharge>(
    'SELECT * FROM gateway_charges WHERE company_id = $1 AND settled_at IS NULL AND request_key <> $2 ORDER BY id',
    [charge.company_id, charge.request_key],
  );
  const wanted = sharesOf(charge.booking, charge.cents).map((share) => share.invoice_id);
  return rows.filter(({ booking, amount }) =>
    sharesOf(booking, toCents(amount)!).some((share) => wanted.includes(share.invoice_id)),
  );
}

/** By the name under which `purpose` of their bookings has the records' ids. */
export async function readChargesFor(purpose: string, ids: readonly number[]): Promise<KeptCharge[]> {
  const { rows } = await database.query<KeptCharge>(
    `SELECT * FROM gateway_charges
     WHERE settled_at IS NULL AND (booking -> 'purpose' ->> $1)::integer = ANY ($2) ORDER BY id`,
    [purpose, ids],
  );
  return rows;
}

/** Those of which only this gateway knows what became. */
export async function readChargesAt(companyId: number, gatewayId: number | null): Promise<KeptCharge[]> {
  const { rows } = await database.query<KeptCharge>(
    `SELECT charge.* FROM gateway_charges charge JOIN payment_gateway_settings gateway USING (company_id, gateway_provider)
     WHERE company_id = $1 AND gateway.id = $2 AND settled_at IS NULL ORDER BY charge.id`,
    [companyId, gatewayId],
  );
  return rows;
}

/** No request waits for its gateway that long: this one has ended without an answer. */
export const isLeft = ({ created_at }: KeptCharge): boolean => Date.now() - created_at.getTime() > patienceMs;

/** Nobody comes back to a form after a day. */
export const isAbandoned = ({ created_at }: KeptCharge): boolean => Date.now() - created_at.getTime() > 86_400_000;

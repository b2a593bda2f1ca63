// Cards that pay appointments. An appointment that is paid in advance holds its time first and counts once the money is there,
// whoever learns of that: the request itself, or a job after a lost answer.

import { dovariReadOnlyGuard } from '../../../connectors/server/dovari-conflicts.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readRequestKey } from '../../../frame/server/request-keys.ts';
import type { Booked, Purpose } from '../../../receivables/server/gateways/bookings.ts';
import { chargeCard } from '../../../receivables/server/gateways/card-charges.ts';
import { readChargeKey } from '../../../receivables/server/gateways/charge-store.ts';
import { subscriptionDepositAccountId } from '../../../receivables/server/gateways/gateway-settings.ts';
import { settleChargesFor } from '../../../receivables/server/gateways/open-charges.ts';
import { getCompanyStripeGateway } from '../../../receivables/server/gateways/stripe-client.ts';
import { holdsNoTime } from '../../common/appointments.ts';
import { applyPayment } from './applied-payments.ts';
import {
  type AppointmentRow,
  findAppointment,
  holdAppointment,
  nothingUnderWaySql,
  readAppointment,
  writeAppointment,
} from './appointments.ts';

export async function refuseReadOnly(client: Runner, companyId: number): Promise<void> {
  const refusal = await dovariReadOnlyGuard(client, companyId);
  if (refusal) throw new Refusal(409, refusal.error, { dovari_read_only: refusal.dovari_read_only });
}

/** Charges the card and books in one request. Sent again with its key, it finds what it has begun. */
export async function chargeAndBook(author: Author, body: unknown): Promise<{ success: true; amount_charged: number }> {
  const { companyId } = author;
  await refuseReadOnly(database, companyId);
  const { payment_method_id, appointment_data, request_key } = fieldsOf(body);
  const card = readCard(payment_method_id);
  const columns = { ...readAppointment(appointment_data), payment_mode: 'prepaid' as const };
  if (columns.customer_id === null) throw badRequest('Choose the customer first: the payment is theirs');
  if (columns.price === null) throw badRequest('Price is required for pre-payment bookings');
  const key = readChargeKey(request_key);
  const { content_digest: booking_digest } = readRequestKey({ request_key: key, content: appointment_data })!;
  const held = await transaction(async (client) => {
    await client.query('SELECT pg_advisory_xact_lock(hashtextextended($2, $1))', [companyId, `booking ${key}`]);
    const known = await touchBegun(client, companyId, key);
    if (known && known.booking_digest !== booking_digest)
      throw new Refusal(409, 'This was booked already, before your last changes. Open the appointment to change it.', {
        savedRecord: { id: known.id },
      });
    if (known) return known;
    const begun = { ...columns, awaits_payment: true, booking_key: key, booking_digest };
    const { id } = await writeAppointment(client, author, null, begun);
    return (await touchBegun(client, companyId, key)) ?? { id, version: '', payment_status: 'pending' };
  });
  if (held.payment_status !== 'paid')
    await pay(author, await findAppointment(companyId, held.id), card, `prepaid ${key}`).catch(async (error) => {
      await dropUnpaid(held);
      throw error;
    });
  return { success: true, amount_charged: Number(columns.price) };
}

interface Begun {
  id: number;
  /** Another request for the same makes a new one. */
  version: string;
  payment_status: string;
  booking_digest?: string;
}

async function touchBegun(client: Transaction, companyId: number, key: string): Promise<Begun | null> {
  await client.query('UPDATE appointments SET updated_at = now() WHERE company_id = $1 AND booking_key = $2', [
    companyId,
    key,
  ]);
  const { rows } = await client.query<Begun>(
    `SELECT id, xmin::text AS version, payment_status, booking_digest FROM appointments
     WHERE company_id = $1 AND booking_key = $2`,
    [companyId, key],
  );
  return rows[0] ?? null;
}

/** No money is on its way, and none has arrived that the books could not take. */
const isUnpaidSql = `awaits_payment AND ${nothingUnderWaySql}`;

/**
 * The card was declined: its time is free again. Where nobody knows what became of the money, it stays. Never rejects: the job
 * looks again.
 */
async function dropUnpaid({ id, version }: Begun): Promise<void> {
  const text = `DELETE FROM appointments WHERE id = $1 AND xmin::text = $2 AND ${isUnpaidSql}`;
  await database.query(text, [id, version]).catch(() => {});
}

/** For requests that ended without an answer: the gateway says whether anything was taken. */
export async function settleAwaited(olderThanMinutes = 10): Promise<void> {
  const isLeft = 'awaits_payment AND updated_at < now() - make_interval(mins => $1)';
  const { rows } = await database.query<{ id: number }>(`SELECT id FROM appointments WHERE ${isLeft}`, [
    olderThanMinutes,
  ]);
  if (rows.length === 0) return;
  const ids = rows.map((row) => row.id);
  await settleChargesFor('appointmentId', ids);
  await database.query(`DELETE FROM appointments WHERE id = ANY ($2) AND ${isLeft} AND ${isUnpaidSql}`, [
    olderThanMinutes,
    ids,
  ]);
}

export const awaitedPaymentsJob: Job = {
  name: 'Free the times of appointments that nobody has paid',
  schedule: '*/5 * * * *',
  run: () => settleAwaited(),
};

/** Charges the card that was kept for an appointment. One that is paid already answers what was taken. */
export async function chargeAppointment(
  author: Author,
  id: number,
  body: unknown,
): Promise<{ success: true; amount: number }> {
  const { companyId } = author;
  await refuseReadOnly(database, companyId);
  const appointment = await findAppointment(companyId, id);
  if (appointment.payment_status === 'paid') return { success: true, amount: await amountTaken(appointment) };
  // The request would find the first charge, and nobody would pay.
  if (appointment.payment_status === 'refunded')
    throw badRequest(
      'The card has paid and got its money back. Set the payment to "Later" to invoice this appointment.',
    );
  if (appointment.awaits_payment)
    throw new Refusal(409, 'Stripe has not said yet whether the first payment of this appointment was taken');
  if (['cancelled', 'no_show', 'invoiced'].includes(appointment.status))
    throw badRequest(`This appointment is ${appointment.status.replace('_', '-')}: its card is not charged any more`);
  const card = readCard(fieldsOf(body).payment_method_id);
  await pay(author, appointment, card, `appointment ${id}`);
  return { success: true, amount: Number(appointment.price) };
}

async function amountTaken({ payment_id, price }: AppointmentRow): Promise<number> {
  const { rows } = await database.query<{ payment_amount: string }>(
    'SELECT payment_amount FROM customer_payments WHERE id = $1',
    [payment_id],
  );
  return Number(rows[0]?.payment_amount ?? price);
}

function readCard(value: unknown): string {
  if (typeof value !== 'string' || !value) throw badRequest('Enter the card first');
  return value;
}

async function pay(author: Author, appointment: AppointmentRow, card: string, requestKey: string): Promise<void> {
  const { companyId } = author;
  const { id, customer_id: customerId, price, currency_code, appointment_date, payment_mode } = appointment;
  const cents = toCents(price);
  if (customerId === null) throw badRequest('Choose the customer first: the payment is theirs');
  if (!cents) throw badRequest('This appointment has no price');
  if (currency_code !== 'USD') throw badRequest('Cards are charged in US dollars here');
  const stripe = await getCompanyStripeGateway(companyId);
  if (!stripe) throw badRequest('This company has no active Stripe gateway');
  const { rows } = await database.query<{ stripe_customer_id: string | null }>(
    'SELECT stripe_customer_id FROM customers WHERE id = $1',
    [customerId],
  );
  const depositAccountId = await subscriptionDepositAccountId(database, companyId, stripe.gateway);
  if (depositAccountId === null) throw badRequest('Choose a deposit account for the Stripe gateway first');
  const words = `Appointment on ${formatDateOnPaper(appointment_date)}`;
  await chargeCard(author, stripe, {
    requestKey,
    paymentMethodId: card,
    cents,
    currency: 'USD',
    description: words,
    receiptEmail: null,
    async check(client) {
      const now = await holdAppointment(client, companyId, id);
      if (now.customer_id !== customerId || now.price !== price || holdsNoTime(now.status))
        throw new Refusal(409, 'Nothing was charged: somebody has changed this appointment. Please look at it again.');
    },
    ...(payment_mode === 'card_on_file' && { cardOwnerId: rows[0]?.stripe_customer_id ?? undefined }),
    booking: {
      type: 'payment',
      customerId,
      purpose: { appointmentId: id },
      body: {
        payment_date: todayLocal(),
        payment_amount: price,
        deposit_to_account_id: depositAccountId,
        memo: words,
      },
    },
  });
}

/** Called with each payment of a purpose, in the transaction that books it, and before in the one that tries it out. */
export async function payAppointment(
  client: Transaction,
  author: Author,
  { appointmentId }: Purpose,
  { id: paymentId }: Booked,
  isTaken: boolean,
): Promise<void> {
  if (appointmentId === undefined) return;
  // Whoever has paid is its customer, also when somebody has changed that while the card was charged.
  const { rows } = await client.query<{ invoice_id: number | null }>(
    `UPDATE appointments SET payment_status = 'paid', payment_id = $3, awaits_payment = FALSE, updated_at = now(),
       customer_id = (SELECT customer_id FROM customer_payments WHERE id = $3),
       status = CASE WHEN awaits_payment AND status = 'scheduled' THEN 'confirmed' ELSE status END
     WHERE id = $1 AND company_id = $2 AND payment_status <> 'paid' RETURNING invoice_id`,
    [appointmentId, author.companyId, paymentId],
  );
  if (rows.length === 0 && !isTaken) throw new Refusal(409, 'This appointment was paid or deleted meanwhile');
  // Somebody has billed it while the card was charged.
  if (rows[0]?.invoice_id) await applyPayment(client, author, paymentId, rows[0].invoice_id);
}

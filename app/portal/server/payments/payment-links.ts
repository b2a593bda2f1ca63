// Links under which whoever has one pays an invoice, without an account. Each is live for 30 days, whatever becomes of the
// invoice, and says which invoice of which company it pays.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, query } from '../../../frame/server/database.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { outsideOrigin, publicAddress } from '../../../frame/server/secure/own-address.ts';
import { BooksRefusal, bookingOfInvoice, rehearse } from '../../../receivables/server/gateways/bookings.ts';
import { cardMoney } from '../../../receivables/server/gateways/card-intents.ts';
import { getCompanyStripeGateway } from '../../../receivables/server/gateways/stripe-client.ts';
import { currencyOf, openCents, readPayableInvoice } from '../../../receivables/server/payments/applications.ts';
import { digestOf, makeToken } from '../tokens.ts';

const liveDays = 30;
/** Stolen cards are tried out on pages like these. */
const mostDeclined = 20;

export interface PaymentLink {
  id: number;
  company_id: number;
  invoice_id: number;
}

export interface NewPaymentLink {
  token: string;
  url: string;
  expiresAt: Date;
}

/**
 * Each request makes a link of its own; the earlier ones stay live. One that its payer makes begins with the cards that were
 * declined before, or they could be tried out without end.
 */
export async function makePaymentLink(
  companyId: number,
  invoiceId: number,
  { isForPayer = false } = {},
): Promise<NewPaymentLink> {
  await requireOwn(database, companyId, { invoices: [invoiceId] });
  const { token, digest } = makeToken();
  const expiresAt = new Date();
  expiresAt.setDate(expiresAt.getDate() + liveDays);
  await query(
    `INSERT INTO payment_portal_tokens (company_id, invoice_id, token, expires_at, declined_payments)
     SELECT $1, $2, $3, $4, COALESCE(max(declined_payments), 0)
     FROM payment_portal_tokens WHERE $5 AND invoice_id = $2 AND expires_at > now()`,
    [companyId, invoiceId, digest, expiresAt, isForPayer],
  );
  return { token, url: publicAddress(`/pay/${token}`), expiresAt };
}

/** For the member who hands the link out: what would keep its customer from paying. */
export async function findObstacles(author: Author, invoiceId: number): Promise<string[]> {
  const obstacles = outsideOrigin() ? [] : ['This link opens in the network of your firm only.'];
  const stripe = await getCompanyStripeGateway(author.companyId);
  if (!stripe?.gateway.api_key_public) return [...obstacles, 'Customers cannot pay by card: Stripe is not set up.'];
  const invoice = await readPayableInvoice(author.companyId, invoiceId);
  const cents = openCents(invoice);
  if (cents === 0) return [...obstacles, 'Nothing is owed on this invoice at the moment.'];
  try {
    const booking = await bookingOfInvoice(stripe.gateway, invoice, { payment_date: todayLocal(), memo: null });
    await rehearse(author, booking, cardMoney(stripe.gateway, { cents, currency: currencyOf(invoice) }));
    return obstacles;
  } catch (error) {
    if (!(error instanceof BooksRefusal)) throw error;
    return [...obstacles, `Customers cannot pay, as your books would refuse it: ${error.message}`];
  }
}

export async function findPaymentLink(token: string | undefined): Promise<PaymentLink> {
  const { rows } = await query<PaymentLink>(
    `SELECT link.id, company_id, invoice_id
     FROM payment_portal_tokens link JOIN companies company ON company.id = company_id AND company.is_active
     WHERE token = $1 AND expires_at > now()`,
    [digestOf(token ?? '')],
  );
  if (!rows[0]) throw notFound('Payment link not found or expired');
  return rows[0];
}

/** Lets a card be tried. It counts as declined from the beginning, so that many at once get no further than one by one. */
export async function tryCard<T>({ id }: PaymentLink, pay: () => Promise<T>): Promise<T> {
  const { rowCount } = await query(
    'UPDATE payment_portal_tokens SET declined_payments = declined_payments + 1 WHERE id = $1 AND declined_payments < $2',
    [id, mostDeclined],
  );
  if (rowCount === 0)
    throw new Refusal(429, 'Too many cards were declined here. Please ask the company for a new link.');
  let isDeclined = false;
  try {
    return await pay();
  } catch (error) {
    isDeclined = error instanceof Refusal && error.flags.declined === true;
    throw error;
  } finally {
    if (!isDeclined)
      await query('UPDATE payment_portal_tokens SET declined_payments = declined_payments - 1 WHERE id = $1', [id]);
  }
}

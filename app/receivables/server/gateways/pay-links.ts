// Links under which customers pay an invoice at Stripe. A link is good for one payment of what the invoice owed when it was
// made; another amount takes another link. No event reaches a computer at home, so Stripe is asked for payments.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { calculateProcessingFee, resolveInvoicePaymentOptions } from '../payment-options.ts';
import { currencyOf, type HeldInvoice, openCents } from '../payments/applications.ts';
import { toMinorUnits } from './minor-units.ts';
import { chargeStamp, getCompanyStripeGateway, isStripeRefusal, type StripeGateway } from './stripe-client.ts';

interface PayableInvoice extends HeldInvoice {
  restrict_payment_methods: string | null;
  pass_processing_fee_to_customer: boolean | null;
  created_at: Date;
}

/** What a link asks for. */
interface Demand {
  currency: string;
  /** What the invoice gets. */
  amount: string;
  /** What the customer pays on top for the fee. */
  surcharge: string;
  restriction: string | null;
}

export interface PayLink extends Demand {
  id: number;
  company_id: number;
  invoice_id: number | null;
  customer_id: number | null;
  invoice_number: string;
  stripe_link_id: string;
  url: string;
  switched_off_at: Date | null;
  settled_at: Date | null;
}

/**
 * The address under which a customer pays what the invoice owes now. Null where nothing is owed or Stripe isn't set up, and
 * when it doesn't answer: an invoice leaves without a link rather than not at all.
 */
export async function findPayLink(companyId: number, invoiceId: number): Promise<string | null> {
  try {
    const stripe = await getCompanyStripeGateway(companyId);
    if (!stripe) return null;
    const { rows } = await database.query<PayableInvoice>('SELECT * FROM invoices WHERE id = $1 AND company_id = $2', [
      invoiceId,
      companyId,
    ]);
    const [invoice] = rows;
    if (!invoice || openCents(invoice) === 0) return null;
    const demand = await readDemand(companyId, invoice);
    const links = await readLinks(companyId, invoiceId);
    const fitting = links.find((link) => !link.switched_off_at && asksFor(link, demand));
    const state = fitting && (await readState(stripe, fitting));
    if (state === 'open') return fitting!.url;
    if (state === 'paying') return null;
    const made = await createPayLink(stripe, companyId, invoice, demand, links.length);
    for (const link of links) if (!link.switched_off_at) await switchOff(stripe, link);
    return made;
  } catch (error) {
    console.error(`No pay link for invoice ${invoiceId}: ${(error as Error).message}`);
    return null;
  }
}

async function readDemand(companyId: number, invoice: PayableInvoice): Promise<Demand> {
  const { restrict_payment_methods, pass_processing_fee_to_customer, customer_id } = invoice;
  const { restrict, passFee } = await resolveInvoicePaymentOptions(
    companyId,
    customer_id,
    restrict_payment_methods,
    pass_processing_fee_to_customer,
  );
  const amount = centsToDecimal(openCents(invoice));
  const fee = passFee ? (await calculateProcessingFee(companyId, amount)).amount : 0;
  return { currency: currencyOf(invoice), amount, surcharge: centsToDecimal(toCents(fee)!), restriction: restrict };
}

function asksFor(link: PayLink, demand: Demand): boolean {
  const names = ['currency', 'amount', 'surcharge', 'restriction'] as const;
  return names.every((name) => link[name] === demand[name]);
}

/** Of one invoice, the newest first. */
export async function readLinks(companyId: number, invoiceId: number): Promise<PayLink[]> {
  const { rows } = await database.query<PayLink>(
    'SELECT * FROM invoice_pay_links WHERE company_id = $1 AND invoice_id = $2 ORDER BY id DESC',
    [companyId, invoiceId],
  );
  return rows;
}

/** A bank payment uses its link up days before it arrives, and may fail until then. */
export async function readState(
  { client }: StripeGateway,
  { stripe_link_id: id }: PayLink,
): Promise<'open' | 'paying' | 'used'> {
  const { restrictions } = await client.paymentLinks.retrieve(id);
  if (!restrictions?.completed_sessions.count) return 'open';
  const { data } = await client.checkout.sessions.list({ payment_link: id, expand: ['data.payment_intent'] });
  const isPaying = data.some(
    ({ payment_intent: intent }) =>
      typeof intent === 'object' && ['processing', 'succeeded'].includes(intent?.status ?? ''),
  );
  return isPaying ? 'paying' : 'used';
}

const methodsOf: Record<string, string[] | undefined> = { ach_only: ['us_bank_account'], card_only: ['card'] };

async function createPayLink(
  { client }: StripeGateway,
  companyId: number,
  invoice: PayableInvoice,
  demand: Demand,
  earlierLinks: number,
): Promise<string> {
  const { invoice_number: number } = invoice;
  const { currency, amount, surcharge, restriction } = demand;
  const item = (name: string, price: string) => ({
    quantity: 1,
    price_data: {
      currency: currency.toLowerCase(),
      unit_amount: toMinorUnits(toCents(price)!, currency),
      product_data: { name },
    },
  });
  const items = [item(`Invoice ${number}`, amount)];
  if (toCents(surcharge)! > 0) items.push(item('Processing fee', surcharge));
  const link = await client.paymentLinks.create(
    {
      line_items: items,
      payment_method_types: methodsOf[restriction ?? ''],
      restrictions: { completed_sessions: { limit: 1 } },
      inactive_message: `Invoice ${number} was paid or has changed. Please ask for a new link.`,
      metadata: chargeStamp,
      // Taken at once, so that the fee is known when the payment is booked.
      payment_intent_data: { description: `Invoice ${number}`, metadata: chargeStamp, capture_method: 'automatic' },
    },
    // Two e-mails at the same moment get the same link, but never an invoice of another installation with the same id.
    {
      idempotencyKey: [
        'pay link',
        invoice.id,
        invoice.created_at.getTime(),
        earlierLinks,
        ...Object.values(demand),
      ].join(' '),
    },
  );
  const { rowCount } = await database.query(
    `INSERT INTO invoice_pay_links
       (company_id, invoice_id, customer_id, invoice_number, stripe_link_id, url, currency, amount, surcharge, restriction)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10) ON CONFLICT (company_id, stripe_link_id) DO NOTHING`,
    [companyId, invoice.id, invoice.customer_id, number, link.id, link.url, currency, amount, surcharge, restriction],
  );
  if (rowCount > 0)
    await database.query('UPDATE invoices SET stripe_payment_link_id = $2 WHERE id = $1', [invoice.id, link.id]);
  return link.url;
}

async function switchOff({ client }: StripeGateway, link: PayLink): Promise<void> {
  try {
    await client.paymentLinks.update(link.stripe_link_id, { active: false });
  } catch (error) {
    // Nobody can pay at a link that Stripe doesn't know.
    if (!isStripeRefusal(error) || error.code !== 'resource_missing') throw error;
  }
  await database.query('UPDATE invoice_pay_links SET switched_off_at = now() WHERE id = $1', [link.id]);
}

/** Switches off the links of invoices that were paid, changed or deleted, whoever did that. */
export async function switchOffPayLinks(): Promise<void> {
  const { rows } = await database.query<PayLink>(
    `SELECT link.* FROM invoice_pay_links link LEFT JOIN invoices invoice ON invoice.id = link.invoice_id
     WHERE switched_off_at IS NULL
       AND (invoice.id IS NULL OR NOT ${isOwedSql('invoice')} OR invoice.total_amount - invoice.amount_paid <> link.amount
         OR COALESCE(NULLIF(invoice.currency, ''), 'USD') <> link.currency)
     ORDER BY link.company_id, link.id`,
  );
  for (const [companyId, links] of Map.groupBy(rows, (link) => link.company_id)) {
    try {
      const stripe = await getCompanyStripeGateway(companyId);
      if (stripe) for (const link of links) await switchOff(stripe, link);
    } catch (error) {
      console.warn(`[Stripe pay links] company ${companyId}: links are still open: ${(error as Error).message}`);
    }
  }
}

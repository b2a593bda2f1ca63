// A card that is charged when the work is done. Stripe takes one that belongs to nobody only once, so it is kept with the
// customer there; the staff's notes name it.
import type Stripe from 'stripe';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { getCompanyStripeGateway, stripeRefusal } from '../../../receivables/server/gateways/stripe-client.ts';

export const cardIn = (notes: string | null): string | null => /\[stripe_pm:(pm_\w+)\]/.exec(notes ?? '')?.[1] ?? null;

interface CardHolder {
  customer_id: number | null;
  payment_mode: string;
  internal_notes: string | null;
}

/** Called before the appointment is saved: a card that can't be kept must not look as if it were. */
export async function keepCardOnFile(companyId: number, asked: CardHolder, stored: CardHolder | null): Promise<void> {
  const card = asked.payment_mode === 'card_on_file' ? cardIn(asked.internal_notes) : null;
  if (!card) return;
  if (stored && cardIn(stored.internal_notes) === card && stored.customer_id === asked.customer_id) return;
  if (asked.customer_id === null) throw badRequest('Choose the customer first: the card is kept for them');
  const stripe = await getCompanyStripeGateway(companyId);
  if (!stripe) throw badRequest('This company has no active Stripe gateway');
  try {
    const owner = await ownerAtStripe(stripe.client, companyId, asked.customer_id);
    const { customer } = await stripe.client.paymentMethods.retrieve(card);
    if (customer === owner) return;
    if (customer)
      throw badRequest(
        'The card in the notes is another customer\'s. Choose "Pay later", or make a new appointment with this customer\'s card.',
      );
    await stripe.client.paymentMethods.attach(card, { customer: owner });
  } catch (error) {
    throw error instanceof Refusal ? error : stripeRefusal(error);
  }
}

/** Made once, also when two appointments are saved at the same moment: the second finds the first one's. */
async function ownerAtStripe(client: Stripe, companyId: number, customerId: number): Promise<string> {
  const { rows } = await database.query<{
    customer_name: string;
    email: string | null;
    stripe_customer_id: string | null;
  }>('SELECT customer_name, email, stripe_customer_id FROM customers WHERE id = $1 AND company_id = $2', [
    customerId,
    companyId,
  ]);
  const [customer] = rows;
  if (!customer) throw badRequest('Customer not found');
  if (customer.stripe_customer_id && (await isThere(client, customer.stripe_customer_id)))
    return customer.stripe_customer_id;
  const { id } = await client.customers.create({
    name: customer.customer_name,
    ...(customer.email && { email: customer.email }),
  });
  return transaction(async (run) => {
    const stored = await run.query<{ stripe_customer_id: string }>(
      `UPDATE customers SET stripe_customer_id = CASE
         WHEN stripe_customer_id IS DISTINCT FROM $2 THEN stripe_customer_id ELSE $3 END
       WHERE id = $1 RETURNING stripe_customer_id`,
      [customerId, customer.stripe_customer_id, id],
    );
    return stored.rows[0]?.stripe_customer_id ?? id;
  });
}

/** The company may have another account at Stripe since, or have deleted the customer there. */
async function isThere(client: Stripe, id: string): Promise<boolean> {
  try {
    return !(await client.customers.retrieve(id)).deleted;
  } catch (error) {
    if ((error as { code?: string }).code === 'resource_missing') return false;
    throw error;
  }
}

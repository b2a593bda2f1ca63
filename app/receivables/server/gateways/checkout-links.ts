// Payment pages at Stripe that anybody with the link can pay at. Their sales carry no stamp: they reach the books with the
// other sales that are imported from Stripe.
import { toDataURL } from 'qrcode';
import { readAmount, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { database, query } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { CheckoutLink } from '../../common/gateways.ts';
import { readChargeKey } from './charge-store.ts';
import { toMinorUnits } from './minor-units.ts';
import { getCompanyStripeGateway, type StripeGateway, stripeRefusal } from './stripe-client.ts';

/**
 * The left join keeps links that name no customer; their customer_name comes back null. Links made
 * at the same instant are ordered by id, so the list does not change its order between calls.
 */
export async function listCheckoutLinks(companyId: number): Promise<CheckoutLink[]> {
  const { rows } = await query<CheckoutLink>(
    `SELECT link.*, customer_name FROM checkout_links link LEFT JOIN customers customer ON customer.id = link.customer_id
     WHERE link.company_id = $1 ORDER BY link.created_at DESC, link.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * The keys are the accepted values of restrict_payment_methods, the values go to Stripe as
 * payment_method_types. Undefined under `all` leaves that parameter out, and the settings of the
 * Stripe account then decide what the page offers.
 */
const methods: Record<string, string[] | undefined> = {
  all: undefined,
  card_only: ['card'],
  ach_only: ['us_bank_account'],
};
/** Stripe takes no longer ones. */
const longestLabel = 50;

/** Makes the page at Stripe and answers its address. */
export async function createCheckoutLink(companyId: number, body: unknown): Promise<{ id: number; url: string }> {
  const fields = fieldsOf(body);
  const link = readLink(fields);
  // Stands before the first call to Stripe, so that a refused customer leaves no product, price or
  // page behind there.
  await requireOwn(database, companyId, { customers: [link.customer_id] });
  const stripe = await getCompanyStripeGateway(companyId);
  if (!stripe) throw badRequest('Set up the Stripe gateway first');
  // A form that sends the same request_key again gets the same page from Stripe. Without a key
  // readChargeKey draws a random one, so each such call makes a new page.
  const page = await createPage(stripe, link, readChargeKey(fields.request_key)).catch((error: unknown) => {
    throw stripeRefusal(error);
  });
  // Object.values fills $2 to $8 in the order in which readLink lists its keys; the page's id and
  // address are $9 and $10. A repeated request meets the row of the first one: the update changes
  // only updated_at, but it is needed, because DO NOTHING would return no row and rows[0] would be
  // undefined.
  const { rows } = await query<{ id: number }>(
    `INSERT INTO checkout_links (company_id, customer_id, title, description, amount_type, amount, restrict_payment_methods,
       custom_field_label, stripe_link_id, stripe_link_url)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)
     ON CONFLICT (company_id, stripe_link_id) DO UPDATE SET updated_at = now() RETURNING id`,
    [companyId, ...Object.values(link), page.id, page.url],
  );
  return { id: rows[0]!.id, url: page.url };
}

type NewLink = ReturnType<typeof readLink>;

function readLink(fields: Record<string, unknown>) {
  const title = readText(fields.title);
  if (!title) throw badRequest('Title is required');
  // Whatever is not exactly 'fixed' counts as 'custom'. An amount sent along with it is not read:
  // cents is 0 then, which passes the null check and is stored as null.
  const amount_type = fields.amount_type === 'fixed' ? 'fixed' : 'custom';
  const cents = amount_type === 'fixed' ? readAmount(fields.amount) : 0;
  if (cents === null) throw badRequest('Amount must be greater than $0 for fixed-amount links');
  const restriction = readText(fields.restrict_payment_methods) ?? 'all';
  // Asks for the key and not for its value, since the value of `all` is undefined. hasOwn also
  // turns away inherited names such as 'toString'.
  if (!Object.hasOwn(methods, restriction))
    throw badRequest("restrict_payment_methods must be 'all', 'ach_only' or 'card_only'");
  const label = readText(fields.custom_field_label);
  if (label && label.length > longestLabel)
    throw badRequest(`The label of the extra field has at most ${longestLabel} letters`);
  // The order of these seven keys is the order of the columns in createCheckoutLink's insert. A
  // key added or moved here has to be added or moved there too, or values land in the wrong
  // columns.
  return {
    customer_id: readId(fields.customer_id),
    title,
    description: readText(fields.description),
    amount_type,
    amount: cents > 0 ? centsToDecimal(cents) : null,
    restrict_payment_methods: restriction,
    custom_field_label: label,
  };
}

/**
 * Stripe wants three objects, each built on the id of the one before: product, price, page. Each
 * call has its own idempotency key, because Stripe refuses a key that comes back with other
 * parameters. With the key 'abcd1234' they are 'abcd1234-product', 'abcd1234-price' and
 * 'abcd1234'. If the price fails, a repeat with the same key finds the product again and does not
 * make a second one.
 */
async function createPage({ client }: StripeGateway, link: NewLink, key: string) {
  const { title, description, custom_field_label: label } = link;
  // The amount is decimal text by now and is read back into cents: '25.00' gives 2500 and a fixed
  // price. Null leaves the sum to the payer through custom_unit_amount.
  const cents = readAmount(link.amount);
  const product = await client.products.create(
    { name: title, ...(description && { description }) },
    { idempotencyKey: `${key}-product` },
  );
  const price = await client.prices.create(
    {
      product: product.id,
      currency: 'usd',
      ...(cents === null ? { custom_unit_amount: { enabled: true } } : { unit_amount: toMinorUnits(cents, 'USD') }),
    },
    { idempotencyKey: `${key}-price` },
  );
  return client.paymentLinks.create(
    {
      line_items: [{ price: price.id, quantity: 1 }],
      payment_method_types: methods[link.restrict_payment_methods],
      ...(label && { custom_fields: [{ key: 'note', type: 'text', label: { type: 'custom', custom: label } }] }),
    },
    { idempotencyKey: key },
  );
}

/**
 * A failure before the row is changed is thrown, so success is the only value here. A warning
 * means that the change was made in the database only.
 */
interface SwitchedOff {
  success: true;
  message: string;
  /** The page at Stripe still takes money. */
  warning?: string;
}

export async function deactivateCheckoutLink(companyId: number, id: number): Promise<SwitchedOff> {
  const { rows } = await query<CheckoutLink>(
    'UPDATE checkout_links SET is_active = FALSE, updated_at = now() WHERE id = $1 AND company_id = $2 RETURNING *',
    [id, companyId],
  );
  // The row is already inactive when Stripe is told, and stays so if Stripe fails. An id that
  // matches no link of this company gives no row, which switchOff refuses.
  return { success: true, message: 'Checkout link deactivated', ...(await switchOff(companyId, rows[0])) };
}

export async function deleteCheckoutLink(companyId: number, id: number): Promise<SwitchedOff> {
  // RETURNING hands over the deleted row, as switchOff still needs its stripe_link_id.
  const { rows } = await query<CheckoutLink>(
    'DELETE FROM checkout_links WHERE id = $1 AND company_id = $2 RETURNING *',
    [id, companyId],
  );
  return { success: true, message: 'Checkout link deleted', ...(await switchOff(companyId, rows[0])) };
}

/**
 * Rejects only when there is no row. From there on the database has been changed, so trouble with
 * Stripe is logged and answered as a warning. A link without a Stripe id has nothing to switch
 * off.
 */
async function switchOff(companyId: number, link: CheckoutLink | undefined): Promise<{ warning?: string }> {
  if (!link) throw notFound('Checkout link not found');
  if (!link.stripe_link_id) return {};
  try {
    const stripe = await getCompanyStripeGateway(companyId);
    // Thrown inside the try on purpose of the catch below: a missing gateway ends in the same
    // warning as a failed call.
    if (!stripe) throw new Error('the company has no active Stripe gateway');
    await stripe.client.paymentLinks.update(link.stripe_link_id, { active: false });
    return {};
  } catch (error) {
    console.error(`Checkout link ${link.id} could not be switched off at Stripe: ${(error as Error).message}`);
    return {
      warning: 'Stripe could not be told, so the page still takes payments. Switch it off in your Stripe account.',
    };
  }
}

export async function drawCheckoutCode(companyId: number, id: number) {
  const { rows } = await query<{ title: string; stripe_link_url: string | null }>(
    'SELECT title, stripe_link_url FROM checkout_links WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Checkout link not found');
  const { title, stripe_link_url: url } = rows[0];
  if (!url) throw badRequest('This checkout link has no payment URL to encode');
  // Prints get dirty: a third of the code may be lost.
  return { dataUrl: await toDataURL(url, { errorCorrectionLevel: 'H', margin: 2, width: 600 }), url, title };
}

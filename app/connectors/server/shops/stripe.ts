// Stripe: what is sold at the company's own account there, and paid out.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { type Connector, type ConnectorEntry, customersOf } from '../runtime/connector.ts';
import { buildChargeEntry, buildRefundEntries, idOf, normalizeCharge, type StripeCharge } from './stripe-charges.ts';
import { stripeMapping } from './stripe-mapping.ts';
import { buildPayoutEntry, normalizePayout, type StripePayout } from './stripe-payouts.ts';

/**
 * One handler serves several events. Capturing a charge normalizes and builds it in the same way
 * as its success does.
 */
const charge = { type: 'charge', normalize: normalizeCharge, build: buildChargeEntry };
/**
 * Refunds are built from the whole charge, hence the object and the normalizer of a charge under
 * the type "refund". One charge can yield several refund entries.
 */
const refund = { type: 'refund', object: 'charge', normalize: normalizeCharge, build: buildRefundEntries };
const payout = {
  type: 'payout',
  normalize: normalizePayout,
  build: buildPayoutEntry,
  needs: (record: StripePayout) => record.needs,
};

export const stripe: Connector = {
  slug: 'stripe',
  label: 'Stripe',
  emoji: '💳',
  mapping: stripeMapping,
  isHydrated: true,
  handlers: {
    'charge.succeeded': charge,
    'charge.captured': charge,
    'charge.refunded': refund,
    'refund.updated': refund,
    'charge.refund.updated': refund,
    'payout.paid': payout,
    'payout.failed': payout,
    'payout.canceled': payout,
    'payout.reconciliation_completed': payout,
  },
  // Some refund events carry the charge and others the refund itself. Both must lead to the
  // charge: an object "refund" with id re_1 and charge ch_1 gives ch_1, because normalizeCharge
  // expects a charge.
  externalIdOf: (payload, { type }) => {
    const object = fieldsOf(payload.data?.object);
    return idOf(type === 'refund' && object.object === 'refund' ? object.charge : object);
  },
  resolveCustomers: findCustomersOfLinks,
  // Refund events yield a StripeCharge with the same items, so without the check on the type they
  // would report the sold goods a second time.
  stockOf: ({ sale, items }: StripeCharge, { type }) => (type === 'charge' ? { key: sale, lines: items } : null),
  stockPrefix: 'ST-',
};

/** A payment link of these books may be meant for one customer. */
async function findCustomersOfLinks(
  client: Transaction,
  { company_id }: { company_id: number },
  entries: readonly ConnectorEntry[],
): Promise<Map<ConnectorEntry, number>> {
  // Entries without a customer id drop out here, and if none is left the database isn't asked at
  // all.
  const links = entries.flatMap((entry) => entry.customer_external_id ?? []);
  if (links.length === 0) return new Map();
  // Bound to the company, so a link id finds customers of these books alone. Links meant for
  // nobody in particular are left out, and their entries get no customer from this map.
  const { rows } = await client.query<{ stripe_link_id: string; customer_id: number }>(
    `SELECT stripe_link_id, customer_id FROM checkout_links
     WHERE company_id = $1 AND stripe_link_id = ANY ($2) AND customer_id IS NOT NULL`,
    [company_id, links],
  );
  const customers = new Map(rows.map((link) => [link.stripe_link_id, link.customer_id]));
  return customersOf(entries, customers);
}

// The services that can be connected, as every installation starts with them.
import { branding } from '../../../frame/server/branding.ts';
import { database } from '../../../frame/server/database.ts';
import type { SchemaSection } from '../../../frame/server/schema.ts';
import { type CatalogEntry, type ListedConnection, MARKETPLACE_INSTALL } from '../../common/integrations.ts';

/**
 * The fields are named like the columns of integration_providers, because the rows are handed to
 * the database as JSON and matched to columns by name. A field renamed here alone would arrive as
 * NULL.
 */
interface Provider {
  slug: string;
  name: string;
  category: string;
  /**
   * The trade that a service is meant for; null where it suits everybody. In this list Clio has
   * one, 'law_firm'.
   */
  vertical_slug: string | null;
  /** 'oauth2' and 'marketplace' connect through the relay; 'builtin' is set up elsewhere, 'api_key' by a key of these books. */
  auth_type: 'oauth2' | 'marketplace' | 'builtin' | 'api_key';
  direction: 'inbound' | 'outbound' | 'both';
  /** One of the page's icons. */
  icon: string;
  short_description: string;
  status: 'available' | 'coming_soon';
  /**
   * Smaller numbers come first. It isn't written with the entries but derived from their place in
   * the list.
   */
  sort_order: number;
}

/**
 * What has to be written for each service. The place is left out as it is computed, and the trade
 * may be left out as null is filled in for it; forgetting another field fails the type check.
 */
type Listed = Omit<Provider, 'sort_order' | 'vertical_slug'> & Partial<Pick<Provider, 'vertical_slug'>>;

/**
 * The order here is the order on the page of a new installation. A service put in the middle moves
 * the numbers of those after it, but rows that a database already has keep their old ones, so the
 * two can then share a number. The slug ties an entry to its hint and to its connections, so it
 * must stay the same once used.
 */
const listed: readonly Listed[] = [
  {
    slug: 'shopify',
    name: 'Shopify',
    category: 'Online shop',
    auth_type: 'marketplace',
    direction: 'inbound',
    icon: 'product',
    short_description: 'Orders and refunds of your store, with their shipping and sales tax.',
    status: 'available',
  },
  {
    slug: 'woocommerce',
    name: 'WooCommerce',
    category: 'Online shop',
    auth_type: 'oauth2',
    direction: 'inbound',
    icon: 'product',
    short_description: 'Orders and refunds of your WordPress shop, whichever way they are paid.',
    status: 'available',
  },
  {
    slug: 'square',
    name: 'Square',
    category: 'Point of sale',
    auth_type: 'oauth2',
    direction: 'inbound',
    icon: 'cash',
    short_description: 'Sales at your counter by card and in cash, tips, refunds and payouts. Goods leave your stock.',
    status: 'available',
  },
  {
    slug: 'stripe',
    name: 'Stripe',
    category: 'Payments',
    auth_type: 'oauth2',
    direction: 'inbound',
    icon: 'card',
    short_description: 'What your website, subscriptions and payment links collect, with fees and payouts.',
    status: 'available',
  },
  {
    slug: 'jobber',
    name: 'Jobber',
    category: 'Field service',
    auth_type: 'oauth2',
    direction: 'inbound',
    icon: 'people',
    short_description: 'Invoices, payments and payouts of your jobs, with their customers.',
    status: 'available',
  },
  {
    slug: 'clio',
    name: 'Clio',
    category: 'Law practice',
    vertical_slug: 'law_firm',
    auth_type: 'oauth2',
    direction: 'inbound',
    icon: 'scales',
    short_description: 'Bills and their payments, with the matters that they belong to.',
    status: 'available',
  },
  {
    slug: 'zapier',
    name: 'Zapier',
    category: 'Automation',
    auth_type: 'api_key',
    direction: 'both',
    icon: 'repeat',
    short_description: 'Lets thousands of programs create records here, and hear of new ones.',
    status: 'available',
  },
  {
    slug: 'make',
    name: 'Make',
    category: 'Automation',
    auth_type: 'api_key',
    direction: 'both',
    icon: 'split',
    short_description: 'Builds scenarios of several steps around your books.',
    status: 'available',
  },
  {
    slug: 'bank-feeds',
    name: 'Bank feeds',
    category: 'Banking',
    auth_type: 'builtin',
    direction: 'inbound',
    icon: 'bank',
    short_description: 'Transactions of your bank accounts and cards, every day.',
    status: 'available',
  },
  {
    slug: 'stripe-payments',
    name: 'Stripe for invoices',
    category: 'Payments',
    auth_type: 'builtin',
    direction: 'both',
    icon: 'card',
    short_description: 'Customers pay your invoices by card.',
    status: 'available',
  },
  {
    slug: 'paypal-payments',
    name: 'PayPal for invoices',
    category: 'Payments',
    auth_type: 'builtin',
    direction: 'both',
    icon: 'card',
    short_description: 'Customers pay your invoices with PayPal.',
    status: 'available',
  },
  {
    slug: 'taxbandits-efile',
    name: 'TaxBandits',
    category: 'Taxes',
    auth_type: 'builtin',
    direction: 'outbound',
    icon: 'tax',
    short_description: 'Files the 1099 forms of your contractors.',
    status: 'available',
  },
  {
    slug: 'quickbooks-import',
    name: 'QuickBooks import',
    category: 'Imports',
    auth_type: 'builtin',
    direction: 'inbound',
    icon: 'download',
    short_description: 'Brings your books over from QuickBooks.',
    status: 'available',
  },
  {
    slug: 'statement-import',
    name: 'Bank statements',
    category: 'Imports',
    auth_type: 'builtin',
    direction: 'inbound',
    icon: 'upload',
    short_description: 'Reads statements that your bank offers as files.',
    status: 'available',
  },
  {
    slug: 'payroll-import',
    name: 'Payroll registers',
    category: 'Imports',
    auth_type: 'builtin',
    direction: 'inbound',
    icon: 'people',
    short_description: 'Books the paychecks that an outside payroll service has run.',
    status: 'available',
  },
  {
    slug: 'exchange-rates',
    name: 'Exchange rates',
    category: 'Built in',
    auth_type: 'builtin',
    direction: 'inbound',
    icon: 'transfer',
    short_description: 'The rates of each day, for documents in other currencies.',
    status: 'available',
  },
];

/**
 * The null comes before the spread so that an entry with a trade of its own overrides it. Places
 * count from 0: Shopify gets (0 + 1) * 10 = 10, Clio at place 5 gets 60 and the exchange rates at
 * place 15 get 160. The steps of ten leave room for rows in between.
 */
const INTEGRATION_CATALOG: readonly Provider[] = listed.map((provider, place) => ({
  vertical_slug: null,
  ...provider,
  sort_order: (place + 1) * 10,
}));

/**
 * Put together once when the module loads, and shared by the hints for Zapier and Make, so that
 * both lead to the same section.
 */
const helpPage = `${branding.company.website}/docs/integrations#zapier-make`;

/** Where services are set up that aren't connected on the integrations screen. */
const SETUP_HINTS: Readonly<Record<string, string>> = {
  'bank-feeds': 'Set up under Bank Import → Connect New Bank.',
  'stripe-payments': 'Set up under Settings → Payment Gateway Settings.',
  'paypal-payments': 'Set up under Settings → Payment Gateway Settings.',
  'taxbandits-efile': 'Used from the Tax Center when you file 1099s.',
  'quickbooks-import': 'Run from the QuickBooks Import screen.',
  'statement-import': 'Drop files in under Bank Import → Statement Bucket.',
  'payroll-import': 'Import your payroll register from the Payroll screen.',
  'exchange-rates': 'Always on — rates are fetched automatically. Nothing to set up.',
  zapier: `Open our Zapier app with the invitation link at ${helpPage} — it is not in Zapier's directory yet, so searching for us finds nothing. Then create an API key under 🔑 API keys and paste it in. Triggers fire and actions run when Corvanta Pro is open.`,
  make: `Open our Make app with the invitation link at ${helpPage} — it is not in Make's app directory yet, so searching for us finds nothing. Then create an API key under 🔑 API keys and paste it in. Triggers fire and actions run when Corvanta Pro is open; actions are queued and may take a few minutes.`,
};

/** Rows that are there stay as they are: somebody may have changed them. */
export const catalogSeed: SchemaSection = {
  name: 'integration catalog',
  // Safe to repeat: a second run finds the slugs there and has no empty hints left to fill, except
  // where the list has none to offer either.
  run: async (client) => {
    // The hint is joined by slug, so a hint whose key matches no entry would never be stored. Null
    // says that nothing is set up elsewhere, which leaves an 'oauth2' service free to be connected
    // here.
    const rows = INTEGRATION_CATALOG.map((provider) => ({
      ...provider,
      setup_hint: SETUP_HINTS[provider.slug] ?? null,
    }));
    // All rows travel as one JSON parameter, which json_populate_recordset turns into typed rows
    // of the table. Where a slug exists, only its hint can change, and only if it was empty and
    // the list has one: a hint somebody wrote survives, as do a changed name, status or order. New
    // wording for a hint therefore doesn't reach databases that have the old one.
    await client.query(
      `INSERT INTO integration_providers (slug, name, category, vertical_slug, auth_type, direction, icon, short_description,
         status, sort_order, setup_hint)
       SELECT slug, name, category, vertical_slug, auth_type, direction, icon, short_description, status, sort_order, setup_hint
       FROM json_populate_recordset(NULL::integration_providers, $1)
       ON CONFLICT (slug) DO UPDATE SET setup_hint = excluded.setup_hint
       WHERE COALESCE(integration_providers.setup_hint, '') = '' AND excluded.setup_hint IS NOT NULL`,
      [JSON.stringify(rows)],
    );
  },
};

/** Shown as available while the catalog still says "coming_soon": databases keep the rows with which they began. */
const PREVIEW_SLUGS: ReadonlySet<string> = new Set(['jobber', 'clio']);

/**
 * The check for an own key matters because slugs come from outside this list too: a plain lookup
 * of 'constructor' would find what each object inherits. Null also comes back when the entry is
 * there but has no address yet.
 */
export const listingOf = (slug: string): string | null =>
  Object.hasOwn(MARKETPLACE_INSTALL, slug) ? MARKETPLACE_INSTALL[slug]!.listing_url : null;

/**
 * Two queries, joined in memory: the services are the same for all companies, the connections
 * belong to one. A service without connections is still listed, with an empty array, while a
 * connection whose slug has no row in the catalog doesn't appear.
 */
export async function getCatalogForCompany(companyId: number): Promise<CatalogEntry[]> {
  // The name settles the order where two rows share a number.
  const { rows: providers } = await database.query<Omit<CatalogEntry, 'connectable' | 'connections'>>(
    `SELECT slug, name, category, icon, short_description, auth_type, direction, docs_url, status, setup_hint
     FROM integration_providers ORDER BY sort_order, name`,
  );
  // Filtered by company, as the table holds the connections of all of them. The order by id
  // survives the grouping below, so the connections of a service are listed as they were made.
  const { rows: connections } = await database.query<ListedConnection & { provider_slug: string }>(
    `SELECT provider_slug, id, status, display_name, last_synced_at, last_error
     FROM integration_connections WHERE company_id = $1 ORDER BY id`,
    [companyId],
  );
  // Grouped once, so that each service finds its connections by one lookup instead of a search
  // through all.
  const byProvider = Map.groupBy(connections, (connection) => connection.provider_slug);
  // The slug served for grouping only and is taken out of each connection, since the service
  // around it already tells it.
  return providers.map((provider) => ({
    ...describeProvider(provider),
    connections: (byProvider.get(provider.slug) ?? []).map(({ provider_slug: _, ...connection }) => connection),
  }));
}

/**
 * The one place where it is decided what can be connected, used for the whole list and for a
 * single service, so that the page and the check before connecting can't disagree. It takes any
 * row with these four columns and hands the others through.
 */
function describeProvider<Row extends Pick<CatalogEntry, 'slug' | 'status' | 'auth_type' | 'setup_hint'>>(row: Row) {
  // A stored 'coming_soon' for 'jobber' reads as 'available' here, while the row itself isn't
  // changed. For other slugs the stored status counts.
  const status = row.status === 'coming_soon' && PREVIEW_SLUGS.has(row.slug) ? 'available' : row.status;
  // An 'oauth2' service needs nothing more; others, such as those of a marketplace, need the
  // address of a listing to send people to.
  const isConnectedHere = row.auth_type === 'oauth2' || listingOf(row.slug) !== null;
  // The computed status comes after the spread, so it replaces the stored one. WooCommerce is
  // available, has no hint and uses 'oauth2', so it is connectable. Zapier has a hint, which alone
  // is enough to rule it out. Writing a hint into the row of an 'oauth2' service therefore takes
  // away its connecting.
  return { ...row, status, connectable: status === 'available' && !row.setup_hint && isConnectedHere };
}

/** Whether the catalog offers to connect this provider; null when there is none of that name. */
export async function findProvider(slug: string): Promise<{ name: string; connectable: boolean } | null> {
  // These are the columns on which the decision rests, and the name. Leaving one out would change
  // the answer without an error from the database.
  const { rows } = await database.query<Pick<CatalogEntry, 'slug' | 'name' | 'status' | 'auth_type' | 'setup_hint'>>(
    'SELECT slug, name, status, auth_type, setup_hint FROM integration_providers WHERE slug = $1',
    [slug],
  );
  // The slug is unique, as the seed's ON CONFLICT requires, so there is one row or none.
  return rows[0] ? describeProvider(rows[0]) : null;
}

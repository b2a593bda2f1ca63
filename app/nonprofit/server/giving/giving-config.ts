// How a church's public giving page is set up. Each company has one, from the first look at it on.
import { randomBytes } from 'node:crypto';
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, query, transaction } from '../../../frame/server/database.ts';
import { decrypt, encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { decimalColumn, readId } from '../../../frame/server/routes.ts';
import { type Columns, updateRow } from '../../../frame/server/rows.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import {
  getCompanyStripeGateway,
  type StripeGateway,
  stripeRefusal,
} from '../../../receivables/server/gateways/stripe-client.ts';
import type { GivingConfig } from '../../common/online-giving.ts';

/** As it is stored. */
export interface GivingRow extends Omit<GivingConfig, 'presets'> {
  id: number;
  company_id: number;
  /**
   * Encrypted form of 48 hex digits, made from 24 random bytes; publishTokenOf gives them back in
   * the clear.
   */
  publish_token_encrypted: string;
  /**
   * A JSON list in whole currency units, such as '[25,50]', or null for the usual amounts. Read it
   * through givingPresets.
   */
  presets: string | null;
  stripe_account_id: string | null;
  read_up_to: Date | null;
  created_at: Date;
}

/**
 * Reading may write: the first call for a company creates its row. The company itself has to
 * exist, since its name goes into the address.
 */
export async function getGivingConfig(companyId: number): Promise<GivingRow> {
  const find = () => query<GivingRow>('SELECT * FROM ch_giving_config WHERE company_id = $1', [companyId]);
  const { rows } = await find();
  if (rows[0]) return rows[0];
  const companies = await query<{ name: string }>('SELECT name FROM companies WHERE id = $1', [companyId]);
  // "St. Mary's Church" becomes 'st-mary-s-church' with a hyphen and four random hex digits behind
  // it, so that churches of the same name rarely collide. A name without any Latin letter or digit
  // leaves nothing, and 'church' takes its place.
  const slug = `${slugifyChurch(companies.rows[0]!.name) || 'church'}-${randomBytes(2).toString('hex')}`;
  // Somebody else may be looking for the first time, too.
  await query(
    `INSERT INTO ch_giving_config (company_id, slug, publish_token_encrypted, message)
     VALUES ($1, $2, $3, 'Thank you for supporting the ministry of our church.') ON CONFLICT DO NOTHING`,
    [companyId, slug, encrypt(randomBytes(24).toString('hex'))],
  );
  // Read again instead of returning what was built above: where two calls meet, the second insert
  // does nothing, and both have to get the slug and token that were stored.
  return (await find()).rows[0]!;
}

export const publishTokenOf = (config: GivingRow): string => decrypt(config.publish_token_encrypted)!;

/** What pages get to see: no token, and nothing of the account at Stripe. */
export function publicConfig(config: GivingRow): GivingConfig {
  // Named one by one rather than spread, so that a new column of the table stays private until
  // somebody adds it here.
  return {
    slug: config.slug,
    headline: config.headline,
    message: config.message,
    presets: givingPresets(config),
    allow_custom_amount: config.allow_custom_amount,
    offer_recurring: config.offer_recurring,
    offer_fee_coverage: config.offer_fee_coverage,
    fee_percent: config.fee_percent,
    fee_flat: config.fee_flat,
    manage_portal_url: config.manage_portal_url,
    contact_email: config.contact_email,
    is_live: config.is_live,
    last_published_at: config.last_published_at,
  };
}

const usualPresets = [25, 50, 100, 250];

/**
 * What saveGivingConfig stores holds at least one amount, so the usual ones apply only until a
 * church chooses its own.
 */
export const givingPresets = ({ presets }: Pick<GivingRow, 'presets'>): number[] =>
  presets ? (JSON.parse(presets) as number[]) : usualPresets;

/** Where the maker's giving pages are. */
export const givingHost = (): string =>
  (process.env.GIVING_RELAY_BASE || supportServiceUrl() || '').replace(/\/+$/, '');

/**
 * The host has lost its trailing slashes, so exactly one stands before 'give'. Without a
 * configured host the result is only a path, such as '/give/grace-1a2b'.
 */
export const givingPublicUrl = ({ slug }: Pick<GivingRow, 'slug'>): string => `${givingHost()}/give/${slug}`;

/**
 * Holds for the slug itself; the random ending in getGivingConfig adds five more characters.
 */
const longestSlug = 60;

export function slugifyChurch(text: string): string {
  // NFKD splits an accented letter into letter and mark, and the mark is dropped: 'São José'
  // becomes 'sao-jose' instead of losing letters. Hyphens are trimmed after the cut, because the
  // cut may leave one at the end. Runs have been joined by then, so one at either end is the most
  // there can be.
  return text
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, longestSlug)
    .replace(/^-|-$/g, '');
}

/**
 * Throws instead of returning null, so callers can use the gateway without asking whether there is
 * one.
 */
export async function stripeForCompany(companyId: number): Promise<StripeGateway> {
  const stripe = await getCompanyStripeGateway(companyId);
  if (stripe) return stripe;
  throw badRequest(
    'Connect Stripe first: ⚙️ Company Settings → Payment Gateway. Online giving uses your own Stripe account, so gifts land in your bank.',
  );
}

/** Whatever Stripe refuses, it says why in a sentence for people. */
export async function askStripe<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  try {
    // The await matters: without it, a rejected promise would leave the function past the catch.
    return await work();
  } catch (error) {
    // Refusals raised inside the work keep their own message and status; everything else is passed
    // to stripeRefusal.
    throw error instanceof Refusal ? error : stripeRefusal(error);
  }
}

const switches = ['allow_custom_amount', 'offer_recurring', 'offer_fee_coverage'];

/** Saves what the body carries. Publishing is up to the caller. */
export async function saveGivingConfig(companyId: number, body: unknown): Promise<GivingRow> {
  // Also makes sure that there is a row to update, where nobody has looked at the page before.
  const { id } = await getGivingConfig(companyId);
  const fields = fieldsOf(body);
  const columns: Columns = {};
  if ('slug' in fields) columns.slug = readSlug(fields.slug);
  if ('presets' in fields) columns.presets = JSON.stringify(readPresets(fields.presets));
  for (const text of ['headline', 'message', 'contact_email'])
    if (text in fields) columns[text] = readText(fields[text]);
  if ('manage_portal_url' in fields) columns.manage_portal_url = readWebAddress(fields.manage_portal_url);
  for (const name of switches) {
    const value = readSwitch(fields, name);
    if (value !== null) columns[name] = value;
  }
  if ('fee_percent' in fields)
    columns.fee_percent = decimalColumn('fee_percent', { digits: 6, decimals: 3 })(fields.fee_percent) ?? 0;
  // An emptied fee becomes 0 and not null, as linksOf calculates with both fees.
  if ('fee_flat' in fields)
    columns.fee_flat = decimalColumn('fee_flat', { digits: 15, decimals: 2 })(fields.fee_flat) ?? 0;
  const taken = new Refusal(409, 'That web address is already taken — try another.');
  // The transaction lies inside refuseDuplicate, so a taken slug undoes everything before the
  // refusal is told, and the choice of funds stays as it was.
  await refuseDuplicate(taken, () =>
    transaction(async (client) => {
      // A body that only chooses funds leaves the row and its updated_at alone.
      if (Object.keys(columns).length > 0)
        await updateRow(client, 'ch_giving_config', companyId, id, { ...columns, updated_at: new Date() });
      // The list is the whole choice, not an addition. For funds 1, 2 and 3, [2] leaves only 2
      // online and [] takes all offline; without a list nothing changes. Ids of another company's
      // funds have no effect, because the update stays within the company.
      if (!Array.isArray(fields.online_funds)) return;
      const funds = fields.online_funds.map(readId).filter((each) => each !== null);
      await client.query('UPDATE ch_funds SET online_enabled = id = ANY ($2) WHERE company_id = $1', [
        companyId,
        funds,
      ]);
    }),
  );
  return getGivingConfig(companyId);
}

/**
 * The length is measured after cleaning: 'A&B' becomes 'a-b' and passes, while '!!!' becomes empty
 * and is refused.
 */
function readSlug(value: unknown): string {
  const slug = slugifyChurch(String(value ?? ''));
  if (slug.length < 3) throw badRequest('The web address needs at least 3 letters');
  return slug;
}

const mostPresets = 8;

function readPresets(value: unknown): number[] {
  const given = Array.isArray(value) ? value : String(value ?? '').split(',');
  const cents = given.map((each) => readCents(typeof each === 'string' ? each.trim() : each) ?? 0);
  // The first eight positive amounts count as they were given, before duplicates are dropped and
  // the rest is sorted.
  const amounts = cents.filter((each) => each > 0).slice(0, mostPresets);
  if (amounts.length === 0) throw badRequest('Add at least one suggested amount');
  // '50, 25, 25.00' arrives as 5000, 2500, 2500 and leaves as [25, 50]. Comparing cents joins
  // different spellings of one amount, and the explicit comparison keeps 10000 from sorting before
  // 2500 as text would.
  return [...new Set(amounts)].sort((a, b) => a - b).map(centsToNumber);
}

/** It becomes a link on a page that anybody sees. */
function readWebAddress(value: unknown): string | null {
  // An empty value skips the check, which is how a church takes its link away again.
  const text = readText(value);
  if (text && !/^https?:\/\//i.test(text))
    throw badRequest('The address for recurring gifts has to begin with http:// or https://');
  return text;
}

/**
 * Goes across all companies, unlike the rest here, which works for one.
 */
export async function readLiveCompanies(): Promise<number[]> {
  const { rows } = await database.query<{ company_id: number }>(
    'SELECT company_id FROM ch_giving_config WHERE is_live ORDER BY company_id',
  );
  return rows.map((row) => row.company_id);
}

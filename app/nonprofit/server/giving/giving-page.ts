// The giving page itself stands at the maker's giving service, which gets a snapshot of what givers see and nothing else: no key, and
// no member.
import { toDataURL } from 'qrcode';
import { type PortalBranding, portalBranding } from '../../../documents/server/paper/branding-store.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { CloudFailure, callCloud } from '../../../frame/server/cloud.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { getCompanyStripeGateway, stripeRefusal } from '../../../receivables/server/gateways/stripe-client.ts';
import type { Fund } from '../../common/church.ts';
import { loadChurchFunds } from '../church/funds.ts';
import {
  askStripe,
  type GivingRow,
  getGivingConfig,
  givingPresets,
  givingPublicUrl,
  publishTokenOf,
  stripeForCompany,
} from './giving-config.ts';
import { ensureGivingLinks, type GivingLink, switchOffLinks } from './giving-links.ts';

/**
 * Mirrors the columns publishGivingPage selects from companies. The type is not checked against
 * the SQL, so a field added here needs its column there too.
 */
interface ShownChurch {
  name: string;
  city: string | null;
  state: string | null;
  email: string | null;
  phone: string | null;
  website: string | null;
}

/**
 * The charge is kept apart from the amount that serves as key in Choices: the key is the gift, the
 * charge is what the link collects, taken from charge_amount.
 */
interface Choice {
  url: string;
  charge: number;
}

/**
 * Keyed by the amount as plain number text. Either variant may be missing, since each comes from a
 * link of its own.
 */
type Choices = Record<string, { plain?: Choice; fee_covered?: Choice }>;

interface ShownFund {
  id: number;
  name: string;
  description: string | null;
  restricted: boolean;
  amounts: { one_time: Choices; monthly: Choices };
  custom_url: string | null;
}

export interface PublishedPage {
  url: string;
  links_created: number;
  funds: number;
}

const isUnreachable = 'The giving page service is unreachable — try again in a moment.';

/** Publishes the page as the settings have it now, or takes it offline. */
export async function publishGivingPage(companyId: number, isLive: boolean): Promise<PublishedPage> {
  const config = await getGivingConfig(companyId);
  const { rows } = await query<ShownChurch>(
    'SELECT name, city, state, email, phone, website FROM companies WHERE id = $1',
    [companyId],
  );
  const church = rows[0]!;
  // The same filter serves both directions, but an empty result only matters when going live.
  const funds = (await loadChurchFunds(companyId)).filter((fund) => fund.is_active && fund.online_enabled);
  // Stands before linksFor, so nothing is created at Stripe for a page without funds. Taking a
  // page offline passes even with no fund left.
  if (isLive && funds.length === 0) throw badRequest('Turn on at least one fund for online giving first.');
  // Going offline needs no Stripe client. With no links, buildGivingSnapshot finds nothing to
  // offer in any fund, so the snapshot's fund list is empty.
  const { links, created } = isLive ? await linksFor(companyId, config, funds, church.name) : { links: [], created: 0 };
  const snapshot = buildGivingSnapshot(config, funds, links, church, await portalBranding(companyId));
  // The service is told before the row is updated: if it refuses, the error leaves is_live and
  // last_published_at as they were.
  const url = await tellService(companyId, config, church.name, isLive, snapshot);
  await query(
    'UPDATE ch_giving_config SET is_live = $2, last_published_at = now(), updated_at = now() WHERE company_id = $1',
    [companyId, isLive],
  );
  // After the page is gone: until then its links have to work.
  if (!isLive) await forgetLinks(companyId);
  return { url: url ?? givingPublicUrl(config), links_created: created, funds: funds.length };
}

async function linksFor(companyId: number, config: GivingRow, funds: readonly Fund[], name: string) {
  const { client } = await stripeForCompany(companyId);
  return askStripe(() => ensureGivingLinks(companyId, config, funds, client, name));
}

/**
 * Runs after is_live is already stored as false, so a failure here leaves the page offline, and
 * taking it offline again repeats the attempt. A company without a Stripe gateway has nothing to
 * switch off.
 */
async function forgetLinks(companyId: number): Promise<void> {
  const stripe = await getCompanyStripeGateway(companyId);
  if (!stripe) return;
  try {
    await switchOffLinks(companyId, stripe.client);
  } catch (error) {
    throw new Refusal(
      502,
      `The page is offline, but Stripe could not switch off all of its payment links. Take it offline once more. (${stripeRefusal(error).message})`,
    );
  }
}

/** Answers the page's address, if the service says one. */
async function tellService(
  companyId: number,
  config: GivingRow,
  church_name: string,
  is_live: boolean,
  snapshot: object,
): Promise<string | null> {
  const body = {
    slug: config.slug,
    publish_token: publishTokenOf(config),
    install_id: String(companyId),
    church_name,
    is_live,
    snapshot,
  };
  try {
    const baseUrl = process.env.GIVING_RELAY_BASE;
    const answer = await callCloud('/api/giving-relay/publish', { method: 'POST', body, baseUrl });
    const { url, error } = fieldsOf(answer.body);
    // The service's own words go on to the user if they are a non-empty string; any other answer
    // that is not ok gets the general text.
    if (!answer.ok) throw new Refusal(502, typeof error === 'string' && error ? error : isUnreachable);
    // Accepts only an absolute http or https address. For anything else, such as '/give/x', the
    // answer is null and publishGivingPage falls back on the address from the settings.
    return typeof url === 'string' && /^https?:\/\//.test(url) ? url : null;
  } catch (error) {
    // The refusal thrown inside the try also lands here and passes through unchanged; only a
    // CloudFailure is reworded.
    throw error instanceof CloudFailure ? new Refusal(502, isUnreachable) : error;
  }
}

/**
 * Gives every fund an empty entry, hangs the links onto these entries, and leaves out funds that
 * end up with neither an open-amount link nor a one-time amount. A fund with monthly amounts alone
 * is therefore not shown. Reads and writes nothing outside its arguments.
 */
export function buildGivingSnapshot(
  config: GivingRow,
  funds: readonly Fund[],
  links: readonly GivingLink[],
  { name, city, state, email, phone, website }: ShownChurch,
  branding: PortalBranding | null,
) {
  const shown = new Map(funds.map((fund) => [fund.id, shownFund(fund)]));
  for (const link of links) {
    const fund = shown.get(link.fund_id);
    // Links may outlive their fund's place on the page: those of funds not passed in, and those
    // switched off, are skipped.
    if (!fund || !link.is_active) continue;
    // A link without an amount lets the giver choose it. Only the one-time kind has a place in the
    // snapshot; a monthly one is passed over.
    if (link.amount === null) {
      if (link.mode === 'one_time') fund.custom_url = link.stripe_link_url;
      continue;
    }
    const choices = fund.amounts[link.mode];
    // Going through Number drops trailing zeros: '25.00' becomes '25' and '25.50' becomes '25.5'.
    // Both variants of an amount thus meet under one key.
    const key = String(Number(link.amount));
    const choice = { url: link.stripe_link_url, charge: Number(link.charge_amount) };
    // The spread keeps the variant an earlier link put there. For 25, the plain link and the
    // fee-covered link arrive separately and end up side by side, in whichever order they come.
    choices[key] = { ...choices[key], [link.fee_covered ? 'fee_covered' : 'plain']: choice };
  }
  return {
    church: {
      name,
      city,
      state,
      email: config.contact_email || email || null,
      phone: phone || null,
      website: website || null,
    },
    branding,
    headline: config.headline || 'Give',
    message: config.message,
    presets: givingPresets(config),
    allow_custom_amount: config.allow_custom_amount,
    offer_recurring: config.offer_recurring,
    offer_fee_coverage: config.offer_fee_coverage,
    fee_percent: Number(config.fee_percent),
    fee_flat: Number(config.fee_flat),
    manage_portal_url: config.manage_portal_url,
    funds: [...shown.values()].filter(
      (fund) => fund.custom_url !== null || Object.keys(fund.amounts.one_time).length > 0,
    ),
  };
}

/**
 * Makes new amounts objects on each call, because buildGivingSnapshot writes into them; a shared
 * constant would mix the links of different funds.
 */
const shownFund = ({ id, name, description, donor_restriction_id }: Fund): ShownFund => ({
  id,
  name,
  description,
  restricted: donor_restriction_id !== null,
  amounts: { one_time: {}, monthly: {} },
  custom_url: null,
});

/**
 * Draws the address from the settings without asking whether the page is live, so a sign can be
 * printed beforehand. A printed code leads to the page only as long as givingPublicUrl yields the
 * same address.
 */
export async function drawGivingCode(companyId: number): Promise<{ dataUrl: string; url: string }> {
  const url = givingPublicUrl(await getGivingConfig(companyId));
  // Signs in a foyer get dirty: a third of the code may be lost.
  return { dataUrl: await toDataURL(url, { errorCorrectionLevel: 'H', margin: 2, width: 600 }), url };
}

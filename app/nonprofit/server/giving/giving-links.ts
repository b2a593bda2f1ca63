// The payment links at Stripe that the giving page offers: one for each choice of a giver. They are made once and used by all later
// publications; those that today's settings don't ask for are switched off.
import { hash } from 'node:crypto';
import type Stripe from 'stripe';
import { centsToDecimal, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { toMinorUnits } from '../../../receivables/server/gateways/minor-units.ts';
import { chargeStamp } from '../../../receivables/server/gateways/stripe-client.ts';
import type { Fund } from '../../common/church.ts';
import { type GivingRow, givingPresets } from './giving-config.ts';

/**
 * Amounts are decimal texts such as '25.00', as centsToDecimal writes them, because isSame
 * compares them literally.
 */
export interface GivingLink {
  id: number;
  fund_id: number;
  mode: 'one_time' | 'monthly';
  /** Null where the giver types it. */
  amount: string | null;
  fee_covered: boolean;
  /**
   * What the card pays: the amount itself, or with the fee on top where the giver covers it. Null
   * together with amount.
   */
  charge_amount: string | null;
  stripe_account_id: string;
  stripe_link_id: string;
  stripe_link_url: string;
  is_active: boolean;
}

/**
 * The fields that decide whether a stored link can serve again. isSame lists the same five, so a
 * new choice has to be added in both places.
 */
type WantedLink = Pick<GivingLink, 'fund_id' | 'mode' | 'amount' | 'fee_covered' | 'charge_amount'>;

/** Stripe takes so many requests at once without complaint. */
const atOnce = 4;

/**
 * Works out the links that the settings ask for, creates those that are missing, and then brings
 * the stored ones into line. After a failure it can simply run again, since it starts from what is
 * stored.
 */
export async function ensureGivingLinks(
  companyId: number,
  config: GivingRow,
  funds: readonly Fund[],
  client: Stripe,
  churchName: string,
): Promise<{ links: GivingLink[]; created: number }> {
  const { id: account } = await client.accounts.retrieveCurrent();
  const known = await readGivingLinks(companyId);
  const wanted = funds.flatMap((fund) => linksOf(config, fund.id));
  // Links that are switched off match as well, so a choice that returns revives its old link.
  // Those of another account never match: after a change of account, everything is created anew.
  const findKnown = (want: WantedLink) =>
    known.find((link) => link.stripe_account_id === account && isSame(link, want));
  const missing = wanted.filter((want) => !findKnown(want));
  // Missing links put undefined into the set, which does no harm because every stored link has an
  // id.
  const kept = new Set(wanted.map((want) => findKnown(want)?.id));
  await eachOf(missing, (want) => createLink(companyId, account, client, want, nameOf(funds, want, churchName)));
  // `known` was read before the creation, so new links aren't in it and can't be switched off
  // here. It holds the links of all funds, so a fund that is no longer passed in loses its links.
  for (const link of known) {
    const isWanted = kept.has(link.id);
    if (link.is_active !== isWanted) await switchLink(link, isWanted, account, client);
  }
  const isOfFunds = (link: GivingLink) => funds.some((fund) => fund.id === link.fund_id);
  // Filtered by fund only, so links that are switched off come back too; is_active tells them
  // apart.
  return { links: (await readGivingLinks(companyId)).filter(isOfFunds), created: missing.length };
}

/** For a page that goes offline: nobody gives through a link that was kept. */
export async function switchOffLinks(companyId: number, client: Stripe): Promise<void> {
  const { id: account } = await client.accounts.retrieveCurrent();
  for (const link of await readGivingLinks(companyId))
    if (link.is_active) await switchLink(link, false, account, client);
}

async function readGivingLinks(companyId: number): Promise<GivingLink[]> {
  const { rows } = await query<GivingLink>('SELECT * FROM ch_giving_links WHERE company_id = $1 ORDER BY id', [
    companyId,
  ]);
  return rows;
}

/**
 * Strict equality needs the same spelling on both sides: '25' against '25.00' would count as
 * another link.
 */
const isSame = (link: WantedLink, want: WantedLink): boolean =>
  (['fund_id', 'mode', 'amount', 'fee_covered', 'charge_amount'] as const).every((name) => link[name] === want[name]);

/**
 * With four presets, monthly giving and fee coverage, a fund gets 4 × 2 × 2 = 16 links, and one
 * more for a free amount.
 */
function linksOf(config: GivingRow, fund_id: number): WantedLink[] {
  const modes = config.offer_recurring ? (['one_time', 'monthly'] as const) : (['one_time'] as const);
  const links = givingPresets(config).flatMap((preset) =>
    modes.flatMap((mode): WantedLink[] => {
      const cents = toCents(preset)!;
      const amount = centsToDecimal(cents);
      const plain = { fund_id, mode, amount, fee_covered: false, charge_amount: amount };
      if (!config.offer_fee_coverage) return [plain];
      // The fee is reckoned on the gift, not on the raised sum. For 100 with 2.9 percent and 0.30
      // that is 290 + 30 = 320 cents, so the card pays 103.20.
      const fee = sumPercentages([{ cents, percent: config.fee_percent }]) + toCents(config.fee_flat)!;
      return [plain, { ...plain, fee_covered: true, charge_amount: centsToDecimal(cents + fee) }];
    }),
  );
  // A free amount is offered once and without coverage, since no fee can be worked out before the
  // giver types a number.
  const custom = { fund_id, mode: 'one_time', amount: null, fee_covered: false, charge_amount: null } as const;
  return config.allow_custom_amount ? [...links, custom] : links;
}

const nameOf = (funds: readonly Fund[], want: WantedLink, churchName: string): string =>
  `${churchName} — ${funds.find((fund) => fund.id === want.fund_id)!.name}`;

async function createLink(
  companyId: number,
  account: string,
  client: Stripe,
  link: WantedLink,
  name: string,
): Promise<void> {
  // isOfPage and choiceOf in gifts-at-stripe.ts read these names and values back to find the gift,
  // its company and its fund. If they change on one side only, gifts are no longer recognized.
  const metadata = {
    cv_giving: '1',
    cv_company_id: String(companyId),
    cv_fund_id: String(link.fund_id),
    cv_fee_covered: link.fee_covered ? '1' : '0',
  };
  // Asked again after a lost answer, Stripe gives the same link.
  const key = `giving-${hash('sha256', JSON.stringify([companyId, account, link, name]))}`;
  // Where the metadata goes depends on the mode. findNewGifts reads it from the payment of a
  // single gift, findMonthlyGifts from the subscription behind an invoice. Monthly payments get no
  // stamp here; findMonthlyGifts passes each to markCharge.
  const params: Stripe.PaymentLinkCreateParams = {
    line_items: [await itemOf(client, link, name, key)],
    metadata,
    ...(link.mode === 'monthly'
      ? { subscription_data: { description: name, metadata } }
      : {
          submit_type: 'donate',
          // Without the stamp, imports of Stripe's sales would book the gift once more.
          payment_intent_data: { description: name, metadata: { ...metadata, ...chargeStamp } },
        }),
  };
  // Stripe comes before the table. If the insert fails, the next run sends the same key, gets the
  // same link and stores it then.
  const made = await client.paymentLinks.create(params, { idempotencyKey: key });
  await query(
    `INSERT INTO ch_giving_links
       (company_id, fund_id, mode, amount, fee_covered, charge_amount, stripe_account_id, stripe_link_id, stripe_link_url)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9)
     ON CONFLICT (company_id, stripe_link_id) DO UPDATE SET is_active = TRUE`,
    [companyId, link.fund_id, link.mode, link.amount, link.fee_covered, link.charge_amount, account, made.id, made.url],
  );
}

async function itemOf(
  client: Stripe,
  { mode, charge_amount }: WantedLink,
  name: string,
  key: string,
): Promise<Stripe.PaymentLinkCreateParams.LineItem> {
  // Product and price each need a key of their own, because Stripe ties an idempotency key to a
  // single request.
  if (charge_amount === null) {
    // Only a stored price can leave the amount to the giver.
    const product = await client.products.create({ name }, { idempotencyKey: `${key}-product` });
    const price = await client.prices.create(
      { product: product.id, currency: 'usd', custom_unit_amount: { enabled: true } },
      { idempotencyKey: `${key}-price` },
    );
    return { price: price.id, quantity: 1 };
  }
  // A known amount is described within the link itself: '103.20' is sent as 10320. For single
  // gifts the spread of false adds nothing, so only monthly prices recur.
  const price_data = {
    currency: 'usd',
    unit_amount: toMinorUnits(toCents(charge_amount)!, 'USD'),
    product_data: { name },
    ...(mode === 'monthly' && { recurring: { interval: 'month' as const } }),
  };
  return { price_data, quantity: 1 };
}

/** Links of another account can't be reached any more with today's key; here they only leave the page. */
async function switchLink(link: GivingLink, isActive: boolean, account: string, client: Stripe): Promise<void> {
  // Stripe is told first. If it refuses, the row keeps its old state, and the next run sees the
  // difference and tries again.
  if (link.stripe_account_id === account) await client.paymentLinks.update(link.stripe_link_id, { active: isActive });
  await query('UPDATE ch_giving_links SET is_active = $2 WHERE id = $1', [link.id, isActive]);
}

/**
 * Four workers share one queue. Taking an item involves no waiting, so no two get the same one.
 * The first failure rejects the whole, but the other workers go on with what is left.
 */
async function eachOf<Item>(items: readonly Item[], work: (item: Item) => Promise<void>): Promise<void> {
  // A copy, because shift empties the queue, and ensureGivingLinks still needs the length of its
  // list for `created`.
  const queue = [...items];
  const worker = async () => {
    for (let item = queue.shift(); item !== undefined; item = queue.shift()) await work(item);
  };
  await Promise.all(Array.from({ length: atOnce }, worker));
}

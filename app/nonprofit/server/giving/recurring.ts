// Monthly gifts, which Stripe keeps and collects by itself.
import type Stripe from 'stripe';
import { centsToNumber } from '../../../frame/common/money.ts';
import { type Author, logAuditEvent } from '../../../frame/server/audit.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { fromMinorUnits } from '../../../receivables/server/gateways/minor-units.ts';
import type { RecurringGift, RecurringGifts } from '../../common/online-giving.ts';
import { loadChurchFunds } from '../church/funds.ts';
import { isOfPage } from './gifts-at-stripe.ts';
import { askStripe, stripeForCompany } from './giving-config.ts';

/**
 * These two have ended for good and are not listed. A status that is neither over nor failing,
 * such as trialing, counts as active.
 */
const isOver = (status: string) => status === 'canceled' || status === 'incomplete_expired';
const isFailing = (status: string) => ['past_due', 'unpaid', 'incomplete'].includes(status);

export async function readRecurringGifts(companyId: number): Promise<RecurringGifts> {
  const { client } = await stripeForCompany(companyId);
  // Keyed by text because Stripe keeps metadata values as strings; a numeric key would never match
  // cv_fund_id.
  const funds = new Map((await loadChurchFunds(companyId)).map((fund) => [String(fund.id), fund.name]));
  const gifts: RecurringGift[] = [];
  let cents = 0;
  // The whole loop runs inside the wrapper, since iterating fetches further pages as it goes and a
  // later page can fail too.
  await askStripe(async () => {
    // Without expanding the customer, Stripe gives only an id, and describe would find no name or
    // email.
    const all = client.subscriptions.list({ status: 'all', limit: 100, expand: ['data.customer'] });
    for await (const subscription of all) {
      const { metadata, status } = subscription;
      if (!isOfPage(companyId, metadata) || isOver(status)) continue;
      const price = subscription.items.data[0]?.price;
      // A price of 4000 in usd becomes 40 in the list. A subscription without a price is listed
      // with 0.
      const monthly = price ? fromMinorUnits(price.unit_amount ?? 0, price.currency) : 0;
      if (!isFailing(status)) cents += monthly;
      gifts.push(
        describe(subscription, funds.get(metadata.cv_fund_id ?? '') ?? 'Unknown fund', centsToNumber(monthly)),
      );
    }
  });
  const [active, failing] = [
    gifts.filter((gift) => !isFailing(gift.status)),
    gifts.filter((gift) => isFailing(gift.status)),
  ];
  return { active, failing, monthly_total: centsToNumber(cents) };
}

function describe(subscription: Stripe.Subscription, fund_name: string, amount: number): RecurringGift {
  const { id, status, metadata, created, items } = subscription;
  const customer = subscription.customer as Stripe.Customer | Stripe.DeletedCustomer;
  // A deleted customer has no name or email any more, so both become null and the gift stays
  // listed.
  const { name = null, email = null } = customer.deleted ? {} : customer;
  const next = items.data[0]?.current_period_end;
  return {
    id,
    status,
    donor_name: name || email,
    donor_email: email,
    fund_name,
    amount,
    fee_covered: metadata.cv_fee_covered === '1',
    started_at: new Date(created * 1000).toISOString(),
    next_charge_at: next ? new Date(next * 1000).toISOString() : null,
  };
}

/** At once. Stripe tells the giver. */
export async function cancelRecurringGift({ companyId, actor }: Author, id: string): Promise<{ success: true }> {
  const { client } = await stripeForCompany(companyId);
  await askStripe(async () => {
    // Ownership is read from the subscription before anything is cancelled. An id of another
    // company gets the same "not found" as a missing gift might, and since the refusal is thrown,
    // no audit entry is written for it.
    const { metadata } = await client.subscriptions.retrieve(id);
    if (!isOfPage(companyId, metadata)) throw notFound('Recurring gift not found');
    await client.subscriptions.cancel(id);
  });
  const summary = `Cancelled a recurring gift (${id})`;
  await logAuditEvent(companyId, actor.id, 'giving_recurring', null, 'delete', { summary }, actor.ip);
  return { success: true };
}

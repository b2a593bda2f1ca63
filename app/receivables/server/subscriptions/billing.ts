// The nightly runs over all subscriptions: what has ended is billed, and what Stripe collects is read back.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { type BilledSubscription, billedSql, createSubscriptionRenewalInvoice } from './renewals.ts';
import { syncGatewaySubscription } from './stripe-subscriptions.ts';

/**
 * One that is behind by several periods is billed one of them each night. A deactivated company bills nobody, but what
 * Stripe collects for it is read all the same.
 */
export async function processSubscriptionBilling(): Promise<void> {
  console.log('💳 Running subscription billing process...');
  try {
    // A period ends on the first day of the next one, so one that ends on 1 May is billed on the
    // night of 1 May. Subscriptions with a Stripe id also come up before their period ends while
    // an invoice of theirs is pending, because its payment has yet to be read.
    const { rows } = await query<BilledSubscription>(
      `${billedSql} WHERE subscription.status IN ('active', 'trialing')
         AND (company.is_active OR gateway_subscription_id IS NOT NULL) AND (current_period_end <= $1
         OR (gateway_subscription_id IS NOT NULL
           AND EXISTS (SELECT FROM subscription_invoices WHERE subscription_id = subscription.id AND status = 'pending')))
       ORDER BY subscription.id`,
      [todayLocal()],
    );
    console.log(`📊 Found ${rows.length} subscriptions to bill`);
    // One after another. billOne catches its own errors, so a subscription that fails does not
    // hold up those after it.
    for (const subscription of rows) await billOne(subscription);
    console.log('✅ Subscription billing process complete');
  } catch (error) {
    console.error('❌ Error in subscription billing process:', error);
  }
}

/**
 * Takes one of two ways: a subscription with a Stripe id is only read back, and the others get
 * their invoice written here. Errors end in the log, and the caller learns nothing of them.
 */
async function billOne(subscription: BilledSubscription): Promise<void> {
  const { id } = subscription;
  console.log(`💰 Processing subscription #${id} for ${subscription.customer_name}`);
  try {
    // This branch has to return. Going on would write a second invoice for a period that Stripe
    // bills, and the unique index on periods would not stop it, since it covers only rows without
    // a Stripe invoice id.
    if (subscription.gateway_subscription_id) {
      const { recorded, paid, failed, skipped } = await syncGatewaySubscription(subscription);
      const counts = `${recorded} invoice(s) recorded, ${paid} paid, ${failed} failed`;
      console.log(`✅ Synced Stripe subscription #${id}: ${counts}${namesOf(skipped)}`);
      return;
    }
    const renewal = await createSubscriptionRenewalInvoice(subscription);
    // Null is no error: a trial that ended or a subscription that was canceled passes without a
    // line in the log.
    if (renewal)
      console.log(`✅ Created invoice ${renewal.invoiceNumber} (#${renewal.invoiceId}) for subscription #${id}`);
  } catch (error) {
    // deferIfLocked in renewals.ts sets this mark on a refusal with status 403. renew moves the
    // period only after its invoice is written, so the subscription is still due on the next
    // night.
    if ((error as { lockDeferred?: boolean }).lockDeferred)
      console.log(`🔒 Subscription #${id} renewal deferred: ${(error as Error).message}`);
    else console.error(`❌ Error processing subscription #${id}:`, error);
  }
}

const namesOf = (skipped: readonly string[]) => (skipped.length > 0 ? `; not recorded: ${skipped.join(' | ')}` : '');

/** Stripe decides when to try a card again. Here only its outcome is read. */
export async function processDunning(): Promise<void> {
  console.log('🔄 Running dunning process for failed payments...');
  try {
    // The billing run takes active and trialing subscriptions only, so one that is past due is
    // followed from here. Once Stripe reports it active again, syncGatewaySubscription sets the
    // status back and it returns to the billing run. No date is asked for: those past due are read
    // on every run.
    const { rows } = await query<BilledSubscription>(
      `${billedSql} WHERE subscription.status = 'past_due' AND gateway_subscription_id IS NOT NULL ORDER BY subscription.id`,
    );
    console.log(`📊 Found ${rows.length} past-due Stripe subscriptions to check`);
    for (const subscription of rows) {
      // Caught for each subscription, so that one failed call to Stripe does not end the run for
      // the rest.
      try {
        const { paid, failed, skipped } = await syncGatewaySubscription(subscription);
        const counts = `${paid} payment(s) recorded, ${failed} still failing`;
        console.log(`🔁 Subscription #${subscription.id}: ${counts}${namesOf(skipped)}`);
      } catch (error) {
        console.error(`❌ Error checking Stripe for subscription #${subscription.id}:`, (error as Error).message);
      }
    }
    console.log('✅ Dunning process complete');
  } catch (error) {
    console.error('❌ Error in dunning process:', error);
  }
}

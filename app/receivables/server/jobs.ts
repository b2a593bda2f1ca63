// What receivables do by themselves, by the clock of New York. A demo sends and charges nothing.
import type { Job } from '../../frame/server/jobs.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { settleOpenCharges } from './gateways/open-charges.ts';
import { syncStripeInvoicePayments } from './gateways/pay-link-payments.ts';
import { switchOffPayLinks } from './gateways/pay-links.ts';
import { settleOpenRefunds } from './refunds/gateway-refunds.ts';
import { processPaymentReminders } from './reminders/reminders.ts';
import { processDunning, processSubscriptionBilling } from './subscriptions/billing.ts';
import { processLateFees } from './subscriptions/late-fees.ts';

/**
 * The schedules are cron patterns, read in the time zone that is added below. The daily jobs start
 * at 2, 3, 6 and 8 in the morning, so new billing starts an hour before failed payments are taken
 * up.
 */
const work: Job[] = [
  { name: 'Subscription billing', schedule: '0 2 * * *', run: processSubscriptionBilling },
  { name: 'Failed payments of subscriptions', schedule: '0 3 * * *', run: processDunning },
  { name: 'Late fees', schedule: '0 6 * * *', run: processLateFees },
  { name: 'Payment reminders', schedule: '0 8 * * *', run: () => processPaymentReminders() },
  {
    name: 'Payments that customers make through gateways',
    schedule: '*/30 * * * *',
    // The steps run one after another. One that rejects keeps the later ones from running until
    // the next turn, half an hour later.
    run: async () => {
      await syncStripeInvoicePayments();
      await settleOpenCharges();
      await settleOpenRefunds();
    },
  },
  { name: 'Pay links of invoices that were paid or changed', schedule: '* * * * *', run: switchOffPayLinks },
];

export const jobs: Job[] = work.map(({ run, ...job }) => ({
  ...job,
  timeZone: 'America/New_York',
  // The mode is asked at each run, not when the list is built, and a run in demo mode ends without
  // an error.
  run: async () => {
    if (!isDemoMode()) await run();
  },
}));

// How soon a customer can pay, and see what they owe, at a company with 200,000 invoices and 180,000 payments.
import type { Browser } from 'playwright-core';
import { type CompanySession, callerWith, register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { measureInBrowser, measureLoad, openPage } from './pages.ts';
import { fillPayments } from './payments.ts';
import { startProcess } from './processes.ts';
import { format, median, medianMs, report } from './report.ts';
import { fillSales } from './sales-books.ts';

/**
 * Used for each screen, each page load and both ways of paying, so those medians rest on equally
 * many runs.
 */
const runs = 15;

/**
 * Puts the gateways' address into process.env before measureInBrowser runs: startProcess copies
 * the environment at the moment it spawns, so a server started that way earlier would not get it.
 * The finally block ends the gateways process even when a measurement throws.
 */
export async function run(): Promise<void> {
  const gateways = await startProcess<{ url: string }>('tools/bench/gateways.ts');
  // Loading Stripe's script is Stripe's matter.
  Object.assign(process.env, { STRIPE_API_URL: gateways.addresses.url, STRIPE_SCRIPT_URL: gateways.addresses.url });
  try {
    await measureInBrowser(async (browser, url) => {
      const { company, books } = await filledCompany(await register(url), fillSales);
      const { largeCustomerId, customerIds } = books;
      await fillPayments(company.companyId, largeCustomerId);
      // The screens come first, so the invoice and the payments that measurePayments adds for this
      // same customer are not yet in the lists timed here.
      await measurePortal(url, company, customerIds[9]!);
      await measurePayments(browser, url, company, customerIds[9]!);
    });
  } finally {
    await gateways.stop();
  }
}

async function measurePortal(url: string, company: CompanySession, customerId: number): Promise<void> {
  // One object serves both calls: the company registers the account with it, then the customer
  // logs in with it.
  const account = { email: 'customer@example.com', password: 'long enough', customerId };
  await succeed(company.post('/api/portal/register', account));
  const { token } = await succeed(callerWith(url).post('/api/portal/login', account));
  const visitor = callerWith(url, { Authorization: `Bearer ${token}` });
  for (const screen of ['dashboard', 'invoices?limit=50', 'payments?limit=50', 'subscriptions', 'account/profile']) {
    // A refused request throws in succeed, so a quick error can't pass for a quick screen.
    const value = await medianMs(runs, () => succeed(visitor.get(`/api/portal/${screen}`)));
    // The path doubles as the label, without its query: 'invoices?limit=50' is reported as
    // 'invoices'.
    report({ what: `The portal's ${screen.replace(/\?.*/, '')}`, value, unit: 'ms', atMost: 20 });
  }
}

async function measurePayments(
  browser: Browser,
  url: string,
  company: CompanySession,
  customer_id: number,
): Promise<void> {
  const keys = { api_key_public: 'pk_test_1', api_key_secret: 'sk_test_1' };
  await succeed(company.post('/api/payment-gateways', { gateway_provider: 'stripe', ...keys }));
  // At 1000 the invoice far exceeds the payments of 1 made below, so it still has something to pay
  // in every run.
  const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ description: 'Delivery', unit_price: 1000 }] };
  const { id } = await succeed(company.post('/api/invoices', invoice));
  const { token } = await succeed(company.post(`/api/invoices/${id}/generate-payment-link`));

  const loads = [];
  for (let run = 0; run < runs; run++) {
    const page = await openPage(browser, `${url}/pay/${token}`, null, false);
    loads.push(await page.evaluate(measureLoad));
    // Closing the whole context drops its cache and cookies, so the next load can't profit from
    // this one.
    await page.context().close();
  }
  const usable = median(loads.map((load) => load.usableMs));
  report({ what: 'To a usable payment page', value: usable, unit: 'ms', atMost: 300 });
  // Bytes to KB of 1024, so the limit of 40 stands for 40,960 bytes.
  const sent = median(loads.map((load) => load.sentBytes)) / 1024;
  report({ what: "Sent for it, without Stripe's script", value: sent, unit: 'KB', atMost: 40 });

  const asked = { amount: 1, stripePaymentMethodId: 'pm_good' };
  // Goes out through a fresh caller without the company's session; the token in the path says
  // which invoice is paid.
  const pay = () => succeed(callerWith(url).post(`/api/public/payment-portal/${token}/pay`, asked));
  const value = await medianMs(runs, pay);
  const accounts = await succeed(company.get('/api/accounts'));
  const deposit_account_id = accounts.find((each: any) => each.account_name === 'Undeposited Funds').id;
  const charge = { amount: 1, customer_id, invoice_id: id, deposit_account_id, payment_method_id: 'pm_good' };
  // Charges the same amount to the same invoice with the same payment method, which makes the two
  // times comparable. It has no limit of its own and is printed beside the customer's time.
  const atCounter = await medianMs(runs, () => succeed(company.post('/api/virtual-terminal/charge', charge)));
  const beside = `the same at the counter: ${format(atCounter)} ms`;
  report({ what: 'From "Pay Now" to the booked payment', value, unit: 'ms', atMost: 60, beside });
}

/**
 * Unwraps the body of an answer below 300; from 300 on it throws the status and the body, which
 * ends the run.
 */
async function succeed(call: Promise<{ status: number; body: any }>): Promise<any> {
  const { status, body } = await call;
  if (status >= 300) throw new Error(`${status}: ${JSON.stringify(body)}`);
  return body;
}

// Where the two payment services answer, and where pages load their fields for cards and their windows for banks from. Everything is a setting, so that
// tests have services of their own. The content policy admits exactly these addresses.

export const paymentServices = {
  stripe: {
    apiUrl: () => process.env.STRIPE_API_URL || 'https://api.stripe.com',
    scriptUrl: () => process.env.STRIPE_SCRIPT_URL || 'https://js.stripe.com/v3/',
    /** Where the owner of a card confirms a payment at their bank. */
    bankWindowUrl: 'https://hooks.stripe.com',
  },
  paypal: {
    apiUrl: (isLive: boolean) =>
      isLive
        ? process.env.PAYPAL_API_URL || 'https://api-m.paypal.com'
        : process.env.PAYPAL_SANDBOX_API_URL || 'https://api-m.sandbox.paypal.com',
    scriptUrl: () => process.env.PAYPAL_SCRIPT_URL || 'https://www.paypal.com/sdk/js',
    sandboxUrl: () => process.env.PAYPAL_SANDBOX_URL || 'https://www.sandbox.paypal.com',
  },
  plaid: {
    scriptUrl: () => process.env.PLAID_SCRIPT_URL || 'https://cdn.plaid.com/link/v2/stable/link-initialize.js',
    apiUrl: () => process.env.PLAID_API_URL || 'https://production.plaid.com',
  },
};

/** What a page with fields for cards and windows for banks may load, show in frames and windows, and call. */
export function paymentOrigins(): Record<'scripts' | 'frames' | 'calls', string[]> {
  const { stripe, paypal, plaid } = paymentServices;
  const originsOf = (...addresses: string[]) => addresses.map((address) => new URL(address).origin);
  const scripts = originsOf(stripe.scriptUrl(), paypal.scriptUrl(), plaid.scriptUrl());
  const sandbox = originsOf(paypal.sandboxUrl());
  return {
    scripts,
    frames: [...scripts, ...sandbox, ...originsOf(stripe.bankWindowUrl)],
    calls: [...originsOf(stripe.apiUrl(), paypal.scriptUrl(), plaid.apiUrl()), ...sandbox],
  };
}

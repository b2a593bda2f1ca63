// Where the two payment services answer, and where pages load their fields for cards from. Everything is a setting, so that
// tests have services of their own. The content policy admits exactly these addresses.

export const paymentServices = {
  stripe: {
    apiUrl: () => process.env.STRIPE_API_URL || 'https://api.stripe.com',
    scriptUrl: () => process.env.STRIPE_SCRIPT_URL || 'https://js.stripe.com/v3/',
  },
  paypal: {
    apiUrl: (isLive: boolean) =>
      isLive
        ? process.env.PAYPAL_API_URL || 'https://api-m.paypal.com'
        : process.env.PAYPAL_SANDBOX_API_URL || 'https://api-m.sandbox.paypal.com',
    scriptUrl: () => process.env.PAYPAL_SCRIPT_URL || 'https://www.paypal.com/sdk/js',
    sandboxUrl: () => process.env.PAYPAL_SANDBOX_URL || 'https://www.sandbox.paypal.com',
  },
};

/** What a page with fields for cards may load, show in frames and windows, and call. */
export function paymentOrigins(): Record<'scripts' | 'frames' | 'calls', string[]> {
  const { stripe, paypal } = paymentServices;
  const originOf = (address: string) => new URL(address).origin;
  const [card, wallet, sandbox] = [stripe.scriptUrl(), paypal.scriptUrl(), paypal.sandboxUrl()].map(originOf) as [
    string,
    string,
    string,
  ];
  return {
    scripts: [card, wallet],
    frames: [card, wallet, sandbox],
    calls: [originOf(stripe.apiUrl()), wallet, sandbox],
  };
}

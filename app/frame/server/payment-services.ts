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

/** What a page with fields for cards may load, show in a frame and call. */
export function paymentOrigins(): { scripts: string; frames: string; calls: string } {
  const { stripe, paypal } = paymentServices;
  const [card, calls, wallet, sandbox] = [
    stripe.scriptUrl(),
    stripe.apiUrl(),
    paypal.scriptUrl(),
    paypal.sandboxUrl(),
  ].map((address) => new URL(address).origin);
  return {
    scripts: `${card} ${wallet}`,
    frames: `${card} ${wallet} ${sandbox}`,
    calls: `${calls} ${wallet} ${sandbox}`,
  };
}

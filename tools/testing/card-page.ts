// Stands in a page for Stripe's own field and for the window of the card's bank, where the owner confirms.
import type { Page } from 'playwright-core';
import type { Gateways } from './gateways.ts';

/** Each card that is entered there is `card`, by its id at Stripe. */
export async function takeCardsOn(page: Page, gateways: Gateways, card: string): Promise<void> {
  await page.exposeFunction('confirmAtBank', (secret: string) => gateways.answerBank(secret));
  const cardScript = `window.Stripe = () => ({
    elements: () => ({ create: () => ({ mount(place) { place.textContent = '4242 4242 4242 4242'; }, on() {}, destroy() {} }) }),
    createPaymentMethod: async () => ({ paymentMethod: { id: '${card}' } }),
    handleNextAction: async ({ clientSecret }) => { await window.confirmAtBank(clientSecret); return {}; },
  });`;
  await page.route('https://js.stripe.com/**', (route) =>
    route.fulfill({ contentType: 'text/javascript', body: cardScript }),
  );
}

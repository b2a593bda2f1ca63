// PayPal's own buttons: the payer approves an order in PayPal's window, and the server takes the money.
import type { PaymentGateway } from '../../common/gateways.ts';
import { loadProviderScript } from './provider-script.ts';

export interface PayPalHandlers {
  /** Answers the id of the order that is to be approved. */
  createOrder(): Promise<string>;
  onApprove(approved: { orderID: string }): Promise<void>;
  onError(error: unknown): void;
}

interface PayPalPage {
  Buttons(handlers: PayPalHandlers): { render(place: HTMLElement): Promise<void> };
}

/** By the client's id and the currency. Each script has a name of its own on the page, so that two companies don't share an account. */
const names = new Map<string, string>();

export async function drawPayPalButtons(
  place: HTMLElement,
  { api_key_public: client, script_url: address }: Pick<PaymentGateway, 'api_key_public' | 'script_url'>,
  handlers: PayPalHandlers,
  currency = 'USD',
): Promise<void> {
  const account = `${client} ${currency}`;
  const name = names.get(account) ?? `paypal${names.size + 1}`;
  names.set(account, name);
  const query = new URLSearchParams({ 'client-id': client!, currency });
  await loadProviderScript(`${address}?${query}`, { 'data-namespace': name });
  place.replaceChildren();
  await (window as unknown as Record<string, PayPalPage>)[name]!.Buttons(handlers).render(place);
}

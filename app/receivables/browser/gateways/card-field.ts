// Stripe's own field for a card. The card's number reaches neither this page nor the server: what the field answers is an id
// that the server charges.
import { addStyles } from '../../../frame/browser/draw.ts';
import type { PaymentGateway } from '../../common/gateways.ts';
import styles from './card-field.css' with { type: 'text' };
import { loadProviderScript } from './provider-script.ts';

addStyles(styles);

interface CardElement {
  mount(place: HTMLElement): void;
  on(event: 'change', listener: (change: { error?: { message: string } }) => void): void;
  destroy(): void;
}

interface StripePage {
  elements(): { create(kind: 'card', options: object): CardElement };
  createPaymentMethod(card: { type: 'card'; card: CardElement }): Promise<{
    paymentMethod?: { id: string };
    error?: { message?: string };
  }>;
  handleNextAction(asked: { clientSecret: string }): Promise<{ error?: { message?: string } }>;
}

/** The company's account at Stripe, as a page needs it. */
export type CardAccount = Pick<PaymentGateway, 'api_key_public' | 'script_url'>;

/** One client for each key: another company charges through its own account. */
const clients = new Map<string, StripePage>();

export class CardField {
  private readonly place: HTMLElement;
  private readonly errorPlace: HTMLElement;
  private client: StripePage | null = null;
  private element: CardElement | null = null;

  constructor(place: HTMLElement, errorPlace: HTMLElement) {
    this.place = place;
    this.errorPlace = errorPlace;
  }

  /** Shows an empty field for the gateway's account. */
  async open(gateway: CardAccount): Promise<void> {
    this.close();
    const client = await openClient(gateway);
    this.close();
    this.client = client;
    this.element = client.elements().create('card', { style: { base: this.readLook() } });
    this.element.mount(this.place);
    this.element.on('change', ({ error }) => (this.errorPlace.textContent = error?.message ?? ''));
  }

  /** What was typed is gone. */
  close(): void {
    this.element?.destroy();
    this.element = null;
    this.errorPlace.textContent = '';
  }

  /** The card's id at Stripe; null when something is wrong with it, which the field then says. */
  async read(): Promise<string | null> {
    if (!this.client || !this.element) return null;
    const { paymentMethod, error } = await this.client.createPaymentMethod({ type: 'card', card: this.element });
    this.errorPlace.textContent = paymentMethod ? '' : (error?.message ?? 'This card could not be read');
    return paymentMethod?.id ?? null;
  }

  /**
   * Lets the card's owner confirm the payment at their bank, in a window of Stripe's, where the server has answered a
   * `client_secret`. Throws what went wrong; then the payment needs another attempt.
   */
  async confirm(clientSecret: string): Promise<void> {
    const { error } = await this.client!.handleNextAction({ clientSecret });
    if (error) throw new Error(error.message ?? 'The payment was not confirmed');
  }

  /** The field stands in a frame of its own, which knows none of the page's styles. */
  private readLook(): object {
    const { color, fontFamily, fontSize } = getComputedStyle(this.place);
    return { color, fontFamily, fontSize };
  }
}

async function openClient({ api_key_public: key, script_url: address }: CardAccount): Promise<StripePage> {
  await loadProviderScript(address);
  const page = window as unknown as { Stripe(key: string): StripePage };
  const client = clients.get(key!) ?? page.Stripe(key!);
  clients.set(key!, client);
  return client;
}

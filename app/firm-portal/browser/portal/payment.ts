// Paying an invoice by card. Stripe's own field takes the card, the server charges it.
import { formatCents, formatCurrencyWithSymbol as money } from '../../../documents/common/currency-symbols.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { RequestError } from '../../../frame/browser/request-error.ts';
import { sentenceOf } from '../../../frame/browser/small-page.ts';
import { centsToDecimal, parseAmount } from '../../../frame/common/money.ts';
import { CardField } from '../../../receivables/browser/gateways/card-field.ts';
import type { ClientGateway } from '../../common/firm-portal.ts';
import { byId, portal } from './session.ts';

/**
 * The part of an invoice that paying needs. The balance is a decimal string, put into the amount
 * field as it is.
 */
interface PayableInvoice {
  id: number;
  balance_due: string;
  currency_code: string;
}

interface OpenPayment {
  invoice: PayableInvoice;
  /** The same for each attempt, so that a payment whose answer got lost is not made twice. */
  key: string;
  /**
   * Called after the server has confirmed a payment. Its result is awaited but not used.
   */
  onPaid(): unknown;
}

/**
 * At most one card field is held; opening a panel closes the previous one before it makes another.
 */
let card: CardField | null = null;
/**
 * Replaced by a new object at each opening, so comparing identity tells whether a panel is still
 * the latest one.
 */
let currentPayInvoice: OpenPayment | null = null;

/**
 * The ids of the panel's parts, of which showPart leaves exactly one visible. Being constant, they
 * also give showPart its type, so an id outside the list does not compile.
 */
const parts = ['portalPayLoading', 'portalPayNoGateway', 'portalPayForm', 'portalPaySuccess'] as const;

/**
 * All parts start hidden, and the button has no text until nameAmount writes it. Because of
 * novalidate the browser checks nothing itself; submitPortalPayment judges the amount.
 */
export const paymentPanel = (): Content =>
  html`<p class="hidden" id="portalPayLoading" role="status">Loading payment form...</p>
    <p class="message hidden" id="portalPayNoGateway">Card payment is not available. Please ask your accountant how to pay.</p>
    <form class="stack hidden" id="portalPayForm" novalidate @submit=${submitPortalPayment}>
      <label class="field"><span>Amount</span>
        <input class="form-input" id="portalPayAmount" inputmode="decimal" autocomplete="off" @input=${nameAmount}></label>
      <div class="field"><span class="field-label">Card</span><div class="card-place" id="portal-stripe-card"></div>
        <span class="field-error" id="portal-stripe-errors" role="alert"></span></div>
      <button class="btn btn-primary btn-wide" id="portalPayBtn"></button></form>
    <p class="message message-success hidden" id="portalPaySuccess" role="status"><span id="portalPaySuccessMsg"></span></p>`;

function showPart(shown: (typeof parts)[number]): void {
  for (const part of parts) byId(part).classList.toggle('hidden', part !== shown);
}

export async function openPaymentPanel(invoice: PayableInvoice, onPaid: () => unknown): Promise<void> {
  // Four random 32-bit numbers joined by dashes, made once per opening. Every attempt from this
  // panel sends the same key.
  const payment = { invoice, onPaid, key: crypto.getRandomValues(new Uint32Array(4)).join('-') };
  currentPayInvoice = payment;
  // The payment and the amount have to be set before nameAmount runs, since it takes the currency
  // from the one and the sum from the other. The client may lower the suggested full balance.
  byId<HTMLInputElement>('portalPayAmount').value = invoice.balance_due;
  nameAmount();
  showPart('portalPayLoading');
  try {
    const { gateway } = await portal<{ gateway: ClientGateway | null }>('GET', 'client/payment-gateway');
    // Another invoice may have been opened while the gateway was being read. The older call then
    // stops here and does not touch the panel or the card field of the newer one.
    if (currentPayInvoice !== payment) return;
    if (!gateway?.api_key_public) return showPart('portalPayNoGateway');
    card?.close();
    showPart('portalPayForm');
    card = new CardField(byId('portal-stripe-card'), byId('portal-stripe-errors'));
    await card.open(gateway);
  } catch {
    // A failed read of the gateway and a card field that would not open end alike: the client is
    // told to ask the accountant.
    showPart('portalPayNoGateway');
  }
}

/**
 * Where parseAmount gives no result the amount counts as 0, which the button displays and
 * submitPortalPayment refuses.
 */
const amountCents = () => parseAmount(byId<HTMLInputElement>('portalPayAmount').value) ?? 0;

function nameAmount(): void {
  byId('portalPayBtn').textContent = `Pay ${formatCents(amountCents(), currentPayInvoice?.invoice.currency_code)}`;
}

async function submitPortalPayment(event: Event): Promise<void> {
  event.preventDefault();
  const [button, complaint] = [byId<HTMLButtonElement>('portalPayBtn'), byId('portal-stripe-errors')];
  // A disabled button means that a payment is already being processed, so a second submit is
  // ignored.
  if (!currentPayInvoice || button.disabled) return;
  const cents = amountCents();
  if (cents <= 0) {
    complaint.textContent = 'Please enter a valid amount.';
    return;
  }
  // Taken out before the wait, so the success message uses the currency of the invoice that was
  // charged even if another one is opened meanwhile.
  const { invoice, onPaid } = currentPayInvoice;
  button.disabled = true;
  button.textContent = 'Processing...';
  complaint.textContent = '';
  try {
    const { amount_paid, new_balance } = await charge(currentPayInvoice, centsToDecimal(cents));
    const [paid, left] = [money(amount_paid, invoice.currency_code), money(new_balance, invoice.currency_code)];
    byId('portalPaySuccessMsg').textContent = `${paid} paid successfully. Remaining balance: ${left}`;
    // The success is shown before onPaid is awaited, so the client does not have to wait for the
    // lists to reload.
    showPart('portalPaySuccess');
    await onPaid();
  } catch (error) {
    // The button lost its label to "Processing..." above, so it is enabled again and nameAmount
    // writes the amount back onto it.
    complaint.textContent = sentenceOf(error) || 'Payment failed. Please try again.';
    button.disabled = false;
    nameAmount();
  }
}

interface Paid {
  amount_paid: string;
  new_balance: string;
}

/**
 * Reads the card into a payment method, then asks the server to charge it. If the server answers
 * 402 with a client secret, the card is confirmed with that secret and the same request is sent a
 * second time. A second refusal is not retried but goes to the caller.
 */
async function charge({ invoice, key }: OpenPayment, amount: string): Promise<Paid> {
  const payment_method_id = await card!.read();
  // Without a payment method the text already standing in the card's error line becomes the error,
  // so submitPortalPayment can show it again.
  if (!payment_method_id)
    throw new Error(byId('portal-stripe-errors').textContent || 'Payment failed. Please try again.');
  // A function, so that the attempt after a confirmation repeats the same payment method, amount
  // and key.
  const pay = () =>
    portal<Paid>('POST', `client/invoices/${invoice.id}/pay`, { payment_method_id, amount, request_key: key });
  return pay().catch(async (error: unknown) => {
    // Becomes falsy for any other kind of error, any other status and a missing secret; those are
    // thrown on unchanged.
    const secret = error instanceof RequestError && error.status === 402 && error.body.client_secret;
    if (!secret) throw error;
    // If the confirmation is rejected, the second request is not sent.
    await card!.confirm(secret);
    return pay();
  });
}

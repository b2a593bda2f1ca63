// The page behind a payment link: an invoice, and the ways to pay it. Nobody signs in; the link in the address is all it knows.
import './payment-portal.css';
import { formatCurrencyWithSymbol } from '../../documents/common/currency-symbols.ts';
import { type PaymentBlock, waysToPay } from '../../documents/common/paper/payment-block.ts';
import { draw, html, nothing } from '../../frame/browser/draw.ts';
import { RequestError } from '../../frame/browser/request-error.ts';
import { api, followTheme, sentenceOf } from '../../frame/browser/small-page.ts';
import { formatDateOnPaper } from '../../frame/common/dates.ts';
import { centsToDecimal, parseAmount, toCents } from '../../frame/common/money.ts';
import { CardField } from '../../receivables/browser/gateways/card-field.ts';
import { drawPayPalButtons } from '../../receivables/browser/gateways/paypal-buttons.ts';
import type { PaymentPage, PaymentTaken } from '../common/payment-page.ts';
import { invoiceLines, sumUnlessZero } from './invoice-lines.ts';
import { applyOrgBranding } from './org-branding.ts';

/**
 * Everything after `/pay/`. An address without it gives an empty string, which loadInvoiceData
 * turns away before any request.
 */
const token = /\/pay\/(.+)$/.exec(location.pathname)?.[1] ?? '';
/**
 * The address for loading, and the base for `/pay`, `/paypal-order`, `/paypal-capture` and
 * `/bank-payment`.
 */
const portal = `/api/public/payment-portal/${encodeURIComponent(token)}`;
/** The same for each attempt, so that a payment whose answer got lost is not made twice. */
const request_key = crypto.getRandomValues(new Uint32Array(4)).join('-');
const errorMs = 5000;
const symbols = { Zelle: '💜', Check: '✉️', 'ACH / Wire Transfer': '🏦', Other: '📝' };

const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/**
 * Set by loadInvoiceData before anything is drawn from it; money and the payment handlers read it.
 */
let shown: PaymentPage;
/**
 * Exists only where the card form was drawn. processPayment hangs on that same form and so finds
 * it set.
 */
let card: CardField;

followTheme();
// The three sections start empty inside the hidden `invoiceView`, so the customer sees the loading
// line until displayInvoice has filled them.
draw(
  document.body,
  html`<header class="page-head" id="portalHeader"><img id="orgLogo" class="hidden" alt=""><strong id="orgName"></strong></header>
    <main>
      <p id="loading" class="text-muted" role="status">Loading…</p>
      <section id="pageError" class="card hidden" role="alert"></section>
      <div id="invoiceView" class="hidden">
        <section class="card" id="payment"></section>
        <section class="card" id="invoiceDetails"></section>
        <section class="card hidden" id="alternativePayment"></section>
      </div>
    </main>`,
);
void loadInvoiceData();

async function loadInvoiceData(): Promise<void> {
  if (!token) return showPageError('Invalid payment link');
  try {
    shown = await api<PaymentPage>('GET', portal);
    // An answer can arrive and still report no success; throwing sends it down the same path as a
    // failed request.
    if (!shown.success) throw new Error('Failed to load invoice');
    displayInvoice(shown);
    // Has to follow displayInvoice, which creates the `paymentForm` that this fills.
    await initializePaymentMethods(shown);
  } catch (error) {
    showPageError(sentenceOf(error) || 'Failed to load invoice');
  }
}

/**
 * Hides the invoice as well, since an error can come after displayInvoice has already revealed it.
 */
function showPageError(message: string): void {
  byId('loading').classList.add('hidden');
  byId('invoiceView').classList.add('hidden');
  draw(
    byId('pageError'),
    html`<h1>${message}</h1><p class="text-muted">Please ask the company that sent it for a new link.</p>`,
  );
  byId('pageError').classList.remove('hidden');
}

const money = (amount: string) => formatCurrencyWithSymbol(amount, shown.invoice.currency);

/**
 * Fills the hidden sections first and reveals them at the end, so no half-drawn invoice is seen.
 */
function displayInvoice({ invoice, orgBranding, alternativePaymentBlock }: PaymentPage): void {
  const name = `Invoice ${invoice.invoice_number}`;
  document.title = `${name} from ${invoice.company_name}`;
  applyOrgBranding(orgBranding);
  byId('orgName').textContent = invoice.company_name;
  draw(
    byId('payment'),
    html`<div class="due"><h1>${name}</h1><span id="paymentStatus"></span>
        <p id="balanceDue" class="balance"></p>
        ${invoice.due_date ? html`<p class="text-muted">Due ${formatDateOnPaper(invoice.due_date)}</p>` : nothing}</div>
      <p id="paymentSuccess" class="message message-success hidden" role="status"></p>
      <div id="paymentForm"></div>`,
  );
  // After the drawing above, which creates the two elements that it writes to.
  showState(invoice.balance_due, invoice.payment_status);
  // Tax, discount and payments that are zero become null and are left out by invoiceLines; the
  // total is always shown.
  const { items, tax_amount, discount_amount, total_amount, amount_paid } = invoice;
  draw(
    byId('invoiceDetails'),
    html`<p>For ${invoice.customer_name} · ${formatDateOnPaper(invoice.invoice_date)}</p>
      ${invoiceLines(items, money, [
        sumUnlessZero('Tax', tax_amount),
        sumUnlessZero('Discount', discount_amount),
        ['Total', total_amount],
        sumUnlessZero('Paid', amount_paid),
      ])}
      ${invoice.notes ? html`<p class="lines">${invoice.notes}</p>` : nothing}`,
  );
  renderAlternativePaymentBlock(alternativePaymentBlock);
  byId('loading').classList.add('hidden');
  byId('invoiceView').classList.remove('hidden');
}

/**
 * Used for the first display and again after a payment, so balance and badge change together.
 */
function showState(balance: string, status: string): void {
  byId('balanceDue').textContent = money(balance);
  const badge = byId('paymentStatus');
  badge.textContent = status.toUpperCase();
  // The whole class name is replaced, so nothing of the earlier look remains when `partial` turns
  // into `paid`. A status other than these two gets the warning look.
  badge.className = `badge badge-${{ paid: 'success', partial: 'accent' }[status] ?? 'warning'}`;
}

function renderAlternativePaymentBlock(block: PaymentBlock | null): void {
  const ways = waysToPay(block, '…');
  // The section starts hidden and simply stays so.
  if (ways.length === 0) return;
  const line = ({ label, text }: (typeof ways)[number]['lines'][number]) =>
    html`<p class="lines">${label ? html`<strong>${label}</strong>${label === 'Mail to:' ? '\n' : ' '}` : nothing}${text}</p>`;
  draw(
    byId('alternativePayment'),
    html`<h2>Other ways to pay</h2>
      ${ways.map(({ title, lines }) => html`<h3>${symbols[title]} ${title}</h3>${lines.map(line)}`)}`,
  );
  byId('alternativePayment').classList.remove('hidden');
}

/**
 * The cases are tried in order and the first that fits ends the method: nothing owed, no Stripe
 * key, bank payment only, and last the form for card and PayPal. A new case has to be placed with
 * that order in mind.
 */
async function initializePaymentMethods({ invoice, paymentGateways }: PaymentPage): Promise<void> {
  const place = byId('paymentForm');
  // Compared in whole cents, so the spelling of the amount does not matter: `0` and `0.00` are
  // both 0.
  if (toCents(invoice.balance_due) === 0) {
    draw(
      place,
      html`<p>${invoice.payment_status === 'paid' ? 'This invoice is paid. Thank you!' : 'Nothing is owed on this invoice.'}</p>`,
    );
    return;
  }
  const { stripe, paypal } = paymentGateways;
  if (!stripe?.publicKey) {
    draw(
      place,
      html`<h2>Payment gateway not configured</h2><p>Please contact the merchant to enable online payments.</p>`,
    );
    return;
  }
  // There is no amount field in this case, and payFromBank sends no amount either.
  if (invoice.restrict_payment_methods === 'ach_only') {
    draw(
      place,
      html`<p id="paymentError" class="message message-error hidden" role="alert"></p>
        <button type="button" class="btn btn-primary btn-wide" @click=${payFromBank}>Pay from your bank account</button>`,
    );
    return;
  }
  // `stripe` starts pressed, to agree with the card section being visible and the PayPal section
  // hidden.
  const method = (value: string, text: string) =>
    html`<button type="button" class="btn" data-method=${value} aria-pressed=${String(value === 'stripe')}
      @click=${() => chooseMethod(value)}>${text}</button>`;
  draw(
    place,
    html`<form @submit=${processPayment} novalidate>
      <label class="field"><span>Amount to pay</span>
        <input class="form-input" id="paymentAmount" inputmode="decimal" autocomplete="off" .value=${invoice.balance_due}></label>
      ${paypal ? html`<div class="methods" role="group" aria-label="How to pay">${method('stripe', 'Card')}${method('paypal', 'PayPal')}</div>` : nothing}
      <div class="field" id="cardSection"><span class="field-label">Card</span><div class="card-place" id="cardElement"></div>
        <span class="field-error" id="cardError" role="alert"></span></div>
      <div id="paypalSection" class="hidden"></div>
      <p id="paymentError" class="message message-error hidden" role="alert"></p>
      <button class="btn btn-primary btn-wide" id="payButton">Pay Now</button>
    </form>`,
  );
  // Set when the form is drawn but before the card field is opened, so the time that the
  // provider's script takes is not part of it.
  performance.mark('usable');
  card = new CardField(byId('cardElement'), byId('cardError'));
  const account = { api_key_public: stripe.publicKey, script_url: stripe.scriptUrl };
  // Has its own catch: otherwise loadInvoiceData would replace the whole invoice with an error
  // page because the card field did not open.
  await card.open(account).catch((error) => showPaymentError(sentenceOf(error)));
}

function chooseMethod(chosen: string): void {
  const isCard = chosen === 'stripe';
  for (const button of document.querySelectorAll<HTMLElement>('[data-method]'))
    button.ariaPressed = String(button.dataset.method === chosen);
  // The Pay button belongs to the card; PayPal brings its own buttons.
  byId('cardSection').classList.toggle('hidden', !isCard);
  byId('payButton').classList.toggle('hidden', !isCard);
  byId('paypalSection').classList.toggle('hidden', isCard);
  // The PayPal buttons are drawn at the first choice and kept, so switching back and forth does
  // not add a second set.
  if (!isCard && !byId('paypalSection').hasChildNodes()) void offerPaypal();
}

/** The amount to pay as a decimal; what is wrong with it is thrown. */
function readAmount(): string {
  // Used for card and PayPal alike. parseAmount gives whole cents, or null for what it cannot
  // read.
  const cents = parseAmount(byId<HTMLInputElement>('paymentAmount').value);
  if (cents === null || cents <= 0) throw new Error('Please enter a valid payment amount');
  // Both sides are whole cents, so there is no rounding: with `120.50` due, 12050 passes and 12051
  // is refused.
  if (cents > toCents(shown.invoice.balance_due)!) throw new Error('Payment amount cannot exceed balance due');
  return centsToDecimal(cents);
}

async function processPayment(event: Event): Promise<void> {
  event.preventDefault();
  const button = byId<HTMLButtonElement>('payButton');
  // The disabled button marks a payment under way; a second submit must not start another.
  if (button.disabled) return;
  try {
    const amount = readAmount();
    button.disabled = true;
    button.textContent = 'Processing...';
    // After success the button stays disabled and the form is hidden; only the catch below makes
    // it usable again.
    showPaymentSuccess(await processStripePayment(amount));
  } catch (error) {
    showPaymentError(sentenceOf(error) || 'Payment failed');
    button.disabled = false;
    button.textContent = 'Pay Now';
  }
}

async function processStripePayment(amount: string): Promise<PaymentTaken['payment']> {
  const stripePaymentMethodId = await card.read();
  // Without a payment method nothing is sent. The text beside the card field says why, if it has
  // one.
  if (!stripePaymentMethodId) throw new Error(byId('cardError').textContent || 'Please check the card');
  const body = {
    amount: Number(amount),
    paymentMethod: 'Credit Card',
    gatewayProvider: 'stripe',
    stripePaymentMethodId,
    request_key,
  };
  // A function, because the same body may be sent twice. Both requests carry the same
  // `request_key`, so they count as one payment.
  const pay = () => api<PaymentTaken>('POST', `${portal}/pay`, { body });
  const taken = await pay().catch(async (error: unknown) => {
    // A 402 with a `client_secret` means that the customer must confirm the payment with the bank
    // first. Any other error is passed on.
    const secret = error instanceof RequestError && error.status === 402 && error.body.client_secret;
    if (!secret) throw error;
    await card.confirm(secret);
    // Sent again after the confirmation. If this fails too, the error goes to processPayment;
    // there is no third request.
    return pay();
  });
  return taken.payment;
}

/** An order that was approved, but not answered for: its money may be taken. */
let approvedOrder: string | null = null;

async function offerPaypal(): Promise<void> {
  const { clientId, scriptUrl } = shown.paymentGateways.paypal!;
  const account = { api_key_public: clientId, script_url: scriptUrl };
  const handlers = {
    async createOrder(): Promise<string> {
      // Settles an earlier approved order before a new one is made. capture does not throw, so its
      // outcome is read from `approvedOrder`: null after a refusal, and a new order may follow;
      // still set after success or an unclear answer, and no order is created.
      if (approvedOrder) await capture(approvedOrder);
      // It was paid by now, or nobody knows: another order could take the money twice.
      if (approvedOrder) throw new Error(byId('paymentError').textContent!);
      // Read when the order is created, so it is the amount in the field at that moment and not
      // the one from when the buttons were drawn.
      const body = { amount: Number(readAmount()) };
      return (await api('POST', `${portal}/paypal-order`, { body })).order_id;
    },
    onApprove: ({ orderID }: { orderID: string }) => capture(orderID),
    onError: (error: unknown) => showPaymentError(sentenceOf(error) || 'Payment failed'),
  };
  await drawPayPalButtons(byId('paypalSection'), account, handlers, shown.invoice.currency).catch(handlers.onError);
}

async function capture(order_id: string): Promise<void> {
  // Remembered before the request, so that it survives a lost answer. A 422 clears it below, while
  // a 503 or a broken connection leaves it for the next createOrder to try again.
  approvedOrder = order_id;
  try {
    const { payment } = await api<PaymentTaken>('POST', `${portal}/paypal-capture`, { body: { order_id } });
    showPaymentSuccess(payment);
  } catch (error) {
    // Only a refusal says that nothing was taken.
    if (error instanceof RequestError && error.status < 500) approvedOrder = null;
    showPaymentError(sentenceOf(error));
  }
}

async function payFromBank(): Promise<void> {
  try {
    // On success the browser leaves for the address in the answer; on failure the page stays and
    // shows the reason.
    location.href = (await api('POST', `${portal}/bank-payment`)).url;
  } catch (error) {
    showPaymentError(sentenceOf(error));
  }
}

function showPaymentSuccess({ new_balance, payment_status }: PaymentTaken['payment']): void {
  // The form is hidden together with its error line, so no older message is left beside the
  // thanks.
  byId('paymentForm').classList.add('hidden');
  byId('paymentSuccess').textContent = `Payment successful. Thank you! New balance: ${money(new_balance)}`;
  byId('paymentSuccess').classList.remove('hidden');
  // Uses the balance and status from the server's answer; nothing is subtracted here.
  showState(new_balance, payment_status);
}

let errorTimer: ReturnType<typeof setTimeout> | undefined;

function showPaymentError(message: string): void {
  // Without this, the timer of an earlier message would hide the new one. With a first error at 0
  // s and a second at 3 s, the second would vanish at 5 s; now it stays until 8 s.
  clearTimeout(errorTimer);
  // Drawn with the bank button and with the card form, the two cases whose handlers end up here.
  const place = byId('paymentError');
  place.textContent = message;
  place.classList.remove('hidden');
  errorTimer = setTimeout(() => place.classList.add('hidden'), errorMs);
}

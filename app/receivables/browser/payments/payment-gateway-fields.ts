// The part of the payment form that takes the money itself: a card through Stripe, or PayPal.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { PaymentGateway } from '../../common/gateways.ts';
import { estimateFee, findActiveGateway, modeBadge } from '../gateways/active-gateway.ts';
import { CardField } from '../gateways/card-field.ts';
import { drawPayPalButtons } from '../gateways/paypal-buttons.ts';

/** What PayPal needs to know of the payment in the form. */
export interface PayPalPayment {
  customer_id: number;
  payment_date: string | null;
  deposit_to_account_id: number | null;
  memo: string | null;
}

export interface GatewayFieldsOptions {
  payment(): PayPalPayment;
  /** The invoices that the payment is applied to, by their ids. */
  invoiceIds(): number[];
  /** PayPal's payment is in the books. */
  onPaid(): unknown;
}

const cardMethods = ['Credit Card', 'Debit Card'];

export function gatewayFieldsTemplate(): Content {
  return html`<div class="gateway-box hidden" id="custPayGateway">
    <label class="checkbox"><input type="checkbox" id="custPayProcessGateway"> <span id="custPayGatewayText"></span></label>
    <span class="field-hint" id="custPayGatewayInfo"></span>
    <div class="stack hidden" id="custPayGatewayFields">
      <div class="card-place" id="custPayCard"></div><span class="field-error" id="custPayCardError" role="alert"></span>
      <div id="custPayPayPalButtons"></div>
      <div class="form-grid"><label class="field"><span>Fee that the gateway keeps, about</span>
        <input class="form-input amount" id="custPayGatewayFee" readonly tabindex="-1"></label><span></span></div>
    </div>
    <p class="message hidden" id="custPayZelle">Zelle moves the money from bank to bank, so there is nothing to charge here. Record
      the payment once it has arrived, with its transaction id.</p>
  </div>`;
}

export class GatewayFields {
  private currentGateway: PaymentGateway | null = null;
  private readonly options: GatewayFieldsOptions;
  private readonly box = field('custPayProcessGateway');
  private readonly method = field('custPayMethod');
  private readonly card = new CardField(
    document.getElementById('custPayCard')!,
    document.getElementById('custPayCardError')!,
  );

  constructor(options: GatewayFieldsOptions) {
    this.options = options;
    this.box.addEventListener('change', () => {
      if (this.box.checked && this.method.value !== 'Zelle' && !this.isOwnMethod()) this.chooseOwnMethod();
      this.updatePaymentMethodDetails();
    });
    this.method.addEventListener('change', () => {
      // Checks and cash don't go through a gateway.
      if (this.method.value !== 'Zelle' && !this.isOwnMethod()) this.box.checked = false;
      this.updatePaymentMethodDetails();
    });
  }

  /** Offers the company's gateway for a new payment, and nothing for a stored one. */
  async open(isNew: boolean): Promise<void> {
    this.box.checked = false;
    this.currentGateway = null;
    this.show();
    if (!isNew) return;
    try {
      await this.loadActiveGateway();
    } catch (error) {
      console.error('The payment gateways could not be read:', error);
    }
  }

  /** The card's details must not outlive the form. */
  close(): void {
    this.card.close();
  }

  /** Whether saving charges a card. */
  chargesCard(): boolean {
    return this.isTaking() && this.currentGateway?.gateway_provider === 'stripe';
  }

  /** PayPal's own button takes the money and records it. */
  waitsForPayPal(): boolean {
    return this.isTaking() && this.currentGateway?.gateway_provider === 'paypal';
  }

  /** What the server needs to charge the card; null when the card is wrong, which its field says. */
  async readCard(): Promise<object | null> {
    const payment_method_id = await this.card.read();
    if (!payment_method_id) return null;
    return { process_gateway: true, gateway_id: this.currentGateway!.id, payment_method_id };
  }

  calculateGatewayFee(): void {
    if (!this.currentGateway) return;
    const cents = readAmountField(field('custPayAmount')) ?? 0;
    writeAmountField(field('custPayGatewayFee'), estimateFee(this.currentGateway, cents));
  }

  private async loadActiveGateway(): Promise<void> {
    this.currentGateway = await findActiveGateway();
    const gateway = this.currentGateway;
    if (!gateway) return;
    const isCard = gateway.gateway_provider === 'stripe';
    document.getElementById('custPayGatewayText')!.textContent = isCard ? 'Charge a card now' : 'Take it by PayPal now';
    const [percent, flat] = [Number(gateway.default_fee_percentage) || 0, toCents(gateway.default_fee_flat) ?? 0];
    draw(
      document.getElementById('custPayGatewayInfo')!,
      html`${gateway.gateway_provider.toUpperCase()} ${modeBadge(gateway)} ${percent}% + ${formatMoney(flat)}`,
    );
    this.show();
  }

  private updatePaymentMethodDetails(): void {
    this.show();
    if (this.chargesCard()) this.openPart(() => this.card.open(this.currentGateway!));
    else this.card.close();
    if (this.waitsForPayPal()) this.openPart(() => this.initializePayPalButtons());
  }

  private show(): void {
    const isZelle = this.method.value === 'Zelle' && this.box.checked;
    const toggle = (id: string, isShown: boolean) => document.getElementById(id)!.classList.toggle('hidden', !isShown);
    toggle('custPayGateway', this.currentGateway !== null);
    toggle('custPayGatewayFields', this.isTaking());
    toggle('custPayCard', this.chargesCard());
    toggle('custPayPayPalButtons', this.waitsForPayPal());
    toggle('custPayZelle', isZelle);
    this.calculateGatewayFee();
  }

  private openPart(open: () => Promise<void>): void {
    open().catch(() => {
      this.box.checked = false;
      this.show();
      const name = this.currentGateway?.gateway_provider === 'paypal' ? 'PayPal' : 'Stripe';
      showNotice(`Failed to load ${name}. Please check your gateway configuration.`, 'error');
    });
  }

  private isTaking(): boolean {
    return this.currentGateway !== null && this.box.checked && this.isOwnMethod();
  }

  private isOwnMethod(): boolean {
    const isCard = cardMethods.includes(this.method.value);
    return this.currentGateway?.gateway_provider === 'paypal' ? this.method.value === 'PayPal' : isCard;
  }

  private chooseOwnMethod(): void {
    this.method.value = this.currentGateway?.gateway_provider === 'paypal' ? 'PayPal' : cardMethods[0]!;
    this.method.dispatchEvent(new Event('change', { bubbles: true }));
  }

  private initializePayPalButtons(): Promise<void> {
    const gateway = this.currentGateway!;
    return drawPayPalButtons(document.getElementById('custPayPayPalButtons')!, gateway, {
      createOrder: () => this.createOrder(gateway),
      onApprove: ({ orderID }) => this.captureOrder(gateway, orderID),
      onError: (error) => {
        // What the form itself has refused stands there already.
        if (!(error instanceof Refused)) showNotice('PayPal payment error. Please try again.', 'error');
      },
    });
  }

  private async createOrder({ id }: PaymentGateway): Promise<string> {
    const cents = readAmountField(field('custPayAmount')) ?? 0;
    if (cents <= 0) throw refuse('Please enter a payment amount');
    const { customer_id: customer } = this.options.payment();
    const answer = await request('POST', '/api/payment-gateways/paypal/create-order', {
      gateway_id: id,
      invoice_id: this.onlyInvoice(),
      amount: centsToDecimal(cents),
      currency: 'USD',
      description: `Payment from Customer ID: ${customer} (USD)`,
    }).catch(async (error: unknown) => {
      // An earlier attempt, whose answer got lost, has paid.
      if (error instanceof RequestError && error.body?.payment_number) await this.options.onPaid();
      throw refuse(error instanceof RequestError ? error.message : 'Failed to create PayPal order');
    });
    return answer.order_id;
  }

  private async captureOrder({ id }: PaymentGateway, order: string): Promise<void> {
    const { customer_id: _, ...payment } = this.options.payment();
    try {
      const answer = await request('POST', '/api/payment-gateways/paypal/capture-order', {
        gateway_id: id,
        order_id: order,
        invoice_id: this.onlyInvoice(),
        ...payment,
      });
      const [amount, fee] = [answer.amount, answer.merchant_fee].map((each) => formatMoney(toCents(each) ?? 0));
      showNotice(`PayPal payment ${answer.payment_number} recorded (${amount}, PayPal fee ${fee})`, 'success');
    } catch (error) {
      const isOpen = error instanceof RequestError && error.status === 502;
      showFailure(error, isOpen ? '' : 'PayPal payment failed: ');
      return;
    }
    await this.options.onPaid();
  }

  private onlyInvoice(): number {
    const [invoice, ...others] = this.options.invoiceIds();
    if (!invoice || others.length > 0)
      throw refuse('PayPal pays one invoice at a time. Apply the payment to exactly one invoice.');
    return invoice;
  }
}

class Refused extends Error {}

function refuse(sentence: string): Refused {
  showNotice(sentence, 'error');
  return new Refused(sentence);
}

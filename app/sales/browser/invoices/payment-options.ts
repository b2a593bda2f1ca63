// How a customer may pay an invoice, who bears the fee of a card, and what is asked for in advance. Most invoices need none
// of it, so it is folded away below their message.

import { formatCents, getCurrencySymbol } from '../../../documents/common/currency-symbols.ts';
import type { DocumentTotals } from '../../../documents/common/totals.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { sumPercentages, toCents } from '../../../frame/common/money.ts';
import { type DepositType, depositCents, type InvoiceDetail } from '../../common/invoices.ts';

interface FeeDefaults {
  pct: number;
  flat: number;
}

/**
 * A percentage of the subtotal and a fixed amount in dollars, used wherever the gateway gives no
 * figure.
 */
const usualFees: FeeDefaults = { pct: 2.9, flat: 0.3 };
/**
 * Holds the promise and not its result, so that calls made while the request is still running
 * share it.
 */
let feeDefaults: Promise<FeeDefaults> | null = null;
/**
 * The latest totals of the form. It is null until followTotals is first called; until then the
 * deposit is worked out from 0 in USD.
 */
let shown: { totals: DocumentTotals; currency: string } | null = null;

// Another company may have another gateway, so the next estimate has to ask again.
onCompanyChanged(() => (feeDefaults = null));

export function paymentOptionFields(): Content {
  return html`<div class="toolbar fold-list">
      <button type="button" class="btn btn-quiet" aria-expanded="false" aria-controls="invoicePaymentOptionsBody"
        @click=${toggleInvoicePaymentOptions}><span id="invoicePaymentOptionsChevron">${icon('right')}</span>Payment options</button>
      <label class="checkbox"><input type="checkbox" id="invoiceDepositRequired" @change=${toggleInvoiceDeposit}> Ask for a deposit</label>
      <label class="checkbox"><input type="checkbox" id="invoiceShowAllAccounts" data-unguarded> Offer all accounts on lines</label>
    </div>
    <div class="form-grid hidden" id="invoiceDepositFields">
      <label class="field"><span>Deposit</span><select class="form-select" id="invoiceDepositType" @change=${calculateInvoiceDeposit}>
        <option value="percent">Part of the total</option><option value="fixed">Amount</option></select></label>
      <label class="field" for="invoiceDepositValue"><span>Value in <span id="invoiceDepositSymbol">%</span></span>
        <input class="form-input amount-field" id="invoiceDepositValue" inputmode="decimal" autocomplete="off"
          @input=${calculateInvoiceDeposit}></label>
      <div class="field"><span class="field-label">To be paid in advance</span><output id="invoiceDepositAmount">$0.00</output></div>
    </div>
    <div class="form-grid hidden" id="invoicePaymentOptionsBody">
      <label class="field"><span>Accepted payments</span><select class="form-select" id="invoiceRestrictPaymentMethods">
        <option value="">As the customer has it</option><option value="all">All methods</option>
        <option value="ach_only">ACH only</option><option value="card_only">Card only</option></select></label>
      <label class="field"><span>Card processing fee</span>
        <select class="form-select" id="invoicePassProcessingFee" @change=${updateInvoiceFeeEstimate}>
        <option value="">As the customer has it</option><option value="true">The customer pays it</option>
        <option value="false">We pay it</option></select></label>
      <span class="field-hint wide" id="invoiceRestrictPaymentMethodsDefault"></span>
      <span class="field-hint wide" id="invoiceFeeEstimate"></span>
    </div>`;
}

export function fillPaymentOptions(invoice?: Partial<InvoiceDetail>): void {
  const fee = invoice?.pass_processing_fee_to_customer;
  field('invoiceRestrictPaymentMethods').value = invoice?.restrict_payment_methods ?? '';
  // Three states: true, false, and no choice of its own, which is the empty option. A test for
  // truth alone would turn "We pay it" into "As the customer has it".
  field('invoicePassProcessingFee').value = typeof fee === 'boolean' ? String(fee) : '';
  field('invoiceDepositRequired').checked = Boolean(invoice?.deposit_type);
  field('invoiceDepositType').value = invoice?.deposit_type ?? 'percent';
  field('invoiceDepositValue').value = invoice?.deposit_value ?? '';
  // Has to come after the fields are filled, since it reads the tick and the value. It also
  // empties the value and hides the fields if no deposit is asked for.
  toggleInvoiceDeposit();
  void updateInvoiceFeeEstimate();
}

export function readPaymentOptions() {
  const fee = field('invoicePassProcessingFee').value;
  // A tick without an amount, or with 0, counts as no deposit. Type and value are then both null,
  // so that one isn't stored without the other.
  const asksDeposit = field('invoiceDepositRequired').checked && readAmountField(field('invoiceDepositValue'));
  return {
    restrict_payment_methods: field('invoiceRestrictPaymentMethods').value || null,
    pass_processing_fee_to_customer: fee === '' ? null : fee === 'true',
    deposit_type: asksDeposit ? field('invoiceDepositType').value : null,
    deposit_value: asksDeposit ? field('invoiceDepositValue').value : null,
  };
}

/** Follows the totals of the form. */
export function followTotals(totals: DocumentTotals, currency: string): void {
  // Must be set before the two calls below, which read it. Each runs only when its option is in
  // use, as this follows the totals of the form.
  shown = { totals, currency };
  if (field('invoiceDepositRequired').checked) calculateInvoiceDeposit();
  if (field('invoicePassProcessingFee').value === 'true') void updateInvoiceFeeEstimate();
}

/** Says what the invoice takes over from its customer where it has no choice of its own. */
export function showCustomerDefaults(customer: Record<string, any> | null): void {
  const methods: Record<string, string> = { ach_only: 'ACH only', card_only: 'Card only', all: 'All methods' };
  // Compared with true and false one by one, because a customer without a setting should get no
  // words about the fee.
  const fee = customer?.default_pass_processing_fee;
  const feeText = fee === true ? ', customer pays fee' : fee === false ? ', business absorbs fee' : '';
  const method = methods[customer?.default_restrict_payment_methods] ?? 'no restriction';
  const hint = document.getElementById('invoiceRestrictPaymentMethodsDefault')!;
  hint.textContent = customer ? `Customer default: ${method}${feeText}` : '';
}

function toggleInvoicePaymentOptions({ currentTarget }: Event): void {
  // toggle() returns true when the class has just been added, which means hidden, so the result is
  // turned round. The attribute and the arrow then follow from the same value.
  const isOpen = !document.getElementById('invoicePaymentOptionsBody')!.classList.toggle('hidden');
  (currentTarget as HTMLElement).setAttribute('aria-expanded', String(isOpen));
  draw(document.getElementById('invoicePaymentOptionsChevron')!, icon(isOpen ? 'down' : 'right'));
}

function toggleInvoiceDeposit(): void {
  const isAsked = field('invoiceDepositRequired').checked;
  document.getElementById('invoiceDepositFields')!.classList.toggle('hidden', !isAsked);
  // Unticking forgets the amount, so ticking again starts with an empty field and a deposit of 0.
  if (!isAsked) field('invoiceDepositValue').value = '';
  calculateInvoiceDeposit();
}

function calculateInvoiceDeposit(): void {
  const type = field('invoiceDepositType').value as DepositType;
  const currency = shown?.currency ?? 'USD';
  // The amount is read in hundredths, for percentages as well: 12.5 arrives as 1250 and is divided
  // back to 12.5. An empty field counts as 0.
  const value = (readAmountField(field('invoiceDepositValue')) ?? 0) / 100;
  document.getElementById('invoiceDepositSymbol')!.textContent = type === 'percent' ? '%' : getCurrencySymbol(currency);
  const cents = depositCents(shown?.totals.totalCents ?? 0, type, value);
  document.getElementById('invoiceDepositAmount')!.textContent = formatCents(cents, currency);
}

async function updateInvoiceFeeEstimate(): Promise<void> {
  const place = document.getElementById('invoiceFeeEstimate')!;
  // A function and not a value, because the choice is looked at twice, before and after the wait
  // for the fees.
  const isPassed = () => field('invoicePassProcessingFee').value === 'true';
  if (!isPassed()) {
    place.textContent = '';
    return;
  }
  const { pct, flat } = await ensureGatewayFeeDefaults();
  // The user may have chosen otherwise while the request was running. Without this second look, an
  // estimate would appear beside an option that no longer calls for it.
  if (!isPassed()) return;
  // Reads the totals after the wait, so the estimate uses the latest ones. With the usual fees, a
  // subtotal of $100.00 gives 290 + 30 = 320 cents, or $3.20.
  const cents = sumPercentages([{ cents: shown?.totals.subtotalCents ?? 0, percent: pct }]) + toCents(flat)!;
  const fixed = flat.toFixed(2);
  place.textContent = `Estimated fee: ${formatCents(cents, shown?.currency)}  (${pct}% × subtotal + $${fixed} flat)`;
}

/** What the company's gateway takes for a card; the usual fees where there is none. Asked once for each company. */
function ensureGatewayFeeDefaults(): Promise<FeeDefaults> {
  // A failed request is answered with the usual fees, and that answer is kept as well until the
  // company changes. Callers therefore need no error handling of their own.
  feeDefaults ??= readFeeDefaults().catch(() => usualFees);
  return feeDefaults;
}

async function readFeeDefaults(): Promise<FeeDefaults> {
  const answer = await request('GET', '/api/payment-gateways');
  // Accepts a bare list as well as an object that holds one; anything else counts as no gateways.
  const gateways: Record<string, any>[] = Array.isArray(answer) ? answer : (answer?.gateways ?? []);
  // The first active gateway wins, then simply the first. With none at all, both figures below are
  // the usual ones. Each falls back by itself, so a gateway that names only its percentage is
  // combined with the usual flat amount.
  const gateway = gateways.find((each) => each.is_active) ?? gateways[0];
  return {
    pct: Number(gateway?.default_fee_percentage) || usualFees.pct,
    flat: Number(gateway?.default_fee_flat) || usualFees.flat,
  };
}

// What a customer still owes, in the payment form: which invoices the money pays, and how much of each.
import { formatCents } from '../../../documents/common/currency-symbols.ts';
import { dollarCents } from '../../../documents/common/totals.ts';
import { type Content, drawInPlace, html, repeat } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { centsToDecimal, multiplyCents, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { PaymentApplication, UnpaidInvoice } from '../../common/payments.ts';

/** An invoice that the payment can pay. */
export interface PayableInvoice {
  id: number;
  number: string;
  date: string;
  dueDate: string | null;
  /** What it is for. */
  description: string | null;
  currency: string;
  rate: string | null;
  totalCents: number;
  /** What it owes without this payment. */
  openCents: number;
  /** What this payment pays of it, in the invoice's currency. */
  amountToApply: number;
}

/** More rows than anybody looks through; the search finds the others. */
const shownAtMost = 100;
/** From here on it is quicker to search than to look. */
const searchedFrom = 20;

/** The heading, the search and the table; `OpenInvoices` fills them. */
export function openInvoicesTemplate(): Content {
  return html`<div class="toolbar"><h3>Open invoices <span class="count" id="custPayInvoiceCount"></span></h3>
      <span class="spacer"></span>
      <label class="search-field hidden">${icon('search')}<span class="visually-hidden">Search invoices</span>
        <input type="search" class="form-input" id="custPayInvoiceSearch" placeholder="Number or amount"></label></div>
    <div class="table-wrap payable-invoices"><table class="table"><thead><tr>
        <th class="col-tick"><input type="checkbox" id="custPayAllInvoices" aria-label="Pay all invoices" data-unguarded></th>
        <th class="col-number">Invoice</th><th class="col-date spare">Date</th><th class="col-date roomy">Due</th>
        <th class="roomy">For</th><th class="col-amount amount roomy">Total</th><th class="col-amount amount">Owed</th>
        <th class="col-amount amount">Payment</th></tr></thead>
      <tbody id="custPayInvoices"></tbody></table></div>`;
}

interface InvoicesLook {
  /** Of the payment. */
  currency: string;
  /** Stands in place of the rows when there are none. */
  emptyText: string;
  /** Nothing can be changed. */
  isLocked?: boolean;
}

export interface OpenInvoicesOptions {
  /** What of the payment pays nothing yet, in cents of its currency; null while the payment has no amount of its own. */
  restCents(): number | null;
  /** Runs when the invoices get other amounts by hand. */
  onChange(): void;
}

export class OpenInvoices {
  /** The open invoices of the customer, the longest due first. */
  private unpaidInvoicesData: PayableInvoice[] = [];
  private shown: readonly PayableInvoice[] = [];
  private look: InvoicesLook = { currency: 'USD', emptyText: '' };
  private readonly options: OpenInvoicesOptions;
  private readonly body = document.getElementById('custPayInvoices')!;
  private readonly search = document.getElementById('custPayInvoiceSearch') as HTMLInputElement;
  private readonly tickAll = document.getElementById('custPayAllInvoices') as HTMLInputElement;

  constructor(options: OpenInvoicesOptions) {
    this.options = options;
    this.search.addEventListener('input', () => this.draw());
    this.search.addEventListener('keydown', (event) => {
      // Enter in the search is no wish to save.
      if (event.key === 'Enter' && !event.ctrlKey) event.preventDefault();
    });
    this.tickAll.addEventListener('change', () => {
      for (const invoice of this.unpaidInvoicesData)
        invoice.amountToApply = this.tickAll.checked ? invoice.openCents : 0;
      this.draw();
      options.onChange();
    });
    this.body.addEventListener('input', ({ target }) => this.follow(target as HTMLInputElement));
    this.body.addEventListener('change', ({ target }) => this.settle(target as HTMLInputElement));
  }

  fill(invoices: PayableInvoice[], look: InvoicesLook): void {
    this.unpaidInvoicesData = invoices;
    this.look = look;
    this.search.value = '';
    this.search.parentElement!.classList.toggle('hidden', invoices.length < searchedFrom);
    document.getElementById('custPayInvoiceCount')!.textContent =
      invoices.length > 0 ? `(${countOf(invoices.length, 'invoice')})` : '';
    this.draw();
  }

  applied(): PayableInvoice[] {
    return this.unpaidInvoicesData.filter((invoice) => invoice.amountToApply > 0);
  }

  /** What the invoices take of the payment. One in US dollars pays others at the rate of each. */
  appliedCents(): number {
    return this.applied().reduce((sum, invoice) => sum + this.costOf(invoice, invoice.amountToApply), 0);
  }

  /** Puts a payment where it most likely belongs: on the invoice that asks for exactly this much, if there is one. */
  suggest(cents: number): void {
    const exact = this.unpaidInvoicesData.find((invoice) => this.costOf(invoice, invoice.openCents) === cents);
    if (exact) {
      for (const invoice of this.unpaidInvoicesData) invoice.amountToApply = invoice === exact ? invoice.openCents : 0;
      this.draw();
    } else this.spread(cents);
  }

  /** Puts a payment on the invoices, the longest due first. */
  spread(cents: number): void {
    let rest = cents;
    for (const invoice of this.unpaidInvoicesData) {
      invoice.amountToApply = this.affordable(invoice, rest);
      rest -= this.costOf(invoice, invoice.amountToApply);
    }
    this.draw();
  }

  clear(): void {
    for (const invoice of this.unpaidInvoicesData) invoice.amountToApply = 0;
    this.draw();
  }

  /** Takes what is left of the payment for one invoice. */
  private tick(invoice: PayableInvoice, isTicked: boolean): void {
    const rest = this.options.restCents();
    const given = rest !== null && rest > 0 ? this.affordable(invoice, rest) : invoice.openCents;
    invoice.amountToApply = isTicked ? given : 0;
    this.fieldOf(invoice).value = isTicked ? centsToDecimal(given) : '';
  }

  private follow(field: HTMLInputElement): void {
    const invoice = this.invoiceOf(field);
    if (!invoice) return;
    if (field.type === 'checkbox') this.tick(invoice, field.checked);
    else invoice.amountToApply = Math.max(readAmountField(field) ?? 0, 0);
    this.mark(invoice);
    this.markAll();
    this.options.onChange();
  }

  /** Nobody pays more than is owed: what is too much stays with the customer. */
  private settle(field: HTMLInputElement): void {
    const invoice = this.invoiceOf(field);
    if (!invoice || field.type === 'checkbox' || invoice.amountToApply <= invoice.openCents) return;
    invoice.amountToApply = invoice.openCents;
    field.value = centsToDecimal(invoice.openCents);
    this.options.onChange();
  }

  private draw(): void {
    const typed = this.search.value.trim().toLowerCase();
    const matching = this.unpaidInvoicesData.filter((invoice) => typed === '' || textOf(invoice).includes(typed));
    // What is paid stays in sight.
    this.shown = matching.filter((invoice, index) => index < shownAtMost || invoice.amountToApply > 0);
    const more = matching.length - this.shown.length;
    drawInPlace(this.body, [
      repeat(
        this.shown,
        ({ id }) => id,
        (invoice) => rowTemplate(invoice, this.look.isLocked),
      ),
      this.shown.length === 0
        ? noteRow(this.unpaidInvoicesData.length > 0 ? 'No open invoice matches' : this.look.emptyText)
        : undefined,
      more > 0 ? noteRow(`${more.toLocaleString('en-US')} more, search to find them`) : undefined,
    ]);
    for (const invoice of this.shown) {
      this.fieldOf(invoice).value = invoice.amountToApply > 0 ? centsToDecimal(invoice.amountToApply) : '';
      this.mark(invoice);
    }
    this.markAll();
  }

  private mark(invoice: PayableInvoice): void {
    const row = this.fieldOf(invoice).closest('tr')!;
    const isPaid = invoice.amountToApply > 0;
    row.classList.toggle('selected', isPaid);
    row.querySelector<HTMLInputElement>('[type="checkbox"]')!.checked = isPaid;
  }

  private markAll(): void {
    const count = this.applied().length;
    this.tickAll.checked = count > 0 && count === this.unpaidInvoicesData.length;
    this.tickAll.indeterminate = count > 0 && count < this.unpaidInvoicesData.length;
    this.tickAll.disabled = this.look.isLocked === true;
  }

  /** What an amount of the invoice takes off the payment. */
  private costOf(invoice: PayableInvoice, cents: number): number {
    return invoice.currency === this.look.currency ? cents : dollarCents(cents, invoice.rate);
  }

  /** How much of the invoice an amount of the payment pays. */
  private affordable(invoice: PayableInvoice, cents: number): number {
    if (cents <= 0) return 0;
    if (cents >= this.costOf(invoice, invoice.openCents)) return invoice.openCents;
    return invoice.currency === this.look.currency ? cents : multiplyCents(cents, invoice.rate ?? 1);
  }

  private invoiceOf(field: HTMLElement): PayableInvoice | undefined {
    const id = Number(field.closest('tr')?.dataset.id);
    return this.unpaidInvoicesData.find((invoice) => invoice.id === id);
  }

  private fieldOf({ id }: PayableInvoice): HTMLInputElement {
    return document.getElementById(`custPayApply${id}`) as HTMLInputElement;
  }
}

/** What the customer owes, together with what a stored payment pays already. */
export function payableInvoices(
  unpaid: readonly UnpaidInvoice[],
  applications: readonly PaymentApplication[] = [],
): PayableInvoice[] {
  const paid = new Map<number, PayableInvoice>();
  for (const each of applications.filter((application) => !application.is_reversed)) {
    const cents = toCents(each.amount_applied) ?? 0;
    const known = paid.get(each.invoice_id) ?? payable({ ...each, id: each.invoice_id, display_description: null });
    known.openCents += cents;
    known.amountToApply += cents;
    paid.set(each.invoice_id, known);
  }
  const others = unpaid.filter((invoice) => !paid.has(invoice.id)).map(payable);
  for (const invoice of unpaid) {
    const known = paid.get(invoice.id);
    if (known) known.description = invoice.display_description;
  }
  return [...paid.values(), ...others];
}

type Owed = Pick<
  UnpaidInvoice,
  | 'id'
  | 'invoice_number'
  | 'invoice_date'
  | 'due_date'
  | 'currency'
  | 'exchange_rate'
  | 'total_amount'
  | 'balance_due'
  | 'display_description'
>;

function payable(invoice: Owed): PayableInvoice {
  return {
    id: invoice.id,
    number: invoice.invoice_number,
    date: invoice.invoice_date,
    dueDate: invoice.due_date,
    description: invoice.display_description,
    currency: invoice.currency || 'USD',
    rate: invoice.exchange_rate,
    totalCents: toCents(invoice.total_amount) ?? 0,
    openCents: Math.max(toCents(invoice.balance_due) ?? 0, 0),
    amountToApply: 0,
  };
}

const textOf = ({ number, description, openCents, totalCents }: PayableInvoice): string =>
  [number, description, centsToDecimal(openCents), centsToDecimal(totalCents)].join(' ').toLowerCase();

const noteRow = (text: string): Content => html`<tr><td colspan="8" class="text-muted">${text}</td></tr>`;

function rowTemplate(invoice: PayableInvoice, isLocked = false): Content {
  const { id, number, dueDate, description, currency } = invoice;
  // Dollars need no sign in rows.
  const money = (cents: number) => formatCents(cents, currency).replace(currency === 'USD' ? '$' : '', '');
  return html`<tr data-id=${id}>
    <td class="col-tick"><input type="checkbox" aria-label="Pay invoice ${number}" ?disabled=${isLocked}></td>
    <td class="clip" title=${number}>${number}</td><td class="date spare">${formatDateDisplay(invoice.date)}</td>
    <td class="date roomy ${dueDate && dueDate < todayLocal() ? 'text-danger' : ''}">${dueDate ? formatDateDisplay(dueDate) : '–'}</td>
    <td class="clip roomy" title=${description ?? ''}>${description}</td>
    <td class="amount roomy">${money(invoice.totalCents)}</td><td class="amount leads">${money(invoice.openCents)}</td>
    <td><input class="form-input amount amount-field" id="custPayApply${id}" inputmode="decimal" autocomplete="off"
      aria-label="Payment for invoice ${number}" ?disabled=${isLocked}></td></tr>`;
}

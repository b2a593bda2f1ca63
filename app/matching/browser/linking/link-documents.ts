// Ties a deposit to the invoices that it pays, or a withdrawal to bills, and accepts it. Both dialogs are one, told which kind
// of document it is for.
import { addStyles, draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { BankLineInReview, BillSuggestion, InvoiceSuggestion } from '../../common/bank-review.ts';
import { findLine } from '../review-state.ts';
import { settleLine } from '../settling.ts';
import { offerUndo } from '../undo-notice.ts';
import styles from './linking.css' with { type: 'text' };

type LinkedType = 'invoice' | 'bill';

/** What both kinds of suggestions have in common. */
interface Suggestion {
  id: number;
  number: string;
  /**
   * Null when the document names no party. Such a document is left out of the filter and doesn't
   * count when customers are compared.
   */
  partyId: number | null;
  partyName: string;
  date: string;
  dueDate: string | null;
  /**
   * A decimal text as it came from the server. It is turned into cents before anything is compared
   * or added.
   */
  balance: string;
  /**
   * Above 0 puts the document under the suggested matches, exactly 0 among the others.
   */
  confidence: number;
}

/**
 * Holds the element ids and texts in which the two dialogs differ. The entries check and amount
 * are prefixes: for invoice 12 the tick box is invLinkCheck_12 and its field invLinkAlloc_12. The
 * party word also names the query parameter in load, so changing that label changes the request.
 */
const words = {
  invoice: {
    modal: 'invoiceLinkingModal',
    title: 'Link to Invoices',
    info: 'invoiceLinkingTxInfo',
    filter: 'invoiceLinkingCustomerFilter',
    party: 'Customer',
    list: 'invoiceSuggestionsList',
    totals: 'invoiceAllocTotals',
    status: 'invoiceAllocStatus',
    apply: 'applyInvoiceAllocationsBtn',
    check: 'invLinkCheck_',
    amount: 'invLinkAlloc_',
    done: 'Invoices linked and payment recorded!',
  },
  bill: {
    modal: 'billLinkingModal',
    title: 'Link to Bills',
    info: 'billLinkingTxInfo',
    filter: 'billLinkingVendorFilter',
    party: 'Vendor',
    list: 'billSuggestionsList',
    totals: 'billAllocTotals',
    status: 'billAllocStatus',
    apply: 'applyBillAllocationsBtn',
    check: 'billLinkCheck_',
    amount: 'billLinkAlloc_',
    done: 'Bills linked and payment recorded!',
  },
} as const;

addStyles(styles);

/**
 * One instance serves one kind of document for as long as the page lives. Opening sets the line,
 * load fetches and draws the documents, and ticks or typed amounts lead to update, which decides
 * whether Apply is possible. The amounts live in the input fields and not in the object; ticked
 * reads them from there whenever they are needed.
 */
class LinkingDialog {
  private readonly type: LinkedType;
  /**
   * Null until the dialog is first opened. The methods load and apply read it without a check, so
   * they need begin to have run.
   */
  private line: BankLineInReview | null = null;
  /**
   * What was last loaded, narrowed to one party if the filter is set. Amounts are looked up for
   * these documents alone.
   */
  private suggestions: Suggestion[] = [];

  /**
   * Mounts the dialog at once, before any line is known. The type has to be set first, since
   * begin, load and apply find their elements and addresses through it.
   */
  constructor(type: LinkedType) {
    this.type = type;
    const { modal, title, info, filter, party, list, totals, status, apply } = words[type];
    mountModal({
      id: modal,
      title,
      size: 'large',
      body: html`<div class="linked-line" id=${info}></div>
        <label class="field"><span>${party}</span><select class="form-select" id=${filter} data-unguarded
          @change=${({ target }: Event) => this.load((target as HTMLSelectElement).value)}></select></label>
        <div class="linked-documents" id=${list}></div>`,
      footer: html`<div class="linked-totals"><span id=${totals}></span><strong id=${status} role="status"></strong></div>
        <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
        <button type="submit" class="btn btn-primary" id=${apply} disabled>Apply</button>`,
      // Arrow functions, so that "this" remains the dialog when the modal calls them.
      onOpen: (line: BankLineInReview) => this.begin(line),
      save: () => this.apply(),
    });
  }

  private part<Kind extends HTMLElement = HTMLElement>(
    name: 'info' | 'filter' | 'list' | 'totals' | 'status' | 'apply',
  ) {
    return document.getElementById(words[this.type][name]) as Kind;
  }

  /**
   * The amount to be spread, without its sign: a withdrawal of -125.50 gives 12550. Without a line
   * or a readable amount it is 0.
   */
  private get wantedCents(): number {
    return Math.abs(toCents(this.line?.source_amount) ?? 0);
  }

  /**
   * The line is handed to openModal, and begin takes it as its argument. An unknown id gives a
   * notice and false, and nothing is opened.
   */
  open(id: number | string): Promise<boolean> {
    const line = findLine(id);
    if (line) return openModal(words[this.type].modal, line);
    showNotice('Transaction not found', 'error');
    return Promise.resolve(false);
  }

  private async begin(line: BankLineInReview): Promise<void> {
    // Has to come first: the amount drawn below and the address in load are both taken from this
    // line.
    this.line = line;
    draw(
      this.part('info'),
      html`<div><strong>${line.source_description || 'No description'}</strong>
          <span class="text-muted">${line.source_date ? formatDateDisplay(line.source_date) : 'N/A'}</span></div>
        <dl class="figures"><div><dt>Transaction Amount</dt><dd class=${this.type === 'invoice' ? 'text-success' : 'text-danger'}
          >${formatMoney(this.wantedCents)}</dd></div></dl>`,
    );
    // Brings the filter back to the entry for all parties, because the first load asks without
    // one. Apply is disabled until update has judged the new documents.
    this.drawFilter([]);
    this.part<HTMLButtonElement>('apply').disabled = true;
    await this.load();
  }

  private drawFilter(suggestions: readonly Suggestion[]): void {
    // Keyed by party id, so a customer with three open invoices is offered once. Documents without
    // an id or a name add no entry.
    const names = new Map(
      suggestions.flatMap(({ partyId, partyName }) => (partyId && partyName ? [[partyId, partyName]] : [])),
    );
    const sorted = [...names].sort(([, one], [, other]) => one.localeCompare(other));
    draw(this.part('filter'), [
      html`<option value="">All ${words[this.type].party}s</option>`,
      ...sorted.map(([id, name]) => html`<option value=${id}>${name}</option>`),
    ]);
  }

  /** Without a party: the documents of all. */
  async load(partyId = ''): Promise<void> {
    const { party } = words[this.type];
    // Customer and id 7 become ?customer_id=7; for bills the same code gives ?vendor_id=7.
    const query = partyId ? `?${party.toLowerCase()}_id=${partyId}` : '';
    try {
      const path = `/api/transaction-matching/${this.type}-suggestions/${this.line!.id}${query}`;
      // All loads of this dialog share one key, the dialog itself. If latest gives nothing back,
      // the shown list stays as it is. An empty list is still an answer and goes on to the message
      // that nothing is outstanding.
      const answer = await latest(this, request<(InvoiceSuggestion | BillSuggestion)[]>('GET', path));
      if (!answer) return;
      this.suggestions = answer.map(readSuggestion);
    } catch (error) {
      // The failure is dealt with here: the list says so, and load resolves normally instead of
      // rejecting.
      console.warn('Open documents could not be read:', error);
      draw(this.part('list'), html`<p class="text-danger">Failed to load ${this.type}s</p>`);
      return;
    }
    // Rebuilt from a full load only. After choosing one customer the answer holds just that
    // customer, and the filter would lose all other choices.
    if (!partyId) this.drawFilter(this.suggestions);
    draw(this.part('list'), this.listTemplate());
    // Must follow the drawing, because it reads the amount fields of the listed documents.
    this.update();
  }

  private listTemplate(): TemplateResult {
    if (this.suggestions.length === 0)
      return html`<div class="empty-state">${icon(this.type, 'icon-large')}<strong>No outstanding ${this.type}s found.</strong></div>`;
    const likely = this.suggestions.filter(({ confidence }) => confidence > 0);
    const others = this.suggestions.filter(({ confidence }) => confidence === 0);
    const plural = this.type === 'invoice' ? 'Invoices' : 'Bills';
    // The heading for the rest appears when there are suggestions above it to set it apart from.
    // The first table drawn is told that it is first, whichever of the two that is.
    return html`${likely.length > 0 ? html`<h3>Suggested Matches</h3>${this.table(likely, true)}` : ''}
      ${likely.length > 0 && others.length > 0 ? html`<h3>All Outstanding ${plural}</h3>` : ''}
      ${others.length > 0 ? this.table(others, likely.length === 0) : ''}`;
  }

  /**
   * Passes the mark on to the first row of the first table, so a single tick box in the dialog
   * asks for the focus.
   */
  private table(suggestions: readonly Suggestion[], isFirst: boolean): TemplateResult {
    const { party } = words[this.type];
    return html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-tick"></th>
        <th class="col-number">${this.type === 'invoice' ? 'Invoice' : 'Bill'}</th><th>${party}</th><th class="col-date roomy">Date</th>
        <th class="col-date roomy">Due</th><th class="col-amount amount">Open</th><th class="col-amount amount">Apply</th></tr></thead>
      <tbody>${suggestions.map((suggestion, index) => this.row(suggestion, isFirst && index === 0))}</tbody></table></div>`;
  }

  private row(suggestion: Suggestion, isFirst: boolean): TemplateResult {
    const { id, number, partyName, date, dueDate, balance } = suggestion;
    const { check, amount } = words[this.type];
    // The amount field starts disabled, which means "not ticked" to the methods below. Typing in
    // it ends in update, which caps the value.
    return html`<tr><td class="col-tick"><input type="checkbox" id="${check}${id}" ?autofocus=${isFirst} aria-label="${number}, ${partyName}"
        @change=${() => this.tick(id, Number(balance))}></td>
      <td class="clip" title=${number}><label for="${check}${id}">${number}</label></td><td class="clip" title=${partyName}>${partyName}</td>
      <td class="date roomy">${formatDateDisplay(date)}</td><td class="date roomy">${dueDate ? formatDateDisplay(dueDate) : ''}</td>
      <td class="amount">${formatMoney(toCents(balance)!, '')}</td>
      <td class="amount"><input class="form-input" id="${amount}${id}" inputmode="decimal" autocomplete="off" disabled
        data-max-amount=${balance} aria-label="Apply to ${number}" @change=${() => this.update()}></td></tr>`;
  }

  /** A ticked document takes what is left of the line, at most what is open. */
  tick(id: number | string, balance: number): void {
    const amount = this.amountField(id);
    const isTicked = (document.getElementById(`${words[this.type].check}${id}`) as HTMLInputElement).checked;
    // Emptied before the rest is worked out, or this document's own earlier amount would be
    // counted as already spent.
    amount.value = '';
    // Enabling the field is what makes the document count as ticked. Unticking empties and
    // disables it, and its amount is free for others.
    amount.disabled = !isTicked;
    // With a line of 500.00, 300.00 already allocated and 350.00 open, the smaller of 20000 and
    // 35000 is taken, and the field shows 200.00.
    const cents = Math.min(this.wantedCents - this.allocatedCents(), toCents(balance) ?? 0);
    // If nothing is left, the field stays empty but enabled, so an amount can still be typed after
    // lowering another.
    if (isTicked && cents > 0) amount.value = centsToNumber(cents).toFixed(2);
    this.update();
  }

  private readonly amountField = (id: number | string) =>
    document.getElementById(`${words[this.type].amount}${id}`) as HTMLInputElement;

  /**
   * Goes by the enabled amount fields and not by the tick boxes. A document without a field on the
   * page is passed over, and an amount that can't be read counts as 0.
   */
  private ticked(): { suggestion: Suggestion; cents: number }[] {
    return this.suggestions.flatMap((suggestion) => {
      const amount = this.amountField(suggestion.id);
      return amount && !amount.disabled ? [{ suggestion, cents: toCents(amount.value) ?? 0 }] : [];
    });
  }

  allocatedCents(): number {
    return this.ticked().reduce((sum, { cents }) => sum + cents, 0);
  }

  /** No document gets more than is open; then it shows whether the line can be applied like that. */
  update(): void {
    // Typing 900 for a document with 750.00 open turns the field into 750.00. The value is written
    // back into the field, so the sum below must be read again after this loop.
    for (const { suggestion, cents } of this.ticked())
      if (cents > toCents(suggestion.balance)!)
        this.amountField(suggestion.id).value = Number(suggestion.balance).toFixed(2);
    const allocated = this.allocatedCents();
    // Becomes negative when more is allocated than the line holds: 500.00 against 600.00 leaves
    // -10000 cents. The display stops at 0, but the line doesn't count as whole.
    const left = this.wantedCents - allocated;
    const isWhole = left === 0;
    // Documents without a party add nothing to the set, so they don't make a selection mixed.
    const parties = new Set(this.ticked().flatMap(({ suggestion }) => suggestion.partyId ?? []));
    // Several vendors don't block a withdrawal; this test concerns invoices.
    const isMixed = this.type === 'invoice' && parties.size > 1;
    const tone = isWhole || (this.type === 'bill' && allocated > 0) ? 'text-success' : 'text-warning';
    draw(
      this.part('totals'),
      html`Transaction: ${formatMoney(this.wantedCents)} | Allocated: <span class=${allocated > 0 ? tone : ''}>${formatMoney(allocated)}</span>
        | Unallocated: <span class=${left > 0 ? (this.type === 'bill' ? 'text-warning' : 'text-danger') : ''}>${formatMoney(Math.max(left, 0))}</span>`,
    );
    this.part('status').textContent = this.describe(allocated, isWhole, isMixed);
    // A deposit must be used up to the cent and for one customer: 499.99 of 500.00 keeps the
    // button disabled. For bills an amount above 0 is enough, so part of a withdrawal may stay
    // unallocated.
    this.part<HTMLButtonElement>('apply').disabled = allocated <= 0 || isMixed || (this.type === 'invoice' && !isWhole);
  }

  /**
   * Puts the reason that blocks Apply first: a deposit that is fully allocated but spread over two
   * customers reports the customers, not the full allocation.
   */
  private describe(allocated: number, isWhole: boolean, isMixed: boolean): string {
    if (this.type === 'bill') return allocated > 0 ? `${formatMoney(allocated)} allocated` : '';
    if (isMixed) return 'Cannot link across multiple customers';
    if (isWhole) return `${formatMoney(allocated)} fully allocated`;
    return allocated > 0 ? 'Deposit must be fully allocated' : '';
  }

  /** Links the line, and accepts it. When it isn't accepted, it stays linked and the dialog open. */
  async apply(): Promise<boolean> {
    // Ticked documents with an empty or zero amount are left out. The key follows the type, so an
    // invoice gives invoice_id, and the cents go back to a decimal number: 20000 is sent as 200.
    const allocations = this.ticked()
      .filter(({ cents }) => cents > 0)
      .map(({ suggestion, cents }) => ({ [`${this.type}_id`]: suggestion.id, amount: centsToNumber(cents) }));
    // Needed besides the disabled button, since saving can also be started from code, as the
    // published applyBillAllocations does.
    if (allocations.length === 0) {
      showNotice('No amounts allocated', 'error');
      return false;
    }
    const { id } = this.line!;
    // Linking comes before accepting. If it is refused, the error leaves apply and settleLine
    // isn't called.
    await request('POST', `/api/transaction-matching/link-${this.type}s`, { pending_transaction_id: id, allocations });
    const settled = await settleLine(id, 'accept');
    if (!settled) return false;
    // Uses what settleLine returned, so undoing is offered just for a line that was really
    // accepted.
    offerUndo(settled, words[this.type].done);
    return true;
  }
}

/**
 * Brings both answers into one shape, so the dialog needn't know which names the server uses. The
 * presence of invoice_id tells the kinds apart, and it also lets TypeScript narrow the type for
 * each branch.
 */
function readSuggestion(suggestion: InvoiceSuggestion | BillSuggestion): Suggestion {
  const { document_date: date, due_date: dueDate, balance_due: balance, confidence } = suggestion;
  const shared = { date, dueDate, balance, confidence };
  if ('invoice_id' in suggestion) {
    const { invoice_id: id, invoice_number: number, customer_id: partyId, customer_name: partyName } = suggestion;
    return { id, number, partyId, partyName, ...shared };
  }
  const { bill_id: id, bill_number: number, vendor_id: partyId, vendor_name: partyName } = suggestion;
  return { id, number, partyId, partyName, ...shared };
}

/**
 * Created once while the module loads, which mounts both dialogs. The functions below work on
 * these two instances.
 */
const dialogs = { invoice: new LinkingDialog('invoice'), bill: new LinkingDialog('bill') };

/** Money in pays invoices, money out pays bills. */
export async function openLinkPaymentModal(id: number | string): Promise<boolean> {
  // An unknown id compares NaN with 0, which is false, so the invoice dialog is asked and reports
  // that the line wasn't found. An amount of 0 goes there too.
  return dialogs[Number(findLine(id)?.source_amount) < 0 ? 'bill' : 'invoice'].open(id);
}

export const openInvoiceLinkingModal = (id: number | string): Promise<boolean> => dialogs.invoice.open(id);
export const openBillLinkingModal = (id: number | string): Promise<boolean> => dialogs.bill.open(id);

// The two load functions ignore their first argument, since the dialog already knows its line from
// the opening. They need an opened dialog.
publish({
  loadInvoiceSuggestionsForLinking: (_: number, customerId?: string) => dialogs.invoice.load(customerId),
  loadBillSuggestionsForLinking: (_: number, vendorId?: string) => dialogs.bill.load(vendorId),
  onInvoiceLinkCheckChange: (id: number, balance: number) => dialogs.invoice.tick(id, balance),
  onBillLinkCheckChange: (id: number, balance: number) => dialogs.bill.tick(id, balance),
  // Gives back units and not cents: 12550 allocated cents are returned as 125.5.
  calculateInvoiceLinkAllocTotal: () => centsToNumber(dialogs.invoice.allocatedCents()),
  calculateBillLinkAllocTotal: () => centsToNumber(dialogs.bill.allocatedCents()),
  updateInvoiceAllocTotals: () => dialogs.invoice.update(),
  updateBillAllocTotals: () => dialogs.bill.update(),
  applyBillAllocations: () => saveModal(words.bill.modal),
});

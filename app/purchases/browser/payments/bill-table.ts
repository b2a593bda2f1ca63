// The open bills of a vendor in the payment form: which of them are paid, how much with money and how much with credits. The
// payment's amount follows them.
import { formatCents } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { allocateCash, allocateCredits, type DueBill } from '../../common/bill-allocation.ts';
import type { ListedBill } from '../../common/bills.ts';
import { balanceCents } from '../bills/bill-status.ts';

/**
 * One row per bill shown. The object keeps the bill together with its three inputs, so amounts are
 * read from the page each time and not stored twice.
 */
interface BillRow {
  bill: ListedBill;
  /**
   * What is still owed on the bill, taken once when the table is filled. It is the ceiling for
   * money and credit together.
   */
  dueCents: number;
  check: HTMLInputElement;
  cash: HTMLInputElement;
  credit: HTMLInputElement;
}

export interface BillTableOptions {
  container: HTMLElement;
  /** What remains of the vendor's credits, in cents. */
  openCredits(): number;
  /** Runs when the bills get other amounts; the payment's amount follows unless it was what was spread. */
  onChange(): void;
}

/** The table; `BillTable` fills it. */
export function billTableTemplate(bodyId: string): Content {
  return html`<div class="table-wrap record-sheet"><table class="table">
    <thead><tr><th class="col-tick"><input type="checkbox" id="selectAllBills" aria-label="Pay all bills" data-unguarded></th>
      <th>Bill</th><th class="col-date roomy">Date</th><th class="col-date roomy">Due</th><th class="col-amount amount roomy">Total</th>
      <th class="col-amount amount">Owed</th><th class="col-amount amount bp-credit-col">Credit</th>
      <th class="col-amount amount">Payment</th></tr></thead>
    <tbody id=${bodyId}></tbody></table></div>`;
}

export class BillTable {
  private rows: BillRow[] = [];
  private readonly options: BillTableOptions;
  private readonly tickAll: HTMLInputElement;

  /**
   * The container has to be inside its table already, because the box in the header is looked up
   * from there. The listeners sit on the container and not on the rows, so they outlast a new
   * fill.
   */
  constructor(options: BillTableOptions) {
    this.options = options;
    const { container } = options;
    this.tickAll = container.closest('table')!.querySelector<HTMLInputElement>('thead input')!;
    this.tickAll.addEventListener('change', () => {
      for (const row of this.rows) this.tick(row, this.tickAll.checked);
      this.changed();
    });
    container.addEventListener('change', ({ target }) => this.follow(target as HTMLInputElement));
    // While somebody types, only the totals follow; the amount itself is cut to its limit on
    // change, when the field is left. Checkboxes are passed over here because their amounts are
    // not set until the change event reaches follow.
    container.addEventListener('input', ({ target }) => {
      if ((target as HTMLInputElement).type !== 'checkbox') options.onChange();
    });
  }

  /** The oldest due date comes first. Those with these ids are ticked. */
  fill(bills: readonly ListedBill[], tickedIds: readonly number[] = []): void {
    // The rows are drawn before their inputs are looked up by id. They keep the order of the list
    // that is given.
    const { container } = this.options;
    draw(container, bills.length > 0 ? bills.map(rowTemplate) : noBills);
    const part = (name: string, { id }: ListedBill) => container.querySelector<HTMLInputElement>(`#bill${name}_${id}`)!;
    this.rows = bills.map((bill) => ({
      bill,
      dueCents: balanceCents(bill),
      check: part('Check', bill),
      cash: part('Alloc', bill),
      credit: part('Credit', bill),
    }));
    // Rows that aren't asked for are set too: their fields are emptied and disabled.
    for (const row of this.rows) this.tick(row, tickedIds.includes(row.bill.id));
    this.changed();
  }

  cashCents(): number {
    return this.rows.reduce((sum, { cash }) => sum + centsOf(cash), 0);
  }

  creditCents(): number {
    return this.rows.reduce((sum, { credit }) => sum + centsOf(credit), 0);
  }

  /** What the server gets, without the bills that get nothing. */
  allocations(): { bill_id: number; cents: number }[] {
    // A bill that credit pays in full has no money on it and drops out here. Its credit is known
    // from dueBills instead.
    return this.rows
      .map(({ bill, cash }) => ({ bill_id: bill.id, cents: centsOf(cash) }))
      .filter(({ cents }) => cents > 0);
  }

  dueBills(): DueBill[] {
    return this.rows.map(dueBillOf);
  }

  /** Spreads a payment over the bills, the oldest first; 0 pays all of them. Answers what is left over and the whole. */
  allocate(paidCents: number): { paidCents: number; rest: number } {
    // Credits already entered lower what money has to cover. With 100.00 and 50.00 owed and a
    // credit of 20.00 on the first bill, the whole is 130.00, which is spread when paidCents is 0.
    const bills = this.dueBills();
    const wholeCents = bills.reduce((sum, { dueCents, creditCents }) => sum + dueCents - creditCents, 0);
    const spreadCents = paidCents > 0 ? paidCents : wholeCents;
    const { cash, rest } = allocateCash(bills, spreadCents);
    for (const row of this.rows) {
      const cents = cash.get(row.bill.id) ?? 0;
      // A bill that its credit pays stays in the payment.
      if (cents === 0 && centsOf(row.credit) === 0) this.tick(row, false);
      else {
        // The row is enabled and not ticked through tick, which would empty its credit and put the
        // full debt into the payment.
        this.enable(row, true);
        writeAmountField(row.cash, cents);
      }
    }
    this.changed();
    // The change just reported may have replaced the payment's amount with the sum on the bills.
    // The caller gets the amount that was spread so that it can put it back.
    return { paidCents: spreadCents, rest };
  }

  /** Spreads the vendor's credits over the ticked bills. False when none is ticked. */
  applyCredits(): boolean {
    // The credits are divided anew over the ticked bills, so what was entered before, credit or
    // part payment, is overwritten. That is why the full open sum is passed and not what is left
    // of it.
    const ticked = this.rows.filter(({ check }) => check.checked);
    const credits = allocateCredits(ticked.map(dueBillOf), this.options.openCredits());
    for (const row of ticked) {
      const cents = credits.get(row.bill.id) ?? 0;
      writeAmountField(row.credit, cents || null);
      // Money fills up what the credit leaves: 100.00 owed with 30.00 of credit gives 70.00.
      writeAmountField(row.cash, row.dueCents - cents);
    }
    this.changed();
    return ticked.length > 0;
  }

  clear(): void {
    for (const row of this.rows) this.tick(row, false);
    this.changed();
  }

  /**
   * Runs once an input has its final value. With 100.00 owed and 30.00 of credit, a payment of
   * 80.00 is cut to 70.00, while 50.00 stays as a part payment.
   */
  private follow(field: HTMLInputElement): void {
    const row = this.rows.find(({ check, cash, credit }) => [check, cash, credit].includes(field));
    if (!row) return;
    if (field === row.check) this.tick(row, field.checked);
    else if (field === row.credit) this.takeCredit(row);
    else if (centsOf(row.cash) > row.dueCents - centsOf(row.credit))
      writeAmountField(row.cash, row.dueCents - centsOf(row.credit));
    this.changed();
  }

  /** A credit takes the place of money, and no more of them than there is. */
  private takeCredit(row: BillRow): void {
    // The sum over the rows includes this one, so its own entry is taken out to see what the other
    // bills use.
    const elsewhere = this.creditCents() - centsOf(row.credit);
    // The smallest of three limits counts. With 80.00 of open credits, 50.00 of them on other
    // bills and 40.00 typed against a debt of 100.00, the bill gets 30.00 and the payment becomes
    // 70.00. The floor of 0 holds when the others already use more than there is.
    const cents = Math.max(Math.min(centsOf(row.credit), row.dueCents, this.options.openCredits() - elsewhere), 0);
    writeAmountField(row.credit, cents || null);
    writeAmountField(row.cash, row.dueCents - cents);
  }

  /**
   * Ticking proposes the full debt in money and drops a credit entered before; unticking empties
   * both fields.
   */
  private tick(row: BillRow, isTicked: boolean): void {
    this.enable(row, isTicked);
    writeAmountField(row.cash, isTicked ? row.dueCents : null);
    writeAmountField(row.credit, null);
  }

  /**
   * Disabling does more than lock the fields: centsOf counts a disabled field as 0, so this
   * decides whether a bill takes part in the sums.
   */
  private enable({ check, cash, credit }: BillRow, isTicked: boolean): void {
    check.checked = isTicked;
    cash.disabled = !isTicked;
    credit.disabled = !isTicked;
    check.closest('tr')!.classList.toggle('selected', isTicked);
  }

  private changed(): void {
    // With three bills, none ticked leaves the header box empty, two make it indeterminate and
    // three tick it. An empty table leaves it unticked. Setting it from here fires no change
    // event, so the rows aren't ticked in turn.
    const ticked = this.rows.filter(({ check }) => check.checked).length;
    this.tickAll.checked = ticked > 0 && ticked === this.rows.length;
    this.tickAll.indeterminate = ticked > 0 && ticked < this.rows.length;
    this.options.onChange();
  }
}

/**
 * The debt is passed on whole, with the credit beside it and not yet subtracted.
 */
const dueBillOf = ({ bill, dueCents, credit }: BillRow): DueBill => {
  return { id: bill.id, dueCents, creditCents: centsOf(credit) };
};

/** Nothing is paid on a bill that isn't ticked. */
function centsOf(field: HTMLInputElement): number {
  // An empty, unreadable or negative amount counts as 0, so the sums can't fall below zero.
  return field.disabled ? 0 : Math.max(readAmountField(field) ?? 0, 0);
}

const noBills = html`<tr><td colspan="8" class="text-muted">Nothing is owed to this vendor.</td></tr>`;

/**
 * The ids made here are the ones that fill looks up: billCheck_, billCredit_ and billAlloc_, each
 * followed by the bill's id.
 */
function rowTemplate(bill: ListedBill): Content {
  const { id, bill_number: number, due_date: dueDate, currency } = bill;
  const money = (cents: number) => formatCents(cents, currency === 'USD' ? null : currency).replace(/^\$/, '');
  const amount = (name: string, label: string) =>
    html`<input class="form-input amount amount-field" id="bill${name}_${id}" inputmode="decimal" autocomplete="off"
      aria-label="${label} for bill ${number}" disabled>`;
  // A due date is marked when it lies before today, so a bill due today is not. The total is
  // rounded after the multiplication because 19.99 times 100 comes out slightly below 1999.
  return html`<tr><td class="col-tick"><input type="checkbox" id="billCheck_${id}" aria-label="Pay bill ${number}"></td>
    <td class="clip"><label for="billCheck_${id}">${number}</label></td>
    <td class="date roomy">${formatDateDisplay(bill.bill_date)}</td>
    <td class="date roomy ${dueDate && dueDate < todayLocal() ? 'text-danger' : ''}">${dueDate ? formatDateDisplay(dueDate) : '–'}</td>
    <td class="amount roomy">${money(Math.round(Number(bill.total_amount) * 100))}</td>
    <td class="amount leads">${money(balanceCents(bill))}</td>
    <td class="bp-credit-col">${amount('Credit', 'Credit')}</td><td>${amount('Alloc', 'Payment')}</td></tr>`;
}

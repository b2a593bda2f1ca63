// The lines of a recurring invoice or bill: a text, an account and an amount. Whatever else a memorized line says stays with it.
import { lineTypeOf } from '../../../documents/common/line-types.ts';
import { templateLineItems } from '../../../documents/common/template-totals.ts';
import { html } from '../../../frame/browser/draw.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import type { Account } from '../../../frame/browser/lists.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import {
  centsToDecimal,
  centsToNumber,
  parseAmount,
  priceLine,
  shareCents,
  toCents,
} from '../../../frame/common/money.ts';
import { isExpense } from '../../../purchases/browser/expense-choice.ts';
import type { TemplateData, TemplateLine } from '../../common/templates.ts';

/**
 * Shows the lines of a template as editable rows and writes them back without losing what the rows
 * don't show. fillFrom puts each stored line into its row as `memorized`, and readLine later lays
 * the typed text, account and amount over it. writeInto gathers the rows into new content and
 * drops the stored sums once an amount differs. Lines that aren't items show no amount and keep
 * their own figures. Amounts are compared in whole cents, so 12.5 and "12.50" count as the same.
 */
interface RecurringLine {
  id?: number;
  description?: string | null;
  account_id?: number | null;
  account_name?: string;
  amount?: string;
  /** The line as the template keeps it. */
  memorized?: TemplateLine;
}

/**
 * The ids of the table and of its total are looked up again in the constructor below, so they must
 * stay alike.
 */
export const recurringSheet = lineSheet(
  'recurringLineItems',
  html`<th>Description</th><th>Account</th><th class="col-amount amount">Amount</th>`,
  html`<tr><td></td><td colspan="2">Total</td><td class="amount" id="recurringTotal" role="status"></td><td></td></tr>`,
);

const isItem = (line: TemplateLine | undefined) => lineTypeOf(line?.line_type) === 'item';

export class RecurringLines extends LineTable<RecurringLine> {
  /** What accounts are offered depends on the kind of document. */
  constructor(isBill: () => boolean) {
    // Asks isBill at each call, so a changed type counts at once. For invoices an account without
    // is_active passes as active, and its type must end in "income" in any case: "Other Income"
    // fits, "Income Tax" doesn't.
    const isUsual = (account: Account) =>
      isBill() ? isExpense(account) : account.is_active !== false && /income$/i.test(account.account_type);
    super({
      container: document.getElementById('recurringLineItems')!,
      cells:
        () => html`<td><input class="form-input" name="description" placeholder="Description" aria-label="Description"></td>
        <td><select name="account_id" aria-label="Account"><option value="">Usual account</option></select></td>
        <td><input class="form-input amount amount-field" name="amount" inputmode="decimal" placeholder="0.00"
          autocomplete="off" aria-label="Amount"></td>`,
      wire: (line, record) => wire(line, record, isUsual),
      // Uses `this`, which exists only after super has returned, so the table must not call it
      // while it is being constructed.
      onChange: () => {
        document.getElementById('recurringTotal')!.textContent = `$${centsToDecimal(this.sumCents())}`;
      },
    });
  }

  /**
   * The ids are places in the list, counted from 1, and not keys of stored records. An item whose
   * amount can't be read shows 0.00, while a line of another type shows an empty amount.
   */
  fillFrom(data: TemplateData): void {
    this.fill(
      templateLineItems(data).map((memorized, index) => ({
        id: index + 1,
        description: memorized.description as string,
        account_id: memorized.account_id as number,
        account_name: (memorized.account_name as string) ?? 'Account as stored',
        amount: isItem(memorized) ? centsToDecimal(toCents(memorized.amount) ?? 0) : '',
        memorized,
      })),
    );
  }

  fieldsOf(line: Element) {
    return {
      description: this.fieldIn(line, 'description'),
      account: this.fieldIn(line, 'account_id') as unknown as HTMLSelectElement,
      amount: this.fieldIn(line, 'amount'),
    };
  }

  /** The first line of which the books wouldn't know where it goes. */
  findWithoutAccount(): Line | undefined {
    // A heading or subtotal without an account is passed over; the account is asked of items
    // alone.
    return this.filledLines().find(
      (line) => isItem(this.storedLine(line)?.memorized) && !this.fieldsOf(line).account.value,
    );
  }

  /** The template's content with these lines. Sums that they no longer come to are left out: they are worked out again. */
  writeInto(data: TemplateData): TemplateData {
    const lines = this.filledLines().map((line) => this.readLine(line));
    // Writes back under the name the lines were found by; an empty `items` counts as absent, and
    // the lines go to `line_items`.
    const name = Array.isArray(data.items) && data.items.length > 0 ? 'items' : 'line_items';
    const amounts = (each: readonly TemplateLine[]) => each.map(({ amount }) => toCents(amount)).join();
    // Compares line by line and not by the sum: 10.00 and 5.00 give "1000,500", so swapping the
    // two lines already counts as a change.
    const isSame = amounts(templateLineItems(data)) === amounts(lines);
    // The undefined values must come after `data` in the spread to cover the old sums; turned into
    // JSON, such keys disappear.
    const sums = isSame ? {} : { subtotal: undefined, tax_amount: undefined, total_amount: undefined };
    return { ...data, ...sums, [name]: lines };
  }

  private readLine(line: Element): TemplateLine {
    const { memorized } = this.storedLine(line) ?? {};
    const { description, account, amount } = this.fieldsOf(line);
    // The memorized line comes first, so its other properties survive. "Usual account" has an
    // empty value, which becomes 0 and then null.
    const texts = { ...memorized, description: description.value.trim(), account_id: Number(account.value) || null };
    if (!isItem(memorized)) return texts;
    const cents = parseAmount(amount.value) ?? 0;
    // An unchanged amount leaves quantity and price as they were. A line without a memorized one
    // is priced anew.
    return memorized && toCents(memorized.amount) === cents ? texts : { ...texts, ...priceOf(memorized, cents) };
  }
}

/** The quantity stays where the new amount can be parted by it: stock counts it. */
function priceOf(memorized: TemplateLine | undefined, cents: number): TemplateLine {
  const amount = centsToNumber(cents);
  // A missing, unreadable or zero quantity counts as 1. A negative one stays, but gets the price 0
  // below, so it is kept only for an amount of 0.
  const quantity = Number(memorized?.quantity) || 1;
  const price = quantity > 0 ? centsToNumber(shareCents(cents, 1, quantity)) : 0;
  // Keeps the quantity only if the rounded price leads back to the exact amount. 120.00 over 4 is
  // 30.00 each and fits; 10.00 over 3 is 3.33 each, which makes 9.99, so it becomes 1 at 10.00.
  return priceLine(quantity, price) === cents
    ? { quantity, unit_price: price, amount }
    : { quantity: 1, unit_price: amount, amount };
}

function wire(line: Line, record: RecurringLine | undefined, isUsual: (account: Account) => boolean): void {
  const account = line.querySelector('select')!;
  const { account_id: id, memorized } = record ?? {};
  // The account already stored is offered even if it isn't a usual one; otherwise an edited line
  // could not show its own account.
  accountPicker(account, { placeholder: 'Usual account', where: (each) => isUsual(each) || each.id === id });
  if (isItem(memorized)) return;
  // Headings, subtotals and percentages belong to the form of the document.
  line.querySelector<HTMLInputElement>('[name="amount"]')!.disabled = true;
}

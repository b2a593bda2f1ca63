// The lines of a journal entry on screen: one table, whichever form it stands in. Each form gives its lines classes of
// its own, by which other screens and the assistant fill them, so only what stands in the fields counts.
import { addStyles, type Content, draw, drawInto, html, nothing } from '../../../frame/browser/draw.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { centsToDecimal, parseAmount, toCents } from '../../../frame/common/money.ts';
import styles from './journal-line-table.css' with { type: 'text' };
import type { StoredEntry, StoredLine } from './journal-lines.ts';

addStyles(styles);

/** The classes of a line and of its fields. */
export interface LineClasses {
  line: string;
  account: string;
  debit: string;
  credit: string;
  memo: string;
  /** Only where each line names a customer or vendor. */
  name?: string;
}

interface LineTableOptions {
  container: HTMLElement;
  classes: LineClasses;
  /** What the ids of the lines and of their account selects begin with. */
  lineId: string;
  accountId: string;
  /** A further class of both amount fields. */
  amountClass?: string;
  /** Called whenever an amount may have changed. */
  onAmounts(totals: Totals): void;
}

export interface Totals {
  debitCents: number;
  creditCents: number;
}

export interface LineFields {
  account: HTMLSelectElement;
  debit: HTMLInputElement;
  credit: HTMLInputElement;
  memo: HTMLInputElement;
  name: HTMLInputElement | null;
}

/** What a line begins with. */
export interface LineContent {
  accountId?: number | string | null;
  /** For an account that is not offered any more. */
  accountName?: string;
  debit?: number | string | null;
  credit?: number | string | null;
  memo?: string | null;
  name?: string | null;
}

/** The table around the lines. The cells of `foot` stand below the account, the debits and the credits. */
export function lineSheet(containerId: string, foot: [Content, Content, Content], hasNames = false): Content {
  return html`<div class="table-wrap journal-sheet"><table class="table">
    <thead><tr><th></th><th>Account</th><th class="amount">Debit</th><th class="amount">Credit</th><th>Memo</th>
      ${hasNames ? html`<th>Name</th>` : nothing}<th></th></tr></thead>
    <tbody id=${containerId}></tbody>
    <tfoot><tr><td colspan="2">${foot[0]}</td><td class="amount">${foot[1]}</td><td class="amount">${foot[2]}</td>
      <td colspan=${hasNames ? 3 : 2}></td></tr></tfoot>
  </table></div>`;
}

/** Shows an amount whose thousands are set apart by space alone: whoever copies or reads it gets a plain number. */
export function showTotal(elementId: string, cents: number, sign = ''): void {
  const groups = centsToDecimal(cents).split(/(?=(?:\d{3})+\.)/);
  draw(document.getElementById(elementId)!, [
    sign,
    ...groups.map((digits) => html`<span class="digits">${digits}</span>`),
  ]);
}

/** The value by which a line's account field asks for a new account. */
export const addAccountCommand = '__addAccount';

/** The clipboard sign is missing from many fonts. */
const copyIcon = html`<svg width="12" height="12" viewBox="0 0 12 12" fill="none" stroke="currentcolor" aria-hidden="true"
  ><rect x="3.5" y="3.5" width="7" height="8" rx="1"></rect><path d="M8.5 1.5h-6a1 1 0 0 0-1 1v6"></path></svg>`;

export class JournalLineTable {
  /** The number of the line added last. Whoever empties the container begins again with 0. */
  count = 0;
  readonly container: HTMLElement;
  private readonly options: LineTableOptions;
  private readonly stored = new WeakMap<Element, StoredLine>();

  constructor(options: LineTableOptions) {
    this.options = options;
    this.container = options.container;
  }

  /** Appends a line. Whoever adds lines calls `amountsChanged` once they all stand. */
  append(content: LineContent = {}): HTMLElement {
    this.count += 1;
    const line = drawInto(this.container, this.template(this.count));
    const { account, debit, credit, memo, name } = this.fieldsOf(line);
    accountPicker(account);
    if (content.accountId) chooseAccount(account, Number(content.accountId), content.accountName);
    debit.value = amountText(content.debit);
    credit.value = amountText(content.credit);
    memo.value = content.memo ?? '';
    if (name) name.value = content.name ?? '';
    return line;
  }

  /** Appends a line of the entry that is edited. What its fields don't show stays with it. */
  appendStored(stored: StoredLine, entry: StoredEntry): HTMLElement {
    const { account_id: accountId, account_name: accountName, entity_name: name } = stored;
    const line = this.append({ ...stored, accountId, accountName, name });
    this.stored.set(line, {
      ...stored,
      // A line follows the class and the location of its entry, unless it has its own.
      class_id: stored.class_id === entry.class_id ? null : stored.class_id,
      location_id: stored.location_id === entry.location_id ? null : stored.location_id,
    });
    return line;
  }

  /** The line as it was stored, when the entry is being edited. */
  storedLine(line: Element): StoredLine | undefined {
    return this.stored.get(line);
  }

  clear(): void {
    this.container.replaceChildren();
    this.count = 0;
  }

  /** There is always a line to write in. */
  remove(line: Element): void {
    const next = line.nextElementSibling ?? line.previousElementSibling ?? this.append();
    line.remove();
    this.amountsChanged();
    this.fieldsOf(next).account.focus();
  }

  lines(): HTMLElement[] {
    return [...this.container.querySelectorAll<HTMLElement>(`.${this.options.classes.line}`)];
  }

  lineOf(element: Element): HTMLElement | null {
    return element.closest<HTMLElement>(`.${this.options.classes.line}`);
  }

  fieldsOf(line: Element): LineFields {
    const { classes } = this.options;
    const field = (name: string) => line.querySelector<HTMLInputElement>(`.${name}`)!;
    return {
      account: line.querySelector<HTMLSelectElement>(`.${classes.account}`)!,
      debit: field(classes.debit),
      credit: field(classes.credit),
      memo: field(classes.memo),
      name: classes.name ? field(classes.name) : null,
    };
  }

  /** The sums of both sides in cents. What can't be read counts as 0; it stops the save. */
  totals(except?: Element): Totals {
    const totals = { debitCents: 0, creditCents: 0 };
    for (const line of this.lines()) {
      if (line === except) continue;
      const { debit, credit } = this.fieldsOf(line);
      totals.debitCents += parseAmount(debit.value) ?? 0;
      totals.creditCents += parseAmount(credit.value) ?? 0;
    }
    return totals;
  }

  amountsChanged(): void {
    this.options.onAmounts(this.totals());
  }

  private template(number: number) {
    const { classes, lineId, accountId, amountClass = '' } = this.options;
    const amount = (label: string, name: string) =>
      html`<td><input class="form-input amount ${amountClass} ${name}" inputmode="decimal" placeholder="0.00" autocomplete="off"
        aria-label=${label}></td>`;
    return html`<tr class=${classes.line} id="${lineId}${number}">
      <td class="line-number"></td>
      <td class="line-account"><div>
        <select class=${classes.account} id="${accountId}${number}" data-entry=${number} aria-label="Account"
          ><option value="">Select Account...</option><option value=${addAccountCommand}>+ Add account…</option></select>
        <button type="button" class="line-button" data-line-action="addAccount" tabindex="-1" title="Add a new account"
          aria-label="Add a new account">+</button>
        <button type="button" class="line-button" data-line-action="copyAccount" tabindex="-1"
          title="Copy this account to all empty lines" aria-label="Copy this account to all empty lines"
          >${copyIcon}</button>
      </div></td>
      ${amount('Debit', classes.debit)}${amount('Credit', classes.credit)}
      <td><input class="form-input ${classes.memo}" placeholder="Line memo..." aria-label="Line memo"></td>
      ${
        classes.name
          ? html`<td><input class="form-input ${classes.name}" placeholder="Name..." aria-label="Name"></td>`
          : nothing
      }
      <td><button type="button" class="line-button" data-line-action="remove" tabindex="-1" title="Remove line"
        aria-label="Remove line">×</button></td>
    </tr>`;
  }
}

function chooseAccount(select: HTMLSelectElement, id: number, name: string | undefined): void {
  // An inactive account is not in the list, but the line keeps it.
  if (name && !accountList.current().some((account) => account.id === id)) select.add(new Option(name, String(id)));
  select.value = String(id);
}

function amountText(amount: number | string | null | undefined): string {
  const cents = toCents(amount);
  return cents ? centsToDecimal(cents) : '';
}

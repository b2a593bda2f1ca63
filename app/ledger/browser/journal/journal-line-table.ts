// The lines of a journal entry on screen: one table, whichever form it stands in. Each form gives its lines classes of
// its own, by which other screens and the assistant fill them, so only what stands in the fields counts.
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { writeParty } from '../../../frame/browser/inputs/party-field.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { accountPicker, chooseStored } from '../../../frame/browser/picker.ts';
import { centsToDecimal, parseAmount, toCents } from '../../../frame/common/money.ts';
import { offerNewAccount } from '../accounts/missing-account.ts';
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

interface JournalTableOptions {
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

/** What a line begins with: one that is stored, or a part of it. */
export type LineContent = Partial<Omit<StoredLine, 'debit' | 'credit'>> & {
  debit?: number | string;
  credit?: number | string;
};

/** The table around the lines. The cells of `foot` stand below the account, the debits and the credits. */
export function journalSheet(containerId: string, foot: [Content, Content, Content], hasNames = false): Content {
  return lineSheet(
    containerId,
    html`<th class="col-journal-account">Account</th><th class="col-amount amount">Debit</th>
      <th class="col-amount amount">Credit</th><th>Memo</th>${hasNames ? html`<th>Name</th>` : nothing}`,
    html`<tr><td colspan="2">${foot[0]}</td><td class="amount">${foot[1]}</td><td class="amount">${foot[2]}</td>
      <td colspan=${hasNames ? 3 : 2}></td></tr>`,
    html`<span><kbd>Alt</kbd><kbd>C</kbd> Account to all empty lines</span>`,
  );
}

/** Shows an amount whose thousands are set apart by space alone: whoever copies or reads it gets a plain number. */
export function showTotal(elementId: string, cents: number, sign = ''): void {
  const groups = centsToDecimal(cents).split(/(?=(?:\d{3})+\.)/);
  draw(document.getElementById(elementId)!, [
    sign,
    ...groups.map((digits) => html`<span class="digits">${digits}</span>`),
  ]);
}

export class JournalLineTable extends LineTable<LineContent> {
  private readonly names: Pick<JournalTableOptions, 'classes' | 'lineId' | 'accountId'>;

  constructor(options: JournalTableOptions) {
    const { container, classes } = options;
    super({
      container,
      lineClass: classes.line,
      cells: () => cellsTemplate(options),
      wire: (line, content) => this.write(line, content),
      onChange: () => options.onAmounts(this.totals()),
    });
    this.names = options;
  }

  /** Begins with the lines of a stored entry. What their fields don't show stays with them. */
  fillStored({ entries, class_id, location_id }: StoredEntry): void {
    this.fill(
      entries.map((line) => ({
        ...line,
        // A line follows the class and the location of its entry, unless it has its own.
        class_id: line.class_id === class_id ? null : line.class_id,
        location_id: line.location_id === location_id ? null : line.location_id,
      })),
    );
  }

  /** Begins with two empty lines. */
  begin(): void {
    this.clear();
    this.append();
    this.append();
  }

  /** The line as it was stored, when the entry is being edited. */
  override storedLine(line: Element): StoredLine | undefined {
    return super.storedLine(line) as StoredLine | undefined;
  }

  fieldsOf(line: Element): LineFields {
    const { classes } = this.names;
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

  private write(line: Line, content: LineContent = {}): void {
    const { account, debit, credit, memo, name } = this.fieldsOf(line);
    line.id = `${this.names.lineId}${this.count}`;
    account.id = `${this.names.accountId}${this.count}`;
    account.dataset.entry = String(this.count);
    accountPicker(account);
    offerNewAccount(account, { goOn: () => debit.focus() });
    if (content.account_id) chooseStored(account, content.account_id, content.account_name);
    debit.value = amountText(content.debit);
    credit.value = amountText(content.credit);
    memo.value = content.memo ?? '';
    if (name) writeParty(name, content.entity_name ?? null, content.entity_type, content.entity_id);
  }
}

function cellsTemplate({ classes, amountClass = '' }: JournalTableOptions): Content {
  const amount = (label: string, name: string) =>
    html`<td><input class="form-input amount ${amountClass} ${name}" inputmode="decimal" placeholder="0.00" autocomplete="off"
      aria-label=${label}></td>`;
  return html`<td class="line-account"><div>
      <select class=${classes.account} aria-label="Account"
        ><option value="">Select Account...</option></select>
      <button type="button" class="line-button" data-line-action="addAccount" tabindex="-1" title="Add a new account"
        aria-label="Add a new account">${icon('add')}</button>
      <button type="button" class="line-button" data-line-action="copyAccount" tabindex="-1"
        title="Copy this account to all empty lines" aria-label="Copy this account to all empty lines"
        >${icon('copy')}</button>
    </div></td>
    ${amount('Debit', classes.debit)}${amount('Credit', classes.credit)}
    <td><input class="form-input ${classes.memo}" placeholder="Line memo..." aria-label="Line memo"></td>
    ${
      classes.name
        ? html`<td><input class="form-input ${classes.name}" placeholder="Name..." aria-label="Name"></td>`
        : nothing
    }`;
}

function amountText(amount: number | string | null | undefined): string {
  const cents = toCents(amount);
  return cents ? centsToDecimal(cents) : '';
}

// The lines of a journal entry within a template: accounts with a debit or a credit. What each says is the entry's description.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { withdrawSuggestions } from '../../../frame/browser/inputs/suggested-amount.ts';
import type { Line } from '../../../frame/browser/line-table.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { centsToDecimal, centsToNumber, parseAmount, sumCents } from '../../../frame/common/money.ts';
import { watchLineEntry } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { JournalLineTable, journalSheet } from '../../../ledger/browser/journal/journal-line-table.ts';
import type { TemplateData } from '../../common/templates.ts';

/** The sheet in which `new EntryLines(prefix)` writes: its ids begin with the prefix. */
export const entrySheet = (prefix: string): Content =>
  journalSheet(`${prefix}EntriesContainer`, [html`<span id="${prefix}BalanceCheck" role="status"></span>`, '', '']);

/**
 * A journal sheet whose element ids and class names all derive from one prefix, so several can
 * stand on a page if their prefixes differ. The sheet from entrySheet with the same prefix must be
 * in the document before this is constructed, because the container is looked up right away. Each
 * change of amounts updates the balance text, and readEntry turns the lines into template data.
 */
export class EntryLines extends JournalLineTable {
  constructor(prefix: string) {
    super({
      container: document.getElementById(`${prefix}EntriesContainer`)!,
      classes: {
        line: `${prefix}-line`,
        account: `${prefix}-account`,
        debit: `${prefix}-debit`,
        credit: `${prefix}-credit`,
        memo: `${prefix}-memo`,
      },
      lineId: `${prefix}Line_`,
      accountId: `${prefix}Account_`,
      // Uses only the prefix and not `this`, which is not available until the super constructor
      // has returned.
      onAmounts: ({ debitCents, creditCents }) => {
        document.getElementById(`${prefix}BalanceCheck`)!.textContent = balanceText(debitCents, creditCents);
      },
    });
    watchLineEntry(this);
  }

  /** A line is a debit or a credit. */
  keepOneSide(input: HTMLInputElement, side: 'debit' | 'credit'): void {
    const fields = this.fieldsOf(this.lineOf(input)!);
    // Only an amount above zero clears the other side; an empty, zero or unreadable one leaves it
    // alone. Setting a value by script fires no input event, so changed is called by hand.
    if ((parseAmount(input.value) ?? 0) > 0) fields[side === 'debit' ? 'credit' : 'debit'].value = '';
    this.changed();
  }

  /** The entry as a template keeps it; null after the user was told what is wrong with it. */
  readEntry(description: string): TemplateData | null {
    const hasNoAccount = (line: Line) => this.fieldsOf(line).account.value === '';
    // Suggestions are withdrawn only from lines without an account; lines with one keep theirs.
    const unused = this.lines().filter((line) => hasNoAccount(line) && withdrawSuggestions(line));
    if (unused.length > 0) this.changed();
    const entries = this.lines().flatMap((line) => {
      const { account, debit, credit, memo } = this.fieldsOf(line);
      // Empty, unreadable and negative amounts all count as 0 cents.
      const [debitCents, creditCents] = [debit, credit].map(({ value }) => Math.max(parseAmount(value) ?? 0, 0));
      // Lines without an account or without an amount are left out, and do not count towards the
      // two that are required.
      if (!Number(account.value) || (!debitCents && !creditCents)) return [];
      const sides = { debit: centsToNumber(debitCents!), credit: centsToNumber(creditCents!) };
      const { entity_type, entity_id, entity_name, class_id, location_id } = this.storedLine(line) ?? {};
      const kept = { entity_type, entity_id, entity_name, class_id, location_id };
      return [{ account_id: Number(account.value), ...sides, memo: memo.value.trim() || description, ...kept }];
    });
    // The totals cover only the lines that were kept, and are compared in whole cents to avoid
    // rounding differences.
    const [debitCents, creditCents] = [
      sumCents(entries.map((line) => line.debit)),
      sumCents(entries.map((line) => line.credit)),
    ];
    // An amount without an account was dropped above and would vanish unnoticed, so the sheet
    // itself is searched for one. Negative amounts are found here too.
    const homeless = this.lines().some((line) => {
      const { debit, credit } = this.fieldsOf(line);
      return hasNoAccount(line) && (parseAmount(debit.value) || parseAmount(credit.value));
    });
    // Only the first problem is reported. With 10000 cents of debits against 9950 of credits on
    // two complete lines, the first two checks pass and the last gives the message; equal sums
    // give false, which means no problem.
    const problem =
      entries.length < 2
        ? 'Journal entry requires at least 2 lines'
        : homeless
          ? 'Choose an account for each amount'
          : debitCents !== creditCents &&
            `Debits ($${centsToDecimal(debitCents)}) must equal credits ($${centsToDecimal(creditCents)})`;
    if (problem) showNotice(problem, 'error');
    return problem ? null : { description, entries, total_amount: centsToNumber(debitCents) };
  }
}

function balanceText(debitCents: number, creditCents: number): string {
  if (debitCents === 0 && creditCents === 0) return '';
  // Both sums are in cents: 10000 against 7500 leaves a difference of 2500, shown without a sign
  // whichever side is larger.
  const [debits, credits, difference] = [debitCents, creditCents, Math.abs(debitCents - creditCents)].map(
    centsToDecimal,
  );
  if (debitCents === creditCents) return `Balanced: $${debits}`;
  return `Debits: $${debits} | Credits: $${credits} | Difference: $${difference}`;
}

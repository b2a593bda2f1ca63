// Reads the lines of a journal entry for the save. Whatever would get lost stops it and is named.
import { checkAmounts } from '../../../frame/browser/inputs/amount-field.ts';
import { readParty } from '../../../frame/browser/inputs/party-field.ts';
import { withdrawSuggestions } from '../../../frame/browser/inputs/suggested-amount.ts';
import type { Line } from '../../../frame/browser/line-table.ts';
import { showMessage } from '../../../frame/browser/screens.ts';
import { centsToDecimal, centsToNumber, parseAmount, toCents } from '../../../frame/common/money.ts';
import { unbalancedSentence, validateTransactionBalance } from '../../common/journal-balance.ts';
import type { JournalLineTable, LineFields } from './journal-line-table.ts';
import type { EntryLine, StoredLine } from './journal-lines.ts';
import { requiredPartyType } from './line-names.ts';

/** The lines as the server takes them; null after the user was told what is wrong with them. */
export function readLines(table: JournalLineTable, messageId: string): EntryLine[] | null {
  showMessage(messageId, '');
  const isWithdrawn = (line: Line) => table.fieldsOf(line).account.value === '' && withdrawSuggestions(line);
  const unused = table.lines().filter(isWithdrawn);
  if (unused.length > 0) table.changed();
  if (!checkAmounts(table.container, 'input.amount')) return null;
  const entries: EntryLine[] = [];
  for (const [index, line] of table.lines().entries()) {
    const fields = table.fieldsOf(line);
    const stored = table.storedLine(line);
    const problem = findProblem(fields, stored);
    if (problem) {
      complainAboutLine(messageId, `Line ${index + 1} ${problem.sentence}`, problem.field);
      return null;
    }
    if (hasAmount(fields) || (hasNoAmount(stored) && fields.account.value !== ''))
      entries.push(readLine(fields, stored));
  }
  const sentence = findImbalance(table, entries);
  if (sentence) showMessage(messageId, sentence, 'error');
  return sentence ? null : entries;
}

/**
 * Says in the form's place for messages what is wrong at a field, until something is changed. Answers false, so that a
 * `save` can return it.
 */
export function complainAboutLine(messageId: string, sentence: string, field: HTMLElement): false {
  showMessage(messageId, sentence, 'error');
  field.focus();
  field.closest('form')?.addEventListener('input', () => showMessage(messageId, ''), { once: true });
  return false;
}

/** A field of one line shows a text without its line breaks; they stay as long as nobody changes the text. */
export function editedText(field: HTMLInputElement, stored: string | null | undefined): string | null {
  const isUnchanged = field.value === (stored ?? '').replace(/[\r\n]/g, '');
  return (isUnchanged ? stored : field.value.trim()) || null;
}

function findProblem(
  fields: LineFields,
  stored: StoredLine | undefined,
): { sentence: string; field: HTMLElement } | null {
  const { account, debit, credit, memo, name } = fields;
  const [debitCents, creditCents] = [centsOf(debit), centsOf(credit)];
  if (debitCents < 0 || creditCents < 0)
    return {
      sentence: 'has an amount below 0. Enter it on the other side, without the minus.',
      field: debitCents < 0 ? debit : credit,
    };
  if (debitCents > 0 && creditCents > 0)
    return { sentence: 'has both a debit and a credit. Use a line for each.', field: credit };
  if (hasAmount(fields) && account.value === '')
    return { sentence: 'has an amount but no account. Choose an account for it.', field: account };
  const hasText = memo.value.trim() !== '' || (name?.value.trim() ?? '') !== '';
  if (!hasAmount(fields) && !hasNoAmount(stored) && hasText)
    return { sentence: 'has a text but no amount. Enter an amount, or clear the line.', field: debit };
  return null;
}

function readLine({ account, debit, credit, memo, name }: LineFields, stored: StoredLine | undefined): EntryLine {
  return {
    id: stored?.id,
    accountId: Number(account.value),
    debitAmount: centsToNumber(centsOf(debit)),
    creditAmount: centsToNumber(centsOf(credit)),
    description: editedText(memo, stored?.memo) ?? '',
    ...(name
      ? readName(name, stored)
      : { entityName: stored?.entity_name, entityType: stored?.entity_type, entityId: stored?.entity_id }),
    classId: stored?.class_id,
    locationId: stored?.location_id,
  };
}

/** A name need not be on file. */
function readName(name: HTMLInputElement, stored: StoredLine | undefined) {
  const party = readParty(name, requiredPartyType(name) ?? undefined);
  return {
    entityName: editedText(name, stored?.entity_name),
    entityType: party?.type ?? null,
    entityId: party?.id ?? null,
  };
}

function findImbalance(table: JournalLineTable, entries: readonly EntryLine[]): string | null {
  const { debitCents, creditCents } = table.totals();
  if (debitCents !== creditCents) return unbalancedSentence(centsToDecimal(debitCents), centsToDecimal(creditCents));
  const check = validateTransactionBalance(entries.map((entry) => ({ ...entry })));
  return check.valid ? null : check.error;
}

function hasAmount({ debit, credit }: LineFields): boolean {
  return centsOf(debit) !== 0 || centsOf(credit) !== 0;
}

/** Imported entries may hold lines that are only text. */
function hasNoAmount(stored: StoredLine | undefined): boolean {
  return stored !== undefined && !toCents(stored.debit) && !toCents(stored.credit);
}

function centsOf(field: HTMLInputElement): number {
  return parseAmount(field.value) ?? 0;
}

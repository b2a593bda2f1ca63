// Finding a line by an amount or a text of the statement.
import { field } from '../../frame/browser/form.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { countOf } from '../../frame/common/words.ts';
import type { OpenLine } from '../common/sessions.ts';
import { marked, redrawLines, revealLine, shownLines } from './line-columns.ts';
import { centsOf } from './session-lines.ts';

let query = '';
/** What an earlier Enter has confirmed: the next one goes on to the next match. */
let confirmedQuery: string | null = null;
let hits: OpenLine[] = [];

/** Marks the lines that match, and puts the cursor on the first one. */
export function runFind(text: string, mayMove = true): void {
  query = text;
  const words = text.trim().toLowerCase();
  hits = words === '' ? [] : findLines(words);
  marked.foundIds = new Set(hits.map(({ id }) => id));
  const count = document.getElementById('reconFindCount')!;
  count.textContent = words === '' ? '' : hits.length === 0 ? 'no match' : countOf(hits.length, 'match');
  count.classList.toggle('recon-find-none', words !== '' && hits.length === 0);
  if (mayMove && hits[0]) moveCursorTo(hits[0]);
  else redrawLines();
}

/** The lines have changed, or their order. */
export function findAgain(): void {
  if (query.trim() !== '') runFind(query, false);
}

export function moveCursorTo(line: OpenLine): void {
  marked.cursorId = line.id;
  redrawLines();
  revealLine(line);
}

/** Enter leads from match to match, and Escape ends the search. Neither reaches the keys of the workspace. */
export function followFindKeys(event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== 'Escape') return;
  event.preventDefault();
  event.stopPropagation();
  const box = field('reconFind');
  if (event.key === 'Escape') {
    box.value = '';
    runFind('');
    box.blur();
    return;
  }
  if (hits.length === 0) return;
  const position = hits.findIndex(({ id }) => id === marked.cursorId);
  if (position < 0) moveCursorTo(hits[0]!);
  else if (confirmedQuery === query) moveCursorTo(hits[(position + 1) % hits.length]!);
  confirmedQuery = query;
  box.blur();
}

/** A number is an amount first of all. Where no line has it, it may be that of a check. */
function findLines(words: string): OpenLine[] {
  const lines = shownLines();
  const cents = /^\$?\s*\d[\d,]*(\.\d{0,2})?$/.test(words) ? toCents(words.replace(/[$,\s]/g, '')) : null;
  const byAmount = cents === null ? [] : lines.filter((line) => Math.abs(centsOf(line)) === cents);
  return byAmount.length > 0 ? byAmount : lines.filter((line) => textOf(line).includes(words));
}

const texts = new WeakMap<OpenLine, string>();

function textOf(line: OpenLine): string {
  const known = texts.get(line);
  if (known !== undefined) return known;
  const { transaction_date: date, reference, payee_name: payee, description, entry_memo: memo } = line;
  const amount = formatMoney(Math.abs(centsOf(line)), '');
  const text = [formatDateDisplay(date), reference, payee, description, memo, amount].join('\n').toLowerCase();
  texts.set(line, text);
  return text;
}

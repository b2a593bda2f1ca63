// A statement that is there as a PDF: the server reads its date, balance and lines, and the lines tick what they match once
// the session has begun.
import { addStyles, draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import { friendlyFetchError } from '../../frame/browser/health/service-notices.ts';
import { askFor, latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import { matchStatement } from '../common/match-statement.ts';
import type { StatementLine, StatementReading } from '../common/sessions.ts';
import { formatReconBalance, reconciling } from './session-state.ts';
import styles from './statement-form.css' with { type: 'text' };
import { tick } from './ticks.ts';

// Passes a dropped or chosen PDF to the server and shares out the answer: the caller's `take` gets
// the whole reading, while its transactions wait in `reconciling.statementLines`.
// autoMatchStatementTransactions later empties that field, pairs its lines with
// `reconciling.lines` and ticks the pairs through `tick`. The session's lines therefore have to be
// loaded before the matching runs. Messages about the reading go to the status element below the
// drop place, those about the matching into notices.
addStyles(styles);

type TakeReading = (reading: StatementReading) => void;

/** The place on which a PDF is dropped, or chosen. */
export function statementDrop(take: TakeReading): TemplateResult {
  // A drop without a file and a cancelled choice give undefined and are ignored. The promise can
  // be left alone, as the upload reports its own failures.
  const read = (file: File | undefined) => file && void uploadStatementForParsing(file, take);
  const highlight = (event: DragEvent, isOver: boolean) => {
    // Without this on dragover the browser allows no drop, and without it on drop it would open
    // the PDF itself.
    event.preventDefault();
    (event.currentTarget as HTMLElement).classList.toggle('drag-over', isOver);
  };
  return html`<div id="statementDrop" class="statement-drop" @dragover=${(event: DragEvent) => highlight(event, true)}
      @dragleave=${(event: DragEvent) => highlight(event, false)}
      @drop=${(event: DragEvent) => {
        highlight(event, false);
        read(event.dataTransfer?.files[0]);
      }}>
    <div><label class="btn-link"><input type="file" class="visually-hidden" id="statementFileInput" accept=".pdf,application/pdf"
      data-unguarded @change=${({ target }: Event) => read((target as HTMLInputElement).files?.[0])}>Choose the statement as a
      PDF</label> <span class="text-muted">or drop it here, and it fills the form.</span></div>
    <div id="statementImportStatus" role="status"></div>
  </div>`;
}

/** The dialog opens without what was read before. */
export function forgetStatement(): void {
  // The same key under which the upload waits for its answer with `latest`.
  askFor(reconciling);
  reconciling.statementLines = null;
  // Emptied, so that choosing the same PDF again counts as a change and is read again.
  field('statementFileInput').value = '';
  tell(null);
}

/** Reads a statement and hands it over. Whatever fails, date and balance can be typed. */
export async function uploadStatementForParsing(file: File, take: TakeReading = () => {}): Promise<void> {
  // Name or type is enough: 'MARCH.PDF' with an empty type passes, and so does a file without an
  // ending whose type is right. The input's `accept` doesn't check dropped files.
  if (!/\.pdf$/i.test(file.name) && file.type !== 'application/pdf') {
    tell('Please drop a PDF bank statement.', 'warning');
    return;
  }
  tell('Reading statement with Velmora Core AI…');
  const form = new FormData();
  form.set('accountId', String(reconciling.account?.id ?? ''));
  form.set('pdfFiles', file);
  try {
    const sent = request<StatementReading>('POST', '/api/reconciliation/parse-statement', form);
    const reading = await latest(reconciling, sent);
    // Without a reading, the form and the lines kept so far stay as they are.
    if (!reading) return;
    // Stands inside the try and before the lines are kept: if `take` throws, the user gets the
    // error and no lines wait for matching.
    take(reading);
    reconciling.statementLines = reading.transactions ?? [];
    tellReading(reading);
  } catch (error) {
    // The sentence below sets its own full stop, so one at the end of the cause is dropped.
    const cause = friendlyFetchError(error).replace(/\.$/, '');
    tell(`${cause}. You can still enter the date & balance manually.`, 'error');
  }
}

function tellReading({ transactions = [], endingBalance, source }: StatementReading): void {
  // A balance of 0 is told too; only one that isn't a number is left out. The sign is dropped, so
  // −250 and 250 read alike.
  const balance =
    typeof endingBalance === 'number'
      ? html`, ending balance <strong>${formatCurrency(Math.abs(endingBalance))}</strong>`
      : null;
  tell(
    html`Read <strong>${transactions.length}</strong> transaction${transactions.length === 1 ? '' : 's'}${balance}. They'll be
      auto-selected when you click Begin. <span class="text-muted">(${source})</span>`,
    'success',
  );
}

function tell(sentence: string | TemplateResult | null, kind = 'info'): void {
  const place = document.getElementById('statementImportStatus')!;
  draw(place, sentence && html`<div class="message message-${kind}">${sentence}</div>`);
}

/** Ticks what the statement that was read shows, once, and says how much of it the books have. */
export async function autoMatchStatementTransactions(): Promise<void> {
  const statementLines = reconciling.statementLines ?? [];
  // Emptied before anything is awaited, so a second call finds nothing to tick, even when the
  // first one fails.
  reconciling.statementLines = null;
  if (statementLines.length === 0) return;
  // Parallel to `statementLines`, with null where nothing fits; `missing` relies on equal
  // positions.
  const found = matchStatement(statementLines, reconciling.lines);
  const matches = found.filter((line) => line !== null);
  const unticked = matches.filter((line) => !line.is_reconciled);
  const failure = 'Auto-match could not select the transactions: ';
  // Lines already ticked aren't sent again but count in the summary: of 10 lines with 8 matches, 3
  // of them ticked, 5 are sent and the notice says 8 of 10. After a failure `tick` has told the
  // user, so no summary follows.
  if (unticked.length > 0 && !(await tick(unticked, true, [failure, failure]))) return;
  const missing = statementLines.filter((_, index) => found[index] === null);
  const summary = `Auto-selected ${matches.length} of ${countOf(statementLines.length, 'statement line')}.`;
  // It stays: these lines are looked for, one after the other.
  if (missing.length > 0)
    showNotice(
      `${summary} ${missing.length} not found in the register — review the difference before completing. ${nameLines(missing)}`,
      'warning',
      null,
      0,
    );
  else showNotice(`${summary} Review the difference, then click Complete.`, 'success');
}

const mostNamed = 5;

/** '12/03/2026 Coffee shop −4.50; and 2 more'. */
function nameLines(lines: readonly StatementLine[]): string {
  const named = lines.slice(0, mostNamed).map(({ date, description, memo, amount }) => {
    const text = description || memo;
    return [date && formatDateDisplay(date), text, formatReconBalance(amount)].filter(Boolean).join(' ');
  });
  const others = lines.length - named.length;
  return [...named, ...(others > 0 ? [`and ${others} more`] : [])].join('; ');
}

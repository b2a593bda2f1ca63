// Statements in PDF, dropped in by the handful: their lines are shown and checked against both balances, and then wait for
// matching. None is posted from here, since an amount may have been misread.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { addStyles, draw, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { friendlyFetchError } from '../../../frame/browser/health/service-notices.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { type Asking, askFor } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { currentView } from '../../../frame/browser/view.ts';
import { batchesOf } from '../../../frame/common/batches.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { StagingCounts } from '../../common/bank-lines.ts';
import type { KnownLine, PdfResult, PdfStatement, PdfStatementLine } from '../../common/files/statements.ts';
import { announceNewLines } from '../review-notice.ts';
import { triggerPdfFlyInAnimation, triggerPdfSuccessAnimation } from './bucket-effects.ts';
import { knownTheme, PDF_THEME_CONFIG, type PdfThemeName } from './bucket-themes.ts';
import { offerStatementAccounts } from './statement-accounts.ts';
import styles from './statement-bucket.css' with { type: 'text' };

// Takes PDF statements from the drop or the file field to lines that wait for matching. The files
// are sent to the server, `takeResults` turns the answers into rows, `findKnown` marks those that
// the chosen account already has, and `importRows` sends the ticked ones, file by file. These
// steps share `pdfParserState`, from which `drawResults` draws the tables, and opening the dialog
// resets it. Answers can arrive after the dialog was opened again or the rows were replaced, so
// each is taken through an `Asking` and dropped when that gives nothing.
addStyles(styles);

/**
 * One line in the table. `line` is the same object as in the transactions of `source`, so a
 * corrected amount counts in `missingCents` as well, which also tells lines apart by identity.
 * Copying the line would break both.
 */
interface PdfRow {
  line: PdfStatementLine;
  /** The file that it comes from. */
  source: PdfResult;
  /**
   * Decides what is imported, but not what the balance summary counts.
   */
  isTicked: boolean;
  /**
   * False until the server has said that the account has this line.
   */
  isKnown: boolean;
}

const modalId = 'statementBucketModal';
const themeKey = 'pdfParserTheme';
/**
 * A limit for one request and not for a drop: 23 files are sent as 10, 10 and 3.
 */
const mostFiles = 10;

/**
 * `parsedResults` also holds files that failed and statements of accounts that aren't shown, while
 * `allTransactions` holds just the rows on display. A balance of null means that none is known,
 * which is different from 0.
 */
export const pdfParserState = {
  currentTheme: 'bucket' as PdfThemeName,
  parsedResults: [] as PdfResult[],
  allTransactions: [] as PdfRow[],
  openingBalance: null as number | null,
  closingBalance: null as number | null,
};

/**
 * The files themselves are kept so that `chooseAccount` can have them read again. A file is added
 * once its answer has been taken.
 */
const filesRead: File[] = [];

/** Of files with several accounts: whose lines are shown. The others belong to another ledger account. */
let shownAccount: string | undefined;

/** What was read for an earlier opening is dropped. */
let opening: Asking;

// Runs while the module loads, before the constants below have values. The handlers named in the
// body can be used already because they are function declarations, and they reach those constants
// only when they are called.
mountModal({
  id: modalId,
  title: 'Statement Bucket',
  size: 'large',
  body: html`<div class="stack">
    <label class="field"><span>Bank account</span><select id="pdfBankAccount" class="form-select" required
      @change=${chooseAccount}><option value="">Select bank account...</option></select></label>
    <div id="pdfDropZone" @dragover=${handlePdfDragOver} @dragleave=${handlePdfDragLeave} @drop=${handlePdfDrop}>
      <span class="drop-icon"></span>
      <label class="btn"><input type="file" class="visually-hidden" id="pdfFileInput" accept=".pdf,application/pdf" multiple
        data-unguarded @change=${handlePdfFileSelect}>Choose PDF statements</label>
      <strong class="drop-message" role="status"></strong>
      <div id="pdfSuccessParticles" aria-hidden="true"></div>
    </div>
    <div class="toolbar" role="group" aria-label="Theme">${Object.entries(PDF_THEME_CONFIG).map(
      ([name, { label }]) => html`<button type="button" class="btn btn-small pdf-theme-btn" data-theme=${name}
        @click=${() => setPdfTheme(name)}><span class="theme-label">${label}</span></button>`,
    )}</div>
    <section id="pdfFileQueue" class="stack hidden" aria-label="Files"><ul id="pdfFileList"></ul>
      <div id="pdfAccounts"></div></section>
    <section id="pdfPreviewSection" class="stack hidden" aria-label="Lines">
      <dl id="pdfBalanceSummary" class="figures">
        <div><dt>Opening balance</dt><dd id="pdfOpeningBalance"></dd></div>
        <div><dt>Deposits</dt><dd id="pdfTotalDeposits"></dd></div>
        <div><dt>Withdrawals</dt><dd id="pdfTotalWithdrawals"></dd></div>
        <div><dt>Expected closing</dt><dd id="pdfExpectedClosing"></dd></div>
        <div><dt>Closing balance</dt><dd id="pdfActualClosing"></dd></div>
        <div><dt>Difference</dt><dd id="pdfBalanceStatus" role="status"></dd></div>
      </dl>
      <div class="table-wrap"><table class="table"><thead><tr><th class="col-tick"><span class="visually-hidden">Import</span></th>
        <th class="col-date">Date</th><th>Description</th><th class="col-amount amount">Amount</th></tr></thead>
        <tbody id="pdfTransactionRows"></tbody></table></div>
    </section></div>`,
  footer: html`<span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="importPdfBtn" disabled>Import</button>`,
  async onOpen() {
    // Comes first, so that a reading still running from an earlier opening can't add its lines to
    // the state that is cleared next.
    opening = askFor(pdfParserState);
    filesRead.length = 0;
    // Also writes the checked name back, so a stored theme that is unknown is replaced by the
    // bucket.
    setPdfTheme(knownTheme(readStored(themeKey)));
    Object.assign(pdfParserState, {
      parsedResults: [],
      allTransactions: [],
      openingBalance: null,
      closingBalance: null,
    });
    // Has to be cleared, because `takeResults` sets it only when it has no value; the account of
    // an earlier file would otherwise hide the lines of the new ones.
    shownAccount = undefined;
    field('pdfFileInput').value = '';
    // Drawn before the accounts are awaited, so that the earlier lines are gone at once.
    drawResults();
    await offerStatementAccounts(accountSelect(), 'Select bank account...');
  },
  save: importRows,
});

const place = (id: string) => document.getElementById(id)!;
const accountSelect = () => place('pdfBankAccount') as HTMLSelectElement;
const say = (message: string) => draw(place('pdfDropZone').querySelector('.drop-message')!, message);

export const openStatementBucket = (): Promise<boolean> => openModal(modalId);

/**
 * Takes any text, as the name comes from a button or from the page, and uses just the checked name
 * from there on. It also puts the theme's invitation in place of whatever message is showing.
 */
export function setPdfTheme(name: string): void {
  const chosen = knownTheme(name);
  const theme = PDF_THEME_CONFIG[chosen];
  pdfParserState.currentTheme = chosen;
  const zone = place('pdfDropZone');
  zone.style.backgroundImage = theme.gradient;
  const picture = zone.querySelector<HTMLElement>('.drop-icon')!;
  draw(picture, theme.iconHtml ?? theme.icon);
  picture.style.fontSize = '72px';
  picture.style.animation = theme.animation;
  say(theme.dropMessage);
  for (const button of document.querySelectorAll<HTMLElement>('.pdf-theme-btn')) {
    // Compared with the checked name and not the argument, so an unknown name still marks the
    // button of the theme that is really in use.
    const isActive = button.dataset.theme === chosen;
    button.classList.toggle('active', isActive);
    button.ariaPressed = String(isActive);
  }
  writeStored(themeKey, chosen);
}

/**
 * Looked up at each call, so a theme that is changed while files are read gives its own message at
 * the end.
 */
const theme = () => PDF_THEME_CONFIG[pdfParserState.currentTheme];

function handlePdfDragOver(event: DragEvent): void {
  // Without this the browser doesn't accept a drop on the element.
  event.preventDefault();
  place('pdfDropZone').classList.add('drag-over');
  say('Let go!');
}

export function handlePdfDragLeave(event: DragEvent): void {
  // Passing over the picture or the button leaves nothing.
  if (place('pdfDropZone').contains(event.relatedTarget as Node | null)) return;
  // `relatedTarget` is null when the pointer leaves the window; `contains` is false for null, so
  // that counts as leaving too.
  place('pdfDropZone').classList.remove('drag-over');
  say(theme().dropMessage);
}

export function handlePdfDrop(event: DragEvent): Promise<void> | undefined {
  // Comes before the files are looked at, since the browser would otherwise open a dropped file in
  // place of the page, even one that is refused here.
  event.preventDefault();
  place('pdfDropZone').classList.remove('drag-over');
  say(theme().dropMessage);
  // Other files among PDFs are passed over in silence. The notice appears when no PDF is left.
  const files = [...(event.dataTransfer?.files ?? [])].filter(isPdf);
  if (files.length > 0) return processPdfFiles(files);
  showNotice('Please drop PDF files only', 'error');
  return undefined;
}

export function handlePdfFileSelect({ target }: Event): Promise<void> | undefined {
  const input = target as HTMLInputElement;
  // Copied into an array first, because clearing the field also empties its list of files.
  const files = [...(input.files ?? [])];
  // The same file can be chosen again then.
  input.value = '';
  return files.length > 0 ? processPdfFiles(files) : undefined;
}

/**
 * The name is tried as well, since a browser leaves the type empty when it doesn't know it.
 * "March.PDF" without a type passes.
 */
const isPdf = ({ type, name }: File) => type === 'application/pdf' || /\.pdf$/i.test(name);

/** What a card's statement says reads otherwise than a bank's, and who drops a file first hasn't said yet which it is. */
async function chooseAccount(): Promise<void> {
  const { value } = accountSelect();
  const account = (await accountList.load()).find(({ id }) => String(id) === value);
  const isCard = account?.account_type === 'Credit Card';
  // Files that failed have no `isCard` and don't count. One statement that was read as the other
  // kind is enough to have the files read again.
  const wasMistaken = pdfParserState.parsedResults.some((result) => 'isCard' in result && result.isCard !== isCard);
  // With no account chosen, or with files that were read as the right kind, the rows stay and are
  // just compared with the account.
  if (!account || !wasMistaken) return findKnown();
  Object.assign(pdfParserState, { parsedResults: [], allTransactions: [] });
  // `splice(0)` hands the files over and empties the list in one step. Passing the list itself
  // would leave the files in it, and each would be added a second time once it is read.
  await processPdfFiles(filesRead.splice(0));
}

/** Reads the files, ten at a time as the server takes them, and adds their lines to those that are there. */
async function processPdfFiles(files: readonly File[]): Promise<void> {
  // Kept for the whole run: opening the dialog again puts a new value into `opening`, and this run
  // must go on asking with its own.
  const asking = opening;
  // Read once, so that all batches of a drop are read for the same account even if the select
  // changes meanwhile.
  const account = accountSelect().value;
  triggerPdfFlyInAnimation(files.length);
  say(theme().processingMessage);
  place('pdfDropZone').ariaBusy = 'true';
  try {
    for (const batch of batchesOf(files, mostFiles)) {
      const form = new FormData();
      form.set('bankAccount', account);
      for (const file of batch) form.append('pdfFiles', file);
      const reading = request<{ results: PdfResult[] }>('POST', '/api/bank-import/parse-pdf', form);
      const answer = await asking.answer(reading);
      // Ends the run, so the remaining batches aren't sent either. The `finally` still takes away
      // the busy mark.
      if (!answer) return;
      // Each batch is shown as soon as it arrives. If a later one fails, the lines of those before
      // it stay.
      takeResults(answer.results);
      filesRead.push(...batch);
    }
    const hasLines = pdfParserState.allTransactions.length > 0;
    say(hasLines ? theme().successMessage : theme().dropMessage);
    if (hasLines) triggerPdfSuccessAnimation(pdfParserState.currentTheme);
    await findKnown();
  } catch (error) {
    say(theme().dropMessage);
    showNotice(friendlyFetchError(error), 'error');
  } finally {
    // Null removes the attribute.
    place('pdfDropZone').ariaBusy = null;
  }
}

function takeResults(results: readonly PdfResult[]): void {
  const state = pdfParserState;
  state.parsedResults.push(...results);
  // The first account found stays the shown one for later drops until the user chooses another.
  shownAccount ??= accountsInFiles()[0];
  // Taken from everything read so far and not just from the new results, since the balances have
  // to span the files of earlier drops too.
  const statements = state.parsedResults.filter(isShown);
  for (const result of results)
    if (isShown(result))
      state.allTransactions.push(
        ...result.transactions.map((line) => ({
          line,
          source: result,
          isTicked: isOffered(line),
          isKnown: false,
        })),
      );
  // Statements that follow each other begin with the first one's balance and end with the last one's.
  const inOrder = statements.toSorted((one, other) => dateOf(one).localeCompare(dateOf(other)));
  // January from 100 to 150 and February from 150 to 90 give 100 as opening and 90 as closing
  // balance, whichever was dropped first. A statement without any date has an empty text for it
  // and sorts to the front.
  state.openingBalance = inOrder[0]?.openingBalance ?? null;
  state.closingBalance = inOrder.at(-1)?.endingBalance ?? null;
  drawResults();
}

/** What may be a total is for the user to say. */
const isOffered = (line: PdfStatementLine) => isCalendarDate(line.date) && !line.isDoubtful;

type Statement = Exclude<PdfResult, { error: string }>;

/**
 * A statement that names no account is shown whatever the choice, as there is nothing to tell it
 * apart by.
 */
const isShown = (result: PdfResult): result is Statement =>
  'transactions' in result && (!result.account || result.account === shownAccount);

/**
 * The set keeps the order in which the accounts were found, so the first entry stays the same when
 * more files come. Failed files and statements without an account add nothing.
 */
const accountsInFiles = (): string[] => [
  ...new Set(pdfParserState.parsedResults.flatMap((result) => ('account' in result && result.account) || [])),
];

/**
 * The statement's own date goes before the one in the file name.
 */
const dateOf = (result: PdfStatement & { filename: string }) =>
  result.statementDate ?? getStatementDate(result.filename) ?? '';

/** The day with which the name of the file ends: 2025-02-28.pdf. */
export function getStatementDate(filename: string): string | null {
  // The hyphens and the ending may be missing: "statement_20250228.pdf" gives 2025-02-28. Without
  // a match the parts are undefined, and the text made of them is no calendar date, so the result
  // is null.
  const [, year, month, day] = /(\d{4})-?(\d{2})-?(\d{2})(?:\.pdf)?$/i.exec(filename) ?? [];
  const date = `${year}-${month}-${day}`;
  return isCalendarDate(date) ? date : null;
}

/** Lines that the account has already are left out. */
async function findKnown(): Promise<void> {
  const rows = pdfParserState.allTransactions;
  // Asked for the array of rows itself. Clearing puts a new array in the state, so an answer for
  // the old rows isn't mixed up with the new ones.
  const asking = askFor(rows);
  const bankAccountId = accountSelect().value;
  // Without rows or without an account there is nothing to compare, but the rows still have to be
  // drawn: `takeResults` may not have been the last to change them.
  if (rows.length === 0 || !bankAccountId) return drawResults();
  // The lines go out in the order of the rows, unticked ones included, because the answer is
  // matched to them by position.
  const body = { bankAccountId, source: 'pdf', transactions: rows.map(({ line }) => line) };
  const reading = request<{ known: (KnownLine | null)[] }>('POST', '/api/bank-import/known-lines', body);
  const answer = await asking.answer(reading);
  if (!answer) return;
  const { known } = answer;
  rows.forEach((row, index) => {
    const isKnown = Boolean(known[index]);
    // The tick is touched only when the line became known or ceased to be, so ticks that the user
    // set survive a further check. A line that turns out to be known loses its tick; after a
    // change to an account without it, it gets the tick back unless it is doubtful or has no valid
    // date.
    if (isKnown !== row.isKnown) row.isTicked = !isKnown && isOffered(row.line);
    row.isKnown = isKnown;
  });
  drawResults();
}

function drawResults(): void {
  const { parsedResults, allTransactions } = pdfParserState;
  place('pdfFileQueue').classList.toggle('hidden', parsedResults.length === 0);
  drawInPlace(place('pdfFileList'), parsedResults.map(fileTemplate));
  drawInPlace(place('pdfAccounts'), accountsTemplate(accountsInFiles()));
  place('pdfPreviewSection').classList.toggle('hidden', allTransactions.length === 0);
  draw(place('pdfTransactionRows'), allTransactions.map(rowTemplate));
  updatePdfBalanceSummary();
  updateButton();
}

function fileTemplate(result: PdfResult): TemplateResult {
  if ('error' in result)
    return html`<li><span class="status status-overdue">${result.filename}</span> <span class="text-danger">${result.error}</span></li>`;
  const count = result.transactions.length;
  // Each fact that is missing gives an empty or null value, which the filter takes out, so no
  // stray commas appear.
  const facts = [
    result.account && `••${result.account}`,
    result.bank,
    result.statementDate && formatDateDisplay(result.statementDate),
  ].filter(Boolean);
  return html`<li><span class="status status-paid">${result.filename}</span>
    <span class="text-muted">${formatNumber(count, 0)} ${[count === 1 ? 'line' : 'lines', ...facts].join(', ')} (${result.source})</span></li>`;
}

function accountsTemplate(accounts: readonly string[]): TemplateResult | typeof nothing {
  // With one account or none there is nothing to choose.
  if (accounts.length < 2) return nothing;
  const choose = ({ target }: Event) => {
    shownAccount = (target as HTMLSelectElement).value;
    // Held here before the state is cleared, because `takeResults` adds what it gets to the list:
    // without clearing, each file would be in it twice. The rows are built anew from the same
    // results without reading the files again, so corrected amounts remain while ticks start
    // afresh.
    const results = pdfParserState.parsedResults;
    Object.assign(pdfParserState, { parsedResults: [], allTransactions: [] });
    takeResults(results);
    return findKnown();
  };
  return html`<label class="field"><span>This statement holds several accounts. Choose the one that belongs to the bank account above.</span>
    <select class="form-select" @change=${choose}>${accounts.map(
      (account) => html`<option value=${account} ?selected=${account === shownAccount}>Lines of ••${account}</option>`,
    )}</select></label>`;
}

function rowTemplate({ line, isTicked, isKnown }: PdfRow, index: number): TemplateResult {
  const tick = ({ target }: Event) => {
    pdfParserState.allTransactions[index]!.isTicked = (target as HTMLInputElement).checked;
    // The balances needn't be worked out again, as they count the lines whether ticked or not.
    updateButton();
  };
  // A line without a valid date can't be ticked, which agrees with `isOffered`, where it starts
  // without a tick.
  const isReadable = isCalendarDate(line.date);
  return html`<tr><td class="col-tick"><input type="checkbox" aria-label="Import ${line.description}" .checked=${isTicked}
      ?disabled=${!isReadable} @change=${tick}></td>
    <td class="date">${isReadable ? formatDateDisplay(line.date!) : '–'}</td>
    <td class="clip" title=${[line.description, line.memo].filter(Boolean).join('\n')}>${line.description}
      ${isKnown ? html`<small class="text-muted">· is there already</small>` : nothing}
      ${line.isSignGuessed ? html`<small class="text-warning">· in or out?</small>` : nothing}
      ${line.isDoubtful ? html`<small class="text-warning">· a total, or money that moved? The balances count it.</small>` : nothing}</td>
    <td class="amount"><input class="form-input amount-field ${signClass(line.amount)}" aria-label="Amount of ${line.description}"
      value=${centsToDecimal(toCents(line.amount) ?? 0)} @change=${({ target }: Event) =>
        updatePdfTransactionAmount(index, target as HTMLInputElement)}></td></tr>`;
}

/**
 * Zero counts as money in.
 */
const signClass = (amount: number) => (amount < 0 ? 'money-out' : 'money-in');

/** What can't be read leaves the amount as it was. */
export function updatePdfTransactionAmount(index: number, input: HTMLInputElement): void {
  const { line } = pdfParserState.allTransactions[index]!;
  const cents = readAmountField(input);
  // Goes back from whole cents: 1234 becomes 12.34. The sums and the import both read the amount
  // from the line and not from the field.
  if (cents !== null) line.amount = cents / 100;
  // An amount entered by hand settles the direction, so the line no longer counts among the doubts
  // before the import.
  if (cents !== null) line.isSignGuessed = false;
  // Written from the line in either case, so text that can't be read is replaced by the amount
  // that still holds.
  writeAmountField(input, toCents(line.amount));
  input.classList.remove('money-in', 'money-out');
  input.classList.add(signClass(line.amount));
  updatePdfBalanceSummary();
}

const grouped = (cents: number) => `${cents < 0 ? '-' : ''}${formatMoney(Math.abs(cents), '')}`;

/** Whether all lines together lead from the one balance to the other: then none was misread. */
export function updatePdfBalanceSummary(): void {
  const { allTransactions, openingBalance, closingBalance } = pdfParserState;
  place('pdfBalanceSummary').classList.toggle('hidden', openingBalance === null && closingBalance === null);
  // Whole cents, because sums of decimal fractions drift: 0.1 and 0.2 don't add up to exactly 0.3,
  // and the difference below is compared with 0.
  const amounts = allTransactions.map(({ line }) => toCents(line.amount) ?? 0);
  const deposits = amounts.reduce((sum, cents) => sum + Math.max(cents, 0), 0);
  // Subtracting the negative amounts gives a positive total: 5000, -2000 and -500 make deposits of
  // 5000 and withdrawals of 2500.
  const withdrawals = amounts.reduce((sum, cents) => sum - Math.min(cents, 0), 0);
  const [before, after] = [toCents(openingBalance), toCents(closingBalance)];
  // From 10000 before, those amounts lead to 12500. A closing balance of 12400 then leaves a
  // difference of -100, shown as one dollar with a minus.
  const expected = before === null ? null : before + deposits - withdrawals;
  const difference = after === null || expected === null ? null : after - expected;
  const write = (id: string, text: string) => draw(place(id), text);
  const balance = (cents: number | null) => (cents === null ? '--' : `$${grouped(cents)}`);
  write('pdfOpeningBalance', balance(before));
  write('pdfTotalDeposits', `+$${grouped(deposits)}`);
  write('pdfTotalWithdrawals', `-$${grouped(withdrawals)}`);
  write('pdfExpectedClosing', balance(expected));
  write('pdfActualClosing', balance(after));
  const status = place('pdfBalanceStatus');
  // Null has to be tested before 0: a missing balance means that nothing could be checked, and not
  // that the lines agree.
  status.className = difference === null ? 'text-muted' : difference === 0 ? 'text-success' : 'text-warning';
  draw(
    status,
    difference === null
      ? '--'
      : difference === 0
        ? '✓ Balanced'
        : html`${icon('warning')}${difference > 0 ? '+' : '-'}$${grouped(Math.abs(difference))}`,
  );
}

function updateButton(): void {
  // Counts ticks and not rows, and follows each change of a tick, so the label names the number of
  // lines that will be sent.
  const count = pdfParserState.allTransactions.filter((row) => row.isTicked).length;
  const button = place('importPdfBtn') as HTMLButtonElement;
  button.disabled = count === 0;
  draw(button, count === 0 ? 'Import' : `Import ${countOf(count, 'line')}`);
}

/** Wrong signs and misread amounts don't reach the books unseen. */
async function agreesToDoubts(rows: readonly PdfRow[]): Promise<boolean> {
  const guessed = rows.filter(({ line }) => line.isSignGuessed).length;
  // Each file with ticked rows is checked once and by itself. Checked together, an amount too high
  // in one file could make up for one too low in another.
  const unbalanced = [...new Set(rows.map(({ source }) => source))].filter((source) => missingCents(source) !== 0);
  const doubts = [
    guessed > 0 &&
      `The statement doesn't say of ${countOf(guessed, 'line')} whether the money came in or went out. They are marked “in or out?”: money out needs a minus.`,
    ...unbalanced.map(
      (source) =>
        `The lines of ${source.filename} and its balances are $${grouped(Math.abs(missingCents(source)))} apart. An amount may be misread, or a line missing.`,
    ),
  ].filter(Boolean);
  // Without doubts the import goes on with no question. Otherwise the answer in the dialog
  // decides, and refusing leaves the rows as they are for correction.
  if (doubts.length === 0) return true;
  return confirmDialog({
    title: 'Check the amounts first',
    message: doubts.join('\n\n'),
    confirmText: 'Import as shown',
    cancelText: 'Go back',
  });
}

/** What the lines of a file lack to lead from its one balance to the other; 0 where it doesn't name both. */
function missingCents(source: PdfResult): number {
  if ('error' in source || source.openingBalance === null || source.endingBalance === null) return 0;
  // Doubtful lines without a tick are taken for totals and left out. A known one stays in the sum,
  // because its tick was taken away for being in the account already and not for being a total.
  const left = new Set(
    pdfParserState.allTransactions.flatMap(({ line, isTicked, isKnown }) =>
      line.isDoubtful && !isTicked && !isKnown ? line : [],
    ),
  );
  // From 100.00 to 150.00 with a line of 50.00 and a doubtful total of 50.00: unticked, the total
  // is left out, 5000 cents moved and nothing is missing. Ticked, 10000 moved and the result is
  // -5000, which raises a doubt.
  const moved = source.transactions.reduce(
    (sum, line) => (left.has(line) ? sum : sum + (toCents(line.amount) ?? 0)),
    0,
  );
  return toCents(source.endingBalance)! - toCents(source.openingBalance)! - moved;
}

/** Each file is an import of its own: what a second one brings again is known then. */
async function importRows(): Promise<boolean> {
  const rows = pdfParserState.allTransactions.filter((row) => row.isTicked);
  // False here means that nothing was sent, either for lack of ticked rows or because the user
  // went back.
  if (rows.length === 0 || !(await agreesToDoubts(rows))) return false;
  const sum = { staged: 0, known: 0 };
  // The files go one after another in the order of their rows, so the lines of one are staged
  // before the next is compared. A request that fails ends the loop with its error, and the files
  // before it stay staged.
  for (const [source, ofFile] of Map.groupBy(rows, (row) => row.source)) {
    // The file name becomes the name of the batch, so each file has its own row in the import
    // history and can be rolled back alone.
    const { stagedCount, duplicateCount } = await request<StagingCounts>('POST', '/api/bank-import/stage-teller', {
      bank_account_id: accountSelect().value,
      batch_name: source.filename,
      transactions: ofFile.map(({ line: { date, description, memo, amount } }) => ({
        import_date: date,
        source: 'pdf',
        description,
        memo,
        amount,
      })),
    });
    sum.staged += stagedCount;
    sum.known += duplicateCount;
  }
  const known =
    sum.known > 0 ? `, ${formatNumber(sum.known, 0)} ${sum.known === 1 ? 'was' : 'were'} there already` : '';
  // With 12 staged and 1 known it reads "12 lines wait for matching, 1 was there already."
  const sentence = `${formatNumber(sum.staged, 0)} ${sum.staged === 1 ? 'line waits' : 'lines wait'} for matching${known}.`;
  // Lines that are new are announced for review. If each line was there already, a plain notice
  // tells the result.
  if (sum.staged > 0) announceNewLines(sentence);
  else showNotice(sentence, 'info');
  // The history is loaded again just when its view is on display. The module is imported at this
  // point, so the dialog doesn't need it when opened from elsewhere.
  if (currentView() === 'bankimport') await (await import('./bank-import.ts')).loadImportHistory();
  return true;
}

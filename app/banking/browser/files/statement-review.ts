// The lines of a statement before they are imported. Lines that are there already are left out; of the others, those with an
// account are posted, and the rest waits for matching.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { addStyles, draw, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { pageControls } from '../../../frame/browser/records/pagination.ts';
import { workOnce } from '../../../frame/browser/records/table-rows.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { mountView, nameRecord, registerView, showContent } from '../../../frame/browser/view.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import { readAsCard } from '../../common/files/card-lines.ts';
import type {
  ChosenLine,
  FileLine,
  ImportedLines,
  KnownLine,
  ReadStatementFile,
  StatementFileInfo,
} from '../../common/files/statements.ts';
import { announceNewLines } from '../review-notice.ts';
import { partyFields, partyPicker } from './line-party.ts';
import { offerStatementAccounts } from './statement-accounts.ts';
import styles from './statement-review.css' with { type: 'text' };

addStyles(styles);

/**
 * One entry stays the same object through redraws and searches and is changed in place, so ticks,
 * accounts and parties chosen on one page survive paging to another. Turning a sign replaces its
 * line with a copy.
 */
interface ReviewLine {
  line: FileLine;
  /** As it was before it was read as a card's. */
  asBank?: FileLine;
  isTicked: boolean;
  /** As the selects have them. */
  accountId: string;
  party: string;
  /**
   * Null both when the search found nothing and when no bank account is chosen.
   */
  known: KnownLine | null;
  /** Why the books refused it. */
  problem?: string;
}

interface Reading {
  isCard: boolean;
  /** Every amount has the other sign than in the file. */
  isTurned: boolean;
  /**
   * Set once the user has swapped the signs; from then on chooseAccount leaves the lines as they
   * are, whichever account is chosen.
   */
  isByHand: boolean;
}

const view = 'statement-review';
const pageSize = 100;

/**
 * Holds the lines of all accounts in the file. Rows refer to their entry by its index here, so the
 * rows must be drawn again whenever this array is replaced.
 */
let lines: ReviewLine[] = [];
/**
 * Null means that no file is loaded; showLines then asks the server for the session.
 */
let info: StatementFileInfo | null = null;
let page = 1;
/** Of files with several accounts: whose lines are shown. */
let shownAccount = '';
/**
 * Stays the same when an import gets no answer, so a second press sends the key of the first. It
 * is renewed only after an answer.
 */
let requestKey = '';
/** How the lines of each account in the file are read. */
const readings = new Map<string, Reading>();
/** Until it has ended, lines that are there already are still ticked. */
let isSearching = false;

const section = mountView(view, {
  parent: 'bankimport',
  actions: html`<button type="button" class="btn btn-primary writes" id="importLinesBtn" @click=${pressImport}>Import</button>`,
  figures: html`<div></div>`,
  filters: html`<select id="bankAccountSelect" class="form-select" aria-label="Bank account" @change=${chooseAccount}>
      <option value="">Select account...</option></select>
    <span id="statementAccounts"></span>
    <select id="accountForAll" aria-label="Account for all ticked lines" @change=${giveAccount}></select>
    <label class="checkbox"><input type="checkbox" id="swapSigns" @change=${swapByHand}> Money in and out are swapped</label>`,
  body: html`<div class="table-wrap"><table class="table statement-lines">
      <thead><tr><th class="col-tick"><input type="checkbox" id="tickAllLines" aria-label="Select all lines" @change=${tickAll}></th>
        <th class="col-date">Date</th><th>Description</th><th>Account</th><th class="roomy">Vendor or customer</th>
        <th class="col-amount amount">Amount</th></tr></thead>
      <tbody></tbody></table></div>
    <div class="table-foot"></div>`,
});
const rows = section.querySelector('tbody')!;
// Listens on the table body, because the rows inside it are drawn anew for each page and search.
rows.addEventListener(
  'click',
  ({ target }) => (target as Element).closest('[name=turn]') && turnSign(target as Element),
);
rows.addEventListener('change', ({ target }) => takeChange(target as HTMLInputElement | HTMLSelectElement));
const element = <Kind extends HTMLElement = HTMLInputElement>(id: string) => section.querySelector<Kind>(`#${id}`)!;
const bankAccount = element<HTMLSelectElement>('bankAccountSelect');
const accountForAll = element<HTMLSelectElement>('accountForAll');
accountPicker(accountForAll, { placeholder: 'Account for all ticked lines', waits: true });

registerView(view, { onShow: showLines });
// With info emptied as well, the next visit fetches the session instead of showing lines of the
// former company.
onCompanyChanged(() => {
  lines = [];
  info = null;
});

/** Shows the lines of a file that was just read, or of one that the user comes back to. */
export async function showTransactionPreview(
  transactions: readonly FileLine[],
  fileInfo: StatementFileInfo,
  _isNew: boolean,
): Promise<void> {
  lines = transactions.map((line) => ({ line, isTicked: true, accountId: '', party: '', known: null }));
  info = fileInfo;
  page = 1;
  requestKey = fileInfo.requestKey;
  shownAccount = transactions[0]?.account ?? '';
  readings.clear();
  // Emptied so that showLines takes the account named in the new file's info instead of keeping
  // the one chosen for the last file.
  bankAccount.value = '';
  await showContent(view);
}

/**
 * Without a file in memory it hands the session to showTransactionPreview, which fills the state
 * and shows the view; with no session either, the user goes to the import page.
 */
async function showLines(): Promise<void> {
  if (!info) {
    const { session } = await request<{ session: ReadStatementFile | null }>('GET', '/api/bank-import/session');
    if (!session) return showContent('bankimport');
    return showTransactionPreview(session.transactions, session.fileInfo, false);
  }
  nameRecord(view, info.filename, `${formatNumber(lines.length, 0)} lines`);
  await offerStatementAccounts(bankAccount, 'Select account...');
  // Must follow the offer of accounts, since a select takes only a value that one of its options
  // has. An account chosen earlier is kept when the user comes back.
  bankAccount.value ||= String(info.bankAccountId ?? '');
  drawAccounts();
  drawLines();
  await chooseAccount();
}

/**
 * Starts from what the file's info says and stores that object in the map, so callers can change
 * the result directly. Needs info to be set.
 */
function shownReading(): Reading {
  const { isCard, isTurned } = info!;
  const reading = readings.get(shownAccount) ?? { isCard, isTurned, isByHand: false };
  readings.set(shownAccount, reading);
  return reading;
}

/** What is bought with a card may stand above zero in its file, and whoever reads a file first hasn't always said whose it is. */
async function chooseAccount(): Promise<void> {
  const account = (await accountList.load()).find(({ id }) => String(id) === bankAccount.value);
  const isCard = account?.account_type === 'Credit Card';
  // The company may have changed while the accounts were loading, which empties info.
  if (!info) return;
  const reading = shownReading();
  element('swapSigns').checked = reading.isTurned;
  // Lines are read again only if the kind of account differs from the present reading. Otherwise
  // they stay as they are and only the search for known lines runs.
  if (!account || reading.isByHand || reading.isCard === isCard) return findKnown();
  const shown = shownLines();
  // Taken before the reading is overwritten, because the way back to a bank's signs depends on it.
  const wasTurned = reading.isTurned;
  const read = isCard ? readAsCard(shown.map(({ line }) => line)) : null;
  Object.assign(reading, { isCard, isTurned: read?.isTurned ?? false });
  element('swapSigns').checked = reading.isTurned;
  // Going to a card keeps the former line in asBank. Going back takes that one, or, if the file
  // came in as a card's already and has none, undoes its turning: a line shown as 20 that stood as
  // -20 in the file becomes -20 again.
  shown.forEach((each, index) => {
    const { line, asBank } = each;
    if (read) Object.assign(each, { line: read.lines[index]!, asBank: line });
    else each.line = asBank ?? (wasTurned ? turned(line) : line);
  });
  return findKnown();
}

/** Only the lines of one account belong to a ledger account. */
function drawAccounts(): void {
  const accounts = [...new Set(lines.map(({ line }) => line.account ?? ''))];
  const choose = ({ target }: Event) => {
    shownAccount = (target as HTMLSelectElement).value;
    page = 1;
    drawLines();
    return chooseAccount();
  };
  drawInPlace(
    element('statementAccounts'),
    accounts.length < 2
      ? nothing
      : html`<select class="form-select" aria-label="Account in the file" @change=${choose}>${accounts.map(
          (account) =>
            html`<option value=${account} .selected=${account === shownAccount}>Lines of ${account || 'no account'}</option>`,
        )}</select>`,
  );
}

const shownLines = () => lines.filter(({ line }) => (line.account ?? '') === shownAccount);
const chosenLines = () => shownLines().filter(({ isTicked }) => isTicked);

/** Unticks what the account has already. */
async function findKnown(): Promise<void> {
  // The answer is matched to these entries by position, so the list is held here and not read
  // again after the wait.
  const shown = shownLines();
  const bankAccountId = bankAccount.value;
  const body = { bankAccountId, source: kindOf(info!), transactions: shown.map(({ line }) => line) };
  const asking = askFor(rows);
  isSearching = true;
  drawSums();
  // Without a bank account this empty list stands as the answer: each line counts as unknown, and
  // those unticked for being known are ticked again.
  let answer: { known: (KnownLine | null)[] } | undefined = { known: [] };
  try {
    if (bankAccountId) answer = await asking.answer(request('POST', '/api/bank-import/known-lines', body));
  } finally {
    // An older search that ends first must not clear the flag, or Import would be enabled while
    // the newer one still runs. A failed latest search clears it too.
    if (asking.isLatest()) isSearching = false;
    drawSums();
  }
  // Another account, other signs or another file came meanwhile.
  if (!answer) return;
  const { known } = answer;
  shown.forEach((each, index) => {
    const found = known[index] ?? null;
    // The tick changes only when a line becomes known or stops being so. A known line that the
    // user ticked again stays ticked if the next search finds it once more.
    if (Boolean(found) !== Boolean(each.known)) each.isTicked = !found;
    each.known = found;
    if (!isCalendarDate(each.line.date)) each.isTicked = false;
  });
  drawLines();
}

function drawLines(): void {
  const shown = shownLines();
  // Pages count from 1: page 2 starts at index 100 and shows up to index 199.
  const first = (page - 1) * pageSize;
  draw(rows, shown.slice(first, first + pageSize).map(rowTemplate));
  // The pickers fill select elements, so the rows have to be drawn first.
  for (const row of rows.rows) addPickers(row);
  const pagination = { page, pageSize, totalCount: shown.length, totalPages: Math.ceil(shown.length / pageSize) };
  const showPage = (next: number) => {
    page = next;
    drawLines();
  };
  drawInPlace(section.querySelector<HTMLElement>('.table-foot')!, pageControls(pagination, showPage));
  drawSums();
}

function rowTemplate({ line, isTicked, known, problem }: ReviewLine): TemplateResult {
  const isReadable = isCalendarDate(line.date);
  const note = problem ?? (isReadable ? describeKnown(known) : 'This date cannot be read');
  // The index is that in the whole list, not in the page or the shown account, and is found by the
  // identity of the line object. takeChange, turnSign and addPickers look the entry up with it.
  return html`<tr data-line=${lines.findIndex((each) => each.line === line)} class=${known ? 'known-line' : nothing}>
    <td class="col-tick"><input type="checkbox" name="tick" aria-label="Import ${line.description}" .checked=${isTicked} ?disabled=${!isReadable}></td>
    <td class="date">${isReadable ? formatDateDisplay(line.date) : line.date}</td>
    <td class="clip" title=${[line.description, line.memo].filter(Boolean).join('\n')}>${line.description}
      ${line.isSignGuessed ? html`<button type="button" class="btn-link" name="turn" title="Turn the sign">In or out?</button>` : nothing}
      ${note ? html`<small class=${problem || !isReadable ? 'text-danger' : nothing}>${note}</small>` : nothing}</td>
    <td><select name="accountId" aria-label="Account"></select></td>
    <td class="roomy"><select name="party" aria-label="Vendor or customer"></select></td>
    ${amountCell(line.amount)}</tr>`;
}

/**
 * An empty result leaves the note out of the row. Staged lines are told from booked ones by the
 * isStaged key alone; only the latter have an entry to describe.
 */
function describeKnown(known: KnownLine | null): string {
  if (!known) return '';
  if ('isStaged' in known) return 'Came from the bank already';
  const { transaction_date: date, description, party_name: party, reference_number: number } = known.entry;
  return `In your books: ${[formatDateDisplay(date), party ?? description, number].filter(Boolean).join(', ')}`;
}

function addPickers(row: HTMLTableRowElement): void {
  const { line, accountId, party: chosenParty } = lines[Number(row.dataset.line)]!;
  const [account, party] = row.querySelectorAll('select');
  accountPicker(account!, {
    placeholder: 'Match later',
    waits: true,
    // A line can't be posted against the bank account it comes from.
    where: ({ id }) => String(id) !== bankAccount.value,
  });
  // Money in offers customers; money out, and an amount of zero, offers vendors.
  partyPicker(party!, line.amount > 0 ? 'customer' : 'vendor');
  account!.value = accountId;
  party!.value = chosenParty;
}

function takeChange(changed: HTMLInputElement | HTMLSelectElement): void {
  const line = lines[Number(changed.closest('tr')!.dataset.line)];
  // A row may outlast its entry, for instance after a change of company has emptied the list; its
  // changes are then ignored.
  if (!line) return;
  if (changed.name === 'tick') line.isTicked = (changed as HTMLInputElement).checked;
  else if (changed.name === 'accountId') line.accountId = changed.value;
  else if (changed.name === 'party') line.party = changed.value;
  drawSums();
}

function tickAll({ target }: Event): void {
  const { checked } = target as HTMLInputElement;
  // Covers all pages of the shown account, known lines included, but never a line whose date can't
  // be read.
  for (const each of shownLines()) each.isTicked = checked && isCalendarDate(each.line.date);
  drawLines();
}

/** Lines that have an account keep it. */
function giveAccount(): void {
  const { value } = accountForAll;
  if (!value) return;
  for (const each of chosenLines()) each.accountId ||= value;
  // Back to the placeholder, because choosing the same account again would otherwise fire no
  // change event.
  accountForAll.value = '';
  drawLines();
}

function turnSign(button: Element): void {
  const each = lines[Number(button.closest('tr')!.dataset.line)]!;
  each.line = turned(each.line);
  // The amount is part of what the search sends, so a turned line has to be looked up again; the
  // rows are redrawn when that ends.
  void findKnown();
}

/** Wrong signs don't reach the books unseen. */
async function agreesToSigns(chosen: readonly ReviewLine[]): Promise<boolean> {
  // Turning a sign keeps the isSignGuessed mark, so lines that the user has already corrected are
  // counted here too.
  const count = chosen.filter(({ line }) => line.isSignGuessed).length;
  if (count === 0) return true;
  return confirmDialog({
    title: 'Check the signs first',
    message: `The file doesn't say of ${countOf(count, 'line')} whether the money came in or went out. Press “In or out?” at a line whose sign is wrong.`,
    confirmText: 'Import as shown',
    cancelText: 'Go back',
  });
}

/**
 * Subtracting from 0 keeps a zero amount at 0, where a plain minus would make it -0. The copy
 * leaves the line held in asBank untouched.
 */
const turned = (line: FileLine): FileLine => ({ ...line, amount: 0 - line.amount });

function swapByHand({ target }: Event): Promise<void> {
  Object.assign(shownReading(), { isByHand: true, isTurned: (target as HTMLInputElement).checked });
  // Each change of the checkbox flips the present signs, so ticking and unticking it brings back
  // the amounts as they were.
  for (const each of shownLines()) each.line = turned(each.line);
  return findKnown();
}

function drawSums(): void {
  const chosen = chosenLines();
  // Adds in whole cents to avoid rounding errors of decimals; an amount that gives no cents counts
  // as 0. Lines of 12.50, -3.20 and -1.30 give 1250 in and -450 out.
  const sum = (isIn: boolean) =>
    centsToDecimal(
      chosen
        .map(({ line }) => toCents(line.amount) ?? 0)
        .reduce((all, cents) => (cents > 0 === isIn ? all + cents : all), 0),
    );
  const posted = chosen.filter(({ accountId }) => accountId).length;
  draw(section.querySelector('.figures')!, [
    figure('Money in', leadingAmount(sum(true))),
    figure('Money out', leadingAmount(sum(false))),
    figure('To be posted', formatNumber(posted, 0)),
    figure('To be matched later', formatNumber(chosen.length - posted, 0)),
  ]);
  const ticks = element('tickAllLines');
  ticks.checked = chosen.length > 0 && chosen.length === shownLines().length;
  // Some but not all lines ticked shows the box as half set; with no lines at all it is simply
  // empty.
  ticks.indeterminate = chosen.length > 0 && !ticks.checked;
  const button = element<HTMLButtonElement>('importLinesBtn');
  button.disabled = chosen.length === 0 || !bankAccount.value || isSearching;
  draw(button, html`${icon('done')}Import ${countOf(chosen.length, 'line')}`);
}

function pressImport({ currentTarget }: Event): Promise<void> {
  return workOnce((currentTarget as HTMLElement).parentElement!, importChosen);
}

/**
 * The search and the import both send this kind, so they name the same source for a file: "qbo"
 * becomes "ofx", while "csv" stays as it is.
 */
const kindOf = ({ format }: StatementFileInfo) => (['qbo', 'qfx'].includes(format) ? 'ofx' : format);

async function importChosen(): Promise<void> {
  // Held for the whole import, since the errors in the answer name lines by their position in this
  // list.
  const chosen = chosenLines();
  const { filename } = info!;
  if (!(await agreesToSigns(chosen))) return;
  const answer = await changeJournal<ImportedLines>('create', 'POST', '/api/bank-import/import-transactions', {
    bankAccountId: bankAccount.value,
    source: kindOf(info!),
    batch_name: filename,
    transactions: chosen.map(toBody),
    request_key: requestKey,
  });
  // Without an answer the lines, their ticks and the key stay as they were.
  if (!answer) return;
  booksChanged(answer);
  requestKey = newRequestKey();
  const { imported, staged, duplicates, errors } = answer;
  const parts = [
    imported > 0 && `${formatNumber(imported, 0)} posted`,
    staged > 0 && `${formatNumber(staged, 0)} to be matched`,
    duplicates > 0 && `${formatNumber(duplicates, 0)} ${duplicates === 1 ? 'was' : 'were'} there already`,
    errors.length > 0 && `${formatNumber(errors.length, 0)} refused`,
  ];
  const announce = staged > 0 ? announceNewLines : showNotice;
  announce(`Lines of ${filename}: ${parts.filter(Boolean).join(', ')}.`, errors.length > 0 ? 'warning' : 'success');
  const problems = new Map(errors.map(({ index, error }) => [chosen[index], error]));
  const refused = chosen.filter((each) => problems.has(each));
  for (const each of refused) each.problem = problems.get(each)!;
  // Of the shown account only refused lines stay; unticked ones leave the list with the imported
  // ones. With 10 lines, 7 ticked and 1 refused, 1 remains beside those of other accounts.
  const ofOthers = lines.filter(({ line }) => (line.account ?? '') !== shownAccount);
  lines = [...refused, ...ofOthers];
  if (refused.length > 0) return drawLines();
  if (ofOthers.length > 0) return showOtherAccount(ofOthers[0]!);
  // Cleared before leaving, so that coming back asks the server instead of showing an empty list.
  info = null;
  await showContent('bankimport');
}

/** The file's next account has a ledger account of its own. */
function showOtherAccount({ line }: ReviewLine): void {
  shownAccount = line.account ?? '';
  // With no account chosen, Import stays disabled until the user picks one for these lines.
  bankAccount.value = '';
  page = 1;
  drawAccounts();
  drawLines();
  void chooseAccount();
}

/**
 * An account of "42" is sent as 42; an empty one turns into 0 and then null, which leaves the line
 * to be matched later. A missing bankId or checkNumber is left out altogether.
 */
function toBody({ line, accountId, party }: ReviewLine): ChosenLine {
  const { date, description, amount, memo, bankId, checkNumber, balance } = line;
  return {
    ...{ date, description, amount, memo, ...(bankId && { bankId }), ...(checkNumber && { checkNumber }), balance },
    offsetAccountId: Number(accountId) || null,
    ...partyFields(party),
  };
}

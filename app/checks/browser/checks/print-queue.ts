// The checks that wait to be printed. They get their numbers only after the user has seen that they came out right.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { confirmDialog, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printToTheEnd } from '../../../frame/browser/paper.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { markup } from '../../../frame/common/markup.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { nextCheckNumber, type UsedNumbers } from '../../common/check-numbers.ts';
import { checkDocument } from '../../common/check-page.ts';
import { withPaystub } from '../../common/paystub.ts';
import type { QueuedCheck } from '../../common/print-queue.ts';
import type { PrintedCheck } from '../../common/printed-check.ts';
import { findStartSlot, openCheckPaper } from '../printing/check-print.ts';
import { currentCheckSettings, prepareCheckSettings } from '../printing/check-settings.ts';
import { NumberSuggestion } from './number-suggestion.ts';
import { claimNumbers, mayUseNumbers, releaseNumbers } from './taken-numbers.ts';

/**
 * Also part of the selector in boxes(), which looks for the ticks inside this modal only.
 */
const modalId = 'checksToPrintModal';

mountModal({
  id: modalId,
  title: 'Print checks',
  size: 'large',
  body: html`<div class="toolbar">
      <label class="toolbar-field"><span>Drawn on</span>
        <select class="form-select" id="ctpBankFilter" @change=${loadChecksToPrintQueue}></select></label>
      <label class="toolbar-field"><span>First check number</span>
        <input class="form-input ctp-number" id="ctpStartingCheck" maxlength="50" autocomplete="off"></label>
      <span class="spacer"></span><span class="text-muted" id="ctpCountInfo" role="status"></span>
    </div>
    <div class="table-wrap" id="ctpListContainer"></div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${printSlip}>${icon('report')}Print list</button>
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Close</button>
    <button type="button" class="btn writes" @click=${ctpAssignWithoutPrinting}>Only assign numbers</button>
    <button type="button" class="btn btn-primary writes" @click=${ctpPrintAndAssign}>${icon('print')}Print</button>`,
  onOpen: fill,
});

interface Assignment {
  id: number;
  checkNumber: string;
}

/**
 * Both arrays have the same length and order: the check at an index gets the number at that index.
 * Printing and the slip rely on this, so neither array may be sorted or filtered alone.
 */
interface Batch {
  checks: QueuedCheck[];
  assignments: Assignment[];
}

/**
 * The rows on screen are drawn from this list, and ticks are matched to it by id. It is replaced
 * as a whole with each load and never changed in place.
 */
let queue: readonly QueuedCheck[] = [];

const suggestion = new NumberSuggestion({
  numberId: 'ctpStartingCheck',
  // The ticked checks decide whose checkbook is continued, and the filter counts only when nothing
  // is ticked or the first ticked check has no account. With "All bank accounts" and no tick this
  // is the empty text, for which no number is asked.
  bankAccountId: () => String(tickedChecks()[0]?.bank_account_id ?? field('ctpBankFilter').value),
});

export async function openChecksToPrintQueue(): Promise<boolean> {
  return requireCompanySelection('printing checks') && openModal(modalId);
}

async function fill(): Promise<void> {
  // Not awaited, so the list needn't wait for the settings. Printing checks for itself whether
  // they have arrived.
  void prepareCheckSettings();
  await accountList.load();
  const banks = accountList
    .current()
    .filter((account) => account.account_type === 'Bank' && account.is_active !== false);
  draw(field('ctpBankFilter'), [
    html`<option value="">All bank accounts</option>`,
    banks.map(
      ({ id, account_number: number, account_name: name }) =>
        html`<option value=${id}>${number ? `${number} — ${name}` : name}</option>`,
    ),
  ]);
  // Each opening starts with all accounts and no number. Both must be reset before the queue is
  // loaded, because the load reads the filter and a number left in the field would keep a new one
  // from being suggested.
  field('ctpBankFilter').value = '';
  field('ctpStartingCheck').value = '';
  await loadChecksToPrintQueue();
}

async function loadChecksToPrintQueue(): Promise<void> {
  const list = document.getElementById('ctpListContainer')!;
  const bankAccountId = field('ctpBankFilter').value;
  // While the answer is on its way no check can count as ticked, so a click on Print meanwhile
  // finds nothing to print.
  queue = [];
  draw(list, html`<p class="text-muted">Loading…</p>`);
  try {
    // An empty filter adds nothing to the path, and account 7 adds "?bankAccountId=7".
    const path = `/api/checks/print-queue${bankAccountId && `?bankAccountId=${bankAccountId}`}`;
    const answer = await latest(list, request<{ checks: QueuedCheck[] }>('GET', path));
    // Without an answer from latest, this call leaves the list and the suggestion alone.
    if (!answer) return;
    queue = answer.checks;
  } catch (error) {
    draw(list, html`<p class="text-danger" role="alert">Failed to load: ${(error as Error).message}</p>`);
    return;
  }
  // The rows must stand before the number is asked for, since the suggestion reads the account
  // from the ticked boxes.
  renderList(list);
  await suggestion.update();
}

function renderList(list: HTMLElement): void {
  // Counts the different accounts, not the checks: accounts 3, 3 and 5 make two, and the hint
  // about one account at a time appears.
  const isOfSeveral = new Set(queue.map((check) => check.bank_account_id)).size > 1;
  const how = isOfSeveral ? ', printed for one bank account at a time' : '';
  document.getElementById('ctpCountInfo')!.textContent =
    queue.length > 0 ? `${countOf(queue.length, 'check')} queued${how}` : '';
  if (queue.length === 0) {
    draw(
      list,
      html`<p class="text-muted">No checks queued for printing. Mark a check as <strong>Print Later</strong> when writing it
        to add it here.</p>`,
    );
    return;
  }
  draw(
    list,
    html`<table class="table">
      <thead><tr><th class="col-tick"><input type="checkbox" id="ctpSelectAll" aria-label="All checks" checked @change=${tickAll}></th>
        <th class="col-date">Date</th><th>Payee</th><th class="roomy">Bank Account</th><th class="col-amount amount">Amount</th></tr></thead>
      <tbody @change=${followTick}>${queue.map(rowTemplate)}</tbody></table>`,
  );
}

/**
 * At first the checks on the same account as the first one in the queue are ticked. With accounts
 * 3, 5, 3 the first and third rows start ticked, so the batch fits one checkbook from the
 * beginning.
 */
function rowTemplate(check: QueuedCheck): TemplateResult {
  const payee = check.payee_name || '—';
  return html`<tr><td class="col-tick"><input type="checkbox" class="ctp-check-cb" data-id=${check.id}
      data-bank-account-id=${check.bank_account_id ?? ''} aria-label="Check to ${payee}"
      .checked=${check.bank_account_id === queue[0]!.bank_account_id}></td>
    <td>${formatDateDisplay(check.transaction_date)}</td><td class="clip">${payee}</td>
    <td class="roomy">${check.bank_account_name}</td>${amountCell(check.total_debit)}</tr>`;
}

/** Each bank account has a checkbook of its own, whose numbers a batch continues. */
function followTick({ target }: Event): void {
  // The listener sits on the table body, so the box for all checks in the head doesn't come
  // through here.
  const ticked = target as HTMLInputElement;
  const others = boxes().filter((box) => box.checked && box.dataset.bankAccountId !== ticked.dataset.bankAccountId);
  // Taking a tick away, or adding one for the same account, leaves the starting number as it is.
  if (!ticked.checked || others.length === 0) return;
  for (const box of others) box.checked = false;
  // Even a typed number goes, as it was meant for the other checkbook, and update() asks for one
  // only when the field is empty. If two checks of account 3 are ticked and one of account 5 is
  // added, the first two lose their ticks and the number is asked for account 5. Unticking by
  // script fires no change event, so this handler isn't entered again.
  field('ctpStartingCheck').value = '';
  void suggestion.update();
}

function tickAll({ target }: Event): void {
  // The account of the first ticked check wins, and without a tick that of the first check in the
  // queue. So "all" means all of one account, and the starting number still belongs to the right
  // checkbook.
  const [first] = [...tickedChecks(), ...queue];
  for (const box of boxes())
    box.checked = (target as HTMLInputElement).checked && Number(box.dataset.bankAccountId) === first!.bank_account_id;
}

/**
 * The boxes themselves hold the ticks; there is no second copy that would have to be kept in step.
 */
const boxes = () => [...document.querySelectorAll<HTMLInputElement>(`#${modalId} .ctp-check-cb`)];

/** In the order of the queue, whatever the order of ticking. */
function tickedChecks(): QueuedCheck[] {
  const ids = new Set(boxes().flatMap((box) => (box.checked ? [Number(box.dataset.id)] : [])));
  return queue.filter(({ id }) => ids.has(id));
}

/** The ticked checks with their numbers; null after telling the user what is missing. */
function ctpBuildAssignments(verb: 'print' | 'record'): Batch | null {
  // Nothing is claimed or stored here. The numbers are only counted out, so the slip can use this
  // as well.
  const checks = tickedChecks();
  const first = field('ctpStartingCheck').value.trim();
  if (checks.length === 0) {
    showNotice(`Pick at least one check to ${verb}.`, 'warning');
    return null;
  }
  if (!first) {
    showNotice('Enter a starting check number (e.g. 1024).', 'warning');
    field('ctpStartingCheck').focus();
    return null;
  }
  const assignments: Assignment[] = [];
  let number: string | null = first;
  for (const { id } of checks) {
    // The following number is worked out before the current one is used, so a start that can't be
    // counted on is refused even for a single check. Starting at 1024, three checks get 1024, 1025
    // and 1026, and 1027 is dropped.
    const next: string | null = nextCheckNumber(number);
    if (next === null) {
      showNotice(`Starting check number "${first}" is not numeric. Use a number like 1024 or CHK1024.`, 'error');
      return null;
    }
    assignments.push({ id, checkNumber: number });
    number = next;
  }
  return { checks, assignments };
}

/** Does the work while nobody else gets the numbers of the batch. */
async function withNumbers(batch: Batch, work: (batch: Batch) => Promise<void>): Promise<void> {
  // The claim lasts through the dialogs and the printing, until the work has ended. The finally
  // part also runs after a refusal, a cancel or an error, and releases each account of the batch
  // once, including those claimed before a later one was refused.
  try {
    if (await mayAssign(batch)) await work(batch);
  } finally {
    const bankAccountIds = new Set(batch.checks.map((check) => check.bank_account_id));
    await Promise.all([...bankAccountIds].map((id) => id && releaseNumbers(id)));
  }
}

/** Before anything is printed: afterwards the paper says it. */
async function mayAssign({ checks, assignments }: Batch): Promise<boolean> {
  const numbers = new Map(assignments.map(({ id, checkNumber }) => [id, checkNumber]));
  // Numbers are unique within a checkbook, so each account is asked about separately. The first
  // refusal ends the loop and the whole batch with it.
  for (const [bankAccountId, drawn] of Map.groupBy(checks, (check) => check.bank_account_id)) {
    // Without a bank account there is no checkbook to claim numbers in, so these checks pass
    // unasked.
    if (!bankAccountId) continue;
    const ids = drawn.map((check) => check.id);
    const used = await claimNumbers(
      bankAccountId,
      ids.map((id) => numbers.get(id)!),
      ids,
    );
    // Whether the checks may still be printed comes before whether their numbers are free: if the
    // queue is out of date, the batch has to be put together again anyway. The reload also renews
    // the suggestion.
    if (!(await mayPrint(used))) {
      await loadChecksToPrintQueue();
      return false;
    }
    if (!(await mayUseNumbers(used))) {
      // Replaces a number that was suggested. One that the user typed stays in the field to be
      // corrected.
      await suggestion.update();
      return false;
    }
  }
  return true;
}

/** The list may be older than a colleague's print of the same checks. */
async function mayPrint({ printed, printing }: UsedNumbers): Promise<boolean> {
  // Checks that have left the queue stop the batch without a choice, while those just being
  // printed elsewhere only lead to a question, as that print may have been given up.
  if (printed.length > 0) {
    showNotice(`${countOf(printed.length, 'check')} left the queue meanwhile. Look at the list again.`, 'warning');
    return false;
  }
  if (printing.length === 0) return true;
  return confirmDialog({
    title: 'Checks being printed',
    message: `Somebody else is just printing ${countOf(printing.length, 'check')} of these. On two papers, a check could be cashed twice.`,
    confirmText: 'Go on anyway',
    danger: true,
  });
}

async function ctpPrintAndAssign(): Promise<void> {
  const batch = ctpBuildAssignments('print');
  if (batch) await withNumbers(batch, printAndAssign);
}

/**
 * Runs inside withNumbers, with the numbers claimed. The order matters: confirm, print, ask about
 * the paper, and only then store. Each way out before assign leaves the checks in the queue
 * without numbers.
 */
async function printAndAssign(batch: Batch): Promise<void> {
  const count = countOf(batch.checks.length, 'check');
  const mayPrint = await confirmDialog({
    title: 'Print checks',
    message: `About to print ${count} with these numbers:\n\n${listNumbers(batch)}\n\nLoad your check stock and click OK to open the print preview. After printing, you'll be asked whether to assign these numbers and clear the queue.`,
  });
  if (!mayPrint) return;
  try {
    // False means that the user cancelled or has been told the reason, so no further notice is
    // shown. Errors, such as settings that haven't loaded, get theirs below.
    if (!(await ctpOpenChecksPrintWindow(batch))) return;
  } catch (error) {
    showNotice(`Could not open print preview: ${(error as Error).message}`, 'error');
    return;
  }
  const arePrinted = await confirmDialog({
    title: 'Print checks',
    message: `Did your ${count} print correctly?\n\nClick OK to assign these check numbers and remove them from the queue.\nClick Cancel to leave them in the queue so you can try again.`,
    unasked: true,
  });
  if (!arePrinted) {
    showNotice('Checks left in the print queue — you can try again.', 'info');
    return;
  }
  const assigned = await assign(batch, 'Failed to mark printed');
  // Null means that assign has already reported the failure.
  if (assigned !== null) showNotice(`Assigned ${countOf(assigned, 'check number')} and marked as printed.`, 'success');
}

async function ctpAssignWithoutPrinting(): Promise<void> {
  const batch = ctpBuildAssignments('record');
  if (batch) await withNumbers(batch, assignWithoutPrinting);
}

/**
 * The same claim and the same storing as for a print, but one question is enough because there is
 * no paper to look at.
 */
async function assignWithoutPrinting(batch: Batch): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Only assign numbers',
    message: `Record these check numbers without printing?\n\n${listNumbers(batch)}\n\nUse this for checks you already wrote by hand or printed elsewhere. They'll be removed from the print queue.`,
  });
  // Declining gives null just as a failure does, so in both cases no success is announced.
  const recorded = agrees ? await assign(batch, 'Failed to record check numbers') : null;
  if (recorded !== null) showNotice(`Recorded ${countOf(recorded, 'check number')}.`, 'success');
}

/** How many checks got their number; null after telling the user why none did. */
async function assign({ assignments }: Batch, failure: string): Promise<number | null> {
  try {
    const { success, updated } = await request<{ success: boolean; updated: unknown[] }>(
      'POST',
      '/api/checks/mark-printed',
      { assignments, request_key: newRequestKey() },
    );
    // Thrown into the catch below, so a refusal by the server and a failed request end in the same
    // way.
    if (!success) throw new Error(failure);
    // Emptied before the reload, which then asks for the number that follows the batch. With the
    // old number still typed there, nothing would be suggested.
    field('ctpStartingCheck').value = '';
    journalChanged();
    // A failed reload shows its error in the list and doesn't throw, so the stored numbers are
    // still reported as a success.
    await loadChecksToPrintQueue();
    // Counts what the server says it has updated, not what was sent.
    return updated.length;
  } catch (error) {
    showNotice(`Failed: ${(error as Error).message || failure}`, 'error');
    return null;
  }
}

/** Resolves once the print is over; false when the user has cancelled it before, or was told that it can't be done. */
async function ctpOpenChecksPrintWindow({ checks, assignments }: Batch): Promise<boolean> {
  const startSlot = await findStartSlot();
  // Compared with null and not just tested for truth, so that a slot 0 would count as an answer.
  if (startSlot === null) return false;
  const settings = currentCheckSettings();
  // Thrown and not shown here: printAndAssign turns it into a notice. The check stands before the
  // paper is opened, so no empty window is left behind.
  if (!settings) throw new Error('Check print settings not loaded yet. Try again in a moment.');
  const paper = openCheckPaper();
  if (!paper) return false;
  // The number comes from the assignment at the same index, because the queued check has none yet.
  const printed = checks.map((check, index) => {
    const content: PrintedCheck = {
      date: check.transaction_date,
      payee: check.payee_name,
      payeeAddress: check.payee_address,
      amount: check.total_debit,
      memo: check.memo,
      checkNumber: assignments[index]!.checkNumber,
      splitLines: check.lines,
    };
    // Paychecks get their stub added, which carries the company's name; other checks are printed
    // with their split lines as they are.
    return check.is_paycheck ? withPaystub(content, state.company?.name ?? '') : content;
  });
  // Awaited to the end, since the question whether the checks came out right makes sense only
  // afterwards.
  await paper.printToTheEnd(checkDocument(settings, printed, startSlot));
  return true;
}

/** A list of the batch, for the file or for whoever signs the checks. */
async function printSlip(): Promise<void> {
  // The slip doesn't go through withNumbers: nothing is claimed, and its numbers are those the
  // batch would get now. If the batch can't be built, no window is opened. There is no await
  // before openPaper, so the window still opens as part of the click, which pop-up blockers
  // demand.
  const batch = ctpBuildAssignments('print');
  const paper = batch && openPaper('Pop-up blocked — allow pop-ups to print the assignment slip.');
  if (paper) await printToTheEnd(paper, slipPage(batch));
}

/**
 * Builds a whole page of its own, with its styles inside, because the paper doesn't share those of
 * the app. An amount that can't be read as money is printed as zero.
 */
function slipPage({ checks, assignments }: Batch): string {
  const company = state.company?.name ?? '';
  const rows = checks.map(
    (
      check,
      index,
    ) => markup`<tr><td>${assignments[index]!.checkNumber}</td><td>${formatDateDisplay(check.transaction_date)}</td>
<td>${check.payee_name || '—'}</td><td>${check.bank_account_name}</td><td class="amount">${formatMoney(toCents(check.total_debit) ?? 0)}</td></tr>`,
  );
  // On a long list the head of the table is repeated on each sheet, and no row is split between
  // two.
  return markup`<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Check Print Batch — ${company}</title><style>
@page { margin: 0.5in; }
body { font: 10pt/1.4 Helvetica, Arial, sans-serif; }
table { width: 100%; border-collapse: collapse; }
th, td { padding: 3pt 8pt 3pt 0; border-bottom: 0.5pt solid #d1d5db; text-align: left; }
.amount { padding-right: 0; text-align: right; }
thead { display: table-header-group; }
tr { break-inside: avoid; }</style></head>
<body><h1>${company}</h1><p>Check Print Batch — ${new Date().toLocaleString()}</p>
<table><thead><tr><th>Check #</th><th>Date</th><th>Payee</th><th>Bank Account</th><th class="amount">Amount</th></tr></thead>
<tbody>${rows}</tbody></table>
<p>After printing this list, load your pre-printed check stock and use the Account Register or each check's edit screen to print the actual checks.</p></body></html>`
    .text;
}

/**
 * Plain text for the confirm dialogs, one number to a line in the order of the batch, so the user
 * can compare them with the stock before agreeing.
 */
function listNumbers({ assignments }: Batch): string {
  return assignments.map(({ checkNumber }) => `  • ${checkNumber}`).join('\n');
}

// An elimination by hand: a balanced entry over accounts of several companies of the group.

import { draw, drawInto, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney } from '../../../frame/common/money.ts';
import { eliminationTypes } from '../../common/runs.ts';
import { CompanyAccounts, offerAccounts } from '../company-accounts.ts';
import { consolidation, readRunAgain } from '../consolidation-view.ts';

// Lets a user enter an elimination line by line in a modal and saves it to a run. Opening it
// stores the run's id, forgets the accounts read before and draws two starting lines. The lines
// live only in the page: readLines turns the rows into values whenever they are needed, for the
// balance bar after each change and once more when saving. The callbacks use container, accounts
// and runId, which are declared further down, and can do so because they run only after the whole
// module has loaded.
mountModal({
  id: 'manualEliminationModal',
  title: 'Manual Elimination',
  size: 'large',
  body: html`<div class="form-grid">
      <label class="field" for="manualElimDescription"><span>Description</span><input class="form-input" id="manualElimDescription" autocomplete="off"></label>
      <label class="field" for="manualElimType"><span>Kind</span><select class="form-select" id="manualElimType">${Object.entries(
        eliminationTypes,
      ).map(([type, name]) => html`<option value=${type}>${name}</option>`)}</select></label></div>
    <div class="stack" id="manualElimLinesContainer"></div>
    <div><button type="button" class="btn btn-quiet" @click=${() => addManualEliminationLine()}>${icon('add')}Add line</button></div>
    <div class="message toolbar" id="manualElimBalanceBar" role="status"><span></span><span class="spacer"></span><strong id="manualElimBalanceStatus"></strong></div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="manualElimSubmitBtn">Save entry</button>`,
  onOpen: (id: number) => {
    runId = id;
    accounts.forget();
    field('manualElimDescription').value = '';
    field('manualElimType').value = 'other';
    // Lines are added to the container, so those of the last opening have to go first.
    draw(container, '');
    // One line for each side, as an entry needs at least two complete ones.
    for (const side of ['debit', 'credit']) addManualEliminationLine(side);
  },
  // Wrapped so that runId is read when saving; at mounting it is still 0.
  save: (requestKey) => submitManualElimination(runId, requestKey),
});
/**
 * Found only now, because mountModal above is what puts it into the page.
 */
const container = document.getElementById('manualElimLinesContainer')!;
const accounts = new CompanyAccounts();
let runId = 0;

export const openManualEliminationModal = (id: number): Promise<boolean> => openModal('manualEliminationModal', id);

export function addManualEliminationLine(side = 'debit'): void {
  // Members come from the group chosen in the view. If none is found the list is empty, and the
  // select has only its prompt.
  const members = consolidation.groups.find(({ id }) => id === consolidation.groupId)?.members ?? [];
  // A member without a name can't be listed, and leaving it out here is what allows the sorting
  // below to rely on names.
  const known = members.filter((member) => member.company_name !== null);
  const byName = known.toSorted((one, other) => one.company_name!.localeCompare(other.company_name!));
  const row = drawInto(
    container,
    html`<div class="manual-elim-row">
      <select class="form-select manual-elim-company" aria-label="Entity"><option value="">— Entity —</option>${byName.map(
        (member) => html`<option value=${member.company_id}>${member.company_name}</option>`,
      )}</select>
      <select class="form-select manual-elim-account" aria-label="Account"></select>
      <select class="form-select manual-elim-type" aria-label="Side"><option value="debit">Debit</option><option value="credit">Credit</option></select>
      <input class="form-input amount amount-field manual-elim-amount" inputmode="decimal" placeholder="0.00" aria-label="Amount">
      <button type="button" class="row-button delete" title="Remove line" aria-label="Remove line">${icon('delete')}</button></div>`,
  );
  const company = row.querySelector<HTMLSelectElement>('.manual-elim-company')!;
  row.querySelector<HTMLSelectElement>('.manual-elim-type')!.value = side;
  // No company is picked in a new line, so the account select holds only the hint to do that
  // first.
  offerAccounts(accountOf(row), noEntity);
  company.addEventListener('change', () => void onManualEliminationCompanyChange(company));
  row.querySelector('button')!.addEventListener('click', () => {
    row.remove();
    // A removed row can't report its own change any more, so the totals are taken anew by hand.
    recalcManualEliminationBalance();
  });
  // Changes in the selects and the amount bubble up to the row, so listening here covers all its
  // fields.
  for (const event of ['input', 'change']) row.addEventListener(event, recalcManualEliminationBalance);
  recalcManualEliminationBalance();
}

const noEntity = '— Pick entity first —';
const accountOf = (row: Element) => row.querySelector<HTMLSelectElement>('.manual-elim-account')!;

export async function onManualEliminationCompanyChange(company: HTMLSelectElement): Promise<void> {
  const account = accountOf(company.closest('.manual-elim-row')!);
  // Remembered because the select may change while the accounts load. If 3 is picked and then 5,
  // the answer for 3 finds the value 5 and is dropped; the call for 5 fills the list.
  const companyId = company.value;
  // The former company's accounts are replaced before anything is awaited, so they can't be picked
  // for the new one.
  offerAccounts(account, companyId ? 'Loading accounts…' : noEntity);
  if (!companyId) return;
  try {
    const list = await accounts.read(companyId);
    if (company.value === companyId) offerAccounts(account, '— Select account —', list);
  } catch (error) {
    offerAccounts(account, 'Error loading accounts');
    throw error;
  }
}

interface Line {
  /**
   * 0 when nothing is chosen, since Number turns the empty value into 0; isComplete relies on
   * that.
   */
  company_id: number;
  account_id: number;
  side: string;
  /**
   * Whole cents, so that debits and credits can be compared exactly. An amount that can't be read
   * counts as 0.
   */
  cents: number;
}

function readLines(): Line[] {
  return [...container.querySelectorAll('.manual-elim-row')].map((row) => ({
    company_id: Number(row.querySelector<HTMLSelectElement>('.manual-elim-company')!.value),
    account_id: Number(accountOf(row).value),
    side: row.querySelector<HTMLSelectElement>('.manual-elim-type')!.value,
    cents: readAmountField(row.querySelector<HTMLInputElement>('.manual-elim-amount')!) ?? 0,
  }));
}

/**
 * A line counts only with a company, an account and an amount above zero.
 */
const isComplete = ({ company_id, account_id, cents }: Line) => cents > 0 && company_id > 0 && account_id > 0;

export function recalcManualEliminationBalance(): void {
  const lines = readLines();
  const total = (side: string) => lines.reduce((sum, line) => sum + (line.side === side ? line.cents : 0), 0);
  const [debits, credits] = [total('debit'), total('credit')];
  const isEmpty = debits === 0 && credits === 0;
  // Equal totals aren't enough. A debit and a credit of 100.00 each make 10000 cents, but if one
  // of them has no account there is only one complete line, and saving stays disabled.
  const isShort = lines.filter(isComplete).length < 2;
  const isBalanced = !isEmpty && debits === credits;
  const bar = document.getElementById('manualElimBalanceBar')!;
  // The order decides: an empty entry has no tone, too few complete lines come before the question
  // of balance, and only then is it success or error. The wording of the status below follows the
  // same order.
  const tone = isEmpty ? '' : isShort ? 'message-warning' : isBalanced ? 'message-success' : 'message-error';
  bar.className = `message toolbar ${tone}`;
  bar.firstElementChild!.textContent = isEmpty
    ? 'Add lines to balance the entry.'
    : `Total Dr: ${formatMoney(debits)} · Total Cr: ${formatMoney(credits)}`;
  document.getElementById('manualElimBalanceStatus')!.textContent = isEmpty
    ? ''
    : isShort
      ? 'Need ≥2 complete lines'
      : isBalanced
        ? '✓ Balanced'
        : `Off by ${formatMoney(Math.abs(debits - credits))}`;
  field('manualElimSubmitBtn').disabled = !isBalanced || isShort;
}

export async function submitManualElimination(id: number, request_key: string): Promise<boolean> {
  // Lines that aren't complete are left out of what is sent. side and cents are replaced by a
  // debit and a credit, one of which is 0: 12550 cents on the debit side become a debit of 125.50
  // and a credit of 0.
  const lines = readLines()
    .filter(isComplete)
    .map(({ side, cents, ...line }) => {
      const amount = centsToDecimal(cents);
      return { ...line, debit: side === 'debit' ? amount : 0, credit: side === 'credit' ? amount : 0 };
    });
  // Counted again here, as this function is exported and can be called without the button that
  // recalcManualEliminationBalance disables. Nothing has been sent when it returns false.
  if (lines.length < 2) {
    showNotice('Need at least 2 complete lines.', 'error');
    return false;
  }
  await request('POST', `/api/consolidation-runs/${id}/eliminations`, {
    description: field('manualElimDescription').value.trim(),
    entry_type: field('manualElimType').value,
    lines,
    request_key,
  });
  showNotice('Manual elimination entry saved', 'success');
  // Comes after the request has succeeded, so that the new entry is among those read; a failed
  // request throws before the notice.
  await readRunAgain(id);
  return true;
}

// Accounts of the file that nobody found here: their entries wait in suspense until somebody says where they belong.
import { confirmDialog, messageDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { suggestTypeOfEntries } from '../../common/account-guess.ts';
import { leafOf } from '../../common/master-lists.ts';
import type { SuspenseAccount, SuspenseListing } from '../../common/migration-answers.ts';
import { generateAccountTypeOptions } from './account-type-choice.ts';

/**
 * Lists the suspense accounts in a dialog and moves their entries to the accounts chosen for them.
 * Opening it fetches the listing, which is kept and drawn as one row per account; the choices
 * themselves live in the selects of those rows, and chosenRows reads them both for the counter and
 * for the submission. A new account can be made inside a row, where a small form takes the place
 * of the select for a while. Nothing is moved before the user confirms, and then all the chosen
 * rows go to the server in one request.
 */
const modalId = 'resolveSuspenseModal';
/**
 * Accounts whose name contains this are kept out of the picker, so entries cannot be moved from
 * one suspense account into another.
 */
const tag = '(IMPORT SUSPENSE)';
/**
 * Shares the select with account ids, so it must never look like a number. chosenRows counts it as
 * no choice.
 */
const createNew = '__create__';

const modal = mountModal({
  id: modalId,
  title: 'Resolve suspense accounts',
  subtitle: 'The import did not find these accounts here. Say for each where its entries belong.',
  size: 'large',
  body: html`<p id="resolveSuspenseLoading">Loading…</p>
    <p id="resolveSuspenseEmpty" class="hidden">Every account of your old books was found. Nothing waits in suspense.</p>
    <div id="resolveSuspenseContent" class="hidden table-wrap"><table class="table"><thead><tr><th>In your old books</th>
      <th class="col-quantity amount">Entries</th><th class="col-amount amount roomy">Balance</th><th>Account here</th>
      <th class="roomy">When empty</th></tr></thead><tbody id="resolveSuspenseTableBody"></tbody></table></div>`,
  footer: html`<span class="text-muted"><span id="resolveSuspenseSelectedCount">0</span> selected</span><span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="button" class="btn btn-primary writes" id="resolveSuspenseSubmitBtn" @click=${submitSuspenseResolution}>Resolve Selected</button>`,
  onOpen: loadListing,
});
const rows = modal.querySelector('tbody')!;
// Listens on the table body because the rows are drawn anew at every opening. The type select in
// the form for a new account sends its change events here as well, hence the check of the class.
rows.addEventListener('change', ({ target }) => {
  const select = target as HTMLSelectElement;
  if (!select.matches('.suspense-target-select')) return;
  if (select.value === createNew) offerNewAccount(select);
  updateResolveSuspenseSelectedCount();
});

/**
 * The rows carry only the id; the debit and credit totals for guessing a type and the entry counts
 * for the question are looked up here.
 */
let _resolveSuspenseData: SuspenseListing | null = null;
/** What stood in a cell before the form for a new account took its place. */
const formerContents = new WeakMap<Element, ChildNode[]>();

export const showResolveSuspenseModal = (): Promise<boolean> => openModal(modalId);
export const closeResolveSuspenseModal = (): Promise<boolean> => closeModal(modalId);

async function loadListing(): Promise<void> {
  showBlock('Loading');
  const loading = document.getElementById('resolveSuspenseLoading')!;
  // An earlier failure may have left its message in this block, so the text is put back at each
  // opening.
  draw(loading, 'Loading…');
  try {
    const listing = await latest(modal, request<SuspenseListing>('GET', '/api/qb-import/suspense-accounts'));
    if (!listing) return;
    // Has to be done before the rows are drawn: a suggested target can be selected only if its
    // account is among the options.
    await accountList.load();
    _resolveSuspenseData = listing;
    renderResolveSuspenseModal(listing);
  } catch (error) {
    const { message } = error as Error;
    draw(loading, html`<span class="text-danger" role="alert">Error loading suspense accounts: ${message}</span>`);
  }
}

/**
 * Shows one of the three blocks and hides the others. The submit button is enabled with the table
 * alone, so nothing can be sent while loading, after an error or with an empty listing.
 */
function showBlock(shown: 'Loading' | 'Empty' | 'Content'): void {
  for (const block of ['Loading', 'Empty', 'Content'])
    document.getElementById(`resolveSuspense${block}`)!.classList.toggle('hidden', block !== shown);
  field('resolveSuspenseSubmitBtn').disabled = shown !== 'Content';
}

function renderResolveSuspenseModal({ suspenseAccounts }: SuspenseListing): void {
  draw(rows, suspenseAccounts.map(rowTemplate));
  // There is one such select per row, in the order of the listing, so the index leads back to the
  // account.
  for (const [index, select] of rows.querySelectorAll<HTMLSelectElement>('.suspense-target-select').entries()) {
    accountPicker(select, {
      placeholder: 'Choose an account…',
      where: ({ account_name: name }) => !name.includes(tag),
    });
    // Set after the picker is in place. Without a suggestion the value is empty and the row does
    // not count as chosen until the user picks something.
    select.value = String(suspenseAccounts[index]!.suggested_target?.id ?? '');
  }
  updateResolveSuspenseSelectedCount();
  showBlock(suspenseAccounts.length > 0 ? 'Content' : 'Empty');
}

function rowTemplate({ id, original_name: name, transaction_count: count, balance }: SuspenseAccount) {
  return html`<tr data-suspense-id=${id}><td class="clip" title=${name}>${name}</td>
    <td class="amount">${count.toLocaleString('en-US')}</td>${amountCell(balance, 'roomy')}
    <td class="suspense-target-cell"><select class="suspense-target-select" aria-label="Account for ${name}">
      <option value=${createNew}>Create a new account…</option></select></td>
    <td class="roomy"><label class="checkbox"><input type="checkbox" class="suspense-delete-checkbox" checked> Delete</label></td></tr>`;
}

/**
 * Rows without a usable choice drop out through the empty array. That includes a row whose cell
 * holds the form for a new account, as its select is out of the document then. Values of "12",
 * "__create__" and "" in three rows leave one, with target 12.
 */
const chosenRows = () =>
  [...rows.querySelectorAll<HTMLTableRowElement>('tr[data-suspense-id]')].flatMap((row) => {
    const target = row.querySelector<HTMLSelectElement>('.suspense-target-select')?.value;
    return target && target !== createNew ? { row, target: Number(target) } : [];
  });

export function updateResolveSuspenseSelectedCount(): void {
  document.getElementById('resolveSuspenseSelectedCount')!.textContent = String(chosenRows().length);
}

/** In the place of the choice, so that the list stays in sight. */
function offerNewAccount(select: HTMLSelectElement): void {
  // Emptied before the select is put aside, so that cancelling brings back a row without a choice,
  // from which the option for a new account can be picked again.
  select.value = '';
  const cell = select.closest('.suspense-target-cell')!;
  // Compared as text, since dataset values are strings.
  const account = _resolveSuspenseData!.suspenseAccounts.find(
    ({ id }) => String(id) === cell.closest('tr')!.dataset.suspenseId,
  )!;
  const name = leafOf(account.original_name);
  // Only a proposal from the name and the debit and credit totals; the form lets the user change
  // it before creating.
  const type = suggestTypeOfEntries(name, account.total_debits, account.total_credits);
  // The nodes themselves are kept and not their markup, so the select returns with its listeners
  // and options. This has to happen before draw puts the form into the cell.
  formerContents.set(cell, [...cell.childNodes]);
  draw(
    cell,
    html`<div class="new-account"><input class="form-input" name="name" aria-label="Name" .value=${name}>
      <select class="form-select" name="type" aria-label="Type">${generateAccountTypeOptions(type)}</select>
      <div class="toolbar"><button type="button" class="btn btn-small" @click=${createAccount}>Create</button>
        <button type="button" class="btn btn-small btn-quiet" @click=${({ target }: Event) => cancelInlineCreateAccount(target as Element)}>Cancel</button></div></div>`,
  );
  cell.querySelector('input')!.select();
}

async function createAccount({ target }: Event): Promise<void> {
  const button = target as Element;
  // Held in a variable because the button leaves the document when the former contents return, and
  // could no longer lead to the cell.
  const cell = button.closest('.suspense-target-cell')!;
  const [accountName, accountType] = ['name', 'type'].map(
    (name) => cell.querySelector<HTMLInputElement>(`[name=${name}]`)!.value,
  );
  try {
    const { id } = await request<{ id: number }>('POST', '/api/accounts', { accountName, accountType });
    // The order matters: the list is reloaded so that it knows the new account, then the former
    // select comes back, and then the new id is chosen in it. If a request fails, the form stays
    // open with what was typed.
    await accountList.reload();
    cancelInlineCreateAccount(button);
    cell.querySelector('select')!.value = String(id);
    updateResolveSuspenseSelectedCount();
  } catch (error) {
    showFailure(error);
  }
}

/**
 * Serves the Cancel button and also createAccount after success, since both need the select back
 * in its cell. The kept nodes are forgotten afterwards, and a button outside such a cell changes
 * nothing.
 */
export function cancelInlineCreateAccount(button: Element): void {
  const cell = button.closest('.suspense-target-cell');
  if (!cell) return;
  const former = formerContents.get(cell);
  if (former) cell.replaceChildren(...former);
  formerContents.delete(cell);
  updateResolveSuspenseSelectedCount();
}

export async function submitSuspenseResolution(): Promise<void> {
  const mappings = chosenRows().map(({ row, target }) => ({
    suspenseAccountId: Number(row.dataset.suspenseId),
    targetAccountId: target,
    deleteSuspense: row.querySelector<HTMLInputElement>('.suspense-delete-checkbox')?.checked ?? false,
  }));
  // The dialog stays open behind the message, so the choices can still be made.
  if (mappings.length === 0) {
    await messageDialog(
      'Resolve suspense accounts',
      'Pick a target account for at least one suspense account, or click Cancel.',
    );
    return;
  }
  // Holds numbers, as the ids of the listing are compared with them directly. Two chosen accounts
  // with 3 entries and 1 entry make the question speak of 4 entries across 2 suspense accounts.
  const chosen = new Set(mappings.map(({ suspenseAccountId }) => suspenseAccountId));
  const entries = _resolveSuspenseData!.suspenseAccounts
    .filter(({ id }) => chosen.has(id))
    .reduce((sum, account) => sum + account.transaction_count, 0);
  const agrees = await confirmDialog({
    title: 'Resolve suspense accounts',
    message:
      `Reassign ${entries} transaction ${entries === 1 ? 'entry' : 'entries'} across ${countOf(mappings.length, 'suspense account')}?\n\n` +
      'Account balances will be recalculated after the merge.\n\nThis cannot be undone — proceed?',
    confirmText: 'Reassign',
    danger: true,
  });
  if (agrees) await resolve(mappings);
}

async function resolve(mappings: readonly object[]): Promise<void> {
  const button = field('resolveSuspenseSubmitBtn');
  // Keeps a second click from sending the same mappings while the first request is under way.
  button.disabled = true;
  button.textContent = 'Resolving…';
  try {
    const { results } = await request<{ results: { entriesMoved: number; suspenseDeleted: boolean }[] }>(
      'POST',
      '/api/qb-import/resolve-suspense',
      { mappings },
    );
    // Both totals come from the server's answer and not from what was asked for, so the message
    // tells what was in fact moved and deleted.
    const moved = results.reduce((sum, { entriesMoved }) => sum + entriesMoved, 0);
    const deleted = results.filter(({ suspenseDeleted }) => suspenseDeleted).length;
    journalChanged();
    // Closing also lets the results dialog of phase 3, if it is open underneath, ask again which
    // accounts are left.
    await closeResolveSuspenseModal();
    await messageDialog(
      'Resolved!',
      `• ${moved} entries reassigned\n• ${countOf(deleted, 'suspense account')} deleted\n• Account balances recalculated\n\n` +
        'Review your Chart of Accounts to confirm balances are now correct.',
    );
  } catch (error) {
    showFailure(error, 'Error resolving suspense accounts: ');
  } finally {
    // The dialog is mounted once and used again, so the button is restored after success as well
    // as after a failure.
    button.disabled = false;
    button.textContent = 'Resolve Selected';
  }
}

// The form for an existing account, and its deletion.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, RequestError, request } from '../../../frame/browser/request.ts';
import { companyIsKnown } from '../../../frame/browser/state.ts';
import { journalChanged } from '../journal/journal-changes.ts';
import { AccountFields, accountFieldsTemplate } from './account-fields.ts';
import { openNewAccountModal } from './account-form.ts';

/**
 * Loads one account into a modal form, saves what differs and deletes on request. Opening the
 * modal runs fill, which remembers the account and a snapshot of the form; save compares the form
 * with that snapshot. Both are module state, replaced at each opening, so the module serves one
 * edited account at a time. The modal has to be mounted before AccountFields is created, because
 * that class looks its inputs up by id.
 */
let edited: Account | null = null;
/** What the form said when it was opened. */
let filled: Record<string, unknown> | null = null;

const modal = mountModal({
  id: 'editAccountModal',
  title: 'Edit Account',
  formId: 'editAccountForm',
  body: html`${accountFieldsTemplate('edit')}
    <label class="checkbox"><input type="checkbox" id="editAccountActive" name="isActive"> Active</label>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger" @click=${deleteCurrentAccount}>Delete</button>
    <span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save,
});
const form = modal.querySelector('form')!;
/**
 * ownId is a function because the edited account changes with each opening, while this object is
 * created once.
 */
const fields = new AccountFields('edit', form, { ownId: () => edited?.id ?? null, addParent });

/** Reads the account and opens its form. */
export async function editAccount(accountId: number): Promise<void> {
  try {
    // When no account comes back, no form opens.
    const account = await latest(form, request<Account>('GET', `/api/accounts/${accountId}`));
    if (account) await openEditAccountModal(account);
  } catch (error) {
    // An aborted request is no failure to the user, so it passes without a notice.
    if (isAborted(error)) return;
    const sentence =
      error instanceof RequestError ? 'Failed to load account details' : 'Error loading account. Please try again.';
    showNotice(sentence, 'error');
  }
}

export function openEditAccountModal(account: Account): Promise<boolean> {
  return openModal('editAccountModal', account);
}

/**
 * Runs as the modal opens, for accounts read by editAccount as well as for those handed straight
 * to openEditAccountModal.
 */
async function fill(account: Account): Promise<void> {
  edited = account;
  form.dataset.accountId = String(account.id);
  // The programs must be on offer before the fields are filled, or the select would have no option
  // for the stored program_id. The loaded accounts are needed to look up the parent.
  const [accounts] = await Promise.all([accountList.load(), companyIsKnown(), fields.offerPrograms()]);
  fields.fill({
    values: {
      accountName: account.account_name,
      accountType: account.account_type,
      accountNumber: account.account_number,
      detailType: account.detail_type,
      description: account.description,
      isBankAccount: account.is_bank_account,
      functional_classification: account.functional_classification,
      account_subtype: account.account_subtype,
      program_id: account.program_id,
      isActive: account.is_active !== false,
    },
    parent: await parentOf(account, accounts),
  });
  // The snapshot is taken from the form and not from the account, so both sides of the comparison
  // in save have gone through the same reading. If read gave null here, every field would later
  // count as changed.
  filled = fields.read();
}

/** An inactive parent is on no list, but stays the parent. */
async function parentOf({ parent_account_id: id }: Account, accounts: readonly Account[]): Promise<Account | null> {
  // An account at the top has no parent, so no request is made.
  if (id === null) return null;
  return accounts.find((account) => account.id === id) ?? request<Account>('GET', `/api/accounts/${id}`);
}

/** Sends what was changed here, so that changes of others who have the form open stay. */
async function save(): Promise<boolean> {
  // Has to come before read, which refuses a typed parent name that has no account id yet.
  await fields.findParent();
  const account = fields.read();
  if (!account || !edited) return false;
  // If only the name went from 'Cash' to 'Petty Cash', this holds { accountName: 'Petty Cash' }
  // and nothing else.
  const changes = Object.fromEntries(Object.entries(account).filter(([name, value]) => value !== filled?.[name]));
  // Other subtypes than the ones that the form offers belong to the type.
  if (changes.accountType && !fields.showsSubtype()) changes.account_subtype = null;
  await request('PUT', `/api/accounts/${edited.id}`, changes);
  showNotice(`Account "${account.accountName}" updated`, 'success');
  // Waits for the fresh list before reporting success, so the update is in the list by the time
  // save ends.
  await accountList.reload();
  return true;
}

/**
 * Passes the current type along, since the parent picker offers accounts of that type only.
 */
function addParent(typedName: string): void {
  void openNewAccountModal({
    name: typedName,
    type: fields.accountType(),
    // Puts the new account into the parent field with its id, as if it had been picked from the
    // list.
    onCreated: (id, name) => fields.parent.fill(name, id),
  });
}

export async function deleteCurrentAccount(): Promise<void> {
  const { accountId } = form.dataset;
  const name = (document.getElementById('editAccountName') as HTMLInputElement).value;
  if (!accountId) {
    showNotice('No account selected', 'error');
    return;
  }
  const question = `Are you sure you want to delete "${name}"?\n\nThis action cannot be undone. The account can only be deleted if it has no transactions.`;
  const done = `Account "${name}" deleted successfully`;
  // When the deletion doesn't go through, the form stays open as it was.
  if (!(await deleteRecord(`/api/accounts/${accountId}`, 'account', question, { done }))) return;
  // Comes before closing, so that leftover entries for the deleted account no longer count as
  // unsaved.
  markModalSaved('editAccountModal');
  await closeModal('editAccountModal');
  journalChanged();
}

// The form for a new account. A parent that doesn't exist yet is created in the same form, which then goes on with the
// account that was begun.

import { drawInto, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal, renewRequestKey } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { companyIsKnown } from '../../../frame/browser/state.ts';
import { AccountFields, type AccountFormState, accountFieldsTemplate } from './account-fields.ts';

type AccountCreated = (accountId: number, accountName: string) => unknown;

interface NewAccountOptions {
  name?: string;
  type?: string;
  parent?: Account;
  /** Called once the account is there and the list of accounts has it. */
  onCreated?: AccountCreated;
}

/** The forms that wait for a parent, the one begun last at the end. */
let waitingForms: AccountFormState[] = [];
let created: { id: number; name: string } | null = null;

// Whoever opens the form from outside sets these before; both serve one opening.
let prefilledName: string | null = null;
let onCreated: AccountCreated | null = null;
publishValue(
  '_prefilledAccountName',
  () => prefilledName,
  (name: string | null) => (prefilledName = name),
);
publishValue(
  '_onAccountCreated',
  () => onCreated,
  (callback: AccountCreated | null) => (onCreated = callback),
);

const modal = mountModal({
  id: 'newAccountModal',
  title: 'Setup New Account',
  formId: 'newAccountForm',
  saveText: 'Create Account',
  body: html`${accountFieldsTemplate('new')}`,
  onOpen: begin,
  save,
  onClose: finish,
});
const banner = drawInto(
  modal.querySelector('.modal-body')!,
  html`<div id="parentAccountModeBanner" class="message hidden">
  Creating a parent account. Save it and you'll return to finish your original account.
  <button type="button" class="btn btn-small" @click=${cancelParentAccountCreation}>${icon('back')}Back</button></div>`,
);
modal.querySelector('.modal-body')!.prepend(banner);
const fields = new AccountFields('new', modal.querySelector('form')!, { addParent: startParentAccountCreation });

/** Opens an empty form. False when it could not be opened. */
export async function openNewAccountModal(options: NewAccountOptions = {}): Promise<boolean> {
  if (!requireCompanySelection('account creation')) return false;
  return openModal('newAccountModal', options);
}

async function begin({ name, type, parent, onCreated: callback }: NewAccountOptions = {}): Promise<void> {
  // Its reporting standard decides which fields there are.
  await companyIsKnown();
  await fields.offerPrograms();
  waitingForms = [];
  created = null;
  if (callback) onCreated = callback;
  fields.reset({ accountName: name ?? prefilledName ?? '', accountType: type ?? parent?.account_type ?? '' });
  fields.setParent(parent ?? null);
  prefilledName = null;
  showDepth();
}

async function save(requestKey: string): Promise<boolean> {
  await fields.findParent();
  const account = fields.read();
  if (!account) return false;
  const { id } = await request('POST', '/api/accounts', { ...account, request_key: requestKey });
  const name = String(account.accountName);
  showNotice(`Account "${name}" created`, 'success');
  const waiting = waitingForms.pop();
  if (!waiting) {
    created = { id, name };
    return true;
  }
  renewRequestKey('newAccountModal');
  void accountList.reload();
  fields.fill({ ...waiting, parent: { id, account_name: name } });
  showDepth();
  return false;
}

/** The field that asked for the account gets it, and with it the focus. */
async function finish(): Promise<void> {
  const callback = onCreated;
  onCreated = null;
  if (!created) return;
  const { id, name } = created;
  created = null;
  await accountList.reload();
  await callback?.(id, name);
}

/** Puts the form aside and begins another one for its parent, which has the same type. */
function startParentAccountCreation(prefillName = ''): void {
  waitingForms.push(fields.state());
  fields.reset({ accountName: prefillName, accountType: fields.accountType() });
  showDepth();
  document.getElementById('accountName')!.focus();
}

/** Gives the parent up and goes back to the form that waits for it. */
function cancelParentAccountCreation(): void {
  const waiting = waitingForms.pop();
  if (!waiting) return;
  fields.fill(waiting);
  showDepth();
}

function showDepth(): void {
  const isParent = waitingForms.length > 0;
  modal.querySelector('.modal-title')!.textContent = isParent ? 'Setup Parent Account' : 'Setup New Account';
  modal.querySelector('[type="submit"]')!.textContent = isParent ? 'Create Parent & Continue' : 'Create Account';
  banner.classList.toggle('hidden', !isParent);
}

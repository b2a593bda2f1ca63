// Sends a line of a stored invoice to another income account, in the books too.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { InvoiceDetail, SavedInvoice } from '../../common/invoices.ts';

/**
 * What the open dialog is about. onOpen sets it and save reads it, so save must not run before the
 * dialog has been opened.
 */
let line: { id: number; invoice: InvoiceDetail };

mountModal({
  id: 'editItemAccountModal',
  title: 'Change account',
  size: 'small',
  body: html`<div class="field"><label class="field-label" for="newItemAccountId">Account</label>
      <select id="newItemAccountId"></select></div>
    <label class="checkbox"><input type="checkbox" id="editItemShowAllAccounts" data-unguarded> Offer all accounts</label>`,
  // The dialog is mounted once and used for every line, so the tick and the choice of the previous
  // line have to be replaced here.
  onOpen: (opened: typeof line, accountId: number | null) => {
    line = opened;
    field('editItemShowAllAccounts').checked = false;
    field('newItemAccountId').value = String(accountId ?? '');
  },
  save,
});
accountPicker(field('newItemAccountId') as unknown as HTMLSelectElement, {
  placeholder: 'Select Account',
  // Any type that ends in "income" passes, in upper or lower case. The tick lifts the restriction.
  where: ({ account_type: type }) => /income$/i.test(type) || field('editItemShowAllAccounts').checked,
});

/**
 * The id has to belong to one of the items of this invoice; otherwise there is no account to read.
 */
export function editInvoiceItemAccount(id: number, invoice: InvoiceDetail): Promise<boolean> {
  const { account_id } = invoice.items.find((item) => item.id === id)!;
  return openModal('editItemAccountModal', { id, invoice }, account_id);
}

async function save(): Promise<boolean> {
  // An empty choice becomes 0, which counts as none.
  const accountId = Number(field('newItemAccountId').value);
  if (!accountId) {
    showNotice('Please select an account', 'error');
    return false;
  }
  const { id } = line;
  const body = { account_id: accountId };
  const saved = await changeJournal<SavedInvoice>('edit', 'PATCH', `/api/invoice-items/${id}/account`, body);
  // Nothing was stored, so the books aren't announced as changed and no success is reported.
  if (!saved) return false;
  booksChanged(saved);
  showNotice('Account updated successfully', 'success');
  return true;
}

// Which ledger account gets the lines of which account at the bank.
import { askAndSend } from '../../../../frame/browser/asked-changes.ts';
import { drawInPlace, html } from '../../../../frame/browser/draw.ts';
import { complainAbout } from '../../../../frame/browser/form.ts';
import { accountList } from '../../../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import type { AvailableAccount, BankMapping, UnmappedAccount } from '../../../common/bank-links.ts';
import { freeBankAccounts, loadBankSyncData } from './links-data.ts';

/** 'Checking ••••1234'. */
export function nameOfBankAccount({ name, institutionName, lastFour }: Partial<AvailableAccount>): string {
  // An empty name is passed over like a missing one, because of ||. Without last digits the dots
  // are left out too: 'Savings' stays 'Savings'.
  return `${name || institutionName || 'Bank Account'}${lastFour ? ` ••••${lastFour}` : ''}`;
}

/** Makes a ledger account for an account at the bank, and has its lines go there. */
export async function createLocalAccountAndConnect(bankAccountId: string): Promise<void> {
  // The free accounts may have changed since the caller got the id, so the account is looked up
  // anew, and no ledger account is made for one that is gone. Ids are compared as text.
  const bankAccount = freeBankAccounts().find((each) => String(each.id) === bankAccountId);
  if (!bankAccount) {
    showNotice('That bank account is no longer available. Try "Refresh Accounts" on the connection.', 'warning');
    return;
  }
  // Either field may tell of a card, in capitals or not: type 'credit' with subtype 'credit_card'
  // gives a 'Credit Card' that isn't marked as a bank account, while 'depository' with 'checking'
  // gives a 'Bank' account.
  const isCard = /credit/i.test(`${bankAccount.type} ${bankAccount.subtype}`);
  // The cut takes the end, so a long name loses its digits first: 98 characters and ' ••••1234'
  // make 107, of which the space and one dot are kept.
  const accountName = nameOfBankAccount(bankAccount).slice(0, 100);
  try {
    const { accountId, id } = await request<{ accountId?: number; id?: number }>('POST', '/api/accounts', {
      accountName,
      accountType: isCard ? 'Credit Card' : 'Bank',
      isBankAccount: !isCard,
    });
    // Done before connecting, because the ledger account exists by now even if the next request
    // fails.
    accountList.invalidate();
    // The new id may come under either name; accountId goes first. It is needed for the mapping,
    // so the two requests can't run side by side.
    await connect(accountId ?? id!, bankAccount);
    showNotice(`Created "${accountName}" and connected it for syncing.`, 'success');
  } catch (error) {
    showFailure(error, 'Could not connect account: ');
  }
  // Runs after a failure as well, so that the page shows how things stand on the server.
  await loadBankSyncData();
}

export async function removeBankMapping(mappingId: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Remove the connection',
    message: 'Remove this bank connection? Transactions already imported will remain.',
    confirmText: 'Remove',
    danger: true,
    method: 'DELETE',
    path: `/api/bank-sync/mappings/${mappingId}`,
    done: 'Mapping removed',
    refused: 'Failed to remove: ',
  });
  if (isDone) await loadBankSyncData();
}

/**
 * Both ways of connecting end here: with a ledger account just made, and with one chosen in the
 * dialog. Failures are left to the callers. The details of the bank account are sent along with
 * its id, some under other names.
 */
function connect(localAccountId: number, bankAccount: AvailableAccount): Promise<unknown> {
  const { id, name, type, subtype, lastFour, connectionId, institutionName, connectionLabel } = bankAccount;
  return request('POST', '/api/bank-sync/mappings', {
    localAccountId,
    tellerAccountId: id,
    tellerAccountName: name,
    accountType: type,
    accountSubtype: subtype,
    lastFour,
    connectionId,
    institutionName,
    connectionLabel,
  });
}

/**
 * Set when the dialog opens and read when it is saved, so createBankMapping() relies on the dialog
 * having been opened through openBankMapping().
 */
let ledgerAccount: Pick<UnmappedAccount, 'id' | 'account_name'>;

const mappingModal = mountModal({
  id: 'bankMappingModal',
  title: 'Connect to Bank',
  body: html`<div class="stack"><p id="bankMappingAccount"></p>
    <label class="field"><span>Search</span><input class="form-input" id="bankAccountSearchFilter" type="search"
      @input=${filterBankAccountOptions}></label>
    <label class="field"><span>Bank account</span><select class="form-select" id="tellerAccountSelect"></select></label></div>`,
  saveText: 'Connect',
  onOpen(account: UnmappedAccount) {
    ledgerAccount = account;
    // The reset must come before filterBankAccountOptions(), which reads the search field: a text
    // left from the last time would otherwise hide accounts.
    mappingModal.querySelector('form')!.reset();
    mappingModal.querySelector('#bankMappingAccount')!.textContent =
      `Which bank account records into ${account.account_name}?`;
    filterBankAccountOptions();
  },
  save: createBankMapping,
});
/**
 * Can only be found once the dialog is mounted. The filter uses it too, but runs no earlier than
 * the first opening or typing.
 */
const bankAccountChoice = mappingModal.querySelector<HTMLSelectElement>('#tellerAccountSelect')!;

export const openBankMapping = (account: UnmappedAccount): Promise<boolean> => openModal('bankMappingModal', account);

/** Offers the accounts in whose names, banks or last digits the text occurs. */
export function filterBankAccountOptions(): void {
  const text = mappingModal.querySelector<HTMLInputElement>('#bankAccountSearchFilter')!.value.trim().toLowerCase();
  // An empty text occurs in every name, so it offers all free accounts. The institution is added
  // because nameOfBankAccount() leaves it out where the account has a name of its own.
  const found = freeBankAccounts().filter((account) =>
    `${nameOfBankAccount(account)} ${account.institutionName}`.toLowerCase().includes(text),
  );
  // Connections with the same label share one group, and the groups stand in the order in which
  // their first accounts were found.
  const banks = [...Map.groupBy(found, ({ connectionLabel, institutionName }) => connectionLabel || institutionName)];
  drawInPlace(
    bankAccountChoice,
    html`<option value="">— choose a bank account —</option>
      ${banks.map(
        ([bank, accounts]) =>
          html`<optgroup label=${bank}>${accounts.map(
            (account) => html`<option value=${account.id}>${nameOfBankAccount(account)}</option>`,
          )}</optgroup>`,
      )}`,
  );
  // The one that is left needn't be chosen.
  if (text && found.length === 1) bankAccountChoice.value = found[0]!.id;
}

async function createBankMapping() {
  const bankAccount = freeBankAccounts().find((each) => each.id === bankAccountChoice.value);
  // The "choose" option has an empty value that matches no account, so saving without a choice
  // ends here, before any request.
  if (!bankAccount) return complainAbout(bankAccountChoice, 'Please select a bank account');
  await connect(ledgerAccount.id, bankAccount);
  showNotice('Account connected successfully!', 'success');
  // Not awaited: the saving is over once the mapping is stored. If connect() fails, neither the
  // notice nor this reading is reached.
  void loadBankSyncData();
}

/**
 * Set on opening and read on saving, as ledgerAccount is for the other dialog.
 */
let resetMapping: BankMapping;

const resetModal = mountModal({
  id: 'resetSyncModal',
  title: 'Sync again from the start',
  size: 'small',
  body: html`<div class="stack"><p>The next sync brings all transactions that the bank still has. Those that you have already
      are left out.</p>
    <label class="field"><span>Only from this day on (optional)</span><input class="form-input" type="date" id="resetSyncFromDate"></label></div>`,
  saveText: 'Reset',
  onOpen(mapping: BankMapping) {
    resetMapping = mapping;
    // Written at each opening, also without a date, so that the day of another mapping never stays
    // in the field.
    startField.value = mapping.sync_from_date ?? '';
  },
  save: resetBankSync,
});
const startField = resetModal.querySelector<HTMLInputElement>('#resetSyncFromDate')!;

export const openResetSync = (mapping: BankMapping): Promise<boolean> => openModal('resetSyncModal', mapping);

async function resetBankSync() {
  const path = `/api/bank-sync/mappings/${resetMapping.id}/reset`;
  // An empty field is sent as null, which stands for no first day. Otherwise the value is
  // year-month-day text, however the browser displays it. The sentence shown afterwards is the
  // server's own.
  const { message } = await request<{ message: string }>('POST', path, { fromDate: startField.value || null });
  showNotice(message, 'success');
  void loadBankSyncData();
}

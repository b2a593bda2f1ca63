// The register of one account: its lines with the balance after each, and a row at its end in which the next entry is
// typed.

import type { Place } from '../../../frame/browser/address.ts';
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { type Account, accountList, customerList, vendorList } from '../../../frame/browser/lists.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged } from '../../../frame/browser/state.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import {
  currentView,
  mountView,
  nameRecord,
  registerView,
  showContent,
  whileShown,
} from '../../../frame/browser/view.ts';
import { needTrackingFields } from '../dimensions/dimension-pickers.ts';
import { onJournalChanged } from '../journal/journal-changes.ts';
import styles from './register.css' with { type: 'text' };
import { toggleReconciliationStatusRegister, watchRegisterRows } from './register-actions.ts';
import { openAdvancedFromEditRegister, openAdvancedFromRegister } from './register-advanced.ts';
import { computeRegisterDateRange, datePresets, getFiscalYearRange } from './register-dates.ts';
import {
  addExcelStyleRegisterRow,
  addRegisterTransactionQuickEntry,
  dropTypedRows,
  editTransactionInline,
  mayDropTypedRows,
  saveExcelRegisterRow,
  updateExcelRegisterRow,
} from './register-entry.ts';
import {
  applyRegisterDatePreset,
  applyTypedDates,
  clearRegisterFilters,
  filterRegisterTransactions,
  loadRegisterSortOrder,
  onRegisterSortOrderChange,
  resetRegisterFilters,
  searchSoon,
} from './register-filters.ts';
import {
  displayRegisterTransactions,
  dropAnswers,
  getOffsetAccountName,
  loadRegisterTransactions,
  noteRegister,
  type PageDirection,
  registerPageNav,
  reloadRegister,
  scrollToNewest,
  updateRegisterPagination,
} from './register-loading.ts';
import { getRegisterContextMenu, hideRegisterContextMenu, watchRegisterMenu } from './register-menu.ts';
import { toggleRegisterSplit } from './register-splits.ts';
import { amountLabels, register } from './register-state.ts';
import { registerBody } from './register-table.ts';
import { applyRegisterTaxColumnVisibility } from './register-tax.ts';
import { cancelEditExcelRegisterRow, cancelExcelRegisterRow, unsavedRows } from './typed-rows.ts';

addStyles(styles);
// Those that other screens call before a register was opened stand in the area's entry.
publish({
  addExcelStyleRegisterRow,
  addRegisterTransactionQuickEntry,
  applyRegisterDatePreset,
  applyRegisterTaxColumnVisibility,
  cancelEditExcelRegisterRow,
  cancelExcelRegisterRow,
  clearRegisterFilters,
  computeRegisterDateRange,
  displayRegisterTransactions,
  editTransactionInline,
  filterRegisterTransactions,
  getFiscalYearRange,
  getOffsetAccountName,
  getRegisterContextMenu,
  hideRegisterContextMenu,
  loadRegisterSortOrder,
  onRegisterSortOrderChange,
  openAdvancedFromEditRegister,
  openAdvancedFromRegister,
  registerPageNav,
  saveExcelRegisterRow,
  toggleReconciliationStatusRegister,
  toggleRegisterSplit,
  updateExcelRegisterRow,
  updateRegisterPagination,
});

/** Where the chart of accounts stood when the register was opened from it. */
let accountsScrollPosition = 0;

/**
 * The ids in this template are how the code below and the other register modules find their
 * elements, so they can't be renamed here alone. Payment and Deposit are mere defaults that
 * showHeadings replaces for the type of the account. Pages count from the newest line whatever the
 * order on screen: "next" leads to older lines.
 */
const section = mountView('register', {
  parent: 'accounts',
  openParent: goBackToAccounts,
  actions: html`<button type="button" class="btn btn-quiet" @click=${printRegister}>${icon('print')}Print</button>
    <button type="button" class="btn btn-primary" id="registerAddLine" @click=${() => addExcelStyleRegisterRow()}
      >${icon('add')}New entry</button>`,
  body: html`${controlsTemplate()}
    <div class="table-wrap fills-view" id="registerScroll">
      <table id="registerTable" class="table excel-register-table register-no-tax">
        <thead><tr>
          <th class="col-date">Date</th><th class="col-payee">Payee</th><th class="col-ref">Ref</th><th class="col-type">Type</th>
          <th class="col-memo">Memo</th><th class="col-amount amount" id="registerPaymentHead">Payment</th>
          <th class="col-amount amount" id="registerDepositHead">Deposit</th>
          <th class="col-account">Account</th><th class="col-balance amount">Balance</th>
          <th class="col-status" title="Reconciled">${icon('reconcile')}</th><th class="col-actions"><span class="visually-hidden">Actions</span></th>
        </tr></thead>
        <tbody id="registerTableBody"></tbody>
      </table>
    </div>
    <nav id="registerPagination" class="table-foot hidden" aria-label="Pages">
      <span id="registerTotalInfo"></span><span class="spacer"></span><span id="registerPageInfo"></span>
      <span class="pager">${pageButton('regPageFirst', 'first', 'first', 'Newest lines')}
        ${pageButton('regPagePrev', 'prev', 'left', 'Newer lines')}${pageButton('regPageNext', 'next', 'right', 'Older lines')}
        ${pageButton('regPageLast', 'last', 'last', 'Oldest lines')}</span>
    </nav>`,
});
// Title and subtitle are drawn by mountView and not by the template above, so they get their ids
// afterwards. If either were missing, loading the module would fail here.
section.querySelector('.content-title')!.id = 'registerAccountName';
section.querySelector('.record-title > p')!.id = 'registerAccountInfo';
// Watching the table body once is enough, as openings replace its rows and not the body itself. It
// has to exist already, so this comes after mountView.
watchRegisterRows(registerBody());
watchRegisterMenu();

// Decides what the view shows: the account that the address names if it is another than the open
// one, a hint if none is open, otherwise the open register with fresh lines. `isLoading` comes
// from openAccountRegister, which has already asked for the lines; without it they would be loaded
// twice.
registerView('register', {
  async onShow({ isLoading = false } = {}, place) {
    // Not waited for, so the register appears at once and the flag is set when the answer comes.
    void needTrackingFields().then((isNeeded) => {
      register.needsTrackingFields = isNeeded;
    });
    if (place?.id && Number(place.id) !== register.account?.id) await openAccountRegister(place.id, '', { place });
    else if (!register.account) showNoAccount();
    else if (!isLoading) await reloadRegister();
  },
});
// Entries can change from other screens too. A register out of sight can do without this, since
// onShow loads the lines again.
onJournalChanged(whileShown('register', () => reloadRegister()));
// Typed rows and the open account belong to the company left behind. With the account at null,
// showing the view ends in the hint and not in a request for a foreign id.
onCompanyChanged(() => {
  dropTypedRows();
  register.account = null;
});

/**
 * Opens the register of an account. Without `directOnly` it holds the lines of the accounts below it too; with
 * `transactionId` it opens on the page of that entry. A register in which something is typed stays open until the user has
 * decided about that.
 */
export async function openAccountRegister(
  accountId: number | string,
  accountName = '',
  {
    place,
    directOnly = place?.directOnly === 'true',
    transactionId = null,
  }: { place?: Place; directOnly?: boolean; transactionId?: number | null } = {},
): Promise<void> {
  // The address gives the id as text and other callers may give a number; the strict comparisons
  // below need a number.
  const id = Number(accountId);
  // Something typed in this very account is no reason to ask: the register is simply shown again.
  // For another account the user is asked, and keeping the rows also leads back to the old
  // register. The same account with nothing typed is opened afresh.
  const isOpen = id === register.account?.id && unsavedChanges.isDirty(unsavedRows);
  if (isOpen || !(await mayDropTypedRows())) {
    await showContent('register');
    return;
  }
  // Noted before the view changes, and only when coming from the chart, so that going from one
  // register to the next keeps the place for the way back.
  if (currentView() === 'accounts') accountsScrollPosition = contentArea().scrollTop;
  // A slower register before it must not come back on screen, nor into the address.
  const opening = askFor(register);
  dropAnswers();
  // Compared after the wait below, to notice that the user has switched to another view.
  const view = currentView();
  // The list in memory saves a request. An account found in neither place gives null, and the
  // register then opens as "Account" of type "Unknown".
  const account = accountList.current().find((candidate) => candidate.id === id) ?? (await readAccount(id));
  // The user has gone on meanwhile.
  if (!opening.isLatest() || view !== currentView()) return;
  // Until here the old register keeps its rows and typed text, so an opening that was given up
  // above has cleared nothing of them.
  dropTypedRows();
  registerBody().replaceChildren();
  // Changes the shared object in place, because the other modules hold the same one. It must be
  // complete before the headings and the request read it. A page that is missing, 0 or no number
  // becomes 1, while "3" becomes 3.
  Object.assign(register, {
    account: {
      id,
      name: accountName || account?.account_name || 'Account',
      account_type: account?.account_type ?? 'Unknown',
      account_number: account?.account_number,
    },
    directOnly,
    filters: resetRegisterFilters(place),
    page: Number(place?.page) || 1,
    soughtEntryId: transactionId,
    lines: [],
    openingBalance: 0,
  });
  showHeadings();
  applyRegisterTaxColumnVisibility();
  // The lines are on their way while the view comes on screen, and so are the names that the entry row completes.
  const isLoaded = loadRegisterTransactions(id, register.filters);
  // `allSettled` doesn't reject, so a list that fails to load costs the completion of its names
  // but not the entry row.
  const areNamesKnown = Promise.allSettled([customerList, vendorList, accountList].map((list) => list.load()));
  await Promise.all([isLoaded, showContent('register', { isLoading: true })]);
  // A newer opening has filled the shared state by now, and going on would note and scroll its
  // register instead of this one.
  if (!opening.isLatest()) return;
  noteRegister();
  scrollToNewest();
  // Whoever may only read gets the lines without an entry row.
  if (!mayWrite()) return;
  await areNamesKnown;
  // Looked up after the wait, as the user may have opened a line or begun an entry meanwhile. A
  // second row would then take the focus away from the typing.
  const hasBegun = registerBody().querySelector('.excel-register-edit-row') !== null;
  if (opening.isLatest() && !hasBegun) addExcelStyleRegisterRow();
}

/** Closes the register and shows the chart of accounts where it was left. */
export async function goBackToAccounts(): Promise<void> {
  // Asks before anything is cleared, so a user who wants to keep the typed rows stays in the
  // register with everything in place.
  if (!(await mayDropTypedRows())) return;
  dropTypedRows();
  // Without this, showing the register again would bring back the account that was closed.
  register.account = null;
  await showContent('accounts');
  // Set after the chart is on screen, since the browser limits a scroll position to the height of
  // the content present at that moment.
  contentArea().scrollTop = accountsScrollPosition;
}

/** The register opens without what it can't read of its account. */
async function readAccount(id: number): Promise<Account | null> {
  try {
    return await request<Account>('GET', `/api/accounts/${id}`);
  } catch (error) {
    // An aborted request must end the opening and is passed on; another failure is logged and
    // costs no more than name, type and number of the account.
    if (isAborted(error)) throw error;
    console.error('Account of the register:', error);
    return null;
  }
}

function showNoAccount(): void {
  nameRecord('register', 'Account Register', 'Open an account in the chart of accounts to see its lines.');
  registerBody().replaceChildren();
}

/**
 * Needs `register.account`, so it runs after the state is filled. The labels of the two amount
 * columns depend on the type of the account.
 */
function showHeadings(): void {
  const { id, name, account_type: type } = register.account!;
  const [payment, deposit] = amountLabels(type);
  nameRecord('register', name, `Account #${id} - Transaction History`);
  // The second argument sets the class either way, so the button also comes back when somebody who
  // may write opens a register after a viewer.
  document.getElementById('registerAddLine')!.classList.toggle('hidden', !mayWrite());
  document.getElementById('registerPaymentHead')!.textContent = payment;
  document.getElementById('registerDepositHead')!.textContent = deposit;
}

async function printRegister(): Promise<void> {
  // The code for printing is fetched at the first click; later clicks get the module already
  // loaded.
  const { printAccountRegisterReport } = await import('./register-print.ts');
  await printAccountRegisterReport();
}

/**
 * Called while the module loads, further up in mountView, which works because function
 * declarations are hoisted. Typed dates take effect on `change`, when a date is complete, whereas
 * the search reacts to each `input`.
 */
function controlsTemplate() {
  return html`<div class="toolbar filters excel-register-controls" role="search">
    <select id="registerDatePreset" class="form-select" aria-label="Dates" @change=${applyRegisterDatePreset}>
      ${Object.entries(datePresets).map(([key, label]) => html`<option value=${key}>${label}</option>`)}
    </select>
    <span class="date-range">
      <input type="date" id="registerDateFrom" class="form-input" aria-label="From" @change=${applyTypedDates}><span>to</span>
      <input type="date" id="registerDateTo" class="form-input" aria-label="To" @change=${applyTypedDates}></span>
    <label class="search-field">${icon('search')}<span class="visually-hidden">Search this register</span>
      <input type="search" id="registerSearch" class="form-input" placeholder="Search this register" @input=${searchSoon}></label>
    <label class="checkbox"><input type="checkbox" id="registerHideReconciled" @change=${filterRegisterTransactions}>
      Hide reconciled</label>
    <button type="button" class="btn btn-quiet" @click=${clearRegisterFilters}>Clear</button>
    <select id="registerSortOrder" class="form-select" aria-label="Order" @change=${onRegisterSortOrderChange}>
      <option value="oldest">Oldest first</option>
      <option value="newest">Newest first</option>
    </select>
  </div>`;
}

/**
 * The button shows an icon alone, so the label serves both as tooltip and as name for screen
 * readers; the tests find the buttons by it.
 */
function pageButton(id: string, direction: PageDirection, name: IconName, label: string) {
  return html`<button type="button" class="row-button" id=${id} title=${label} aria-label=${label}
    @click=${() => registerPageNav(direction)}>${icon(name)}</button>`;
}

/**
 * The element that scrolls the chart of accounts. The lines of the register scroll in
 * `registerScroll` instead, so the two positions don't disturb each other.
 */
function contentArea(): HTMLElement {
  return document.getElementById('content-area')!;
}

// Names that were typed as payees and belong to no customer, vendor or employee. Each leads to its transactions.
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { OtherPayee } from '../../common/print-queue.ts';

const modalId = 'otherPayeesModal';

// This runs once, when the module is loaded. renderOtherPayees and fill can be named here because
// function declarations are hoisted, but both use payees, which is declared further down, so
// neither may be called while the modal is being mounted.
mountModal({
  id: modalId,
  title: 'Other payees',
  subtitle: 'Names on checks and entries that are no customer, vendor or employee',
  size: 'large',
  body: html`<input class="form-input" type="search" id="otherPayeeFilter" placeholder="Search names…" aria-label="Search names"
      @input=${renderOtherPayees}>
    <div class="table-wrap" id="otherPayeesList"></div>`,
  onOpen: fill,
});

/**
 * The whole answer of the server. The search filters it here in the browser, so typing sends no
 * request.
 */
let payees: readonly OtherPayee[] = [];

/**
 * Without a company the modal isn't opened and the result is false.
 */
export async function openOtherPayeesModal(): Promise<boolean> {
  return requireCompanySelection('other payees') && openModal(modalId);
}

/** Lists every transaction that names them. */
export async function showTransactionsForPayee(name: string): Promise<void> {
  // The modal goes first, then the transactions view is shown, and only then is its list loaded
  // with the search. These payees have no record to point to, so the name itself is the search
  // text.
  await closeModal(modalId);
  await showContent('transactions');
  const { loadTransactions } = await import('../../../ledger/browser/transactions/transactions-hub.ts');
  await loadTransactions({ search: name });
}

/**
 * Runs at each opening, so the names are fetched anew and an old search doesn't hide any of them.
 */
async function fill(): Promise<void> {
  const list = document.getElementById('otherPayeesList')!;
  field('otherPayeeFilter').value = '';
  // Whoever types before the names are there must not find those of other books.
  payees = [];
  draw(list, html`<p class="text-muted">Loading…</p>`);
  try {
    ({ payees } = await request<{ payees: OtherPayee[] }>('GET', '/api/other-payees'));
    // Drawn through the filter, so a search typed while the names were loading applies at once.
    renderOtherPayees();
  } catch {
    draw(list, html`<p class="text-danger" role="alert">Could not load payees. Please try again.</p>`);
  }
}

function renderOtherPayees(): void {
  // Case and outer blanks don't count: " acm " finds "ACME Ltd". An empty search is part of every
  // name and so shows the whole list.
  const wanted = field('otherPayeeFilter').value.trim().toLowerCase();
  const shown = payees.filter(({ name }) => name.toLowerCase().includes(wanted));
  // An empty table has two meanings: the search found nothing, or there are no such names at all.
  const none = wanted ? 'No name matches.' : 'Everybody who was paid is on file.';
  draw(
    document.getElementById('otherPayeesList')!,
    shown.length === 0
      ? html`<p class="text-muted">${none}</p>`
      : html`<table class="table"><thead><tr><th>Name</th><th class="col-number amount">Entries</th><th class="col-date roomy">First</th>
          <th class="col-date">Last</th><th class="col-amount amount">Amount</th></tr></thead>
        <tbody>${shown.map(
          ({ name, transaction_count: count, total_amount: total, first_date: first, last_date: last }) => html`<tr>
            <td class="clip"><button type="button" class="btn-link" @click=${() => showTransactionsForPayee(name)}>${name}</button></td>
            <td class="amount">${count}</td><td class="roomy">${formatDateDisplay(first)}</td>
            <td>${formatDateDisplay(last)}</td>${amountCell(total)}</tr>`,
        )}</tbody></table>`,
  );
}

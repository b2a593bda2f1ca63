// What an accountant looks through: balances, reconciliations and who has signed in.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatDateDisplay, formatMoment } from '../../../frame/browser/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import type { AuditTrail, ReviewedClient, TrialBalanceSheet } from '../../common/workspace.ts';
import { openSectionIn } from './client-dashboard.ts';
import { loadReview } from './section-loading.ts';

/**
 * Draws three tables for reading only, each through loadReview: the trial balance, the bank
 * reconciliations and the sign-ins. The trial balance needs an open company, the reconciliations
 * cover all clients, and the audit trail sends the open company if there is one. The row functions
 * turn each record into cells and decide the column, badge or wording. Nothing is kept between
 * loads, and the only way on from here is the button that opens a client at its reconciliations.
 */
export const loadTrialBalance = (): Promise<void> =>
  loadReview<TrialBalanceSheet>({
    id: 'trial-balance',
    withoutCompany: 'Please select a company to view trial balance',
    // loadReview asks for this only with a company open, since a text for the other case is set
    // above.
    path: (companyId) => `/api/accountant/trial-balance?companyId=${companyId}`,
    failure: 'Error loading trial balance',
    // Whether the books balance is taken from the answer and not added up from the rows. The
    // difference takes the place of the status only when they do not.
    draw: ({ accounts, totals }) => html`<h2 class="card-title">Trial balance</h2>
      <dl class="figures">${figure('Debits', leadingAmount(totals.totalDebits))}${figure('Credits', leadingAmount(totals.totalCredits))}
        ${
          totals.inBalance
            ? figure('Status', html`<span class="status status-paid">In balance</span>`)
            : figure('Difference', leadingAmount(totals.difference), 'text-danger')
        }</dl>
      <div class="table-wrap"><table class="table">
        <thead><tr><th class="col-number roomy">Number</th><th>Account</th><th class="col-type spare">Type</th>
          <th class="col-amount amount">Debit</th><th class="col-amount amount">Credit</th></tr></thead>
        <tbody>${accounts.map(balanceRow)}</tbody></table></div>`,
  });

function balanceRow(account: TrialBalanceSheet['accounts'][number]): TemplateResult {
  // Counted in whole cents, so the sign and the amount are free of rounding in fractions.
  const cents = toCents(account.balance)!;
  // A balance is positive on the side where its account grows, so the two answers are compared.
  // Where debits increase the account, 120.00 is a debit and -50.00 a credit; where credits do,
  // 80.00 is a credit and -30.00 a debit. Zero counts as positive.
  const isDebit = isDebitIncreaseType(account.account_type) === cents >= 0;
  // The column already tells the side, so the sign is dropped: -5000 cents appear as 50.00 in the
  // other column.
  const amount = centsToDecimal(Math.abs(cents));
  // One of the two cells gets the amount and the other 0, so an amount never stands on both sides.
  return html`<tr><td class="roomy">${account.account_number}</td><td class="clip fills" title=${account.account_name}>${account.account_name}</td>
    <td class="clip spare">${account.account_type}</td>${amountCell(isDebit ? amount : 0)}${amountCell(isDebit ? 0 : amount)}</tr>`;
}

/**
 * clientRow looks a status up here without a fallback, so a new status of ReviewedClient needs its
 * own badge in this table.
 */
const reconciliationStatuses = {
  never: html`<span class="status status-draft">Never</span>`,
  current: html`<span class="status status-paid">Current</span>`,
  overdue: html`<span class="status status-refused">Overdue</span>`,
};

export const loadBankRecReview = (): Promise<void> =>
  loadReview<{ clients: ReviewedClient[] }>({
    id: 'bank-rec-review',
    // Takes no company, and no text for a missing one is set, so the table loads whichever company
    // is open, or none.
    path: () => '/api/accountant/bank-rec-review',
    failure: 'Error loading bank reconciliation review',
    draw: ({ clients }) => html`<h2 class="card-title">Bank reconciliations of all clients</h2>
      <div class="table-wrap"><table class="table">
        <thead><tr><th>Company</th><th class="col-quantity amount roomy">Accounts</th><th class="col-date roomy">Last reconciled</th>
          <th class="col-amount amount">Unreconciled</th><th class="col-status">Status</th><th class="col-status roomy">Actions</th></tr></thead>
        <tbody>${clients.map(clientRow)}</tbody></table></div>`,
  });

function clientRow(client: ReviewedClient): TemplateResult {
  const { company_id: id, company_name: name } = client;
  // An empty date text becomes a dash. The button passes the client's id and name to
  // openSectionIn, along with the section to show there.
  return html`<tr><td class="clip fills" title=${name}>${name}</td><td class="amount roomy">${client.bank_account_count}</td>
    <td class="date roomy">${formatDateDisplay(client.last_reconciled) || '–'}</td>${amountCell(client.unreconciled_balance)}
    <td>${reconciliationStatuses[client.status]}</td>
    <td class="roomy"><button type="button" class="btn btn-small" aria-label="Open ${name}" @click=${() => openSectionIn(id, name, 'bank-rec-review')}
      >Open</button></td></tr>`;
}

/** Amber is for a sign-in that has ended another session alone. */
const eventTypes: Record<string, { label?: string; badge: string }> = {
  login: { badge: 'badge-success' },
  transaction: { badge: 'badge-accent' },
  session_taken_over: { label: 'Signed in elsewhere', badge: 'badge-warning' },
  session_replaced_same_device: { label: 'Signed in again (same device)', badge: '' },
};

/**
 * A label from the table comes first. Otherwise the type itself is made readable:
 * "password_changed" becomes "Password changed", and login, which has a badge but no label,
 * becomes "Login". A missing or empty type is called "Event".
 */
const eventLabel = (type: string | null) =>
  eventTypes[type ?? '']?.label ?? (type ? capitalizeFirst(type.replaceAll('_', ' ')) : 'Event');

export const loadAuditTrail = (): Promise<void> =>
  loadReview<AuditTrail>({
    id: 'audit-trail',
    // Without an open company the id is sent empty; otherwise the word null would end up in the
    // address.
    path: (companyId) => `/api/accountant/audit-trail?companyId=${companyId ?? ''}`,
    failure: 'Error loading audit trail',
    // A type that is not in the table still gets a badge, just without a colour class. A missing
    // description passes nothing as the title, so that no such word as null is shown there.
    draw: ({ events }) => html`<h2 class="card-title">Sign-ins of the last 30 days</h2>
      ${
        events.length > 0
          ? html`<div class="table-wrap"><table class="table">
              <thead><tr><th class="col-type">When</th><th>Who</th><th>Event</th><th class="roomy">Details</th><th class="col-type roomy">Address</th></tr></thead>
              <tbody>${events.map(
                (
                  event,
                ) => html`<tr><td class="date">${formatMoment(event.timestamp)}</td><td class="clip">${event.username}</td>
                  <td><span class="badge ${eventTypes[event.event_type ?? '']?.badge ?? ''}">${eventLabel(event.event_type)}</span></td>
                  <td class="clip fills roomy" title=${event.description ?? nothing}>${event.description}</td><td class="roomy">${event.ip_address}</td></tr>`,
              )}</tbody></table></div>`
          : html`<p>Nobody has signed in to this company.</p>`
      }`,
  });

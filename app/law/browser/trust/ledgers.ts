// Who holds what in a trust account, and one client's ledger below it: for lawyers, brokers and landlords alike.
import { appPrompt } from '../../../frame/browser/dialogs.ts';
import { type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPdf } from '../../../frame/browser/pdf-window.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { LedgerEntry, TrustBalance } from '../../common/trust.ts';
import '../kit.ts';
import { entryTypeLabels } from './entry-types.ts';

/**
 * What a page hands over to have its ledgers drawn: the account to read, the two boxes to fill,
 * and how clients are listed there.
 */
export interface LedgerPlaces {
  /**
   * Both requests are limited to this account.
   */
  accountId: number;
  /** Where the clients stand, and where the ledger of one of them opens. */
  balances: HTMLElement;
  /**
   * Filled only once a ledger has been opened, and scrolled into view when the user asks for it.
   */
  ledger: HTMLElement;
  /** Whether clients hold money for matters, as those of law firms do. */
  byMatter?: boolean;
  /** Stands there as long as no client has money in the account. */
  empty?: Content;
}

/** Whose ledger is open. It stays open when the lists are read anew. */
let openLedger: { customerId: number; matterId: number | null } | null = null;

/**
 * Only notes whose ledger is open and draws nothing, so showLedger or showLedgers has to follow. A
 * null customer means that no ledger is open; a null matter means that the ledger isn't narrowed
 * to one matter.
 */
export function openLedgerOf(customerId: number | null, matterId: number | null = null): void {
  openLedger = customerId === null ? null : { customerId, matterId };
}

/**
 * The two parts fill separate boxes and don't need each other's answer, so they are read at the
 * same time.
 */
export async function showLedgers(places: LedgerPlaces): Promise<void> {
  await Promise.all([showBalances(places), showLedger(places)]);
}

async function showBalances(places: LedgerPlaces): Promise<void> {
  const { balances: box, accountId } = places;
  const rows = await latest(box, request<TrustBalance[]>('GET', `/api/trust/balances?trust_account_id=${accountId}`));
  if (!rows) return;
  // Clients whose balance is zero are left out, compared in cents so that a fraction below a cent
  // can't keep a row alive. A negative balance isn't zero and stays in the list.
  const holding = rows.filter((row) => toCents(row.balance) !== 0);
  // When every balance is zero the box shows the same text as when there are no rows at all: the
  // page's own if it gave one, else the general one.
  draw(box, holding.length > 0 ? balanceTable(holding, places) : (places.empty ?? noMoney()));
}

const noMoney = () => html`<div class="empty-state"><strong>No client funds yet</strong>
  <p>When a client pays a retainer, click <strong>Deposit</strong> above to record it — the money lands in this trust account and the client's individual balance starts tracking.</p></div>`;

/**
 * The Matter column appears in header and rows under the same condition, which keeps the cells
 * aligned. A click on Ledger first notes the client and matter and then calls showLedger, which
 * reads that note; in the other order it would load the ledger opened before.
 */
const balanceTable = (
  rows: readonly TrustBalance[],
  places: LedgerPlaces,
) => html`<div class="table-wrap"><table class="table two-lines trust-table">
  <thead><tr><th>Client</th>${places.byMatter ? html`<th>Matter</th>` : nothing}<th class="col-amount amount">Balance</th><th class="col-date roomy">Last activity</th><th></th></tr></thead>
  <tbody>${rows.map(
    (row) => html`<tr><td>${row.customer_name}</td>
      ${places.byMatter ? html`<td>${matterOf(row)}</td>` : nothing}
      ${amountCell(row.balance, 'col-amount leads')}<td class="date roomy">${formatDateDisplay(row.last_activity_date)}</td>
      <td class="row-actions"><button type="button" class="btn btn-small btn-quiet" aria-label="Ledger of ${row.customer_name} ${row.matter_number ?? ''}"
        @click=${() => {
          openLedgerOf(row.customer_id, row.matter_id);
          return showLedger(places, true);
        }}>Ledger</button></td></tr>`,
  )}</tbody></table></div>`;

/**
 * Money that a client holds without a matter number is marked as client level, so the cell isn't
 * mistaken for a gap.
 */
const matterOf = ({ matter_number, matter_name }: TrustBalance) =>
  matter_number ? `${matter_number} ${matter_name}` : html`<span class="text-muted">(client level)</span>`;

/**
 * Reads and draws the open ledger. The isAsked flag is set by the Ledger button only; a refresh
 * through showLedgers leaves it false, so the page doesn't jump.
 */
async function showLedger({ ledger: box, accountId, byMatter }: LedgerPlaces, isAsked = false): Promise<void> {
  // With no ledger open there is nothing to ask for, and the box is left untouched.
  if (!openLedger) return;
  const { customerId, matterId } = openLedger;
  // Spreading null adds nothing, so the matter is sent only when there is one: matter 7 adds
  // matter_id=7, and null leaves the parameter out. Voided entries are asked for as well, because
  // ledgerRow shows them with their reason.
  const query = new URLSearchParams({
    ...{ trust_account_id: String(accountId), customer_id: String(customerId), include_voided: 'true' },
    ...(matterId && { matter_id: String(matterId) }),
  });
  const entries = await latest(box, request<LedgerEntry[]>('GET', `/api/trust/subledger?${query}`));
  if (!entries) return;
  // The length is checked first because ledgerTable takes the client's name from the first entry.
  // An empty ledger clears the box.
  draw(box, entries.length > 0 ? ledgerTable(entries, byMatter) : nothing);
  // Has to follow draw, since the help tip is part of the markup just drawn.
  activateHelpTips(box);
  if (isAsked) box.scrollIntoView({ behavior: 'smooth', block: 'start' });
}

/**
 * All entries belong to the one customer asked for, so the first can name the heading. The list
 * must not be empty.
 */
const ledgerTable = (
  entries: readonly LedgerEntry[],
  byMatter?: boolean,
) => html`<section class="stack"><h2>Trust ledger — ${entries[0]!.customer_name}${vxUi.tip('trust-subledger')}</h2>
  <div class="table-wrap"><table class="table two-lines trust-table">
  <thead><tr><th class="col-date">Date</th><th>Type</th>${byMatter ? html`<th class="col-number roomy">Matter</th>` : nothing}<th class="roomy">Memo / Payee</th>
    <th class="col-number spare">Invoice</th><th class="col-amount amount">Amount</th><th class="col-amount amount">Balance</th><th></th></tr></thead>
  <tbody>${entries.map((entry) => ledgerRow(entry, byMatter))}</tbody></table></div></section>`;

/**
 * Voided rows keep their place in the ledger with the reason beside the type, but offer no
 * buttons. Other rows can be voided, and a transfer to operating also has a notice to open as PDF.
 */
function ledgerRow(entry: LedgerEntry, byMatter?: boolean): TemplateResult {
  const signed = toCents(entry.signed_amount)!;
  // A voided entry shows its plain amount without a sign, while a live one shows its signed
  // amount. An amount of 250 with a signed amount of -250 gives 25000 cents when voided and -25000
  // when live.
  const amount = entry.voided ? formatMoney(Math.abs(toCents(entry.amount)!), '') : formatMoney(signed, '');
  return html`<tr class=${entry.voided ? 'voided' : nothing}><td class="date">${formatDateDisplay(entry.entry_date)}</td>
    <td>${entryTypeLabels[entry.entry_type]}${entry.voided ? html`<span class="reason"> (VOID: ${entry.void_reason})</span>` : nothing}</td>
    ${byMatter ? html`<td class="roomy">${entry.matter_number ?? ''}</td>` : nothing}<td class="roomy">${entry.payee ?? entry.memo ?? ''}</td>
    <td class="spare">${entry.invoice_number ?? ''}</td><td class="amount col-amount">${amount}</td>
    <td class="amount left-over">${formatMoney(toCents(entry.running_balance)!, '')}</td>
    <td class="row-actions">${
      entry.voided
        ? nothing
        : html`${
            entry.entry_type === 'transfer_to_operating'
              ? html`<button type="button" class="btn btn-small btn-quiet" @click=${() => openPdf(`/api/trust/entries/${entry.id}/notice.pdf`)}>Notice</button>`
              : nothing
          }<button type="button" class="btn btn-small btn-quiet writes" @click=${() => lfVoidEntry(entry.id)}>Void</button>`
    }</td></tr>`;
}

/**
 * Asks for the reason, sends the void and reports it.
 */
export async function lfVoidEntry(entryId: number): Promise<void> {
  const reason = await appPrompt('Void reason (required — kept in the bar audit trail):', '', {
    ...{ title: 'Void Trust Entry', placeholder: 'Reason for voiding', okLabel: 'Void' },
  });
  // Stops when the prompt is cancelled and also when the reason is made of spaces only; what is
  // sent is trimmed.
  if (!reason?.trim()) return;
  const body = { entry_id: entryId, reason: reason.trim(), request_key: newRequestKey() };
  const voided = await saveToBooks<{ reversal_transaction_id: number | null }>('POST', '/api/trust/void', body);
  // No result means no notice. The ledger reversal is mentioned only if the server names a
  // transaction for it.
  if (voided) showNotice(`Entry voided${voided.reversal_transaction_id ? ' (GL reversed)' : ''}`, 'success');
}

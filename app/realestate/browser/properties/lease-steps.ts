// What happens with a lease: the tenant pays a deposit and the rent, and moves out.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, selectOf } from '../../../frame/browser/form.ts';
import { amountField, dateField, labelled, pickerField, textField } from '../../../frame/browser/form-fields.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { readTrustAccounts } from '../../../law/browser/trust/active-account.ts';
import { pickOperatingAccount } from '../../../law/browser/trust/operating-account.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { BilledRent, ListedLease, SettledLease } from '../../common/properties.ts';
import { realEstateChanged } from '../changes.ts';
import '../help-tips.ts';

/**
 * Takes a lease through its later steps in three modals: collecting the deposit into trust,
 * settling it at move-out, and drafting a rent invoice. Each opening stores the lease in the
 * shared leaseId, and the save handlers build their path from it. Amounts are read from the fields
 * as cents and sent as decimals, with null for an empty field. The choices of trust accounts are
 * filled before the modal opens, since its fields refer to them. A save without an answer from the
 * books returns false before any notice of success; both deposit steps then announce the change.
 */
const amountOf = (id: string) => {
  const cents = readAmountField(field(id));
  return cents === null ? null : centsToDecimal(cents);
};

/**
 * One variable serves the three modals. Each opening overwrites it before its save can run, so a
 * request goes to the lease opened last.
 */
let leaseId = 0;

/** Fills a choice of trust accounts. False when the company has none. */
async function offerTrustAccounts(id: string): Promise<boolean> {
  // Read on each call, so an account set up since the last opening is offered too. Drawing
  // replaces the earlier options.
  const accounts = await readTrustAccounts();
  draw(
    selectOf(id),
    accounts.map((account) => html`<option value=${account.id}>${account.account_name}</option>`),
  );
  return accounts.length > 0;
}

const trustField = (id: string) => labelled('Trust account', html`<select class="form-select" id=${id}></select>`);

const collecting = mountModal({
  id: 'reCollectModal',
  title: 'Collect Security Deposit',
  body: html`<p class="field-hint">The deposit goes into the trust account and is tracked per tenant — it stays the tenant's money until move-out.<span data-help-tip="re-security-deposit"></span></p>
    ${trustField('reCdTrust')}<div class="form-grid">${amountField('Amount', { id: 'reCdAmount', required: true })}${dateField('Date', { id: 'reCdDate' })}
      ${textField('Reference / check #', { id: 'reCdRef' })}</div>`,
  saveText: 'Collect Deposit',
  // An emptied date falls back on today, and a blank reference is sent as null and not as an empty
  // string.
  async save(request_key) {
    const body = {
      ...{ trust_account_id: selectOf('reCdTrust').value, amount: amountOf('reCdAmount') },
      ...{
        entry_date: field('reCdDate').value || todayLocal(),
        reference_number: field('reCdRef').value.trim() || null,
      },
    };
    // Without an answer neither the notice nor the reload runs, and false is handed back to the
    // modal.
    if (!(await saveToBooks('POST', `/api/pm/leases/${leaseId}/collect-deposit`, { ...body, request_key })))
      return false;
    showNotice('Security deposit in trust', 'success');
    void realEstateChanged();
  },
});
activateHelpTips(collecting);

/**
 * Proposes an amount, which the user can overwrite. The accounts come first: with none to choose
 * from, the modal stays closed and leaseId keeps its old value.
 */
export async function reCollectDeposit(id: number, amount: string | number | null = null): Promise<boolean> {
  if (!(await offerTrustAccounts('reCdTrust'))) {
    showNotice('Set up the escrow/trust bank account first (Escrow & Deposits tab).', 'error');
    return false;
  }
  leaseId = id;
  // Turns 0 into null, so a lease whose deposit is already complete opens with no proposed amount
  // instead of 0.00.
  writeAmountField(field('reCdAmount'), toCents(amount) || null);
  field('reCdDate').value = todayLocal();
  field('reCdRef').value = '';
  return openModal('reCollectModal');
}

/**
 * The place becomes part of the ids: 1 gives reMoDesc1 and reMoAmount1. The save handler reads
 * places 1 and 2 by the same ids, so another row has to be added in both spots.
 */
const deductionRow = (place: number, example: string) => html`<div class="form-grid">
  ${textField(`Deduction ${place}`, { id: `reMoDesc${place}`, placeholder: example })}${amountField('Amount', { id: `reMoAmount${place}` })}</div>`;

const movingOut = mountModal({
  id: 'reMoveOutModal',
  title: html`Move-Out — <span id="reMoTenant"></span>`,
  body: html`<div id="reMoMoney" class="stack"><p class="field-hint">Settles the deposit: deductions you keep become Damage & Cleaning Recovery income; the rest goes back to the tenant. The lease ends and the unit opens up.<span data-help-tip="re-deposit-deductions"></span></p>
      <p>Held for this lease: <strong id="reMoHeld"></strong></p>
      ${trustField('reMoTrust')}${deductionRow(1, 'Carpet cleaning')}${deductionRow(2, 'Wall repair')}
      ${pickerField('Operating account (for deductions)', { id: 'reMoOperating' })}
      ${textField('Refund check #', { id: 'reMoCheck' })}</div>
    <p id="reMoNothing">No deposit is held for this lease. It ends, and the unit opens up.</p>
    ${dateField('Move-out date', { id: 'reMoDate' })}`,
  saveText: 'Settle & End Lease',
  // Fills the modal from the lease that reMoveOut has just read. A held deposit decides which of
  // two parts is visible, the settlement or the sentence that nothing is held.
  async onOpen(lease: ListedLease) {
    await accountList.load();
    leaseId = lease.id;
    // Clears deductions and check number of an earlier move-out. It must run before the fields
    // below are written, or it would wipe them.
    movingOut.querySelector('form')!.reset();
    const isHeld = lease.lease_deposit > 0;
    document.getElementById('reMoTenant')!.textContent = lease.tenant_name;
    document.getElementById('reMoHeld')!.textContent = formatCurrency(lease.lease_deposit);
    document.getElementById('reMoMoney')!.classList.toggle('hidden', !isHeld);
    document.getElementById('reMoNothing')!.classList.toggle('hidden', isHeld);
    // Picks the account that holds this deposit. This works only because reMoveOut has filled the
    // options already; a select ignores a value it has no option for and ends with no choice. A
    // lease without such an account keeps the choice left by the reset.
    if (lease.deposit_account_id) selectOf('reMoTrust').value = String(lease.deposit_account_id);
    // A lease that has ended with its deposit still held keeps its recorded move-out date as the
    // proposal.
    field('reMoDate').value = lease.moved_out_date ?? todayLocal();
  },
  // Settles and ends the lease in one request, also when no deposit is held. The money fields are
  // then merely hidden and still sent, with null for each account not chosen. One date serves as
  // both the entry date and the move-out date.
  async save(request_key) {
    const date = field('reMoDate').value || todayLocal();
    // Keeps only rows with an amount: 120 in the first and nothing in the second gives a list of
    // one. A row with an amount but no text is called "Deduction"; text without an amount is
    // dropped.
    const deductions = [1, 2].flatMap((place) => {
      const amount = amountOf(`reMoAmount${place}`);
      return toCents(amount) ? [{ description: field(`reMoDesc${place}`).value.trim() || 'Deduction', amount }] : [];
    });
    const settled = await saveToBooks<SettledLease>('POST', `/api/pm/leases/${leaseId}/refund-deposit`, {
      ...{
        trust_account_id: selectOf('reMoTrust').value || null,
        operating_account_id: field('reMoOperating').value || null,
      },
      ...{ deductions, entry_date: date, moved_out_date: date, check_number: field('reMoCheck').value.trim() || null },
      request_key,
    });
    if (!settled) return false;
    // The sums in the notice come from the answer, so they show what was booked and not what was
    // typed.
    const { deductions_kept, refunded } = settled;
    showNotice(
      `Deposit settled — kept ${formatCurrency(deductions_kept)}, refunded ${formatCurrency(refunded)}. Lease ended.`,
      'success',
    );
    void realEstateChanged();
  },
});
pickOperatingAccount('reMoOperating');
activateHelpTips(movingOut);

/**
 * Reads the leases afresh, ended ones included, because an ended lease may still hold a deposit to
 * settle. Whether there are trust accounts is not checked here, since a lease without a deposit
 * can end without one.
 */
export async function reMoveOut(id: number): Promise<boolean> {
  const [leases] = await Promise.all([
    request<ListedLease[]>('GET', '/api/pm/rent-roll?include_ended=true'),
    offerTrustAccounts('reMoTrust'),
  ]);
  const lease = leases.find((each) => each.id === id);
  // An active lease may always be moved out; an ended one only while money is held. An id that is
  // not in the list gets the same refusal.
  if (lease && (lease.status === 'active' || lease.lease_deposit > 0)) return openModal('reMoveOutModal', lease);
  showNotice('This lease has ended already.', 'error');
  return false;
}

mountModal({
  id: 'reRentModal',
  title: 'Rent Invoice',
  size: 'small',
  body: labelled('Invoice rent for month', html`<input class="form-input" type="month" id="reRiMonth" required>`),
  saveText: 'Draft Invoice',
  onOpen(id: number) {
    leaseId = id;
    // The first seven characters of a year-month-day date are year and month, the form a month
    // input takes.
    field('reRiMonth').value = todayLocal().slice(0, 7);
  },
  // Asks for a draft only; the notice names the invoice number from the answer and tells where to
  // send it.
  async save(request_key) {
    const month = field('reRiMonth').value;
    const billed = await saveToBooks<BilledRent>('POST', `/api/pm/leases/${leaseId}/rent-invoice`, {
      month,
      request_key,
    });
    if (!billed) return false;
    showNotice(
      `Draft rent invoice ${billed.invoice.invoice_number} created for ${month} — review and send it from the Invoice Center.`,
      'success',
    );
  },
});

export const reRentInvoice = (id: number): Promise<boolean> => openModal('reRentModal', id);

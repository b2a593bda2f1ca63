// The form that moves cash from one of the user's companies to another, in the books of both.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { CompanyAccount } from '../../common/groups.ts';
import type { SavedTransfer } from '../../common/transfers.ts';
import { CompanyAccounts, offerAccounts } from '../company-accounts.ts';
import { openTransfer } from './stored-transfer.ts';

/**
 * Holds the modal that records a transfer between two companies, with the same three fields on
 * either side: company, cash account and offset account. Choosing a company loads its accounts
 * into the two selects of that side, and saving reads both sides, checks them and sends one
 * request for both books. The sides differ just in the entries of this table, whose prefixes make
 * up the element ids. It has to stand before mountModal, which draws the body from it at once.
 */
const sides = {
  source: { prefix: 'ictSource', title: 'From', offset: 'Offset account (due from the other company)' },
  dest: { prefix: 'ictDest', title: 'To', offset: 'Offset account (due to the other company)' },
} as const;
/**
 * Follows the keys of the table, so the functions below take no other name for a side.
 */
type Side = keyof typeof sides;

mountModal({
  id: 'icTransferModal',
  title: 'Transfer Between Companies',
  size: 'large',
  body: html`<div class="form-grid">
      <label class="field" for="ictDate"><span>Date</span><input class="form-input" id="ictDate" type="date" required></label>
      <label class="field" for="ictAmount"><span>Amount</span><input class="form-input amount amount-field" id="ictAmount" inputmode="decimal" autocomplete="off"></label>
    </div>
    <div class="form-grid">${(['source', 'dest'] as const).map((side) => {
      const { prefix, title, offset } = sides[side];
      return html`<div class="stack">
        <label class="field" for="${prefix}Company"><span>${title}</span><select class="form-select" id="${prefix}Company" required
          @change=${() => onIcTransferCompanyChange(side)}></select></label>
        <div class="field"><label class="field-label" for="${prefix}CashAccount">Cash account</label><select class="form-select" id="${prefix}CashAccount"></select></div>
        <div class="field"><label class="field-label" for="${prefix}OffsetAccount">${offset}</label><select class="form-select" id="${prefix}OffsetAccount"></select></div></div>`;
    })}</div>
    <div class="form-grid">
      <label class="field" for="ictDescription"><span>Description</span><input class="form-input" id="ictDescription" autocomplete="off"></label>
      <label class="field" for="ictReference"><span>Reference</span><input class="form-input" id="ictReference" maxlength="100" autocomplete="off"></label></div>`,
  saveText: 'Record transfer',
  onOpen: fill,
  save: submitIntercompanyTransfer,
  openSaved: openTransfer,
});
/**
 * Shared by both sides and kept between openings, which is why fill has it forget what it read.
 */
const accounts = new CompanyAccounts();

export const openIntercompanyTransferModal = (): Promise<boolean> => openModal('icTransferModal');

/**
 * Brings the form back to its starting state at each opening, as the modal and its fields stay
 * mounted.
 */
async function fill(): Promise<void> {
  // Comes before the selects are filled, so accounts added or renamed since the last opening are
  // read anew.
  accounts.forget();
  const { companies } = await request<{ companies: { id: number; name: string }[] }>('GET', '/api/companies');
  field('ictDate').value = todayLocal();
  writeAmountField(field('ictAmount'), null);
  for (const id of ['ictDescription', 'ictReference']) field(id).value = '';
  for (const side of ['source', 'dest'] as const) {
    // Both sides offer the same companies. That they differ is checked on saving, not here.
    draw(field(`${sides[side].prefix}Company`), [
      html`<option value="">— Select company —</option>`,
      ...companies.map(({ id, name }) => html`<option value=${id}>${name}</option>`),
    ]);
    // Setting the options fires no change event, so the account fields are brought in line by
    // hand. With the empty option chosen, they ask for a company first.
    await onIcTransferCompanyChange(side);
  }
}

/**
 * The order, cash before offset, is relied on wherever the result is taken apart by position.
 */
const accountFields = (side: Side) =>
  ['CashAccount', 'OffsetAccount'].map(
    (name) => document.getElementById(sides[side].prefix + name) as HTMLSelectElement,
  );

/**
 * Refills the two account fields of one side. They first lose their old options, so accounts of
 * the company chosen before can't be picked while the new ones load.
 */
export async function onIcTransferCompanyChange(side: Side): Promise<void> {
  const [cash, offset] = accountFields(side) as [HTMLSelectElement, HTMLSelectElement];
  const company = field(`${sides[side].prefix}Company`);
  const companyId = company.value;
  // Stands before the early return, so that a change back to no company counts as a new question,
  // too.
  const asking = askFor(company);
  const tell = (text: string) => {
    for (const select of [cash, offset]) offerAccounts(select, text);
  };
  tell(companyId ? 'Loading…' : '— Pick company first —');
  if (!companyId) return;
  try {
    const list = await asking.answer(accounts.read(companyId));
    // Without a list the fields are left alone; they may already belong to a later choice.
    if (!list) return;
    // An account passes by its type, or by its name unless the type speaks of income or cost.
    // "Petty Cash" passes by name under a type that isn't listed, while "Bank Charges" under
    // "Expenses" does not.
    const cashLike = list.filter(isCashLike);
    // If no account looks like cash, the whole list is offered, so that the form can still be
    // filled in. The offset field has the whole list in either case.
    offerAccounts(cash, '— Select cash account —', cashLike.length > 0 ? cashLike : list);
    offerAccounts(offset, '— Select offset account —', list);
  } catch (error) {
    // Replaces "Loading…", which would otherwise stay. The error is passed on for the caller to
    // report.
    tell('Error loading accounts');
    throw error;
  }
}

/** "Bank Charges" hold no money. */
const isCashLike = ({ account_type: type, account_name: name }: CompanyAccount) =>
  ['Current Assets', 'Cash', 'Bank'].includes(type) ||
  (/cash|checking|savings|bank/i.test(name) && !/income|revenue|expense|cost of/i.test(type));

/**
 * Resolves to true just when the transfer was recorded. A refusal shows its reason and sends
 * nothing.
 */
export async function submitIntercompanyTransfer(request_key: string): Promise<boolean> {
  // A field without an amount counts as 0 and is refused below.
  const cents = readAmountField(field('ictAmount')) ?? 0;
  const read = (id: string) => field(id).value;
  const [source, dest] = [readSide('source'), readSide('dest')];
  // The first reason that applies is the one shown. Fields without a choice read as 0, so two
  // missing companies are refused as being the same, and a single missing one is caught by its
  // missing accounts. Cash and offset are compared within a company, not across the two.
  const refusal =
    cents <= 0
      ? 'Amount must be greater than zero.'
      : source.company === dest.company
        ? 'Source and destination must be different companies.'
        : !(source.cash && source.offset && dest.cash && dest.offset)
          ? 'Please choose a cash account and an offset account in both companies.'
          : source.cash === source.offset
            ? 'Source cash and offset accounts must be different.'
            : dest.cash === dest.offset
              ? 'Destination cash and offset accounts must be different.'
              : null;
  if (refusal) {
    showNotice(refusal, 'error');
    return false;
  }
  // The amount is kept in whole cents up to here and turned into a decimal for sending. Empty
  // texts go as null.
  const saved = await saveToBooks<SavedTransfer>('POST', '/api/consolidation/transfers', {
    transfer_date: read('ictDate'),
    amount: centsToDecimal(cents),
    description: read('ictDescription').trim() || null,
    reference: read('ictReference').trim() || null,
    ...{
      source_company_id: source.company,
      source_cash_account_id: source.cash,
      source_offset_account_id: source.offset,
    },
    ...{ dest_company_id: dest.company, dest_cash_account_id: dest.cash, dest_offset_account_id: dest.offset },
    request_key,
  });
  // Nothing was recorded, so there are no entry numbers to tell.
  if (!saved) return false;
  const { source_transaction_id, dest_transaction_id } = saved;
  showNotice(
    `Intercompany transfer recorded. Source txn #${source_transaction_id}, dest txn #${dest_transaction_id}.`,
    'success',
  );
  return true;
}

/**
 * Number turns the empty value of an unfilled select into 0, which the checks on saving treat as
 * not chosen.
 */
function readSide(side: Side) {
  const [cash, offset] = accountFields(side).map((select) => Number(select.value)) as [number, number];
  return { company: Number(field(`${sides[side].prefix}Company`).value), cash, offset };
}

// What was read from a document, beside the document itself: people correct it, and make a bill or an expense of it.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { promptUser } from '../../../frame/browser/dialogs.ts';
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { accountList, vendorList } from '../../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker, vendorPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { chooseNew } from '../../../parties/browser/party-choice.ts';
import { isExpense } from '../../../purchases/browser/expense-choice.ts';
import type { Receipt } from '../../common/receipts/receipts.ts';
import { receiptsChanged } from './receipt-changes.ts';
import { receiptTypes } from './receipt-words.ts';
import styles from './receipts.css' with { type: 'text' };
import { ShownFile } from './shown-file.ts';

addStyles(styles);

const modalId = 'receiptReviewModal';
/**
 * Stands in the vendor list as an option that is a command. `handleReviewVendorChange` takes it
 * out of the field at once, and `save` would turn it into null, as it is no number.
 */
const addCommand = '__add_new__';

/**
 * The three footer buttons all submit. A click handler runs before the submit it causes, so
 * `goOnWith` has noted the next step by the time `save` runs. The step itself waits for `onClose`,
 * when this dialog is out of the way.
 */
const modal = mountModal({
  id: modalId,
  title: 'Review document',
  size: 'large',
  body: html`<div class="receipt-review"><div class="stack">
      <label class="field"><span>Kind</span><select class="form-select" id="reviewType">
        ${Object.entries(receiptTypes).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select></label>
      <div class="field"><label class="field-label" for="reviewVendor">Vendor</label><select id="reviewVendor"></select>
        <small class="text-muted hidden" id="reviewVendorHint"></small></div>
      <div class="form-grid">
        <label class="field"><span>Date</span><input class="form-input" type="date" id="reviewDate"></label>
        <label class="field"><span>Amount</span><input class="form-input amount amount-field" id="reviewAmount"
          inputmode="decimal" placeholder="0.00" autocomplete="off"></label></div>
      <div class="field"><label class="field-label" for="reviewAccount">Account</label><select id="reviewAccount"></select></div>
      <p class="text-muted" id="reviewFacts"></p>
    </div><div id="reviewDocument"></div></div>`,
  footer: html`<button type="button" class="btn btn-quiet" data-close>Cancel</button><span class="spacer"></span>
    <button type="submit" class="btn writes" @click=${() => goOnWith(null)}>Save</button>
    <button type="submit" class="btn writes review-next" @click=${() => goOnWith(enterExpense)}>Enter an expense</button>
    <button type="submit" class="btn btn-primary writes review-next" @click=${() => goOnWith(enterBill)}>Enter a bill</button>`,
  onOpen: fill,
  save,
  onClose() {
    shown.clear();
    // Taken out and cleared before it runs, so one press leads on only once. `saved` is still null
    // after Cancel, and then nothing follows even if a button was pressed earlier and its save
    // failed.
    const run = next;
    next = null;
    if (saved) void run?.(saved);
  },
});

const select = (id: string) => document.getElementById(id) as HTMLSelectElement;
/**
 * Looked up in the document, so the dialog must be mounted before this line.
 */
const [vendor, account] = [select('reviewVendor'), select('reviewAccount')];
const hint = modal.querySelector<HTMLElement>('#reviewVendorHint')!;
const shown = new ShownFile(modal.querySelector('#reviewDocument')!);

/**
 * The receipt as it was loaded. `save` takes its id and its `updated_at` from here, not from the
 * fields.
 */
let reviewed: Receipt;
/** What the server has after the save; null until then. */
let saved: Receipt | null = null;
/** What the button pressed last leads to. */
let next: ((receipt: Receipt) => unknown) | null = null;

vendor.add(new Option('Select vendor...', ''));
vendor.add(new Option('+ Add New Vendor...', addCommand));
vendorPicker(vendor, { placeholder: 'Select vendor...' });
vendor.addEventListener('change', () => handleReviewVendorChange(vendor));
// The picker uses the same test as `accountFor`, so an account proposed from the category is one
// that people could have picked themselves.
accountPicker(account, { placeholder: 'Select account...', where: isExpense });

export const openReceiptReview = (receiptId: number): Promise<boolean> => openModal(modalId, receiptId);

async function fill(receiptId: number): Promise<void> {
  // Forgets the outcome of the previous review. Otherwise closing this one without saving could
  // make a bill of the receipt before it.
  [saved, next] = [null, null];
  // Both lists must be there before the fields are filled, because `fillVendor` and `accountFor`
  // search what is already loaded.
  const [receipt] = await Promise.all([
    request<Receipt>('GET', `/api/receipts/${receiptId}`),
    vendorList.load(),
    accountList.load(),
  ]);
  reviewed = receipt;
  select('reviewType').value = receipt.receipt_type;
  field('reviewDate').value = receipt.extracted_date ?? '';
  writeAmountField(field('reviewAmount'), toCents(receipt.extracted_amount));
  fillVendor(receipt);
  // An account assigned earlier wins over one guessed from the category. With neither, the field
  // stays empty.
  account.value = String(receipt.assigned_account_id ?? accountFor(receipt.extraction?.category) ?? '');
  const { invoice_number: number, payment_method: method } = receipt.extraction ?? {};
  // Missing parts drop out together with their dots: a document with only a number shows `No.
  // INV-1001`.
  modal.querySelector('#reviewFacts')!.textContent = [number && `No. ${number}`, method, whatWasBought(receipt)]
    .filter(Boolean)
    .join(' · ');
  // A receipt that already has a bill or a transaction can still be corrected, but no longer
  // offers to enter it a second time.
  const isEntered = receipt.linked_bill_id !== null || receipt.linked_transaction_id !== null;
  for (const button of modal.querySelectorAll('.review-next')) button.classList.toggle('hidden', isEntered);
  // What was read can be checked without the file, too.
  void shown.show(receipt.id, receipt.original_filename ?? `receipt-${receipt.id}`).catch(() => {});
}

function fillVendor({ assigned_vendor_id: assigned, extracted_vendor: read }: Receipt): void {
  // Compares without regard to case, and ignores blanks around the name that was read. If nothing
  // was read, no vendor matches.
  const isSame = (name: string) => name.toLowerCase() === read?.trim().toLowerCase();
  const id = assigned ?? vendorList.current().find((each) => isSame(each.vendor_name))?.id;
  vendor.value = String(id ?? '');
  // Shown only when a name was read and no vendor was found for it. `handleReviewVendorChange`
  // takes the name back out of this sentence, so the colon and the dash must stay if the wording
  // changes.
  hint.textContent = read && !id ? `On the document: ${read} — not among your vendors yet` : '';
  hint.classList.toggle('hidden', hint.textContent === '');
}

function accountFor(category: string | null | undefined): number | undefined {
  // Without a category this is undefined, which equals no account name, so nothing is proposed.
  const name = category?.toLowerCase();
  return accountList.current().find((each) => isExpense(each) && each.account_name.toLowerCase() === name)?.id;
}

export async function handleReviewVendorChange(list: HTMLSelectElement): Promise<void> {
  if (list.value !== addCommand) return;
  // Empties the field before asking, so a cancelled prompt leaves no vendor chosen, and choosing
  // the command again counts as a change.
  list.value = '';
  const text = hint.textContent ?? '';
  // Cuts the name out of the hint: "On the document: Oak Supply — not among your vendors yet" is
  // cut after the colon, then at the dash, and trimmed to "Oak Supply". With an empty hint the
  // search gives -1, the cut starts at 0 and the proposal is empty.
  const proposed = text
    .slice(text.indexOf(': ') + 1 || 0)
    .split(' — ')[0]!
    .trim();
  const name = (await promptUser('New vendor name:', proposed, { title: 'Add Vendor' }))?.trim();
  if (name) await quickCreateVendorFromReceipt(name);
}

export async function quickCreateVendorFromReceipt(name: string): Promise<void> {
  try {
    const answer = await request<{ vendorId?: number; id?: number }>('POST', '/api/vendors', { vendorName: name });
    // The list is loaded again before the choice, so that the new vendor is in it when `chooseNew`
    // looks for it.
    await vendorList.reload();
    chooseNew(vendor, (answer.vendorId ?? answer.id)!);
    hint.textContent = '';
    hint.classList.add('hidden');
    showNotice(`Vendor "${name}" created`, 'success');
  } catch (error) {
    showNotice(`Failed to create vendor: ${(error as Error).message || 'Failed to create vendor'}`, 'error');
    vendor.value = '';
  }
}

function goOnWith(step: typeof next): void {
  next = step;
}

async function save(): Promise<boolean> {
  // Null means no amount and is sent as null. Zero is an amount and is sent as such, which is why
  // the body below tests for null and not for falsiness.
  const cents = readAmountField(field('reviewAmount'));
  const body = {
    receipt_type: select('reviewType').value,
    assigned_vendor_id: Number(vendor.value) || null,
    assigned_account_id: Number(account.value) || null,
    extracted_date: field('reviewDate').value || null,
    extracted_amount: cents === null ? null : centsToDecimal(cents),
    updated_at: reviewed.updated_at,
  };
  // `updated_at` in the body tells which state of the receipt the corrections were made on. An
  // empty answer means nothing was saved: the dialog gets false and no change is announced.
  saved = await sendUnlessChanged(body, (sent) => request<Receipt>('PATCH', `/api/receipts/${reviewed.id}`, sent));
  if (!saved) return false;
  receiptsChanged();
  return true;
}

/** Rules only repeat vendor and amount, which have fields of their own. */
function whatWasBought({ extraction }: Receipt): string {
  const { vendor: name, description } = extraction ?? {};
  // For the vendor Oak Supply, "Oak Supply - $1010.80" yields an empty string, while "Flour, 25
  // kg" is kept. Callers rely on the empty string to fall back to a name.
  return !description || description.startsWith(`${name ?? 'Unknown vendor'} - $`) ? '' : description;
}

/**
 * The vendor on file comes first, then the name as read, then the file name. If all three are
 * missing the result is empty.
 */
const nameOf = ({ vendor_name: vendor, extracted_vendor: read, original_filename: file }: Receipt) =>
  vendor ?? read ?? file;

async function enterBill(receipt: Receipt): Promise<void> {
  const { openDraftedBill } = await import('../../../purchases/browser/bills/bill-form.ts');
  const { extraction } = receipt;
  // Built from what the server returned after the save, so it holds the corrected values. The
  // whole amount becomes a single line with quantity 1, which keeps the bill's total equal to the
  // receipt's.
  const draft = {
    vendor_id: receipt.assigned_vendor_id,
    bill_number: extraction?.invoice_number ?? null,
    bill_date: receipt.extracted_date,
    due_date: extraction?.due_date ?? null,
    items: [
      {
        description: whatWasBought(receipt) || nameOf(receipt),
        quantity: 1,
        unit_price: receipt.extracted_amount,
        account_id: receipt.assigned_account_id,
      },
    ],
  };
  // The tie needs the id of the bill, so it waits for the callback. Leaving the form without
  // saving leaves the receipt untied.
  await openDraftedBill(draft, (bill_id) =>
    tie(request('PATCH', `/api/receipts/${receipt.id}/link-bill`, { bill_id })),
  );
}

async function enterExpense(receipt: Receipt): Promise<void> {
  const { openDraftedExpense } = await import('../../../purchases/browser/quick/quick-expense.ts');
  const paid = {
    account_id: receipt.assigned_account_id,
    amount: receipt.extracted_amount,
    date: receipt.extracted_date,
    description: whatWasBought(receipt) || nameOf(receipt),
  };
  // The parameter is named after the field the server expects, since it goes into the body under
  // its own name. Unlike a bill, an expense is tied through the receipt's general route.
  await openDraftedExpense(paid, (linked_transaction_id) =>
    tie(request('PATCH', `/api/receipts/${receipt.id}`, { linked_transaction_id })),
  );
}

/** The entry is saved already: a lost tie must not look like a lost entry. */
async function tie(work: Promise<unknown>): Promise<void> {
  // The request is already under way when it arrives here. Success announces a second change, as
  // the first one, from `save`, came before the tie existed.
  try {
    await work;
    receiptsChanged();
  } catch {
    showNotice('Saved, but the receipt could not be attached. Attach it from the bill.', 'warning');
  }
}

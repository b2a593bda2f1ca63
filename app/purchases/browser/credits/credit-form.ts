// What a vendor owes back: an amount, or the goods that were returned.
import { DocumentLines, documentSheet, type LineClasses } from '../../../documents/browser/document-lines.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { formatMoney, sumPercentages } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { readVendor } from '../../../parties/browser/party-choice.ts';
import { vendorField, wireVendorField } from '../../../parties/browser/vendor-field.ts';
import { getTaxCodeById, loadTaxCodes, populateTaxCodeSelects } from '../../../tax/browser/tax-codes.ts';
import type { SavedVendorCredit } from '../../common/vendor-credits.ts';

/**
 * The id under which the modal is mounted is also the one it is opened by, so both take it from
 * here.
 */
const modalId = 'vendorCreditModal';
/**
 * The sheet is drawn with these class names and DocumentLines gets the same object. The two must
 * agree, as must the prefix "vc", or the lines wouldn't find their own inputs.
 */
const classes: LineClasses = {
  product: 'vc-product',
  description: 'vc-description',
  quantity: 'vc-quantity',
  price: 'vc-cost',
  amount: 'vc-line-amount',
};

/**
 * Mounted once, when the module loads. The handlers in the body are function declarations, so they
 * exist already; the constants vendor and lines, which some of them use, are set just below,
 * before a user can reach the form.
 */
const modal = mountModal({
  id: modalId,
  title: 'New vendor credit',
  size: 'large',
  body: html`
    <div class="form-grid">${vendorField('vc')}
      <label class="field"><span>Credit number</span><input class="form-input" id="vcNumber" maxlength="50" autocomplete="off"></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="vcDate" required></label>
      <div class="field"><label class="field-label" for="vcAccountId">Account that it lowers</label><select id="vcAccountId"></select></div>
      <label class="field"><span>Tax code</span><select class="form-select" id="vcTaxCode" @change=${recomputeVendorCreditTotal}></select></label>
      <label class="field"><span>Amount before tax</span>
        <input class="form-input amount-field" id="vcAmount" inputmode="decimal" placeholder="0.00" autocomplete="off"
          @input=${recomputeVendorCreditTotal}></label>
    </div>
    <label class="checkbox"><input type="checkbox" id="vcHasItems" @change=${toggleVendorCreditItems}> Goods went back</label>
    <div class="stack hidden" id="vcItemsBlock">${documentSheet('vc', classes)}</div>
    <label class="field"><span>Reason</span><textarea class="form-textarea" id="vcReason" rows="2"></textarea></label>
    <p class="amount"><strong id="vcTotalSummary"></strong></p>`,
  saveText: 'Save credit',
  onOpen: fill,
  save,
});
/**
 * Wired after mounting, because the field is part of the modal's body. The empty callback means
 * that this form does nothing of its own when another vendor is chosen: the account is proposed
 * only in fill.
 */
const vendor = wireVendorField('vc', () => {});
/**
 * The lines report their totals to followLines, and that is how the amount before tax comes to
 * follow them.
 */
const lines = new DocumentLines({ prefix: 'vc', classes, isPurchase: true, onTotals: followLines });
accountPicker(document.getElementById('vcAccountId') as HTMLSelectElement, {
  placeholder: 'Select account...',
  // An account without the flag counts as active; only an explicit false shuts it out. The type is
  // matched by part of its name in any case, so "Fixed Asset" and "Cost of Goods Sold" are offered
  // and "Liability" isn't.
  where: ({ account_type: type, is_active: isActive }) =>
    isActive !== false && /expense|cost of goods|cogs|asset/i.test(type),
});

/** Opens the form for a new credit of this vendor. */
export async function openVendorCreditModal(vendorId?: number | string | null): Promise<boolean> {
  // Text and numbers are both accepted: "7" becomes 7, while an empty text, 0 or something
  // unreadable becomes null, which opens the form without a vendor. Without a company the form
  // isn't opened.
  return requireCompanySelection('vendor credits') && openModal(modalId, Number(vendorId) || null);
}

/**
 * Prepares the form at each opening. The order matters: the reset comes before the values are
 * written, and the tax codes are loaded before their select is filled and set.
 */
async function fill(vendorId: number | null): Promise<void> {
  // The modal is kept between openings, so what was typed for the last credit would still stand
  // here. The reset also unticks the box for returned goods.
  modal.querySelector('form')!.reset();
  field('vcDate').value = todayLocal();
  const known = vendorId ? await readVendor(vendorId) : null;
  vendor.set(vendorId, known?.vendor_name);
  // Proposes the account the vendor's expenses usually go to. Without a vendor or a default it
  // stays empty, and save then asks for one.
  field('vcAccountId').value = String(known?.default_expense_account_id ?? '');
  await loadTaxCodes();
  populateTaxCodeSelects();
  field('vcTaxCode').value = '';
  lines.fill();
  // A reset fires no change event on the checkbox. Without this call the goods of the last credit
  // would stay in sight and the amount locked.
  toggleVendorCreditItems();
  if (vendorId) field('vcNumber').focus();
}

const hasItems = () => field('vcHasItems').checked;

/** With lines the amount is what they come to. */
function toggleVendorCreditItems(): void {
  document.getElementById('vcItemsBlock')!.classList.toggle('hidden', !hasItems());
  // While goods are listed the amount can't be typed, since it comes from the lines. Unticking the
  // box unlocks it and leaves the last figure in place to be changed.
  field('vcAmount').readOnly = hasItems();
  lines.changed();
}

/**
 * A subtotal of 0 doesn't overwrite the amount, so ticking the box before any line is filled in
 * keeps what was typed. The total is worked out again in either case.
 */
function followLines({ subtotalCents }: { subtotalCents: number }): void {
  if (hasItems() && subtotalCents > 0) writeAmountField(field('vcAmount'), subtotalCents);
  recomputeVendorCreditTotal();
}

/**
 * Shows the amount with its tax. For 10000 cents at 8 percent the tax is 800, so the text gives
 * 108.00 and, in brackets, 100.00 + 8.00 tax. The brackets are left out when there is no tax.
 */
function recomputeVendorCreditTotal(): void {
  const cents = readAmountField(field('vcAmount')) ?? 0;
  // Without a chosen tax code the rate is 0, and the total equals the amount before tax.
  const percent = getTaxCodeById(field('vcTaxCode').value)?.total_rate ?? 0;
  const tax = sumPercentages([{ cents, percent }]);
  const parts = tax > 0 ? ` (${formatMoney(cents)} + ${formatMoney(tax)} tax)` : '';
  document.getElementById('vcTotalSummary')!.textContent = `${formatMoney(cents + tax)}${parts}`;
}

/**
 * Checks the form, sends it and returns true only when the credit was saved. Both checks come
 * before the request, so an incomplete form sends nothing.
 */
async function save(requestKey: string): Promise<boolean> {
  const [amount, account] = [field('vcAmount'), field('vcAccountId')];
  const items = hasItems() ? readItems() : [];
  // An amount is demanded only when no line counts. An empty field and a 0 are both turned down
  // here.
  if (items.length === 0 && !readAmountField(amount)) return complainAbout(amount, 'Enter what the vendor owes back');
  if (!account.value) return complainAbout(account, 'Please choose the account this credit offsets');
  // The amount goes out before tax, with the id of the tax code and not the tax shown on the form.
  // Without lines, items is undefined, which drops out of JSON where an empty array would remain.
  const body = {
    vendor_id: vendor.id(),
    credit_number: field('vcNumber').value.trim(),
    credit_date: field('vcDate').value,
    amount: amount.value,
    account_id: Number(account.value),
    reason: field('vcReason').value.trim(),
    tax_code_id: Number(field('vcTaxCode').value) || null,
    items: items.length > 0 ? items : undefined,
    request_key: requestKey,
  };
  const saved = await saveToBooks<SavedVendorCredit>('POST', '/api/vendor-credits', body);
  if (!saved) return false;
  // A warning about the stock doesn't mean failure: the credit exists by now. It is added to the
  // notice, which then appears as information and not as success.
  const { inventory_warning: warning } = saved;
  showNotice(`Vendor credit created${warning ? ` — ${warning}` : ''}`, warning ? 'info' : 'success');
  return true;
}

/** Goods leave the stock again. */
function readItems() {
  // Lines with an empty or zero quantity or price are left out, as Number turns an empty text into
  // 0. The price is sent as unit_cost. Two pieces of a product at 15 are marked to leave the
  // stock; a line with only a description isn't, because it has no product.
  return lines
    .items()
    .filter((line) => Number(line.quantity) !== 0 && Number(line.unit_price) !== 0)
    .map(({ product_id, description, quantity, unit_price }) => ({
      product_id,
      description,
      quantity,
      unit_cost: unit_price,
      remove_from_inventory: product_id !== null,
    }));
}

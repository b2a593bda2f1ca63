// The form for a fixed asset. What is corrected in it also holds for the months that aren't posted yet.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { depreciationMethods, type ListedAsset } from '../../common/depreciation.ts';
import { assetsChanged } from '../changes.ts';

const modalId = 'addAssetModal';
const categories = ['Equipment', 'Computer Equipment', 'Furniture', 'Office Equipment', 'Vehicles', 'Buildings'];

/**
 * The inputs for cost, salvage value and earlier depreciation carry an id but no name, because
 * fill and save handle them one by one through the amount-field helpers. An input added here with
 * a name is left to fillForm and readForm instead.
 */
const modal = mountModal({
  id: modalId,
  title: 'Add Fixed Asset',
  body: html`<div class="form-grid">
      <label class="field"><span>Name</span><input class="form-input" id="assetName" name="asset_name" maxlength="255" autocomplete="off"></label>
      <label class="field"><span>Number</span><input class="form-input" name="asset_number" maxlength="100" autocomplete="off"></label>
      <label class="field"><span>Category</span><input class="form-input" name="category" maxlength="100" list="assetCategories" autocomplete="off">
        <datalist id="assetCategories">${categories.map((category) => html`<option value=${category}></option>`)}</datalist></label>
      <label class="field"><span>Purchase date</span><input class="form-input" type="date" id="assetPurchaseDate" name="purchase_date"></label>
      <label class="field"><span>Cost</span><input class="form-input amount amount-field" id="assetCost" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Salvage value</span><input class="form-input amount amount-field" id="assetSalvage" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Useful life in years</span><input class="form-input amount" type="number" name="useful_life_years"
        min="1" max="100" step="1" required></label>
      <label class="field"><span>Method</span><select class="form-select" name="depreciation_method">${Object.entries(
        depreciationMethods,
      ).map(([method, label]) => html`<option value=${method}>${label}</option>`)}</select></label>
      <label class="field"><span>Depreciation in earlier books</span><input class="form-input amount amount-field" id="assetPrior" inputmode="decimal" autocomplete="off"></label>
      <label class="field" id="assetDisposalField"><span>Sold or given up on</span><input class="form-input" type="date" name="disposal_date"></label>
    </div>
    <p class="field-hint">Depreciation begins with the month of the purchase and ends before that of the sale. Purchase and sale themselves are
      entered as bills, checks, deposits or journal entries.</p>
    <label class="field"><span>Notes</span><textarea class="form-textarea" name="notes" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
});
/**
 * Looked up at each call, since the form element exists only inside the mounted modal.
 */
const form = () => modal.querySelector('form')!;

/**
 * The asset being changed, or null while a new one is entered. fill sets it at each opening, and
 * save reads it to choose between PUT and POST, so it must not be changed while the form is open.
 */
let edited: ListedAsset | null = null;

/**
 * The second argument reaches fill: null opens an empty form for a new asset, a listed asset opens
 * the form for changing it.
 */
export const showAddAssetModal = (): Promise<boolean> => openModal(modalId, null);
export const openAssetForm = (asset: ListedAsset): Promise<boolean> => openModal(modalId, asset);
export const saveAsset = (): Promise<boolean> => saveModal(modalId);

/**
 * Runs at each opening and sets the whole form again, including the title and the disposal field,
 * because the same modal serves for adding and for editing.
 */
function fill(asset: ListedAsset | null): void {
  edited = asset;
  // Starting values for a new asset only. An existing asset brings its own, so none of these can
  // overwrite what is stored.
  const usual = { category: 'Equipment', purchase_date: todayLocal(), useful_life_years: 5 };
  fillForm(form(), { ...(asset ?? { ...usual, depreciation_method: 'straight-line' }) });
  // Cost gets no fallback to zero, while the next two do: an asset may well have no salvage value
  // or earlier depreciation, but save refuses a cost that isn't above zero.
  writeAmountField(field('assetCost'), toCents(asset?.purchase_cost));
  writeAmountField(field('assetSalvage'), toCents(asset?.salvage_value) ?? 0);
  writeAmountField(field('assetPrior'), toCents(asset?.prior_depreciation) ?? 0);
  modal.querySelector('.modal-title')!.textContent = asset ? 'Edit Fixed Asset' : 'Add Fixed Asset';
  // A new asset can't have been sold yet, so the date of disposal shows only when an existing one
  // is edited.
  document.getElementById('assetDisposalField')!.classList.toggle('hidden', asset === null);
}

/**
 * Checks the required fields, then sends, and gives true only after the server has taken the
 * asset. A refused field or a false answer from sendUnlessChanged ends it before the notice and
 * the announcement.
 */
async function save(request_key: string): Promise<boolean> {
  const costCents = readAmountField(field('assetCost')) ?? 0;
  // Finds the first blank field in the order of the form, name before purchase date. Only when
  // both are filled does the next line look at the cost, where an unreadable amount counts as 0
  // and is refused.
  const missing = ['assetName', 'assetPurchaseDate'].map(field).find(({ value }) => value.trim() === '');
  const wrong = missing ?? (costCents > 0 ? null : field('assetCost'));
  if (wrong) return complainAbout(wrong, 'Name, cost, and purchase date required');
  // An amount left empty is sent as zero, not left out.
  const amountOf = (id: string) => centsToDecimal(readAmountField(field(id)) ?? 0);
  const amounts = {
    purchase_cost: centsToDecimal(costCents),
    salvage_value: amountOf('assetSalvage'),
    prior_depreciation: amountOf('assetPrior'),
  };
  // The order of the spreads matters: the amounts come after the form's values and request_key
  // comes last, so a form field of the same name can't replace them.
  const body = { ...readForm(form()), ...amounts, request_key };
  if (edited) {
    // updated_at is the one the asset had when the form was opened. It goes along with the
    // changes, so that a change made by someone else in the meantime can be noticed.
    const { id, updated_at } = edited;
    const send = (sent: object) => request('PUT', `/api/fixed-assets/${id}`, sent);
    if (!(await sendUnlessChanged({ ...body, updated_at }, send))) return false;
  } else await request('POST', '/api/accountant/fixed-assets', body);
  showNotice(edited ? 'Asset changed' : 'Asset added', 'success');
  // The register of assets follows this announcement and shows the new values. It comes after the
  // request, since reading earlier would bring back the old ones.
  await assetsChanged();
  return true;
}

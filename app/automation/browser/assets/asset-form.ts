// The form for a new fixed asset.
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { depreciationMethods } from '../../common/depreciation.ts';
import { assetsChanged } from '../changes.ts';

const modalId = 'addAssetModal';
const categories = ['Equipment', 'Computer Equipment', 'Furniture', 'Office Equipment', 'Vehicles', 'Buildings'];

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
    </div>
    <p class="field-hint">Depreciation begins with the month of the purchase. The purchase itself is entered as a bill, a check or a journal entry.</p>
    <label class="field"><span>Notes</span><textarea class="form-textarea" name="notes" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
});
const form = () => modal.querySelector('form')!;

export const showAddAssetModal = (): Promise<boolean> => openModal(modalId);
export const saveAsset = (): Promise<boolean> => saveModal(modalId);

function fill(): void {
  const usual = { category: 'Equipment', purchase_date: todayLocal(), useful_life_years: 5 };
  fillForm(form(), { ...usual, depreciation_method: 'straight-line' });
  writeAmountField(field('assetCost'), null);
  writeAmountField(field('assetSalvage'), 0);
}

async function save(request_key: string): Promise<boolean> {
  const costCents = readAmountField(field('assetCost')) ?? 0;
  const missing = ['assetName', 'assetPurchaseDate'].map(field).find(({ value }) => value.trim() === '');
  const wrong = missing ?? (costCents > 0 ? null : field('assetCost'));
  if (wrong) return complainAbout(wrong, 'Name, cost, and purchase date required');
  const purchase_cost = centsToDecimal(costCents);
  const salvage_value = centsToDecimal(readAmountField(field('assetSalvage')) ?? 0);
  const body = { ...readForm(form()), purchase_cost, salvage_value, request_key };
  await request('POST', '/api/accountant/fixed-assets', body);
  showNotice('Asset added', 'success');
  await assetsChanged();
  return true;
}

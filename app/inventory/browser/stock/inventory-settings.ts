// How the company keeps its stock: the accounts that carry it, the usual location and the costing method.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { settingRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { reportingStandard } from '../../../frame/browser/reporting-standard.ts';
import { request } from '../../../frame/browser/request.ts';
import { isManager } from '../../../frame/browser/state.ts';
import type { InventorySettings } from '../../common/stock.ts';
import { locationList } from './location-list.ts';

/**
 * The keys are the values stored as costing_method. The names serve both the options of the select
 * and the question asked before a change.
 */
const methodNames: Record<string, string> = {
  FIFO: 'FIFO (First In, First Out)',
  LIFO: 'LIFO (Last In, First Out)',
  AVERAGE: 'Average Cost',
};

/**
 * Each key is at once a property of the settings, the name and id of a select, and an id that has
 * to be turned into a number on saving. An account added here gets its field, its picker and its
 * conversion from this table. The patterns say which account types are offered: the first takes
 * exactly "inventory" or anything containing "asset", in either case. They carry no g flag, with
 * which test would remember its position between accounts.
 */
const accounts = {
  inventory_asset_account_id: { title: 'Inventory asset account', types: /^inventory$|asset/i },
  cogs_account_id: { title: 'Cost of goods sold account', types: /cost of goods|cogs|expense/i },
  inventory_adjustment_account_id: {
    title: 'Inventory adjustment account',
    types: /cost of goods|cogs|expense|income|equity/i,
  },
  inventory_shrinkage_account_id: { title: 'Inventory shrinkage account', types: /cost of goods|cogs|expense/i },
};

/** The method in the books, and the last one that the user has agreed to. */
let storedMethod = '';
/**
 * Runs ahead of storedMethod between agreeing and saving. After a change from FIFO to AVERAGE that
 * was agreed to, going back to FIFO is a change from AVERAGE and is asked about again.
 */
let acceptedMethod = '';

/**
 * The form is mounted once and filled again at each visit, so changes that were not saved give way
 * to what is stored.
 */
export async function showSettings(container: HTMLElement): Promise<void> {
  // Others get a message in place of the form, and no settings are requested for them.
  if (!isManager()) {
    draw(
      container,
      html`<div class="empty-state"><strong>Only admins and managers can access inventory settings</strong></div>`,
    );
    return;
  }
  const [settings, locations] = await Promise.all([
    request<InventorySettings>('GET', '/api/inventory/settings'),
    locationList.load(),
  ]);
  // Only now: what is chosen before the stored settings are there would be overwritten.
  if (!container.querySelector('form')) mountForm(container);
  // Drawn at each visit, because locations may have come or gone, and before the form is filled,
  // because a select can't take a value that it has no option for. An inactive location stays on
  // offer while it is the stored default; otherwise the field would show another choice.
  draw(field('inventoryDefaultLocation'), [
    html`<option value="">Automatic</option>`,
    ...locations
      .filter(({ id, is_active: isActive }) => isActive || id === settings.default_location_id)
      .map(({ id, location_name }) => html`<option value=${id}>${location_name}</option>`),
  ]);
  fillForm(container.querySelector('form')!, { ...settings });
  storedMethod = settings.costing_method;
  acceptedMethod = settings.costing_method;
}

/**
 * Saving hangs on the click of the button, and the form's own submit is held back so that the page
 * isn't left. Enter in a field still saves, as browsers turn it into a click on the submit button.
 */
function mountForm(container: HTMLElement): void {
  draw(
    container,
    html`<form class="card settings-card inventory-settings" id="inventorySettingsForm" @submit=${(event: Event) => event.preventDefault()}>
      ${Object.entries(accounts).map(accountField)}
      ${settingRow(
        'Default location',
        html`<select class="form-select" id="inventoryDefaultLocation" name="default_location_id"></select>`,
        'Takes in and gives goods where nobody names another one.',
      )}
      ${settingRow(
        'Costing method',
        html`<select class="form-select" id="inventoryCostingMethod" name="costing_method"
          @change=${({ target }: Event) => confirmCostingMethodChange(target as HTMLSelectElement)}>
          ${Object.entries(methodNames).map(([method, name]) => html`<option value=${method}>${name}</option>`)}</select>`,
        'Says what sold goods have cost.',
      )}
      ${settingRow('Allow negative inventory', html`<input type="checkbox" class="switch" name="allow_negative_inventory">`)}
      ${settingRow('Calculate reorder points automatically', html`<input type="checkbox" class="switch" name="auto_calculate_reorder">`)}
      <div class="save-bar writes"><button type="submit" class="btn btn-primary" @click=${once(saveInventorySettings)}>Save settings</button></div>
    </form>`,
  );
  // The selects have to be in the page before pickers can be put on them, so this follows the
  // drawing.
  for (const [name, { types }] of Object.entries(accounts))
    accountPicker(field(name) as unknown as HTMLSelectElement, {
      placeholder: 'Found or created when needed',
      // An account that says nothing about being active counts as active.
      where: ({ account_type: type, is_active: isActive }) => isActive !== false && types.test(type),
    });
}

const accountField = ([name, { title }]: [string, { title: string }]): TemplateResult =>
  html`<div class="setting"><label for=${name}><strong>${title}</strong></label>
    <span class="setting-choice"><select id=${name} name=${name}></select></span></div>`;

/**
 * Sends the whole form, and afterwards takes the method from the answer as the one in the books.
 */
export async function saveInventorySettings(): Promise<void> {
  const fields = readForm(document.getElementById('inventorySettingsForm')!);
  // Selects give text, but the ids go out as numbers or null: '12' becomes 12, while an empty
  // choice becomes 0 and then null. They are spread after the fields to replace the text.
  const ids = [...Object.keys(accounts), 'default_location_id'].map((name) => [name, Number(fields[name]) || null]);
  const saved = await request<InventorySettings>('PUT', '/api/inventory/settings', {
    ...fields,
    ...Object.fromEntries(ids),
  });
  storedMethod = saved.costing_method;
  acceptedMethod = saved.costing_method;
  showNotice('Inventory settings saved successfully!', 'success');
}

/** Asks before another method is chosen, and puts back the former one when the user would rather not. */
export async function confirmCostingMethodChange(select: HTMLSelectElement): Promise<void> {
  // What a refusal goes back to: the method last agreed to, even if it hasn't been saved yet.
  const previous = acceptedMethod || storedMethod;
  const chosen = select.value;
  // Refused without a question. Setting the value from code raises no change event, so this
  // doesn't call itself again.
  if (chosen === 'LIFO' && reportingStandard() === 'ifrs') {
    select.value = previous || 'FIFO';
    showNotice('LIFO is not permitted under IFRS (IAS 2). Please use FIFO or Average Cost.', 'warning');
    return;
  }
  if (chosen === previous) return;
  // With no method stored there is nothing to change from, so the choice is accepted unasked.
  const agrees =
    !storedMethod ||
    (await confirmDialog({
      title: 'WARNING: Changing Inventory Costing Method',
      message: [
        `You are about to change from ${methodNames[previous]} to ${methodNames[chosen]}.`,
        '',
        'IMPORTANT:',
        '• This will affect how Cost of Goods Sold (COGS) is calculated',
        '• The IRS requires consistent use of costing methods',
        '• Changing methods may have significant tax implications',
        '• You may need IRS approval (Form 3115) to change methods',
        '',
        'Have you consulted with your accountant about this change?',
        '',
        'Click OK to proceed with the change, or Cancel to keep the current method.',
      ].join('\n'),
    }));
  // Agreeing is merely remembered here. The books keep the former method until the settings are
  // saved.
  if (agrees) acceptedMethod = chosen;
  else select.value = previous;
}

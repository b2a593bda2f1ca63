// The 1099 center: who was paid enough for a 1099-NEC, what is known of these contractors, their forms, and how they reach
// the IRS.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { mountView, registerView } from '../../../frame/browser/view.ts';
import styles from './contractor-center.css' with { type: 'text' };
import { showContractors } from './contractors-due.ts';
import { showForms } from './generated-forms.ts';
import { showPayerSettings } from './payer-form.ts';
import { center, thisYear } from './tax-year.ts';
import { forgetSearch, showVendorSetup } from './vendor-setup.ts';

export { generate1099ForAll, generate1099ForVendor } from './contractors-due.ts';
export {
  getDraftPdf,
  getFiledPdf,
  refreshAllIrsStatus,
  submitAllToTaxBandits,
  transmitToIRS,
} from './generated-forms.ts';
export {
  registerTaxBanditsBusiness,
  save1099PayerSettings,
  saveTaxBanditsSettings,
  testTaxBanditsConnection,
} from './payer-form.ts';
export { maskTin } from './tax-year.ts';
export { saveVendor1099, saveVendorSamePerson } from './vendor-setup.ts';

addStyles(styles);

/**
 * The same name mounts the view, registers it and notes its place in the address, so these must
 * agree.
 */
const view = '1099-center';
/**
 * The order here is the order of the tabs on screen. The keys also go into the ids of the buttons
 * and into the address, so renaming one makes addresses noted earlier fall back to the dashboard.
 */
const tabs = {
  dashboard: { title: 'Dashboard', show: showContractors },
  vendors: { title: 'Vendor Setup', show: showVendorSetup },
  forms: { title: 'Generated Forms', show: showForms },
  settings: { title: 'Payer Settings', show: showPayerSettings },
};
type Tab = keyof typeof tabs;

/**
 * The name may come from the address. Own properties only, so that a word such as constructor,
 * which every object inherits, is not taken for a tab.
 */
const isTab = (name: unknown): name is Tab => typeof name === 'string' && Object.hasOwn(tabs, name);
/**
 * This year and the three before it, newest first: in 2025 that is 2025, 2024, 2023 and 2022.
 * Computed at each call, so it follows the turn of the year.
 */
const years = () => [0, 1, 2, 3].map((ago) => thisYear() - ago);

mountView(view, {
  purpose: 'Manage 1099-NEC forms for independent contractors and vendors',
  tabs: Object.entries(tabs).map(
    ([name, { title }]) => html`<button type="button" class="tab" role="tab" id="tab1099-${name}" aria-selected="false"
      aria-controls="contractorCenterTab" @click=${() => show1099Tab(name)}>${title}</button>`,
  ),
  body: html`<div class="toolbar" role="search"><label class="year-choice">Tax Year
      <select class="form-select" id="tax1099Year" @change=${chooseYear}></select></label></div>
    <div class="contractor-tab" role="tabpanel" id="contractorCenterTab"></div>`,
});
registerView(view, {
  async onShow(tab?: string, place?: Place) {
    // A missing year gives NaN, which is in no list, so the year chosen before stays. The same
    // goes for a year outside the four offered.
    const year = Number(place?.year);
    if (years().includes(year)) center.taxYear = year;
    drawYears();
    // A tab asked for by the caller goes before the one in the address, and an unknown name in
    // either is passed over.
    await show1099Tab([tab, place?.tab].find(isTab) ?? 'dashboard');
  },
});
// What was searched for among one company's vendors means nothing in the next.
onCompanyChanged(forgetSearch);

/** Begins with the contractors of the year. */
export async function load1099Center(): Promise<void> {
  // Without its panel the view is not on the page, and there is no select to fill either.
  if (!document.getElementById('contractorCenterTab')) return;
  drawYears();
  await show1099Tab('dashboard');
}

export async function show1099Tab(name: string): Promise<void> {
  const panel = document.getElementById('contractorCenterTab');
  if (!panel || !isTab(name)) return;
  // Goes through all tabs, not just the chosen one, so that the mark is also taken off the tab
  // left behind.
  for (const each of Object.keys(tabs)) {
    const tab = document.getElementById(`tab1099-${each}`)!;
    tab.ariaSelected = String(each === name);
    if (each !== name) continue;
    panel.setAttribute('aria-labelledby', tab.id);
    // Phones show three of them.
    tab.scrollIntoView({ block: 'nearest' });
  }
  // onShow reads these two back, so going to the noted address brings up the same tab and year.
  notePlace(view, { tab: name, year: String(center.taxYear) });
  // A place of its own for each showing: an answer that comes late draws where nobody looks any more.
  const place = document.createElement('div');
  place.className = 'contractor-tab';
  panel.replaceChildren(place);
  await tabs[name].show(place);
}

/**
 * These go through show1099Tab as the buttons do, so that the marked tab, the address and the
 * panel stay in step.
 */
export const load1099Dashboard = () => show1099Tab('dashboard');
export const load1099VendorSetup = () => show1099Tab('vendors');
export const load1099GeneratedForms = () => show1099Tab('forms');
export const load1099PayerSettings = () => show1099Tab('settings');

/**
 * Has to run after the year was set from outside the select, which otherwise goes on showing the
 * former one.
 */
function drawYears(): void {
  draw(
    document.getElementById('tax1099Year')!,
    years().map((year) => html`<option value=${year} ?selected=${year === center.taxYear}>${year}</option>`),
  );
}

function chooseYear({ target }: Event): Promise<void> {
  // Set before the tab is shown, because the contractors are read for center.taxYear. A new year
  // begins at the dashboard, whatever tab was open.
  center.taxYear = Number((target as HTMLSelectElement).value);
  return show1099Tab('dashboard');
}

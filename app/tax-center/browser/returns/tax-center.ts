// The tax center: one tax year, from the readiness of the books to the package for the accountant.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { addStyles, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { mountView, registerView } from '../../../frame/browser/view.ts';
import { isReturnForm, TAX_FORMS, taxLineCatalogue } from '../../common/returns/tax-lines.ts';
import { showPackageTab } from '../package/package-tab.ts';
import { showCategories } from './categories-tab.ts';
import { showDashboard } from './dashboard-tab.ts';
import { showReadiness } from './readiness-tab.ts';
import styles from './tax-center.css' with { type: 'text' };
import { describeFormYear, describeYearEnd, readForm, shown, thisYear } from './tax-year.ts';

/** Each draws itself into the container once its data are there. `isWanted` tells whether somebody still looks at it. */
const tabs = {
  dashboard: { title: 'Dashboard', show: showDashboard },
  readiness: { title: 'Readiness Check', show: showReadiness },
  categories: { title: 'Tax Categories', show: showCategories },
  package: { title: 'Generate Package', show: showPackageTab },
};

/**
 * Taken from the table above, so a new entry there extends the type, the check below and the row
 * of buttons together.
 */
type TabName = keyof typeof tabs;

/**
 * The name may come from the address. `hasOwn` turns down inherited names such as `toString`,
 * which `in` would let through.
 */
const isTab = (name: unknown): name is TabName => typeof name === 'string' && Object.hasOwn(tabs, name);

/**
 * Remembered so that a change of the form can draw the same tab again.
 */
let openTab: TabName = 'dashboard';

addStyles(styles);
mountView('tax-center', {
  purpose: 'Generate tax-ready financial packages for your CPA or tax preparer',
  body: html`<div class="stack" id="taxCenterContainer"></div>`,
});

registerView('tax-center', {
  /** `showContent('tax-center', 'package')` opens that tab. */
  async onShow(tab?: string, place?: Place) {
    // Without a year in the place this is NaN, which isn't among the selectable years, so the year
    // shown before stays. A year outside the list is ignored the same way.
    const year = Number(place?.year);
    if (selectableYears().includes(year)) shown.taxYear = year;
    // The tab asked for directly goes before the one in the address, and an unknown name is passed
    // over. With no tab given and `package` in the address, the package opens.
    await loadTaxCenter([tab, place?.tab].find(isTab) ?? 'dashboard');
  },
});

/**
 * The current year and the four before it, newest first: in 2025 that is 2025 down to 2021.
 */
const selectableYears = () => Array.from({ length: 5 }, (_, index) => thisYear() - index);

export async function loadTaxCenter(tab: TabName = 'dashboard'): Promise<void> {
  const container = document.getElementById('taxCenterContainer');
  if (!container) return;
  // Awaited before drawing, because the select below marks `shown.form` as chosen.
  await readForm();
  const forms = taxLineCatalogue(shown.taxYear).FORMS;
  draw(
    container,
    html`<div class="tabs" role="tablist">${Object.entries(tabs).map(
      ([name, { title }]) => html`<button type="button" class="tab" role="tab" id="taxTab-${name}"
          aria-controls="taxTabContent" @click=${() => showTaxTab(name)}>${title}</button>`,
    )}</div>
      <div class="toolbar tax-choice" role="search">
        <label class="toolbar">Tax Year <select class="form-select" id="taxYearSelect" @change=${chooseYear}>${selectableYears().map(
          (year) => html`<option value=${year} ?selected=${year === shown.taxYear}>${year}</option>`,
        )}</select></label>
        <label class="toolbar">Return <select class="form-select" id="taxFormSelect" ?disabled=${!mayWrite()} @change=${chooseForm}>${TAX_FORMS.map(
          (form) => html`<option value=${form} ?selected=${form === shown.form}>${forms[form].name}</option>`,
        )}</select></label>
      </div>
      <div class="stack" id="taxNotes"></div>
      <div class="stack tax-tab" role="tabpanel" id="taxTabContent"></div>`,
  );
  // Only now are the tab buttons, the notes and the panel in the document, where `showTaxTab`
  // looks them up.
  await showTaxTab(tab);
}

/** The newest call wins: a slow tab never covers one that was opened after it. */
export async function showTaxTab(tab: string): Promise<void> {
  const content = document.getElementById('taxTabContent');
  if (!isTab(tab) || !content) return;
  openTab = tab;
  // The tab gets `isLatest` as its `isWanted`, so it can drop an answer that comes too late.
  const { isLatest } = askFor(content);
  for (const name of Object.keys(tabs)) {
    const button = document.getElementById(`taxTab-${name}`)!;
    button.ariaSelected = String(name === tab);
    button.classList.toggle('active', name === tab);
    // Phones show three of them.
    if (name === tab) button.scrollIntoView({ block: 'nearest' });
  }
  content.setAttribute('aria-labelledby', `taxTab-${tab}`);
  const isAboutLines = tab === 'dashboard' || tab === 'categories';
  // The dashboard can show both notes, the categories only the one on the form's year, and the
  // other two tabs only the one on the year's end. A null sentence draws nothing.
  const sentences = [isAboutLines ? describeFormYear() : null, tab === 'categories' ? null : describeYearEnd()];
  draw(
    document.getElementById('taxNotes')!,
    sentences.map((sentence) => (sentence ? html`<p class="message message-warning">${sentence}</p>` : nothing)),
  );
  // Noted before the tab loads, so the address names the chosen tab even if loading fails.
  notePlace('tax-center', { tab, year: String(shown.taxYear) });
  content.ariaBusy = 'true';
  try {
    await tabs[tab].show(content, isLatest);
  } catch (error) {
    // A tab that has been replaced fails silently, since its message would cover the newer one.
    // Aborted requests are no failure to report.
    if (isLatest() && !isAborted(error)) {
      draw(content, html`<p class="message message-error">This could not be loaded: ${(error as Error).message}</p>`);
      showFailure(error);
    }
  } finally {
    // After a newer call the busy mark belongs to that one, and an older call that finishes late
    // must leave it alone.
    if (isLatest()) content.ariaBusy = null;
  }
}

async function chooseYear({ target }: Event): Promise<void> {
  // Set first, because `loadTaxCenter` reads the year for the form names and the selects. It is
  // called without a tab, so a change of year leads back to the dashboard.
  shown.taxYear = Number((target as HTMLSelectElement).value);
  await loadTaxCenter();
}

async function chooseForm({ target }: Event): Promise<void> {
  const select = target as HTMLSelectElement;
  if (!isReturnForm(select.value)) return;
  try {
    await request('PUT', '/api/tax/form', { tax_form: select.value });
    // Changed only once the server has accepted it, so the tabs never work with a form that was
    // refused.
    shown.form = select.value;
  } catch (error) {
    // The browser has already switched the select, so a refusal has to put the former form back.
    select.value = shown.form;
    throw error;
  }
  // Drawing the open tab again is enough, since the select already shows the new form.
  await showTaxTab(openTab);
}

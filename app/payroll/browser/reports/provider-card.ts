// The payroll provider of the company: the way to its own pages, and back with its register.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { ColumnTemplate } from '../../common/payroll-import.ts';
import { PAYROLL_PROVIDERS } from '../../common/payroll-providers.ts';

/**
 * Lets the user choose the company's payroll provider, open its pages and import its register with
 * a known template. loadPayrollHub fills the card from the server and needs the markup of
 * providerCard in the document by then. The chosen provider and the offered template are kept in
 * module variables, which the buttons read at the moment of the click. A new choice goes through
 * savePayrollProvider, which updates the card before the server has answered.
 */
const savedShownMs = 2000;

/**
 * Id of the chosen provider, or null for none. The run card and the launch button both look the
 * provider up by it, so updatePayrollRunCard has to be called after a change that should show.
 */
let selected: string | null = null;
/**
 * Null when there is no template or none could be read; quickReimportPayroll then opens the import
 * without choosing one.
 */
let offeredTemplateId: number | null = null;

// The next company may use another provider, so the choice must not carry over; readProvider sets
// it again from the server.
onCompanyChanged(() => {
  selected = null;
});

export function providerCard(): TemplateResult {
  return html`<section class="of-pay"><h2>Payroll provider<small class="text-success hidden" id="payrollProviderSaved" role="status">Saved</small></h2>
      <select class="form-select writes" id="payrollHubProviderSelect" aria-label="Payroll provider"
        @change=${({ target }: Event) => savePayrollProvider((target as HTMLSelectElement).value)}>
        <option value="">Choose your provider...</option>
        ${PAYROLL_PROVIDERS.map(({ id, name }) => html`<option value=${id}>${name}</option>`)}</select>
      <button type="button" class="btn payroll-run-card hidden" id="payrollRunCard" @click=${launchPayrollProvider}>
        <span id="payrollRunTitle">Run Payroll</span><small id="payrollRunSubtitle"></small></button>
      <button type="button" class="btn payroll-run-card writes hidden" id="payrollQuickReimport" @click=${quickReimportPayroll}>
        <span>Import its register</span><small id="payrollReimportDetail"></small></button></section>
    <section class="of-pay"><h2>Taxes</h2><p class="text-muted text-small">No tax is worked out here, and none is filed or paid for you. Enter
      what your payroll service, your accountant or the official tables give you.</p></section>`;
}

/** What can't be read is left as it was: the rest of the screen serves without it. */
export async function loadPayrollHub(): Promise<void> {
  // Both reads catch their own failures, so one that fails doesn't end the wait for the other.
  await Promise.all([readProvider(), loadPayrollQuickReimport()]);
}

/** The card follows at once; the label shows once the server has it. */
export async function savePayrollProvider(id: string | null): Promise<void> {
  // The option "Choose your provider..." has an empty value, which becomes null here, so picking
  // it clears the provider on the server too.
  selected = id || null;
  updatePayrollRunCard();
  try {
    await request('PATCH', '/api/payroll/provider', { provider: selected });
  } catch (error) {
    showFailure(error);
    return;
  }
  const label = document.getElementById('payrollProviderSaved')!;
  label.classList.remove('hidden');
  setTimeout(() => label.classList.add('hidden'), savedShownMs);
}

export function updatePayrollRunCard(): void {
  const provider = PAYROLL_PROVIDERS.find(({ id }) => id === selected);
  // One without pages of its own is run elsewhere, and leaves a register to import.
  document.getElementById('payrollRunCard')!.classList.toggle('hidden', !provider?.url);
  // The texts are drawn even when no provider is found, but the card is hidden then, so they
  // aren't seen.
  draw(document.getElementById('payrollRunTitle')!, `Run Payroll in ${provider?.name}`);
  draw(document.getElementById('payrollRunSubtitle')!, `Opens ${provider?.name} in a new tab`);
}

export function launchPayrollProvider(): void {
  // No return is needed after the notice: without a choice the lookup below finds nothing, and no
  // window opens.
  if (!selected) showNotice('Please select your payroll provider first', 'warning');
  const url = PAYROLL_PROVIDERS.find(({ id }) => id === selected)?.url;
  // noopener keeps the opened page from reaching this window through window.opener, and noreferrer
  // keeps this page's address from being sent along.
  if (url) window.open(url, '_blank', 'noopener,noreferrer');
}

/** Offers the import with the first template already chosen. */
export async function loadPayrollQuickReimport(): Promise<void> {
  // A failed read is logged and gives undefined, just as an empty list does, so both hide the
  // button.
  const template = await request<{ templates: ColumnTemplate[] }>('GET', '/api/payroll/import/templates')
    .then(({ templates }) => templates[0])
    .catch((error) => void console.error('The payroll templates could not be read:', error));
  offeredTemplateId = template?.id ?? null;
  document.getElementById('payrollQuickReimport')!.classList.toggle('hidden', !template);
  if (!template) return;
  document.getElementById('payrollReimportDetail')!.textContent =
    `Using template: ${template.template_name} (${template.provider_name || 'custom'})`;
}

/** The view has its templates once it is shown. */
export async function quickReimportPayroll(): Promise<void> {
  await showContent('payroll-import');
  const { loadPayrollTemplate } = await import('../import/column-templates.ts');
  // Compared with null and not tested for truth, so that an id of 0 would still count.
  if (offeredTemplateId !== null) loadPayrollTemplate(offeredTemplateId);
}

async function readProvider(): Promise<void> {
  try {
    // Set before the select and the card, which both follow from it. No provider gives the select
    // an empty value, which picks its first option.
    selected = (await request<{ provider: string | null }>('GET', '/api/payroll/provider')).provider;
    field('payrollHubProviderSelect').value = selected ?? '';
    updatePayrollRunCard();
  } catch (error) {
    console.error('The payroll provider could not be read:', error);
  }
}

// The block of the settings where a company keeps its tax codes, and the form for one of them.
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { addStyles, draw, drawInPlace, html, nothing } from '../../frame/browser/draw.ts';
import { complainAbout, field, readForm } from '../../frame/browser/form.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { type Line, LineTable, lineSheet } from '../../frame/browser/line-table.ts';
import { mountModal, openModal, saveModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { rowButton } from '../../frame/browser/records/row-button.ts';
import { workOnce } from '../../frame/browser/records/table-rows.ts';
import { request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import { formatTaxRate, sumRates, type TaxCode, type TaxComponent, taxLabel } from '../common/tax-codes.ts';
import styles from './tax-code-settings.css' with { type: 'text' };
import { getTaxCodeById, taxCodesCache } from './tax-codes.ts';

addStyles(styles);

const modalId = 'taxCodeModal';

// Must run before the LineTable below is made, because the element taxComponentRows that it looks
// up is part of this body. The functions fill and save are hoisted, so they can be named here
// although they stand further down.
mountModal({
  id: modalId,
  title: html`<span id="taxCodeModalTitle"></span>`,
  size: 'large',
  body: html`<input type="hidden" id="taxCodeId">
    <div class="form-grid">
      <label class="field"><span>Code</span><input class="form-input" id="taxCodeCode" autocomplete="off"></label>
      <label class="field"><span>Name</span><input class="form-input" id="taxCodeName" autocomplete="off"></label>
    </div>
    ${lineSheet(
      'taxComponentRows',
      html`<th>Tax</th><th class="col-amount amount">Rate %</th><th>Payable account</th><th class="col-number">Recoverable</th>`,
      html`<tr><td></td><td>Combined rate</td><td class="amount leads" id="taxCodeCombinedRate"></td><td colspan="3"></td></tr>`,
    )}`,
  onOpen: fill,
  save,
  // The codes are read first, because openTaxCodeModal takes the code from the cache and does not
  // ask the server for it.
  async openSaved(id) {
    await loadTaxCodesSettings();
    await openTaxCodeModal(id);
  },
});

/**
 * The one table of taxes in the form. fill puts a code's components into it, and readComponents
 * takes them out again for the combined rate and for saving.
 */
const components = new LineTable<TaxComponent>({
  container: document.getElementById('taxComponentRows')!,
  lineClass: 'tax-component-row',
  // The name attributes are the keys under which readComponents finds the values, so renaming one
  // here means renaming it there. The classes have no part in that.
  cells: () => html`
    <td><input class="form-input tax-comp-name" name="name" maxlength="50" autocomplete="off" aria-label="Tax"
      placeholder="Tax name (e.g. GST)"></td>
    <td><input class="form-input amount tax-comp-rate" name="rate" type="number" min="0" max="100" step="0.001"
      aria-label="Rate in percent" placeholder="Rate %"></td>
    <td><input class="form-input tax-comp-account" name="account_name" maxlength="100" autocomplete="off"
      aria-label="Payable account" placeholder="Payable account (blank = auto)"></td>
    <td><label class="checkbox" title="Recoverable: tax paid on bills accrues as an Input Tax Credit instead of an expense (GST/HST/QST in Canada)">
      <input type="checkbox" class="tax-comp-recoverable" name="recoverable"> ITC</label></td>`,
  onChange: updateTaxCodeCombinedRate,
});

/** Draws the block of the settings. */
export async function showTaxCodes(container: HTMLElement): Promise<void> {
  // The frame has to be drawn before the codes are loaded: the list goes into taxCodesList, and
  // without that element it would not be drawn at all.
  draw(
    container,
    html`<div class="stack">
      <div class="toolbar"><span class="text-muted">What documents and the register choose from.</span>
        <span class="spacer"></span>
        <div class="toolbar">
          <button type="button" class="btn writes"
            @click=${({ currentTarget }: Event) => workOnce(currentTarget as HTMLElement, seedCanadianTaxCodes)}>
            Add Canadian codes</button>
          <button type="button" class="btn writes" @click=${() => openTaxCodeModal()}>${icon('add')}Add tax code</button>
        </div></div>
      <div id="taxCodesList"></div>
    </div>`,
  );
  await loadTaxCodesSettings();
}

/** Reads the codes anew, for this list and for all pickers. */
export async function loadTaxCodesSettings(): Promise<void> {
  // When latest gives back nothing, cache and list stay as they are.
  const codes = await latest(taxCodesCache, request<TaxCode[]>('GET', '/api/tax-codes'));
  if (!codes) return;
  taxCodesCache.replace(codes);
  // The list is missing when the form was used outside the settings. The cache has been replaced
  // by then, so the pickers still have the new codes.
  const container = document.getElementById('taxCodesList');
  if (container) drawInPlace(container, listTemplate(taxCodesCache.current()));
}

/**
 * Without an id the form opens for a new code. An id is looked up in the cache, so the codes must
 * have been loaded before.
 */
export function openTaxCodeModal(id?: number): Promise<boolean> {
  return openModal(modalId, getTaxCodeById(id));
}

export function addTaxComponentRow(component?: TaxComponent): Line {
  const line = components.append(component);
  components.changed();
  return line;
}

/** Counts what a save would store: a tax without a name is none yet. */
export function updateTaxCodeCombinedRate(): void {
  // Reads the lines the same way save does, so the rate shown is that of the components that would
  // be sent. Lines with 5 and 7 show 12%, but if the second has no name yet, 5%.
  document.getElementById('taxCodeCombinedRate')!.textContent = `${formatTaxRate(sumRates(readComponents()))}%`;
}

export const saveTaxCode = () => saveModal(modalId);

/**
 * Nothing is read again unless askAndSend reports that the change was made.
 */
export async function deactivateTaxCode(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Deactivate tax code',
    message:
      'Deactivate this tax code? Existing invoices keep their history; the code just disappears from the pickers.',
    confirmText: 'Deactivate',
    method: 'DELETE',
    path: `/api/tax-codes/${id}`,
    done: 'Tax code deactivated',
  });
  if (isDone) await loadTaxCodesSettings();
}

/**
 * Only this one code is named to the server. The whole list is read again afterwards, so whatever
 * the change did to another code shows as well.
 */
export async function setDefaultTaxCode(id: number, isDefault: boolean): Promise<void> {
  await request('PUT', `/api/tax-codes/${id}/default`, { is_default: isDefault });
  showNotice(isDefault ? 'Default tax code set' : 'Default tax code cleared', 'success');
  await loadTaxCodesSettings();
}

export async function seedCanadianTaxCodes(): Promise<void> {
  // The server answers how many codes it created. 0 is no failure: the codes were there already,
  // and the notice says so.
  const { created } = await request<{ created: number }>('POST', '/api/tax-codes/seed-canadian');
  const added = `Added ${countOf(created, 'Canadian tax code')}`;
  showNotice(created > 0 ? added : 'Canadian tax codes already set up', 'success');
  await loadTaxCodesSettings();
}

/**
 * Sends only is_active, without name or components. Unlike deactivating, it does not ask first.
 */
async function activate(id: number): Promise<void> {
  await request('PUT', `/api/tax-codes/${id}`, { is_active: true });
  showNotice('Tax code activated', 'success');
  await loadTaxCodesSettings();
}

/**
 * The hidden field taxCodeId decides later whether save changes a code or creates one, so it must
 * be emptied for a new code. Otherwise the last code edited would be overwritten. Each field is
 * set in both cases, as the form is used again and still holds its former values.
 */
function fill(code: TaxCode | null): void {
  document.getElementById('taxCodeModalTitle')!.textContent = code ? 'Edit Tax Code' : 'Add Tax Code';
  field('taxCodeId').value = String(code?.id ?? '');
  field('taxCodeCode').value = code?.code ?? '';
  field('taxCodeName').value = code?.name ?? '';
  components.fill(code?.components);
}

/**
 * Answers false when a field is missing and true once the server has taken the code. If a request
 * fails, the error passes on to the caller, and neither the notice nor the reload happens.
 */
async function save(requestKey: string): Promise<boolean> {
  const id = field('taxCodeId').value;
  const code = field('taxCodeCode').value.trim().toUpperCase();
  const name = field('taxCodeName').value.trim();
  // Points at the first empty field: with a code present it must be the name that is missing,
  // otherwise it is the code.
  if (!code || !name) return complainAbout(field(code ? 'taxCodeName' : 'taxCodeCode'), 'Code and name are required');
  const body = { code, name, components: readComponents() };
  // Only creating carries the request key. Sending the same change twice leaves the same code,
  // while creating twice could leave two.
  if (id) await request('PUT', `/api/tax-codes/${id}`, body);
  else await request('POST', '/api/tax-codes', { ...body, request_key: requestKey });
  showNotice(id ? 'Tax code updated' : 'Tax code created', 'success');
  // Not awaited, so the form need not wait for the list to be read and drawn.
  void loadTaxCodesSettings();
  return true;
}

/** The server finds the accounts by their names, or by the tax's own. */
function readComponents() {
  // A line counts only if it has a name: one with a rate of 7 and no name is dropped without
  // complaint, here and in the combined rate alike.
  return components
    .filledLines()
    .map((line) => readForm(line))
    .filter(({ name }) => name !== '')
    .map(({ name, rate, account_name: account, recoverable }) => {
      // An empty rate, or one that is no number, counts as 0. A blank account becomes undefined,
      // which JSON leaves out, so the server receives no account at all and not an empty name.
      return { name, rate: Number(rate) || 0, account: account || undefined, recoverable };
    });
}

function listTemplate(codes: readonly TaxCode[]) {
  if (codes.length === 0)
    return html`<p class="text-muted">No tax codes yet. Without them the rate is typed on each document.</p>`;
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th class="col-number">Code</th><th>Name</th><th class="roomy">Taxes</th><th class="col-amount amount">Rate</th>
      <th class="col-status roomy">Status</th><th class="col-actions writes"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${codes.map(rowTemplate)}</tbody></table></div>`;
}

/**
 * An inactive code stays in the list, greyed, so that it can be activated again.
 */
function rowTemplate(code: TaxCode) {
  const { id, name, is_active: isActive, is_default: isDefault } = code;
  const taxes = code.components.map(taxLabel).join(', ');
  // The code is added to the label, as in 'Edit: WA', so that buttons of different rows can be
  // told apart by their names alone. The browser test finds them by these names.
  const action = (symbol: IconName, label: string, run: () => unknown) =>
    rowButton(symbol, label, run, `${label}: ${code.code}`);
  return html`<tr class=${isActive ? '' : 'text-muted'}>
    <td class="leads clip" title=${code.code}>${code.code}</td>
    <td class="clip" title=${name}>${name}</td>
    <td class="clip roomy" title=${taxes}>${taxes}</td>
    <td class="amount">${formatTaxRate(code.total_rate)}%</td>
    <td class="roomy">${statusTemplate(code)}</td>
    <td class="row-actions writes">
      ${action('star', isDefault ? 'Clear default' : 'Make default', () => setDefaultTaxCode(id, !isDefault))}
      ${
        isActive
          ? action('void', 'Deactivate', () => deactivateTaxCode(id))
          : action('undo', 'Activate', () => activate(id))
      }
      ${action('edit', 'Edit', () => openTaxCodeModal(id))}
    </td>
  </tr>`;
}

/**
 * Inactive comes before default: a code that is both shows only 'Inactive'. An active code that is
 * not the default shows nothing.
 */
function statusTemplate({ is_active: isActive, is_default: isDefault }: TaxCode) {
  if (!isActive) return html`<span class="status status-void">Inactive</span>`;
  return isDefault ? html`<span class="status status-paid">Default</span>` : nothing;
}

// What the tax office has to know of each vendor: whether they get a 1099, their number, and who is the same person.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { vendorPicker } from '../../../frame/browser/picker.ts';
import { searchField } from '../../../frame/browser/records/list-templates.ts';
import { pageControls } from '../../../frame/browser/records/pagination.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { type ContractorList, type ContractorRow, tinTypes } from '../../common/contractors.ts';
import { center, complain, maskTin, refusalIn } from './tax-year.ts';

/**
 * Shows the vendors in pages, with a search, as a table whose rows can be edited in place. The
 * frame is drawn once; typing and turning pages change the shared search and page and then read
 * the rows anew. A change in a row bubbles up to it and saves the row's 1099 fields through a
 * queue, without reading the list again. Linking two vendors as one person takes a separate
 * request, after which the page is read again, since it changes totals.
 */
const pageSize = 50;
/**
 * The search waits until typing has paused this long, so a name typed quickly costs one request
 * and not one per letter.
 */
const searchDelayMs = 250;

/**
 * Kept because the timer, the page buttons and the linking read the page again without being
 * handed its place.
 */
let container: HTMLElement | null = null;
let page = 1;
let search = '';
let searchTimer: ReturnType<typeof setTimeout> | undefined;

/** It belongs to the books that were open. */
export function forgetSearch(): void {
  page = 1;
  search = '';
}

export async function showVendorSetup(place: HTMLElement): Promise<void> {
  container = place;
  draw(
    place,
    html`<div class="toolbar filters" role="search" @input=${searchSoon}>${searchField('vendors')}</div>
      <div class="table-wrap"><table class="table vendor-setup"><thead><tr><th>Vendor</th><th>1099</th><th>Number is</th>
        <th>Taxpayer number</th><th>W-9</th><th>Same person as</th><th class="amount">Paid in ${center.taxYear}</th></tr></thead><tbody></tbody></table></div>
      <div class="table-foot"></div>`,
  );
  // The search outlives a visit to another page, so its text is put back to match the rows about
  // to be read. Setting the value by code fires no input event and thus starts no second reading.
  place.querySelector<HTMLInputElement>('[type="search"]')!.value = search;
  await readPage();
}

/**
 * Each input cancels the reading planned by the one before. A new search starts on page 1, because
 * page 3 of the old one may not exist among fewer matches.
 */
function searchSoon({ target }: Event): void {
  clearTimeout(searchTimer);
  searchTimer = setTimeout(() => {
    search = (target as HTMLInputElement).value.trim();
    page = 1;
    void readPage();
  }, searchDelayMs);
}

/**
 * Fills the body and the foot of the table from the current search, page and year. The frame from
 * showVendorSetup must be there already.
 */
async function readPage(): Promise<void> {
  // Held in a constant, since the container can be replaced while the answer is awaited, and the
  // rows belong where they were asked for.
  const place = container;
  // A search timer or a link can finish after the user has left; then nothing is requested.
  if (!place?.isConnected) return;
  const query = new URLSearchParams({
    taxYear: String(center.taxYear),
    all: 'true',
    search,
    page: String(page),
    limit: String(pageSize),
  });
  const answer = await latest(place, request<ContractorList>('GET', `/api/1099/summary?${query}`));
  if (!answer) return;
  const { vendors, pagination } = answer;
  const body = place.querySelector('tbody')!;
  draw(
    body,
    vendors.length > 0
      ? vendors.map(vendorRow)
      : html`<tr><td colspan="7" class="text-muted">${search ? 'No vendor matches.' : 'There are no vendors yet.'}</td></tr>`,
  );
  // The pickers come after the drawing, as each looks up its row in the document by id.
  for (const vendor of vendors) offerVendors(vendor);
  // The page is set before reading, because readPage takes it from the shared variable and not as
  // an argument.
  const turn = (to: number) => {
    page = to;
    return readPage();
  };
  draw(place.querySelector('.table-foot')!, html`<span class="spacer"></span>${pageControls(pagination!, turn)}`);
}

/**
 * The same id is written by vendorRow; change both together, or saving and the pickers no longer
 * find their row.
 */
const rowOf = (vendorId: number) => document.getElementById(`vendor1099-${vendorId}`);

/**
 * The names of the fields are the keys that saveRow reads. The number is shown masked, 123-45-6789
 * as ***-**-6789, and the hidden field carries the W-9 date through a save. The select for the
 * same person has no name, as it is saved by its own handler.
 */
function vendorRow(vendor: ContractorRow): TemplateResult {
  const { id, vendor_name: name } = vendor;
  const isReadOnly = !mayWrite();
  // A change in the select for the same person bubbles up here too. There closest finds the
  // surrounding div, and ?? stops; for the tick boxes, the kind and the number it gives null, and
  // the row is saved.
  const save = ({ target }: Event) => (target as Element).closest('.same-person') ?? saveVendor1099(id);
  return html`<tr id="vendor1099-${id}" @change=${save}><td>${name}${suggestions(vendor)}</td>
    <td><input type="checkbox" name="is_1099_eligible" aria-label="${name} gets a 1099" ?checked=${vendor.is_1099_eligible} ?disabled=${isReadOnly}></td>
    <td><select class="form-select" name="tin_type" aria-label="Kind of number of ${name}" ?disabled=${isReadOnly}><option value=""></option>${tinTypes.map(
      (type) => html`<option ?selected=${type === vendor.tin_type}>${type}</option>`,
    )}</select></td>
    <td><input class="form-input tin-field" name="tin" aria-label="Taxpayer number of ${name}" autocomplete="off" maxlength="20"
      value=${maskTin(vendor.tin)} ?disabled=${isReadOnly}></td>
    <td><input type="checkbox" name="w9_received" aria-label="W-9 of ${name} received" ?checked=${vendor.w9_received} ?disabled=${isReadOnly}>
      <input type="hidden" name="w9_received_date" value=${vendor.w9_received_date ?? ''}></td>
    <td><div class="same-person"><select aria-label="${name} is the same person as" ?disabled=${isReadOnly}
      @change=${({ target }: Event) => saveVendorSamePerson(id, Number((target as HTMLSelectElement).value) || null)}><option value=""></option>${
        vendor.same_person_as_id &&
        html`<option value=${vendor.same_person_as_id} selected>${vendor.same_person_as_name}</option>`
      }</select></div></td>
    ${amountCell(vendor.total_paid)}</tr>`;
}

/**
 * The button links this row's vendor to the suggested one, not the other way round, by the same
 * path as the picker in the row.
 */
function suggestions({ id, tin_shared_with: sharing, name_matches: alike }: ContractorRow): TemplateResult {
  return html`${sharing ? html`<span class="suggestion">${icon('info')} Same number as ${sharing.join(', ')}</span>` : nothing}${alike?.map(
    (other) => html`<span class="suggestion">Perhaps the same as ${other.vendor_name}.
      <button type="button" class="btn-link writes" @click=${() => saveVendorSamePerson(id, other.id)}>Link to it</button></span>`,
  )}`;
}

/**
 * The row's own vendor is left out of the choice, so nobody can be picked as the same person as
 * themselves.
 */
function offerVendors({ id }: ContractorRow): void {
  const select = rowOf(id)!.querySelector<HTMLSelectElement>('.same-person select')!;
  vendorPicker(select, { placeholder: 'Nobody else', waits: true, where: (vendor) => vendor.id !== id });
}

/**
 * One queue serves all rows: it is the end of the last save, on which the next one waits.
 */
let saving = Promise.resolve();

/** Saves a row as it stands, after whatever of it is still on its way: nothing that was ticked is lost. */
export function saveVendor1099(vendorId: number): Promise<void> {
  // The fields are read when the save's turn comes, not when it is queued. With two quick ticks
  // the second request starts after the first has ended and carries both, so an older state can't
  // arrive last. A failed request is caught in saveRow and doesn't hold up the saves behind it.
  saving = saving.then(() => saveRow(vendorId));
  return saving;
}

async function saveRow(vendorId: number): Promise<void> {
  // The whole row is read, whichever field was changed, so each save sends all five values.
  const fields = readForm(rowOf(vendorId)!);
  try {
    // An empty kind or number is sent as null. The number goes out as the field holds it, thus in
    // its masked form if it wasn't typed anew. Taking away the W-9 tick also sends null for its
    // date.
    await request('PATCH', `/api/vendors/${vendorId}/1099`, {
      is_1099_eligible: fields.is_1099_eligible,
      tin_type: fields.tin_type || null,
      tin: fields.tin || null,
      w9_received: fields.w9_received,
      // The day on which it came stays, whatever else is saved later.
      w9_received_date: fields.w9_received ? fields.w9_received_date || todayLocal() : null,
    });
    showNotice('Vendor 1099 info saved', 'success');
  } catch (error) {
    complain(error, 'Error saving: ', 'Failed to save');
  }
}

/** The list is read anew in any case: it shows the joint total, or again what the server holds. */
export async function saveVendorSamePerson(vendorId: number, targetId: number | null): Promise<void> {
  // A null target undoes the link. It comes from the blank choice in the row, whose value turns
  // into 0 and then, by the || there, into null.
  try {
    await request('PATCH', `/api/vendors/${vendorId}/same-person`, { same_person_as_id: targetId });
    showNotice(targetId ? 'Linked — their payments now total onto one 1099' : 'Unlinked', 'success');
  } catch (error) {
    const refusal = refusalIn(error);
    // A refusal with words is shown without a prefix, as a sentence of its own; one without words,
    // or any other error, goes to complain with "Failed to save" to fall back on.
    if (refusal) showNotice(refusal, 'error');
    else complain(error, '', 'Failed to save');
  }
  await readPage();
}

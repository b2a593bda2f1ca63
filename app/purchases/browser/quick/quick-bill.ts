// Picks the vendor of a new bill by keyboard: typing narrows the list down, Enter takes the most obvious match.
import { addStyles, drawInPlace, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { type Vendor, vendorList } from '../../../frame/browser/lists.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { requestParty } from '../../../parties/browser/party-requests.ts';
import styles from './quick-lists.css' with { type: 'text' };

addStyles(styles);

const modalId = 'quickVendorSelectModal';
/** Nobody reads on further than this: typing finds the rest. */
const mostVendorsShown = 100;

mountModal({
  id: modalId,
  title: 'New bill from',
  size: 'small',
  body: html`<label class="search-field">${icon('search')}<span class="visually-hidden">Search vendors</span>
      <input type="search" class="form-input" id="quickVendorSearch" placeholder="Search vendors" autocomplete="off"
        role="combobox" aria-expanded="true" aria-controls="quickVendorList" data-unguarded
        @input=${({ target }: Event) => filterQuickVendorList((target as HTMLInputElement).value)}
        @keydown=${handleQuickVendorSearchKeydown}></label>
    <div id="quickVendorList" class="quick-list" role="listbox" aria-label="Vendors"></div>`,
  // The old search is cleared before loading, because the loader filters by whatever the field
  // holds.
  async onOpen() {
    field('quickVendorSearch').value = '';
    await loadVendorsForQuickSelect('bill');
  },
});

const list = document.getElementById('quickVendorList')!;

export async function openQuickBillModal(): Promise<boolean> {
  return requireCompanySelection('bills') && openModal(modalId);
}

export const closeQuickVendorSelectModal = (): Promise<boolean> => closeModal(modalId);

/** Fills the list for what its rows begin; there is nothing but bills so far. */
export async function loadVendorsForQuickSelect(action: string): Promise<void> {
  // Kept on the element so that a row's click handler can read it when the row is chosen.
  list.dataset.quickAction = action;
  try {
    await vendorList.load();
  } catch (error) {
    // After a failure the list is still drawn below, from whatever vendorList holds at that time.
    showFailure(error, '', 'Failed to load vendors');
  }
  // The field is read after the wait, so text typed while the vendors were loading already counts.
  filterQuickVendorList(field('quickVendorSearch').value);
}

/** Shows the vendors whose name or address contains the text, the first one highlighted. */
export function filterQuickVendorList(typed: string): void {
  // An empty text is contained in every name, so a blank search shows all active vendors.
  const wanted = typed.trim().toLowerCase();
  // Only an explicit false hides a vendor; one without the flag stays in the list.
  const vendors = vendorList.current().filter((vendor) => vendor.is_active !== false);
  const matching = vendors.filter(({ vendor_name: name, email }) =>
    `${name} ${email ?? ''}`.toLowerCase().includes(wanted),
  );
  // With 130 matches this is 30, and the line below the rows says so; at 100 or fewer it is zero
  // or negative and no line appears.
  const hidden = matching.length - mostVendorsShown;
  drawInPlace(list, [
    ...matching.slice(0, mostVendorsShown).map(rowTemplate),
    hidden > 0 ? html`<p class="text-muted">${hidden} more. Type a part of the name.</p>` : '',
    matching.length === 0 ? noneTemplate(vendors.length === 0 ? '' : typed.trim()) : '',
  ]);
  // The rows have changed, so an earlier position could mean another vendor; Enter now takes the
  // first match.
  quickVendorSetHighlight(0);
}

/** Clamped into the rows; without any nothing is highlighted. */
export function quickVendorSetHighlight(position: number): void {
  const rows = visibleRows();
  // With 3 rows, position 5 becomes 2 and -4 becomes 0. Without rows the upper bound is -1, which
  // matches no index and stands for no highlight.
  const highlighted = Math.min(Math.max(position, 0), rows.length - 1);
  for (const [index, row] of rows.entries()) {
    row.ariaSelected = String(index === highlighted);
    // The id moves with the highlight, so aria-activedescendant can keep one fixed value while the
    // focus stays in the search field.
    row.id = index === highlighted ? 'quickVendorHighlighted' : '';
  }
  list.dataset.quickHighlight = String(highlighted);
  rows[highlighted]?.scrollIntoView({ block: 'nearest' });
  const search = field('quickVendorSearch');
  if (rows.length > 0) search.setAttribute('aria-activedescendant', 'quickVendorHighlighted');
  else search.removeAttribute('aria-activedescendant');
}

/** By one row and around both ends. */
export function quickVendorMoveHighlight(step: 1 | -1): void {
  const { length: count } = visibleRows();
  const current = Number(list.dataset.quickHighlight ?? -1);
  // With 3 rows, a step down from 2 gives 3 % 3 = 0, and a step up from 0 gives 2 % 3 = 2. Without
  // a highlight, a step up goes straight to the last row, as the sum alone would give 1.
  if (count > 0) quickVendorSetHighlight(current < 0 && step < 0 ? count - 1 : (current + step + count) % count);
}

export function handleQuickVendorSearchKeydown(event: KeyboardEvent): void {
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    // Otherwise the arrow keys would also move the caret within the search text.
    event.preventDefault();
    quickVendorMoveHighlight(event.key === 'ArrowDown' ? 1 : -1);
  }
  if (event.key !== 'Enter') return;
  event.preventDefault();
  // Handlers further out don't see this Enter, which has already made its choice here.
  event.stopPropagation();
  const rows = visibleRows();
  // A missing or negative position finds no row, and the first one is taken instead.
  const row = rows[Number(list.dataset.quickHighlight)] ?? rows[0];
  // Clicking the row runs the same handler as the mouse does, so both ways of choosing stay alike.
  if (row) row.click();
  else void addVendorFromQuickSelect();
}

export async function selectVendorForQuickAction(vendorId: number, _action = 'bill'): Promise<void> {
  await closeQuickVendorSelectModal();
  const { openBillModal } = await import('../bills/bill-form.ts');
  await openBillModal(vendorId);
}

/** Puts the vendor whose name was typed on file. */
export async function addVendorFromQuickSelect(): Promise<void> {
  // The text is read before the window closes and handed to requestParty before the vendor form
  // opens, so the name need not be typed twice.
  const typed = field('quickVendorSearch').value.trim();
  await closeQuickVendorSelectModal();
  requestParty('vendor', typed);
  await (await import('../../../parties/browser/vendor-form.ts')).openNewVendorModal();
}

/**
 * Reads the rows from the page in the order drawn, so positions always refer to what is on screen;
 * the note on hidden vendors and the button for a new one aren't among them.
 */
function visibleRows(): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>('.quick-vendor-row')];
}

function rowTemplate({ id, vendor_name: name, email }: Vendor): TemplateResult {
  // The negative tabindex keeps the rows out of the Tab order; they are reached through the
  // highlight or by mouse.
  return html`<button type="button" class="quick-row quick-vendor-row" role="option" tabindex="-1"
    @click=${() => selectVendorForQuickAction(id, list.dataset.quickAction)}><span><strong>${name}</strong>
      <small>${email}</small></span></button>`;
}

/**
 * An empty text means that there is no active vendor at all, because a blank search would have
 * matched any there was.
 */
function noneTemplate(typed: string): TemplateResult {
  return html`<div id="quickVendorNoMatch" class="quick-none">
    <p>${typed ? html`No vendor matches "<strong>${typed}</strong>".` : 'No vendors found.'}</p>
    <button type="button" class="btn" @click=${addVendorFromQuickSelect}>${icon('add')}${
      typed ? 'Add New Vendor' : 'Add a vendor first'
    }</button></div>`;
}

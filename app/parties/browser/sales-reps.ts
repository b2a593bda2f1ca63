// The block of the settings that lists who sells for the company, and the form for one of them.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { draw, drawInPlace, html, nothing } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { type Vendor, vendorList } from '../../frame/browser/lists.ts';
import { confirmDialog, mountModal, openModal, saveModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { rowButton } from '../../frame/browser/records/row-button.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { countOf } from '../../frame/common/words.ts';
import { saveToBooks } from '../../ledger/browser/journal/save-to-books.ts';
import type { AppliedPercent, SalesRep } from '../common/sales-rep.ts';

const modalId = 'salesRepModal';

// The form is mounted once, and its elements serve each opening. Which rep it holds stands in the
// hidden `salesRepEditId`: empty means a new one, and both `save` and the vendor button go by it.
mountModal({
  id: modalId,
  title: html`<span id="salesRepModalTitle"></span>`,
  body: html`<input type="hidden" id="salesRepEditId">
    <div class="form-grid">
      <label class="field"><span>Name</span><input class="form-input" id="salesRepName" autocomplete="off"></label>
      <label class="field"><span>Initials</span><input class="form-input" id="salesRepInitials" autocomplete="off"></label>
      <label class="field"><span>Type</span><input class="form-input" id="salesRepType" autocomplete="off"></label>
      <label class="field"><span>E-mail</span>
        <input class="form-input" id="salesRepEmail" type="email" autocomplete="off"></label>
      <label class="field"><span>Phone</span><input class="form-input" id="salesRepPhone" type="tel" autocomplete="off"></label>
      <label class="field"><span>Default Commission %</span>
        <input class="form-input amount" id="salesRepCommission" inputmode="decimal" autocomplete="off"></label>
    </div>
    <label class="checkbox" id="salesRepApplyToBookingsRow"><input type="checkbox" id="salesRepApplyToBookings">
      Apply this percent to the rep's unpaid bookings too</label>
    <div class="field"><label class="field-label" for="salesRepVendor">Paid as vendor</label>
      <select class="form-select" id="salesRepVendor" @change=${refreshVendorHint}></select>
      <p class="field-hint" id="salesRepVendorHint"></p>
      <div><button type="button" class="btn btn-small" id="salesRepCreateVendorBtn" @click=${salesRepCreateMatchingVendor}>
        Create matching vendor</button></div></div>
    <label class="field"><span>Notes</span><textarea class="form-input" id="salesRepNotes" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
});

/** As last listed. */
let reps: SalesRep[] = [];

// The reps belong to one company. Kept after a change, they would let `findRep` hand a rep of the
// former company to the form.
onCompanyChanged(() => {
  reps = [];
});

/** Draws the block of the settings. */
export async function showSalesReps(container: HTMLElement): Promise<void> {
  // The frame has to be drawn before the reps are loaded, because `loadSalesReps` looks for
  // `#salesRepsList` in the page and draws nothing without it.
  draw(
    container,
    html`<div class="stack">
      <div class="toolbar"><span class="text-muted">Credited on invoices and estimates, with a commission where agreed.</span>
        <span class="spacer"></span>
        <button type="button" class="btn writes" @click=${() => openSalesRepModal()}>${icon('add')}Add Sales Rep</button></div>
      <div id="salesRepsList"></div>
    </div>`,
  );
  await loadSalesReps();
}

export async function loadSalesReps(): Promise<void> {
  const answer = await latest(loadSalesReps, request<SalesRep[]>('GET', '/api/sales-reps'));
  // Without an answer, `reps` and the table stay as they were.
  if (!answer) return;
  reps = answer;
  const container = document.getElementById('salesRepsList');
  if (container) drawInPlace(container, listTemplate());
}

/**
 * No rep is passed on, so `fill` empties the form for a new one.
 */
export const openSalesRepModal = () => openModal(modalId);

/**
 * The rep comes from the last list and isn't fetched again. An id that isn't in that list opens
 * nothing.
 */
export async function editSalesRep(id: number): Promise<void> {
  const rep = findRep(id);
  if (rep) await openModal(modalId, rep);
}

export const saveSalesRep = () => saveModal(modalId);

/**
 * Deactivating is offered only for a rep that is still active. It reloads the list through
 * `setActive`, so the reload here is just for a record that is gone.
 */
export async function deleteSalesRep(id: number, name: string): Promise<void> {
  const question = `Delete sales rep "${name}"?\n\nIf they're referenced by any invoice or estimate, the server will refuse — deactivate them instead.`;
  const isGone = await deleteRecord(`/api/sales-reps/${id}`, 'sales rep', question, {
    instead: findRep(id)?.is_active ? { text: 'Deactivate', run: () => setActive(id, false) } : undefined,
  });
  if (isGone) await loadSalesReps();
}

/** Puts the rep on file as a vendor, through whom commissions are paid. */
export async function salesRepCreateMatchingVendor(): Promise<void> {
  const id = field('salesRepEditId').value;
  if (!id) {
    showNotice('Save the rep first, then click "Create matching vendor" to auto-create the linked vendor.', 'info');
    return;
  }
  const agrees = await confirmDialog({
    title: 'Create matching vendor',
    message: "Create a new vendor with this rep's name, flagged 1099-NEC, and link it?",
    confirmText: 'Create',
  });
  if (!agrees) return;
  // The body is empty and only the id goes out, so a name typed into the form but not yet saved
  // plays no part.
  const { vendor } = await request<{ vendor: Vendor }>('POST', `/api/sales-reps/${id}/create-vendor`, {});
  showNotice('Vendor created and linked', 'success');
  // Both lists are awaited before the select is drawn: `offerVendors` reads the new vendor from
  // `vendorList`, and the next `editSalesRep` takes the new link from `reps`.
  await Promise.all([vendorList.reload(), loadSalesReps()]);
  // Only the select is drawn again, so whatever else was typed in the form stays. With a vendor
  // chosen, the button that created it disappears.
  offerVendors(vendor.id, vendor.vendor_name);
}

/**
 * Sends `is_active` alone, unlike `save`, which sends the whole form.
 */
async function setActive(id: number, isActive: boolean): Promise<void> {
  await request('PATCH', `/api/sales-reps/${id}`, { is_active: isActive });
  showNotice(`Sales rep ${isActive ? 'activated' : 'deactivated'}`, 'success');
  await loadSalesReps();
}

/**
 * Each field is set at each opening, for a new rep too, or the form would still show the rep it
 * held before.
 */
async function fill(rep?: SalesRep): Promise<void> {
  document.getElementById('salesRepModalTitle')!.textContent = rep ? 'Edit Sales Rep' : 'Add Sales Rep';
  field('salesRepEditId').value = String(rep?.id ?? '');
  field('salesRepName').value = rep?.name ?? '';
  field('salesRepInitials').value = rep?.initials ?? '';
  field('salesRepType').value = rep?.rep_type ?? '';
  field('salesRepEmail').value = rep?.email ?? '';
  field('salesRepPhone').value = rep?.phone ?? '';
  // The detour through `Number` drops trailing zeros, so a stored '12.50' shows as 12.5. A rep
  // without a percent gets a blank field, which `readPercent` reads back as null.
  field('salesRepCommission').value = rep?.default_commission_percent
    ? String(Number(rep.default_commission_percent))
    : '';
  field('salesRepNotes').value = rep?.notes ?? '';
  // The tick is never carried over: bookings change only when it is set again for this very save.
  field('salesRepApplyToBookings').checked = false;
  // A new rep has no id, and without one `save` ignores the tick, so the row is hidden.
  document.getElementById('salesRepApplyToBookingsRow')!.classList.toggle('hidden', !rep);
  // Without the vendors the rep can be edited all the same, and keeps its link.
  await vendorList.load().catch((error) => console.error('The vendors could not be loaded:', error));
  // The stored name goes along in case the list doesn't hold the linked vendor.
  offerVendors(rep?.vendor_id ?? null, rep?.linked_vendor_name);
}

/**
 * The checks run before anything is sent: first the name, then the percent, then whether there is
 * a percent to apply, and last the question about the bookings.
 */
async function save(requestKey: string): Promise<boolean> {
  const id = field('salesRepEditId').value;
  const name = textOf('salesRepName');
  const percent = readPercent();
  const appliesToBookings = id !== '' && field('salesRepApplyToBookings').checked;
  if (name === null) return complainAbout(field('salesRepName'), 'Name is required');
  // JSON writes NaN as null, so without this check a typed 'ten' would pass for a blank percent.
  if (percent !== null && Number.isNaN(percent))
    return complainAbout(field('salesRepCommission'), 'Enter the percent as a number, such as 12.5');
  // The comparison is with null, so that 0 counts as a percent and can be applied.
  if (appliesToBookings && percent === null)
    return complainAbout(
      field('salesRepCommission'),
      'You ticked "apply to unpaid bookings" but the Default Commission % is blank. Set a % first.',
    );
  if (appliesToBookings && !(await confirmBookings(percent!))) return false;
  // The whole form goes out each time, with emptied texts as null. The empty vendor option gives
  // null too: `Number('')` is 0, and `0 || null` is null.
  const body = {
    name,
    initials: textOf('salesRepInitials'),
    rep_type: textOf('salesRepType'),
    email: textOf('salesRepEmail'),
    phone: textOf('salesRepPhone'),
    default_commission_percent: percent,
    notes: textOf('salesRepNotes'),
    vendor_id: Number(field('salesRepVendor').value) || null,
    apply_pct_to_unpaid_bookings: appliesToBookings,
    request_key: requestKey,
  };
  // `appliesToBookings` is true only with an id, so the PATCH to the books has a rep's own path in
  // any case.
  const path = id ? `/api/sales-reps/${id}` : '/api/sales-reps';
  // The entries of the bookings change with them.
  const saved = appliesToBookings
    ? await saveToBooks<Partial<AppliedPercent>>('PATCH', path, body)
    : await request<Partial<AppliedPercent>>(id ? 'PATCH' : 'POST', path, body);
  // No result means nothing to report: the form stays open.
  if (!saved) return false;
  // Both counts may be missing. Without `bookings_updated` the notice is a plain 'Saved'. With a
  // count of 1 and a percent of 10 it reads 'Saved. Updated 1 unpaid booking to 10%.'
  const { bookings_updated: count, bookings_differing: differing = 0 } = saved;
  const updated = count === undefined ? '' : `. Updated ${countOf(count, 'unpaid booking')} to ${percent}%.`;
  const others = ` For ${differing} of them the books still have other amounts: the list of bookings marks them.`;
  if (differing > 0) showNotice(`Saved${updated}${others}`, 'warning');
  else showNotice(`Saved${updated}`, 'success');
  // Not awaited, so that the form needn't wait for the list before it closes.
  void loadSalesReps();
  return true;
}

function confirmBookings(percent: number): Promise<boolean> {
  return confirmDialog({
    title: 'Unpaid bookings',
    message: `Apply ${percent}% to ALL of this rep's UNPAID bookings?\n\nThis updates every Booked or Received booking for this rep. Paid bookings (already settled) are left untouched. You can override individual bookings later via the Edit Booking modal.`,
    confirmText: 'Apply',
  });
}

/** Null for an empty field, NaN for what is no percent. */
function readPercent(): number | null {
  const text = textOf('salesRepCommission');
  // Only a percent sign at the end is cut, with the space before it: '12.5 %' gives 12.5. A comma
  // isn't understood, so '12,5' gives NaN.
  return text === null ? null : Number(text.replace(/\s*%$/, ''));
}

/** The rep's own vendor is offered in any case, also when it is inactive. */
function offerVendors(chosenId: number | null, chosenName?: string | null): void {
  const select = field('salesRepVendor');
  // A vendor that comes without the flag counts as active, since only an explicit false leaves it
  // out.
  const vendors = vendorList.current().filter((vendor) => vendor.is_active !== false || vendor.id === chosenId);
  // False only for a linked vendor that the list doesn't hold, for instance because loading
  // failed. It then gets an option of its own under the stored name. Otherwise the select would
  // have no such value, and the next save would send null and cut the link.
  const isListed = chosenId === null || vendors.some((vendor) => vendor.id === chosenId);
  draw(select, [
    html`<option value="">— No linked vendor —</option>`,
    isListed ? nothing : html`<option value=${chosenId}>${chosenName}</option>`,
    ...vendors.map(
      (vendor) =>
        html`<option value=${vendor.id}>${vendor.vendor_name}${vendor.is_1099_eligible ? ' · 1099' : ''}</option>`,
    ),
  ]);
  // This has to follow the drawing, as a select only takes a value that one of its options has.
  // Setting it from code fires no change event, hence the call for the hint.
  select.value = String(chosenId ?? '');
  refreshVendorHint();
}

/**
 * Goes by what is chosen in the select at the moment, saved or not. A chosen vendor that the list
 * doesn't hold gets an empty hint, because its 1099 flag isn't known here.
 */
function refreshVendorHint(): void {
  const vendorId = field('salesRepVendor').value;
  // The value of a select is text while ids are numbers, so the id is turned into text to compare.
  const vendor = vendorList.current().find(({ id }) => String(id) === vendorId);
  document.getElementById('salesRepCreateVendorBtn')!.classList.toggle('hidden', vendorId !== '');
  const hint = document.getElementById('salesRepVendorHint')!;
  if (vendorId === '')
    draw(
      hint,
      html`<span class="text-warning">No link — commission payouts to this rep won't show on vendor reports or 1099s.</span>`,
    );
  else if (vendor?.is_1099_eligible)
    draw(hint, "Commission payouts will appear on this vendor's history and the 1099 report.");
  else if (vendor)
    draw(
      hint,
      html`Linked. <span class="text-warning">Note: vendor is not flagged 1099-eligible — toggle it on the vendor record if
        you'll issue a 1099.</span>`,
    );
  else draw(hint, nothing);
}

function findRep(id: number): SalesRep | undefined {
  return reps.find((rep) => rep.id === id);
}

/**
 * Draws from `reps`, which therefore has to be replaced before the table is drawn.
 */
function listTemplate() {
  if (reps.length === 0) return html`<p class="text-muted">No sales reps yet. Click "Add Sales Rep" to create one.</p>`;
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Name</th><th class="roomy">Type</th><th class="amount">Commission</th><th class="roomy">Paid as vendor</th>
      <th class="col-actions writes"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${reps.map(rowTemplate)}</tbody>
  </table></div>`;
}

/**
 * The percent is compared with null, so 0 shows as '0%' and only a missing one leaves the cell
 * empty. The middle button turns the present state round: it deactivates an active rep and
 * activates an inactive one.
 */
function rowTemplate(rep: SalesRep) {
  const { id, name, initials, is_active: isActive, default_commission_percent: percent } = rep;
  return html`<tr>
    <td class="clip" title=${name}>${name}${initials ? ` (${initials})` : ''}
      ${isActive ? nothing : html`<span class="badge">inactive</span>`}</td>
    <td class="clip roomy">${rep.rep_type}</td>
    <td class="amount">${percent === null ? nothing : `${Number(percent)}%`}</td>
    <td class="clip roomy" title=${rep.linked_vendor_name ?? nothing}>${rep.linked_vendor_name ?? '—'}</td>
    <td class="row-actions writes">
      ${rowButton('delete', 'Delete', () => deleteSalesRep(id, name))}
      ${rowButton(isActive ? 'void' : 'undo', isActive ? 'Deactivate' : 'Activate', () => setActive(id, !isActive))}
      ${rowButton('edit', 'Edit', () => editSalesRep(id))}
    </td>
  </tr>`;
}

/**
 * Spaces alone count as empty: they trim to '' and become null. So an optional field is cleared by
 * emptying it, and `save` finds a missing name. A typed '0' stays, since it is a text with
 * something in it.
 */
function textOf(id: string): string | null {
  return field(id).value.trim() || null;
}

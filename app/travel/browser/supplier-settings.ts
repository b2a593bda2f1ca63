// What each supplier usually pays, from which the commission of a new booking is worked out.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { draw, html, nothing } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { rowButton } from '../../frame/browser/records/row-button.ts';
import { request } from '../../frame/browser/request.ts';
import { formFoot, idOf, labelled, textField, textOf } from '../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../nonprofit/browser/kit/vx-ui.ts';
import type { SupplierRate } from '../common/bookings.ts';
import { optionsOf, percentOf, percentText, readTravelLists, travelSuppliers } from './travel-lists.ts';

/**
 * Reads the rates and draws the whole list in the container; with no answer from latest, the
 * container stays as it is. Deleting and saving both come back here through again, so the table
 * shows what the server holds and not a local edit.
 */
export async function showSupplierRates(container: HTMLElement): Promise<void> {
  const rates = await latest(container, request<SupplierRate[]>('GET', '/api/travel/supplier-commission-rates'));
  if (!rates) return;
  const again = () => showSupplierRates(container);
  const remove = async (rate: SupplierRate) => {
    const question = `Delete the rate of ${rate.supplier_name}? Bookings keep their commissions.`;
    // The list is read again only when deleteRecord answers that the deletion took place.
    if (await deleteRecord(`/api/travel/supplier-commission-rates/${rate.id}`, 'rate', question)) await again();
  };
  draw(
    container,
    html`<div class="stack"><div class="toolbar"><span class="text-muted">Commissions of new bookings follow from these rates.</span><span class="spacer"></span>
      <button type="button" class="btn writes" @click=${() => openRateForm(again)}>${icon('add')}Add rate</button></div>
    ${
      rates.length === 0
        ? html`<p class="text-muted">No rates yet.</p>`
        : html`<div class="table-wrap"><table class="table"><thead><tr><th>Supplier</th><th class="col-quantity amount">Pays</th><th class="roomy">Notes</th>
            <th class="col-actions writes"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${rates.map(
            (
              rate,
            ) => html`<tr><td class="clip">${rate.supplier_name}</td><td class="amount">${percentText(rate.default_commission_percent)}</td>
              <td class="clip roomy">${rate.notes}</td><td class="row-actions writes">${rowButton('delete', 'Delete', () => remove(rate), `Delete rate of ${rate.supplier_name}`)}${rowButton('edit', 'Edit', () => openRateForm(again, rate), `Edit rate of ${rate.supplier_name}`)}</td></tr>`,
          )}</tbody></table></div>`
    }</div>`,
  );
}

/**
 * Serves both adding and editing: without a rate the fields start blank. The lists are read first
 * because the select is built from them.
 */
async function openRateForm(saved: () => unknown, rate?: SupplierRate): Promise<void> {
  await readTravelLists();
  // Classes cannot be chosen. The lengths are compared below to decide on the hint: with five
  // suppliers of which two are classes, 3 < 5 and it is shown.
  const offered = travelSuppliers.filter((supplier) => !supplier.is_class);
  const body = html`<div class="form-grid">${labelled('Supplier', html`<select class="form-select" id="tvRateSupplier">${optionsOf('Select supplier…', offered, (supplier) => [supplier.supplier_value_id, supplier.name])}</select>`)}
    ${labelled('Pays, %', html`<input class="form-input amount" id="tvRatePercent" inputmode="decimal" autocomplete="off">`)}</div>
    ${textField('Notes', 'tvRateNotes')}
    ${
      offered.length < travelSuppliers.length
        ? html`<p class="text-muted">Suppliers who came over as classes have no rate. Add them under Settings → Tracking Dimensions → Supplier.</p>`
        : nothing
    }`;
  // The promise is kept and awaited only at the end, because the fields must be filled while the
  // dialog is open. The callback does the saving.
  const opened = vxUi.openModal(rate ? 'Commission rate' : 'Add rate', body, formFoot('Save'), false, async () => {
    // Without a supplier the complaint is returned and no request is sent.
    if (!idOf('tvRateSupplier')) return complainAbout(field('tvRateSupplier'), 'Select a supplier');
    // New and edited rates go through the same POST. The id of the rate is not sent, so the
    // supplier is what tells the server which rate is meant.
    await request('POST', '/api/travel/supplier-commission-rates', {
      ...{ supplier_value_id: idOf('tvRateSupplier'), notes: textOf('tvRateNotes') },
      default_commission_percent: percentOf('tvRatePercent'),
    });
    showNotice('Rate saved', 'success');
    // Not awaited, so the dialog does not wait for the list to be read again.
    void saved();
    return undefined;
  });
  // The template carries no values, so they are set here, once openModal has put the fields in the
  // document.
  field('tvRateSupplier').value = String(rate?.supplier_value_id ?? '');
  // Passing through Number drops trailing zeros: "12.50" is offered for editing as 12.5 and
  // "10.00" as 10. A missing percentage leaves the field blank.
  field('tvRatePercent').value = rate?.default_commission_percent
    ? String(Number(rate.default_commission_percent))
    : '';
  field('tvRateNotes').value = rate?.notes ?? '';
  await opened;
}

// The buildings that are let, and who lives in them for how much.
import type { Place } from '../../../frame/browser/address.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { recordPart } from '../../../frame/browser/record-parts.ts';
import { actionsHead } from '../../../frame/browser/records/record-rows.ts';
import { openRowMenu } from '../../../frame/browser/records/row-menu.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { ListedLease, ListedProperty } from '../../common/properties.ts';
import { reEditLease, reOpenNewLease } from './lease-form.ts';
import { reCollectDeposit, reMoveOut, reRentInvoice } from './lease-steps.ts';
import { reOpenNewProperty, reOpenNewUnit } from './property-forms.ts';

/**
 * Draws two tables, the properties and the rent roll, from two requests made side by side. The
 * place tells whether ended leases are listed, and the checkbox runs this function again with the
 * opposite setting. Each row carries its own actions, which open the modals of the neighbouring
 * modules. Which actions a lease offers depends on its status and on the deposit still held,
 * worked out in leaseRow.
 */
export async function show(pane: HTMLElement, place: Place): Promise<void> {
  // Only the exact text "true" lists ended leases. The toggle below writes the checkbox state as
  // such a text.
  const withEnded = place.ended === 'true';
  // Both lists are awaited together, so the tables are drawn in one go and never one without the
  // other.
  const answers = await latest(
    pane,
    Promise.all([
      request<ListedProperty[]>('GET', '/api/pm/properties'),
      request<ListedLease[]>('GET', `/api/pm/rent-roll?include_ended=${withEnded}`),
    ]),
  );
  // Without an answer this call leaves the pane as it is.
  if (!answers) return;
  const [properties, leases] = answers;
  const toggle = ({ target }: Event) => void show(pane, { ended: String((target as HTMLInputElement).checked) });
  draw(
    pane,
    html`${recordPart({
      title: 'Properties',
      heads: html`<th>Property</th><th class="roomy">Address</th><th class="col-quantity amount">Units</th>
        <th class="col-quantity amount roomy">Let</th><th class="col-amount amount">Monthly rent</th><th></th>`,
      rows: properties.map(propertyRow),
      empty: 'Add a building with its units, then let them to your tenants.',
      actions: html`<button type="button" class="btn btn-small writes" @click=${() => reOpenNewProperty()}>${icon('add')}Property</button>`,
    })}
    ${recordPart({
      title: 'Rent roll',
      heads: html`<th>Unit</th><th>Tenant</th><th class="col-amount amount">Rent</th><th class="col-date roomy">Until</th>
        <th class="col-amount amount roomy">Deposit held</th><th class="col-status">Lease</th>${actionsHead(true)}`,
      rows: leases.map(leaseRow),
      empty: 'No unit is let yet.',
      actions: html`<label class="checkbox"><input type="checkbox" ?checked=${withEnded} @change=${toggle}> Ended leases</label>
        <button type="button" class="btn btn-small writes" @click=${() => reOpenNewLease()}>${icon('add')}New Lease</button>`,
    })}`,
  );
}

/**
 * The button hands over id and name, so the unit modal can show the name without a request of its
 * own.
 */
const propertyRow = (
  property: ListedProperty,
) => html`<tr><td><strong>${property.name}</strong></td><td class="roomy">${property.address ?? ''}</td>
  <td class="amount">${property.unit_count}</td><td class="amount roomy">${property.active_leases}</td>${amountCell(property.monthly_rent, 'col-amount')}
  <td class="row-actions"><button type="button" class="btn btn-small btn-quiet writes" aria-label="Add a unit to ${property.name}"
    @click=${() => reOpenNewUnit(property.id, property.name)}>Add unit</button></td></tr>`;

/**
 * Builds one row of the rent roll. An active lease gets the full menu, an ended one with money
 * held only the settling, and an ended one without money no button at all, which matches what
 * reMoveOut accepts.
 */
function leaseRow(lease: ListedLease) {
  const isActive = lease.status === 'active';
  // Counted in cents, so the subtraction is exact: 1,000.00 agreed and 400.00 held leave 60000. It
  // is negative when more is held than agreed.
  const lacking = toCents(lease.security_deposit_amount)! - toCents(lease.lease_deposit)!;
  // An ended lease is never marked as lacking its deposit, whatever was agreed.
  const lacksDeposit = isActive && lacking > 0;
  // Moving out and settling after the end are the same step under two texts, so they share icon
  // and action.
  const settle = { icon: 'sign-out', run: () => reMoveOut(lease.id) } as const;
  // Uses currentTarget, the button that carries the handler; target could be the icon inside it,
  // and the menu would be given the wrong element.
  const openMenu = ({ currentTarget }: Event) =>
    openRowMenu(
      currentTarget as HTMLElement,
      isActive
        ? [
            { text: 'Rent invoice', icon: 'invoice', run: () => reRentInvoice(lease.id) },
            {
              text: 'Collect deposit',
              icon: 'deposit',
              // Proposes what is still to be paid, 600 in the case of 60000 cents. Once the
              // deposit is complete or exceeded this is 0, for which reCollectDeposit proposes no
              // amount.
              run: () => reCollectDeposit(lease.id, centsToNumber(Math.max(lacking, 0))),
            },
            { text: 'Change the lease', icon: 'edit', run: () => reEditLease(lease) },
            { text: 'Move out', ...settle },
          ]
        : [{ text: 'Settle the deposit', ...settle }],
    );
  // The colour and text of the status go together: pending while part of the deposit is lacking,
  // paid once it is complete or none was agreed, void with the move-out date after the end.
  return html`<tr class=${isActive ? '' : 'text-muted'}><td>${lease.property_name} <strong>${lease.unit_label}</strong></td><td>${lease.tenant_name}</td>
    ${amountCell(lease.rent_amount, 'col-amount leads')}<td class="date roomy">${formatDateDisplay(lease.lease_end)}</td>
    ${amountCell(lease.lease_deposit, 'roomy')}
    <td class="col-status"><span class="status ${isActive ? (lacksDeposit ? 'status-pending' : 'status-paid') : 'status-void'}">${
      isActive ? (lacksDeposit ? 'Deposit due' : 'Active') : `Ended ${formatDateDisplay(lease.moved_out_date)}`
    }</span></td>
    <td class="row-actions folds">${
      isActive || lease.lease_deposit > 0
        ? html`<button type="button" class="row-button writes" aria-haspopup="menu" title="What to do" aria-label="What to do with ${lease.property_name} ${lease.unit_label}"
            @click=${openMenu}>${icon('more')}</button>`
        : nothing
    }</td></tr>`;
}

// The list of the places where goods lie.

import { html } from '../../../frame/browser/draw.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { ListedLocation } from '../../common/stock.ts';
import { deleteInventoryLocation, editLocation, openNewLocationModal } from './location-form.ts';
import { locationList } from './location-list.ts';
import { locationTypes } from './location-types.ts';

/**
 * Null until the locations are shown for the first time. The functions below therefore have to
 * cope with a list that does not exist yet.
 */
let list: RecordList<ListedLocation> | null = null;
/**
 * Kept outside the list, so the choice outlasts a reload and a return to this page.
 */
let showInactiveLocations = false;

export async function showLocations(container: HTMLElement): Promise<void> {
  // Only the first call builds the table. Later calls reuse it and do not look at their
  // `container`.
  list ??= mountList(container);
  nameToggle();
  await list.load();
}

// Registered once at loading. Before the first showing there is nothing to reset, and the call
// does nothing.
onCompanyChanged(() => list?.reset());

export const loadInventoryLocations = async (): Promise<void> => list?.load();

/** Lists inactive locations too, or leaves them out again. */
export async function toggleInactiveLocations(): Promise<void> {
  // Switched before loading, because `read` looks at the flag when it filters the rows.
  showInactiveLocations = !showInactiveLocations;
  nameToggle();
  await loadInventoryLocations();
}

function nameToggle(): void {
  // The button is not part of this table, so it may be absent; then only the flag counts. Its text
  // names the next step: while inactive ones are left out it says 'Show Inactive'.
  const button = document.getElementById('toggleInactiveLocationsBtn');
  if (button) button.textContent = showInactiveLocations ? 'Hide Inactive' : 'Show Inactive';
}

function mountList(container: HTMLElement): RecordList<ListedLocation> {
  return new RecordList<ListedLocation>(container.appendChild(document.createElement('div')), {
    records: 'locations',
    columns: [
      { title: 'Name', show: (location) => location.location_name },
      { title: 'Code', className: 'col-number roomy', show: (location) => location.location_code ?? '' },
      {
        title: 'Type',
        className: 'col-type roomy',
        // 'vehicle' shows as 'Vehicle', a type without a name here shows as it is stored, and null
        // gives an empty cell.
        show: ({ location_type: type }) => locationTypes[type ?? ''] ?? type ?? '',
      },
      { title: 'Place', className: 'roomy', show: ({ city, state }) => [city, state].filter(Boolean).join(', ') },
      { title: 'Contact', className: 'spare', show: (location) => location.contact_person ?? '' },
      { title: 'Phone', className: 'col-type spare', show: (location) => location.phone ?? '' },
      {
        title: 'Status',
        className: 'col-status',
        // Being inactive outweighs being the default: a location with both shows 'Inactive'.
        show: ({ is_active: isActive, is_usual: isDefault }) =>
          html`<span class="status ${isActive ? 'status-paid' : 'status-void'}">${isActive ? (isDefault ? 'Default' : 'Active') : 'Inactive'}</span>`,
      },
    ],
    nameOf: (location) => location.location_name,
    async read() {
      // Goes through the shared list, so forms and filters work with the same copy. Inactive
      // locations are left out only of these rows, not of that copy.
      const locations = await locationList.reload();
      return { rows: locations.filter((location) => location.is_active || showInactiveLocations) };
    },
    open: ({ id }) => editLocation(id),
    rowActions: [
      { text: 'Edit', icon: 'edit', run: ({ id }) => editLocation(id) },
      {
        text: 'Delete',
        icon: 'delete',
        // Passes on whether the location is really gone, which is false if it was kept.
        run: ({ id }) => deleteInventoryLocation(id),
        // The same rule as in the form, where the delete button is hidden for an inactive
        // location.
        isOffered: (row) => row.is_active,
      },
    ],
    empty: { icon: 'place', title: 'No locations yet', text: 'A shop, a warehouse, a van: wherever goods lie.' },
    create: { text: 'New location', icon: 'add', run: () => openNewLocationModal() },
  });
}

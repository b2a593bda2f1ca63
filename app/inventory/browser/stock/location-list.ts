// The places where goods lie, one shared copy for all forms and filters.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { SharedList } from '../../../frame/browser/lists.ts';
import { openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import type { ListedLocation } from '../../common/stock.ts';

/** The default one first, inactive ones last. */
export const locationList = new SharedList<ListedLocation>({ path: '/api/inventory/locations' });

/** Those that take in goods; the usual one is chosen, if there is no other `chosenId`. */
export function locationOptions(chosenId?: number | null): TemplateResult[] {
  const offered = locationList.current().filter(({ id, is_active: isActive }) => isActive || id === chosenId);
  const chosen = chosenId ?? offered.find((location) => location.is_usual)?.id;
  return offered.map(
    ({ id, location_name }) => html`<option value=${id} ?selected=${id === chosen}>${location_name}</option>`,
  );
}

/** Opens a form that moves goods. Without any place where they could lie, it is the form for one. */
export async function openGoodsForm(modalId: string): Promise<boolean> {
  const locations = await locationList.load();
  if (locations.some((location) => location.is_active)) return openModal(modalId);
  showNotice('Goods have to lie somewhere: add a location first.', 'info');
  return (await import('./location-form.ts')).openNewLocationModal();
}

/** Offers all locations in the line of filters above a list, and keeps the one that is chosen there. */
export async function fillLocationFilter(id: string): Promise<void> {
  const locations = await locationList.load();
  const select = field(id);
  const { value } = select;
  draw(select, [
    html`<option value="">All locations</option>`,
    ...locations.map((location) => html`<option value=${location.id}>${location.location_name}</option>`),
  ]);
  select.value = locations.some((location) => String(location.id) === value) ? value : '';
}

const listeners = new Set<() => void>();

/** To be called after every change of a location: the lists on screen follow. */
export function locationsChanged(): void {
  locationList.invalidate();
  for (const listener of listeners) listener();
}

export function onLocationsChanged(listener: () => void): void {
  listeners.add(listener);
}

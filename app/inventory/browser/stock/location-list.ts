// The places where goods lie, one shared copy for all forms and filters.
import { announcement } from '../../../frame/browser/announcement.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { SharedList } from '../../../frame/browser/lists.ts';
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

const [tellFollowers, follow] = announcement();

export const onLocationsChanged = follow;

/** To be called after every change of a location. */
export function locationsChanged(): void {
  locationList.invalidate();
  void tellFollowers();
}

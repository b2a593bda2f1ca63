import { draw, html } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedRestriction } from '../../common/restrictions.ts';

/** Offers the active restrictions in a select. One that can't be filled stays as it is. */
export async function loadActiveDonorRestrictionsForSelect(select: HTMLSelectElement | null): Promise<void> {
  if (!select) return;
  try {
    const { restrictions } = await request('GET', '/api/donor-restrictions');
    draw(select, [
      html`<option value="">— No restriction (unrestricted) —</option>`,
      ...(restrictions as ListedRestriction[]).map(
        (each) => html`<option value=${each.id}>${each.name} (${each.restriction_type})</option>`,
      ),
    ]);
  } catch (error) {
    console.warn('The restrictions could not be read:', error);
  }
}

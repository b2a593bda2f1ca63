// Whose invoice or bill a template makes.
import { draw, html } from '../../../frame/browser/draw.ts';
import type { PartyType } from '../../../frame/browser/inputs/party-field.ts';
import { customerList, vendorList } from '../../../frame/browser/lists.ts';
import { chooseStored, customerPicker, vendorPicker } from '../../../frame/browser/picker.ts';

export const partyOfKind = (kind: string): PartyType | null =>
  kind === 'invoice' ? 'customer' : kind === 'bill' ? 'vendor' : null;

interface PartyChoice {
  id: string;
  /** Nobody is offered without it. */
  type: PartyType | null;
  /** What the empty choice says. */
  placeholder: string;
  /** What it says when the parties could not be loaded. */
  failure: string;
}

/** Draws the field anew. `chosen` is kept also if it is inactive. */
export async function showPartyChoice(
  place: HTMLElement,
  { id, type, placeholder, failure }: PartyChoice,
  chosen: { entity_id: number; entity_name: string | null } | null = null,
): Promise<void> {
  draw(
    place,
    html`<select class="form-select" id=${id}><option value="">${type ? 'Loading...' : placeholder}</option></select>`,
  );
  if (!type) return;
  const select = place.querySelector('select')!;
  const list = type === 'customer' ? customerList : vendorList;
  const isLoaded = await list.load().then(
    () => list.isFresh,
    () => false,
  );
  // Another type may have been chosen meanwhile.
  if (!select.isConnected) return;
  const text = isLoaded ? placeholder : failure;
  select.options[0]!.text = text;
  (type === 'customer' ? customerPicker : vendorPicker)(select, { placeholder: text });
  if (chosen?.entity_id) chooseStored(select, chosen.entity_id, chosen.entity_name ?? `#${chosen.entity_id}`);
}

// What a row of the desk's small lists offers, behind "⋯".
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { menuButton } from '../../frame/browser/records/record-rows.ts';
import { type MenuItem, openRowMenu } from '../../frame/browser/records/row-menu.ts';

/**
 * Builds the last cell of a row: entries that are false or null drop out, so callers can write
 * conditions inline, and without any left the cell stays empty.
 */
export function menuCell(name: string, items: readonly (MenuItem | false | null)[]): TemplateResult {
  const offered = items.filter((item) => item !== false && item !== null);
  const open = ({ target }: Event) => {
    // A click may land on the icon inside the button; one beside it finds none and opens nothing.
    const button = (target as Element).closest('button');
    if (button) openRowMenu(button, offered);
  };
  return html`<td class="row-actions" @click=${open}>${offered.length > 0 ? menuButton(name, '') : ''}</td>`;
}

/** Above the menus. */
export const menuHead = html`<th class="col-action"><span class="visually-hidden">Actions</span></th>`;

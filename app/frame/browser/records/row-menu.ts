// The menu behind "⋯": everything that a row of a list offers, in words.
import { drawInto, html } from '../draw.ts';
import { type IconName, icon } from '../icons.ts';
import { moveThroughMenu } from '../menu-keys.ts';
import { placeBelow } from '../placement.ts';

export interface MenuItem {
  text: string;
  icon: IconName;
  run(): unknown;
}

/** Opens the menu at the button that asks for it. A click elsewhere and Escape close it. */
export function openRowMenu(button: HTMLElement, items: readonly MenuItem[]): void {
  const menu = drawInto(
    document.body,
    html`<div class="menu row-menu" role="menu" popover="auto" @keydown=${pressKey}>
      ${items.map(
        (item) =>
          html`<button type="button" class="menu-item" role="menuitem"
            @click=${() => choose(menu, item)}>${icon(item.icon)}${item.text}</button>`,
      )}</div>`,
  );
  menu.addEventListener('toggle', (event) => {
    if ((event as ToggleEvent).newState === 'open') return;
    button.ariaExpanded = 'false';
    menu.remove();
  });
  menu.showPopover();
  button.ariaExpanded = 'true';
  placeBelow(menu, button, 'right');
  menu.querySelector('button')?.focus();
}

/** The focus is back at the row before the work begins: a dialog that it opens returns it there. */
function choose(menu: HTMLElement, item: MenuItem): unknown {
  menu.hidePopover();
  return item.run();
}

function pressKey(event: KeyboardEvent): void {
  const menu = event.currentTarget as HTMLElement;
  if (event.key === 'Escape' || event.key === 'Tab') menu.hidePopover();
  else if (!moveThroughMenu(menu, event)) return;
  event.preventDefault();
  // Escape would also close the dialog behind the menu.
  event.stopPropagation();
}

// The register's own menu under the right mouse button or the menu key.
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { moveThroughMenu } from '../../../frame/browser/menu-keys.ts';
import { placeOf, toPagePixels, windowSize } from '../../../frame/browser/placement.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { addRegisterTransactionQuickEntry } from './register-entry.ts';
import { register } from './register-state.ts';

/**
 * Pixels left between the menu and the right or bottom edge of the window when it has to be moved
 * back inside.
 */
const edgeGap = 8;

let menu: HTMLElement | undefined;
/**
 * The row that was last right-clicked. It outlives the closing of the menu, because the chosen
 * action and the return of the focus both need it afterwards.
 */
let targetRow: HTMLTableRowElement | null = null;

/** Made when it is first needed. */
export function getRegisterContextMenu(): HTMLElement {
  if (menu) return menu;
  menu = drawInto(
    document.body,
    html`<div id="registerContextMenu" class="register-menu" role="menu" hidden>
      ${item('insert-below', 'add', 'Insert transaction line below')}
      ${item('insert-end', 'down', 'Add transaction line at bottom')}
      ${item('delete', 'delete', 'Delete this transaction')}</div>`,
  );
  menu.addEventListener('keydown', pressKey);
  return menu;
}

export function hideRegisterContextMenu(): void {
  if (menu) menu.hidden = true;
}

/** Called once, when the register is first drawn. */
export function watchRegisterMenu(): void {
  document.addEventListener('contextmenu', (event) => {
    const row = (event.target as Element).closest<HTMLTableRowElement>('#registerTableBody > tr');
    // Outside a row, without an open account or without the right to write, the browser's own menu
    // appears as usual.
    if (!row || !register.account || !mayWrite()) return;
    event.preventDefault();
    targetRow = row;
    show(event.clientX, event.clientY);
  });
  document.addEventListener('click', ({ target }) => {
    if (!menu || menu.hidden) return;
    // Any click closes the menu, inside or outside; only one on an item goes on to run its action.
    hideRegisterContextMenu();
    const action = menu.contains(target as Node) && (target as Element).closest<HTMLElement>('[data-action]');
    if (action) run(action.dataset.action!);
  });
  // Scroll events of an inner container don't bubble, so only a capturing listener on the document
  // hears them.
  document.addEventListener('scroll', hideRegisterContextMenu, { capture: true, passive: true });
}

function run(action: string): void {
  if (action === 'insert-below') addRegisterTransactionQuickEntry(targetRow);
  if (action === 'insert-end') addRegisterTransactionQuickEntry();
  if (action === 'delete') deleteButton()?.click();
}

/** Rows that are not saved have none. */
function deleteButton(): HTMLButtonElement | null {
  return targetRow?.querySelector<HTMLButtonElement>('.excel-register-action-btn.delete') ?? null;
}

function show(x: number, y: number): void {
  const shown = getRegisterContextMenu();
  shown.querySelector<HTMLElement>('[data-action="delete"]')!.hidden = !deleteButton();
  shown.hidden = false;
  // An element that is hidden has no size, so the menu is measured after it is shown and after the
  // delete item is settled.
  const { width, height } = placeOf(shown);
  const page = windowSize();
  // With a room of 1000 and a size of 200, a start of 900 becomes 792, while 700 stays. The result
  // is never below 4, even when the menu is larger than the window.
  const fit = (start: number, size: number, room: number) =>
    `${Math.max(4, start + size > room ? room - size - edgeGap : start)}px`;
  shown.style.left = fit(toPagePixels(x), width, page.width);
  shown.style.top = fit(toPagePixels(y), height, page.height);
  shown.querySelector('button')!.focus();
}

function pressKey(event: KeyboardEvent): void {
  if (event.key !== 'Escape' && event.key !== 'Tab') {
    moveThroughMenu(menu!, event);
    return;
  }
  // Without this, Tab would also move the focus on from the row that gets it back here.
  event.preventDefault();
  hideRegisterContextMenu();
  targetRow?.focus();
}

function item(action: string, name: IconName, label: string) {
  return html`<button type="button" role="menuitem" data-action=${action}>${icon(name)}${label}</button>`;
}

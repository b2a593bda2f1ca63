// The header's drop-down menus. A click beside an open menu or Escape closes it.
import { itemsOf, moveThroughMenu } from '../menu-keys.ts';

const closers = new Map<string, () => void>();

/** Opens or closes a menu. The wrapper holds the menu and the button that opens it. */
export function toggleMenu(menuId: string, wrapperId: string): void {
  const menu = document.getElementById(menuId);
  const wrapper = document.getElementById(wrapperId);
  if (!menu || !wrapper) return;
  const close = closers.get(menuId);
  if (close) close();
  else open(menu, wrapper);
}

/** Closes the menu and gives its button the focus, which a dialog that opens next returns there. */
export function closeMenu(menuId: string): void {
  const button = document.querySelector<HTMLElement>(`:has(> #${menuId}) > [aria-haspopup]`);
  closers.get(menuId)?.();
  button?.focus();
}

function open(menu: HTMLElement, wrapper: HTMLElement): void {
  const button = wrapper.querySelector<HTMLElement>('[aria-haspopup]');
  const close = () => {
    menu.style.display = 'none';
    button?.setAttribute('aria-expanded', 'false');
    document.removeEventListener('click', closeOutside);
    document.removeEventListener('keydown', onKey);
    closers.delete(menu.id);
  };
  const closeOutside = ({ target }: MouseEvent) => {
    if (!wrapper.contains(target as Node)) close();
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') {
      event.preventDefault();
      closeMenu(menu.id);
    } else if (event.key === 'Tab') {
      // An open menu would cover what has the focus next.
      setTimeout(() => wrapper.contains(document.activeElement) || close());
    } else moveThroughMenu(menu, event);
  };
  menu.style.display = 'block';
  button?.setAttribute('aria-expanded', 'true');
  closers.set(menu.id, close);
  document.addEventListener('click', closeOutside);
  // What else happens on the page may have taken the focus out of the menu.
  document.addEventListener('keydown', onKey);
  itemsOf(menu)[0]?.focus();
}

// The header's drop-down menus. A click beside an open menu or Escape closes it; the arrow keys move within it.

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
    }
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') moveFocus(menu, event);
  };
  menu.style.display = 'block';
  button?.setAttribute('aria-expanded', 'true');
  closers.set(menu.id, close);
  document.addEventListener('click', closeOutside);
  // What else happens on the page may have taken the focus out of the menu.
  document.addEventListener('keydown', onKey);
  itemsOf(menu)[0]?.focus();
}

/** Moves the focus to the next or previous control of a list and around its ends. */
export function moveFocus(list: HTMLElement, event: KeyboardEvent): void {
  event.preventDefault();
  const items = itemsOf(list);
  const step = event.key === 'ArrowDown' ? 1 : -1;
  const position = items.indexOf(document.activeElement as HTMLElement);
  items[(position + step + items.length) % items.length]?.focus();
}

function itemsOf(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>('button, a')].filter((item) => item.checkVisibility());
}

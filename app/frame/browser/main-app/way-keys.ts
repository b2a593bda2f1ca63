// The keyboard's way to other work: Alt+N begins something new, Alt+M leads to the list of views, and within that arrows and
// letters lead on. By Tab alone it would take dozens of keys from the middle of a screen.
import { moveThroughMenu } from '../menu-keys.ts';
import { openDialogs } from '../modal-stack.ts';

/** Called once, when the main application is drawn. */
export function watchWayKeys(): void {
  const ways: Record<string, () => void> = { KeyN: openNewMenu, KeyM: enterViews };
  document.addEventListener('keydown', (event) => {
    const { altKey, ctrlKey, metaKey, shiftKey, code, key, target } = event;
    const go = ways[code];
    if (!go || !altKey || ctrlKey || metaKey || shiftKey || openDialogs().length > 0) return;
    // On a Mac these keys write letters such as ñ.
    const writes = !/^[a-z]$/i.test(key) && (target as Element).matches('input, textarea, [contenteditable="true"]');
    if (writes) return;
    event.preventDefault();
    go();
  });
  for (const id of ['mainSidebar', 'navBar']) {
    const views = document.getElementById(id)!;
    views.addEventListener('keydown', (event) => {
      if (!event.defaultPrevented) moveThroughMenu(views, event);
    });
  }
}

function openNewMenu(): void {
  const button = document.querySelector<HTMLElement>('#quickActionWrap > button');
  if (button?.checkVisibility()) button.click();
}

/** The sidebar has all of them, unless it is folded away. */
function enterViews(): void {
  const linksIn = (id: string) =>
    [...document.querySelectorAll<HTMLElement>(`#${id} a`)].filter((link) => link.checkVisibility());
  const listed = linksIn('mainSidebar');
  const links = listed.length > 0 ? listed : linksIn('navBar');
  (links.find((link) => link.matches('.active')) ?? links[0])?.focus();
}

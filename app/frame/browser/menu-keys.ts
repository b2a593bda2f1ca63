// The keys of menus and lists of buttons: arrows, Home, End and the first letter of what somebody looks for.

/** Moves the focus to the next or previous control of a list and around its ends. */
export function moveFocus(list: HTMLElement, event: KeyboardEvent): void {
  event.preventDefault();
  const items = itemsOf(list);
  const step = event.key === 'ArrowDown' ? 1 : -1;
  // Without a place in the list the way up begins at its end.
  const position = Math.max(items.indexOf(document.activeElement as HTMLElement), step < 0 ? 0 : -1);
  items[(position + step + items.length) % items.length]?.focus();
}

/** Moves through an open menu. False for keys that mean nothing there. */
export function moveThroughMenu(menu: HTMLElement, event: KeyboardEvent): boolean {
  if (event.ctrlKey || event.metaKey || event.altKey) return false;
  // A name that was begun ends with any other key.
  if (event.key.length > 1) typed.text = '';
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    moveFocus(menu, event);
    return true;
  }
  const next = findItem(itemsOf(menu), event.key);
  if (!next) return false;
  event.preventDefault();
  next.focus();
  return true;
}

export function itemsOf(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>('button, a')].filter((item) => item.checkVisibility());
}

function findItem(items: readonly HTMLElement[], key: string): HTMLElement | undefined {
  const focused = items.indexOf(document.activeElement as HTMLElement);
  // Whoever types beside an open menu doesn't mean it.
  if (focused < 0) return undefined;
  if (key === 'Home') return items[0];
  if (key === 'End') return items.at(-1);
  if (key === 'ArrowLeft' || key === 'ArrowRight') return findBeside(items[focused]!, items, key);
  return key.length === 1 ? findByName(items, focused, key.toLowerCase()) : undefined;
}

const typed = { text: '', atMs: 0 };
const longestPauseMs = 1000;

/** The same letter again leads to the next item that begins with it, further ones to the item that begins with them all. */
function findByName(items: readonly HTMLElement[], focused: number, letter: string): HTMLElement | undefined {
  const now = performance.now();
  const before = now - typed.atMs < longestPauseMs ? typed.text : '';
  // A blank presses the item, unless it belongs to a name.
  if (letter === ' ' && before === '') return undefined;
  const isRepeated = [...before].every((each) => each === letter);
  Object.assign(typed, { text: before + letter, atMs: now });
  const from = focused + (isRepeated ? 1 : 0);
  const wanted = isRepeated ? letter : typed.text;
  const following = [...items.slice(from), ...items.slice(0, from)];
  return following.find(({ textContent }) => textContent.trim().toLowerCase().startsWith(wanted));
}

/** In the next column, what stands nearest to the height of this one. */
function findBeside(item: HTMLElement, items: readonly HTMLElement[], key: string): HTMLElement | undefined {
  const from = item.getBoundingClientRect();
  const distances = items.flatMap((other) => {
    const { left, top } = other.getBoundingClientRect();
    const across = key === 'ArrowRight' ? left - from.left : from.left - left;
    return across > 1 ? [{ other, across, along: Math.abs(top - from.top) }] : [];
  });
  return distances.sort((one, two) => one.across - two.across || one.along - two.along)[0]?.other;
}

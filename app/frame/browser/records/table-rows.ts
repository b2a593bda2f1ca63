// Rows of tables that are worked with by mouse and by keys.

/** Marks a row as the one selected row of its table. */
export function selectTableRow(row: HTMLTableRowElement): void {
  for (const other of row.closest('table')?.querySelectorAll('tr.selected') ?? []) other.classList.remove('selected');
  row.classList.add('selected');
}

/** Does what was pressed in a row or a bar. Until that is done it looks busy, and pressing again does nothing. */
export async function workOnce(place: HTMLElement, work: () => unknown): Promise<void> {
  if (place.ariaBusy === 'true') return;
  place.ariaBusy = 'true';
  try {
    await work();
  } finally {
    place.ariaBusy = null;
  }
}

/** What a button does when it is clicked, and not again before that is done: `@click=${once(saveAndPrint)}`. */
export function once(work: () => unknown): (event: Event) => Promise<void> {
  return ({ currentTarget }) => workOnce(currentTarget as HTMLElement, work);
}

/**
 * Makes the rows of a list one stop for Tab: the arrow keys, Home and End lead from row to row, and `keys` says which
 * button of the row a further key presses, or what else it does. Each row has a tabindex, the first one 0 and the others -1.
 * From a row Tab goes on to those of its buttons that have no key of their own.
 */
export function watchRowKeys(
  list: HTMLElement,
  rowSelector: string,
  keys: Record<string, string | ((row: HTMLElement) => void)>,
): void {
  list.addEventListener('keydown', (event) => {
    const row = event.target as HTMLElement;
    if (!row.matches(rowSelector) || event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key === 'Tab' && !event.shiftKey) openToTab(row, Object.values(keys));
    const rows = [...list.querySelectorAll<HTMLElement>(rowSelector)];
    const index = rows.indexOf(row);
    const next = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: rows.length - 1 }[event.key];
    const action = keys[event.key];
    if (next === undefined && !action) return;
    event.preventDefault();
    if (next !== undefined) rows[next]?.focus();
    else if (typeof action === 'function') action(row);
    else {
      const button = row.querySelector<HTMLElement>(action!);
      if (button?.checkVisibility()) button.click();
    }
  });
  list.addEventListener('focusin', ({ target }) => {
    const row = (target as Element).closest(rowSelector);
    if (!row) return;
    for (const other of list.querySelectorAll(`${rowSelector}[tabindex="0"]`)) other.setAttribute('tabindex', '-1');
    row.setAttribute('tabindex', '0');
  });
}

/** Until the focus leaves the row: Tab would have to pass the buttons of all rows otherwise. */
function openToTab(row: HTMLElement, keys: readonly unknown[]): void {
  const pressedByKey = keys.filter((key) => typeof key === 'string').join();
  const buttons = [...row.querySelectorAll<HTMLElement>('button[tabindex]')].filter(
    (button) => button.checkVisibility() && !(pressedByKey && button.matches(pressedByKey)),
  );
  // The menu has all that the signs beside it do.
  const hasMenu = buttons.some((button) => button.ariaHasPopup);
  const stops = buttons.filter((button) => !hasMenu || !button.dataset.action);
  for (const stop of stops) stop.tabIndex = 0;
  const leave = ({ relatedTarget }: FocusEvent) => {
    if (row.contains(relatedTarget as Node | null)) return;
    for (const stop of stops) stop.tabIndex = -1;
    row.removeEventListener('focusout', leave);
  };
  row.addEventListener('focusout', leave);
}

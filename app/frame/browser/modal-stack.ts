// The dialogs that are open, the last one on top. The frame keeps the focus in the top one, closes it with Escape
// or a click beside it, and gives the focus back to where it was before.

interface OpenDialog {
  element: HTMLElement;
  /** What Escape and a click beside the box do. */
  dismiss: () => unknown;
  /** What had the focus, then everything around it from the inside out: a saved form may remove its own button. */
  openedFrom: HTMLElement[];
}

const stack: OpenDialog[] = [];
const lowestLevel = 1000;
const focusable =
  'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"], iframe, audio[controls]';

/** Puts a dialog on top of those that are open. */
export function showDialog(element: HTMLElement, dismiss: () => unknown): void {
  const position = stack.findIndex((dialog) => dialog.element === element);
  const [before] = position < 0 ? [] : stack.splice(position, 1);
  stack.push({ element, dismiss, openedFrom: before?.openedFrom ?? focusedPlaces() });
  hideLists(document);
  element.classList.remove('hidden');
  element.style.display = 'flex';
  arrange();
}

/** Hides a dialog and gives the focus back to where it was when the dialog was opened. */
export function hideDialog(element: HTMLElement): void {
  hideLists(element);
  // Browsers take the focus out of what is hidden a frame later, and a dialog that opens again by then would still have it.
  if (element.contains(document.activeElement)) (document.activeElement as HTMLElement).blur();
  element.style.display = 'none';
  element.classList.remove('active');
  const position = stack.findIndex((dialog) => dialog.element === element);
  if (position < 0) return;
  const [{ openedFrom }] = stack.splice(position, 1) as [OpenDialog];
  // Whoever closes a dialog that was opened from this one comes back to where both began.
  for (const above of stack.slice(position))
    if (element.contains(above.openedFrom[0] ?? null)) above.openedFrom = openedFrom;
  arrange();
  const place = openedFrom.find((element) => element.isConnected && element.checkVisibility());
  if (!place) return;
  // In a list a record takes the place of a button that was only there until it was pressed.
  const record = place.closest('.record-list')?.querySelector<HTMLElement>('tr[tabindex="0"]');
  const next = place === openedFrom[0] ? place : record;
  if (next) next.focus();
  else continueFrom(place);
}

function focusedPlaces(): HTMLElement[] {
  const places: HTMLElement[] = [];
  for (let element = document.activeElement; element instanceof HTMLElement; element = element.parentElement)
    if (element !== document.body) places.push(element);
  return places;
}

/** Nothing gets the focus, but Tab goes on from here instead of from the top of the page. */
function continueFrom(place: HTMLElement): void {
  const ownIndex = place.getAttribute('tabindex');
  place.tabIndex = -1;
  place.focus({ preventScroll: true });
  place.blur();
  if (ownIndex === null) place.removeAttribute('tabindex');
  else place.setAttribute('tabindex', ownIndex);
}

/** The dialogs on screen, the top one last. */
export function openDialogs(): HTMLElement[] {
  return stack.map((dialog) => dialog.element);
}

/** Puts the focus into the dialog's first field, unless something in its body has it already. */
export function focusDialog(element: HTMLElement): void {
  if (stack.at(-1)?.element !== element) return;
  const body = element.querySelector('.modal-body') ?? element;
  if (body.contains(document.activeElement)) return;
  const field =
    element.querySelector<HTMLElement>('[autofocus]') ??
    // One after the other: a form of fifty lines has hundreds of fields.
    [...body.querySelectorAll<HTMLElement>('input, select, textarea')].find(
      (candidate) => !isChosen(candidate) && isStop(candidate),
    ) ??
    // Enter must not delete what was only opened to be read.
    [...element.querySelectorAll<HTMLElement>('.modal-footer .btn-primary')].find(isStop) ??
    [...element.querySelectorAll<HTMLElement>('[data-close], .modal-close')].find(isStop) ??
    focusableIn(element)[0];
  field?.focus();
}

/** A field that opens its list would cover the form for a choice that has been made. */
function isChosen(candidate: HTMLElement): boolean {
  return candidate.matches('.cs-combo') && (candidate as HTMLInputElement).value !== '';
}

/** Lists of suggestions lie above everything and outlive their field unless they are hidden. */
export function hideLists(root: ParentNode): void {
  for (const list of root.querySelectorAll<HTMLElement>('.autocomplete-dropdown')) list.style.display = 'none';
}

const importModals = ['phase1PreviewModal', 'duplicateAccountsModal', 'importResultsModal', 'phase2ResultsModal'];

/** Removes what large operations leave behind, so that forms take input again. */
export function cleanupBlockingOverlays(): void {
  hideLists(document);
  for (const id of importModals) {
    const modal = document.getElementById(id);
    const wrapper = modal?.closest('[id$="Container"]') ?? modal?.parentElement;
    [wrapper, modal].find((element) => element?.parentElement === document.body)?.remove();
  }
  for (const row of document.querySelectorAll('tr.excel-register-new-row')) row.remove();
}

/** The page-wide listeners; called once, when the page starts. */
export function watchDialogs(): void {
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') closeInnermost(event);
    if (event.key === 'Tab') keepFocusInside(event);
    // Held down, Enter would go through one dialog after the other, and send a mail at the end.
    if (event.key === 'Enter' && event.repeat && (event.target as Element).matches('button')) event.preventDefault();
  });

  // A click counts only where it began: a drag out of the box, as when text is selected, closes nothing.
  let pressed: EventTarget | null = null;
  document.addEventListener('pointerdown', (event) => {
    pressed = event.target;
  });
  document.addEventListener('click', (event) => {
    // Whoever double-clicks what opens a dialog doesn't mean to close it with the second click.
    if (event.detail > 1) return;
    const dialog = stack.find(({ element }) => element === event.target);
    if (dialog && pressed === event.target && isBesideBox(dialog.element, event)) dialog.dismiss();
  });
}

/** Everything below the top dialog takes no clicks and no focus. */
function arrange(): void {
  const top = stack.at(-1)?.element;
  for (const element of document.querySelectorAll<HTMLElement>('.screen, .modal'))
    element.inert = top !== undefined && element !== top && !element.contains(top);
  stack.forEach(({ element }, position) => {
    element.style.zIndex = String(lowestLevel + position);
  });
}

function closeInnermost(event: KeyboardEvent): void {
  // Escape also takes back a word that is being composed, as in Japanese.
  if (event.defaultPrevented || event.isComposing) return;
  const lists = [...document.querySelectorAll<HTMLElement>('.autocomplete-dropdown')];
  if (lists.some((list) => list.checkVisibility())) {
    hideLists(document);
    return;
  }
  stack.at(-1)?.dismiss();
}

function keepFocusInside(event: KeyboardEvent): void {
  const dialog = stack.at(-1)?.element;
  if (!dialog || event.defaultPrevented || !dialog.contains(document.activeElement)) return;
  const stops = focusableIn(dialog);
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (document.activeElement !== from) return;
  event.preventDefault();
  to?.focus();
}

function focusableIn(root: Element): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(focusable)].filter(isStop);
}

const isStop = (element: HTMLElement): boolean =>
  element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility();

function isBesideBox(dialog: HTMLElement, { clientX, clientY }: MouseEvent): boolean {
  const box = dialog.querySelector('.modal-content')?.getBoundingClientRect();
  if (!box) return false;
  return clientX < box.left || clientX > box.right || clientY < box.top || clientY > box.bottom;
}

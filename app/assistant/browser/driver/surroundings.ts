// What the assistant may see and touch of the page, and which part of it is "the screen" at the moment.
import { currentView } from '../../../frame/browser/view.ts';

/**
 * Left to people alone: the assistant's own panels and settings, what it has prepared, the choice of the company, the user's own menu,
 * and every question that the program asks. Code can click what is inert, too.
 */
const ownPlaces = [
  '[data-assistant]',
  '.content-section[data-view="staged"]',
  '.settings-section[data-section="ai-assistant"]',
  '.company-button',
  '#companyModal',
  '#headerOverflowWrap',
  '.question',
  '#notices',
].join();

export const ignored = (element: Element): boolean => element.closest(ownPlaces) !== null;

export const isVisible = (element: Element): boolean => element.checkVisibility({ visibilityProperty: true });

export const mayTouch = (element: Element): boolean => isVisible(element) && !ignored(element);

/** The modal with this id; else the topmost open one, else the view on screen. */
export function screenRoot(modalId?: unknown): HTMLElement | null {
  if (modalId) {
    const named = document.getElementById(String(modalId));
    return named && !ignored(named) ? named : null;
  }
  const modals = [...document.querySelectorAll<HTMLElement>('.modal')].filter(mayTouch);
  const level = (modal: Element) => Number.parseInt(getComputedStyle(modal).zIndex, 10) || 0;
  const top = modals.reduce<HTMLElement | null>(
    (highest, modal) => (highest && level(highest) > level(modal) ? highest : modal),
    null,
  );
  if (top) return top;
  return [...document.querySelectorAll<HTMLElement>('.content-section:not(.hidden)')].filter(mayTouch).at(-1) ?? null;
}

/** What the screen calls itself, for the user and for the model. */
export function titleOf(root: Element): string {
  const heading = root.querySelector('.modal-title, .content-title, h1, h2');
  return textOf(heading) || root.getAttribute('aria-label') || root.id;
}

export const textOf = (element: Element | null | undefined): string =>
  (element?.textContent ?? '').replace(/\s+/g, ' ').trim();

export const someSectionVisible = (): boolean => currentView() !== null;

// Markup is written as lit-html templates: values in them reach the page as text, never as markup.
import { html, render, type TemplateResult } from 'lit-html';

export { html, nothing, svg, type TemplateResult } from 'lit-html';
export { repeat } from 'lit-html/directives/repeat.js';

/** What may stand where markup is expected. A string is shown as text. */
export type Content = TemplateResult | string | number | null | undefined | readonly Content[];

/**
 * Replaces what the container holds by a fresh drawing, so that other code may fill, empty or extend the
 * container between two drawings. The keyboard goes on at the same control, where that has an id.
 */
export function draw(container: Element, content: unknown): void {
  const focusedId = container.contains(document.activeElement) && document.activeElement!.id;
  container.replaceChildren(fragmentOf(content));
  if (focusedId) container.querySelector<HTMLElement>(`#${CSS.escape(focusedId)}`)?.focus({ preventScroll: true });
}

/** Adds a fresh drawing behind what the container holds and answers its first element. */
export function drawInto<Kind extends HTMLElement = HTMLElement>(container: Element, content: unknown): Kind {
  const fragment = fragmentOf(content);
  const first = fragment.firstElementChild as Kind;
  container.append(fragment);
  return first;
}

/**
 * Brings the container up to date and leaves untouched elements in place, for lists that redraw at every key.
 * Only for containers whose content no other code touches.
 */
export function drawInPlace(container: HTMLElement, content: unknown): void {
  render(content, container);
}

/** Adds a screen's own styles to the page. Call it once, at the top level of the screen's module. */
export function addStyles(css: string): void {
  const element = document.createElement('style');
  element.textContent = css;
  document.head.append(element);
}

function fragmentOf(content: unknown): DocumentFragment {
  const fragment = document.createDocumentFragment();
  render(html`${content}`, fragment);
  return fragment;
}

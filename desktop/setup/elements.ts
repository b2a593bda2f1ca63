import { draw, html } from '../../app/frame/browser/draw.ts';
import { type IconName, icon } from '../../app/frame/browser/icons.ts';

export function element<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no element ${id}`);
  return found as Kind;
}

/** What happened, with its icon before the words. */
export function drawNote(container: Element, name: IconName, text: string): void {
  draw(container, html`${icon(name)} ${text}`);
}

export function show(id: string, isShown = true): void {
  element(id).classList.toggle('hidden', !isShown);
}

export const fieldValue = (id: string) => element<HTMLInputElement>(id).value;

/** While the work runs the button can't be pressed again and shows what is going on. */
export async function whileBusy(buttonId: string, text: string, work: () => Promise<void>): Promise<void> {
  const button = element<HTMLButtonElement>(buttonId);
  const label = [...button.childNodes];
  button.disabled = true;
  button.replaceChildren(text);
  try {
    await work();
  } finally {
    button.replaceChildren(...label);
    button.disabled = false;
  }
}

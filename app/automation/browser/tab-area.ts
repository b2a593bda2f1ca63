// The area below the tabs of a view. A tab reads its data each time it is chosen.
import { type Content, draw, html } from '../../frame/browser/draw.ts';
import { askFor } from '../../frame/browser/latest.ts';
import { RequestError } from '../../frame/browser/request.ts';

export class TabArea {
  /** Reads once more what is on screen. */
  reload: () => unknown = () => {};
  private readonly element: HTMLElement;

  constructor(element: HTMLElement) {
    this.element = element;
  }

  /** Draws what `read` answers. What fails says so in place, with a way to try again. */
  async show(again: () => unknown, failure: string, read: () => Promise<Content>): Promise<void> {
    this.reload = again;
    const asking = askFor(this);
    if (!this.element.hasChildNodes()) draw(this.element, html`<p class="text-muted" role="status">Loading…</p>`);
    let content: Content;
    try {
      content = await read();
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      content = html`<div class="message message-error">${failure}${error.message}
        <button type="button" class="btn btn-small" @click=${again}>Retry</button></div>`;
    }
    if (asking.isLatest()) draw(this.element, content);
  }

  /** For a tab that draws itself and stays as it is until it is chosen again. */
  hold(again: () => unknown, panel: HTMLElement): void {
    this.reload = again;
    askFor(this);
    if (!panel.isConnected) this.element.replaceChildren(panel);
  }
}

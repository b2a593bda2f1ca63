// An employee's own punch link: made, replaced, handed over and ended, in the settings as in the employee's record.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { showModal } from '../../../frame/browser/dialogs.ts';
import { addStyles, type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { NewPunchLink, PunchLink } from '../../common/time-clock.ts';
import styles from './clock-settings.css' with { type: 'text' };

// Shows one employee's punch link in a given element and lets the reader make, replace, copy, scan
// or revoke it. A PunchLinkBox holds the link it last heard of, and load, regenerate and revoke
// all pass their result to show, which stores it and redraws. The stored link then decides between
// the view with the address and the view that offers to make one. The styles are added once, when
// the module loads.
addStyles(styles);

/**
 * The two options belong to different views: obstacle counts while there is no link, advice
 * appears beneath an existing one. An obstacle therefore doesn't hide a link that already exists.
 */
interface LinkBoxOptions {
  /** What stands in place of the button when the employee can't have a link. */
  obstacle?: string | null;
  advice: Content;
}

/**
 * Everything is optional, so {} can stand for "no link", and the answers to both reading and
 * making a link fit.
 */
type ShownLink = Partial<PunchLink> & Pick<Partial<NewPunchLink>, 'cloud_warning'>;

/** Older answers name the path on this server only. */
const addressOf = (link: ShownLink & { punch_url_path?: string }) =>
  link.punch_url ?? `${location.origin}${link.punch_url_path}`;

/**
 * The owner makes the box and then calls load; the constructor draws nothing. Later changes redraw
 * the container from inside.
 */
export class PunchLinkBox {
  private readonly container: HTMLElement;
  private readonly path: string;
  private readonly options: LinkBoxOptions;
  private link: ShownLink = {};

  constructor(container: HTMLElement, employeeId: number, options: LinkBoxOptions) {
    this.container = container;
    // One path serves all three: GET reads the link, POST makes a new one, DELETE ends it.
    this.path = `/api/employees/${employeeId}/time-clock-self-punch-link`;
    this.options = options;
  }

  async load(): Promise<void> {
    draw(this.container, html`<p class="text-muted">Loading…</p>`);
    try {
      // Without an answer nothing is drawn, and the box keeps the link it had.
      const link = await latest(this.container, request<PunchLink>('GET', this.path));
      if (link) this.show(link);
    } catch (error) {
      draw(this.container, html`<p class="text-danger">Error: ${(error as Error).message}</p>`);
    }
  }

  /** Makes a link, or another one in place of the old, which ends. */
  async regenerate(): Promise<void> {
    try {
      // show runs after the answer has come, so a failed request leaves the old link on display.
      this.show(await request<NewPunchLink>('POST', this.path, {}));
      showNotice('Punch link generated', 'success');
    } catch (error) {
      showFailure(error);
    }
  }

  async revoke(): Promise<void> {
    const isDone = await askAndSend({
      title: 'Revoke',
      message: 'Revoke this punch link? The old URL will stop working immediately.',
      confirmText: 'Revoke',
      danger: true,
      method: 'DELETE',
      path: this.path,
      done: 'Punch link revoked',
    });
    // An object without a token brings back the view that offers a new link, without asking the
    // server again.
    if (isDone) this.show({});
  }

  async copy(): Promise<void> {
    try {
      // Where the browser offers no clipboard, as on pages without HTTPS, this line throws just as
      // it does when access is refused; both end in the catch, which selects the address for
      // copying by hand.
      await navigator.clipboard.writeText(addressOf(this.link));
      showNotice('Copied to clipboard', 'success');
    } catch {
      getSelection()?.selectAllChildren(this.container.querySelector('.punch-url')!);
      showNotice('URL selected — press Ctrl+C to copy', 'info');
    }
  }

  showQR(): Promise<void> {
    // Calls the module's function of the same name, not this method.
    return showQR(addressOf(this.link));
  }

  private show(link: ShownLink): void {
    // Must be stored before drawing, because both the template and its buttons read this.link.
    this.link = link;
    draw(this.container, link.self_punch_token ? this.linkTemplate() : this.emptyTemplate());
  }

  private linkTemplate(): TemplateResult {
    // run is passed as an arrow function at each use, so that this is still the box when the click
    // comes.
    const button = (sign: IconName, text: string, run: () => unknown) =>
      html`<button type="button" class="btn btn-small" @click=${run}>${icon(sign)}${text}</button>`;
    return html`<div class="stack"><div><span class="field-label">Punch URL:</span>
        <code class="punch-url" data-secret>${addressOf(this.link)}</code></div>
      <div class="toolbar">${button('copy', 'Copy URL', () => this.copy())}${button('phone', 'Show QR Code', () => this.showQR())}
        ${button('repeat', 'Regenerate', () => this.regenerate())}${button('delete', 'Revoke', () => this.revoke())}</div>
      ${this.link.cloud_warning ? html`<p class="message message-warning">${icon('warning')} ${this.link.cloud_warning}</p>` : nothing}
      ${this.options.advice}</div>`;
  }

  private emptyTemplate(): TemplateResult {
    const { obstacle } = this.options;
    if (obstacle) return html`<p class="text-muted">${obstacle}</p>`;
    return html`<div class="stack"><p>No punch link yet for this employee.</p>
      <div><button type="button" class="btn" @click=${() => this.regenerate()}>${icon('link')}Generate Punch Link</button></div></div>`;
  }
}

export async function showQR(address: string, title = 'Scan to open punch link'): Promise<void> {
  // Loaded on demand, so the QR library is fetched when somebody first asks for a code.
  const { qrPicture, qrSize } = await import('./qr-code.ts');
  const picture = await qrPicture(address);
  // qrSize sets both the drawn picture and the img, so the code isn't scaled; its 300 pixels fit
  // in the 380 of the dialog.
  showModal(
    title,
    html`<img class="qr-code" src=${picture} width=${qrSize} height=${qrSize} alt="QR code">
      <small class="punch-url">${address}</small>`,
    { width: '380px' },
  );
}

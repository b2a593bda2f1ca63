// Shortcuts to bank portals and the like: those above the requests, and the list in which they are kept.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import type { QuickLink } from '../../common/requests.ts';
import { menuCell, menuHead } from '../row-menu.ts';

/**
 * The area's entry pairs this same id with the loader for this module, so a change here has to be
 * made there too.
 */
const modalId = 'tamrixQuickLinkModal';
const path = '/api/tamrix/quick-links';
/**
 * Stands in where a link has no colour of its own, both in the form and on the drawn buttons. It
 * is written as six hex digits because that is the form an input of type color accepts.
 */
const usualColor = '#1a73e8';

const modal = mountModal({
  id: modalId,
  title: 'Add Quick Link',
  size: 'small',
  body: html`<label class="field"><span>Label</span><input class="form-input" id="quickLinkLabel" maxlength="100" required></label>
    <label class="field"><span>URL</span><input class="form-input" id="quickLinkUrl" type="url" placeholder="https://" required></label>
    <label class="field"><span>Colour</span><input class="form-input" id="quickLinkColor" type="color"></label>`,
  // The values given to openModal after the modal's id arrive here. Opening without them leaves id
  // undefined, so the defaults clear whatever the previous opening left in the fields and the form
  // is ready for a new link.
  onOpen(id?: number, label = '', url = '', color = usualColor) {
    openedId = id ?? null;
    draw(modal.querySelector('.modal-title')!, id ? 'Edit Quick Link' : 'Add Quick Link');
    Object.assign(field('quickLinkLabel'), { value: label });
    Object.assign(field('quickLinkUrl'), { value: url });
    // The default parameter only covers undefined. A link stored with an empty colour gets past
    // it, so the fallback is applied once more here.
    Object.assign(field('quickLinkColor'), { value: color || usualColor });
  },
  async save() {
    const link = {
      label: field('quickLinkLabel').value.trim(),
      url: field('quickLinkUrl').value.trim(),
      color: field('quickLinkColor').value,
    };
    // An opened id means the link exists and is replaced under its own path. Otherwise the same
    // three values are posted as a new link.
    if (openedId) await request('PUT', `${path}/${openedId}`, link);
    else await request('POST', path, link);
    showNotice(openedId ? 'Quick link updated' : 'Quick link added', 'success');
    // The list and the bar draw the same links separately, so both are read again. Each loader
    // returns early where its container isn't on the page, so this works wherever the modal was
    // opened.
    await Promise.all([loadTamrixQuickLinks(), loadTamrixQuickLinksBar()]);
  },
});
/**
 * Id of the link in the open form, or null while a new one is written. onOpen sets it on each
 * opening and save reads it. As a let below the modal it can't be touched before this line has
 * run, so neither handler may be called while the module is still loading.
 */
let openedId: number | null = null;

export const openCreateQuickLinkModal = (): Promise<boolean> => openModal(modalId);
export const editQuickLink = (id: number, label: string, url: string, color: string): Promise<boolean> =>
  openModal(modalId, id, label, url, color);
export const closeQuickLinkModal = (): Promise<boolean> => closeModal(modalId);
export const submitQuickLink = (): Promise<unknown> => saveModal(modalId);

/**
 * A failed reading is logged and becomes undefined, which callers must keep apart from an empty
 * array: undefined leaves the page as it was, while an empty array draws the hint that there are
 * no links.
 */
const readLinks = (container: HTMLElement) =>
  latest(
    container,
    request<{ quick_links: QuickLink[] }>('GET', path).then(({ quick_links: links }) => links),
  ).catch((error) => {
    console.warn('Quick links could not be read:', error);
    return undefined;
  });

export async function loadTamrixQuickLinksBar(): Promise<void> {
  const container = document.getElementById('tamrixQuickLinksContainer');
  if (!container) return;
  // The bar shows only links that are switched on. With three links of which one is off, two
  // buttons are drawn; with all of them off, the hint appears although the list still has rows.
  const links = (await readLinks(container))?.filter((link) => link.is_active);
  if (!links) return;
  draw(
    container,
    links.length > 0
      ? links.map(linkButton)
      : html`<small class="text-muted">No quick links configured. Click "+ Add" to create bank portal shortcuts.</small>`,
  );
}

function linkButton({ label, url, color }: QuickLink): TemplateResult {
  // noopener keeps the opened page from reaching back into this window, and noreferrer keeps this
  // page's address from being sent along.
  return html`<a class="btn btn-small tamrix-link" style="--link-color: ${color || usualColor}" href=${url} target="_blank"
    rel="noopener noreferrer">${label}${icon('window')}</a>`;
}

export async function loadTamrixQuickLinks(): Promise<void> {
  const container = document.getElementById('tamrixQuickLinksList');
  // Without a container the && stops before any request is sent. An empty array is truthy, so it
  // passes the check below and reaches noLinks.
  const links = container && (await readLinks(container));
  if (!links) return;
  draw(container, links.length > 0 ? linkTable(links) : noLinks());
}

const noLinks = () => html`<div class="empty-state">${icon('link')}<strong>No quick links configured</strong>
  <p>Add shortcut buttons to bank portals, payment systems, or other tools you use frequently.</p>
  <button type="button" class="btn writes" @click=${openCreateQuickLinkModal}>${icon('add')}Add First Link</button></div>`;

function linkTable(links: readonly QuickLink[]): TemplateResult {
  return html`<div><button type="button" class="btn btn-small writes" @click=${openCreateQuickLinkModal}>${icon('add')}Add link</button></div>
    <div class="table-wrap"><table class="table"><thead><tr><th>Label</th><th class="roomy">URL</th><th class="col-status">Shown</th>${menuHead}</tr></thead>
    <tbody>${links.map(linkRow)}</tbody></table></div>`;
}

function linkRow({ id, label, url, color, is_active: isActive }: QuickLink): TemplateResult {
  // Sends only the flag, turned round from the value this row was drawn with: a row drawn as shown
  // sends false. The list has to be drawn again afterwards, because this closure keeps the old
  // value and would otherwise send the same one at the next click.
  const toggle = async () => {
    await request('PUT', `${path}/${id}`, { is_active: !isActive });
    await loadTamrixQuickLinks();
  };
  // Where the user may not write, the switch is disabled and both menu entries become false
  // instead of an action.
  return html`<tr><td><a class="btn btn-small tamrix-link" style="--link-color: ${color || usualColor}" href=${url} target="_blank"
        rel="noopener noreferrer" aria-label="Open ${label}">${label}${icon('window')}</a></td>
    <td class="clip roomy" title=${url}>${url}</td>
    <td><input type="checkbox" class="switch" ?disabled=${!mayWrite()} aria-label="Show ${label} above the requests" .checked=${isActive} @change=${toggle}></td>
    ${menuCell(label, [
      mayWrite() && { text: 'Edit', icon: 'edit', run: () => editQuickLink(id, label, url, color) },
      mayWrite() && { text: 'Delete', icon: 'delete', run: () => deleteQuickLink(id) },
    ])}</tr>`;
}

/**
 * The list is read again only when deleteRecord answers with a truthy value, so otherwise the rows
 * stay as they are.
 */
export async function deleteQuickLink(id: number): Promise<void> {
  const done = 'Quick link deleted';
  if (await deleteRecord(`${path}/${id}`, 'quick link', 'Delete this quick link?', { done }))
    await loadTamrixQuickLinks();
}

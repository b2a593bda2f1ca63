// The sign that there is a newer version of the program. Only the desktop shell can install one, and says when it has
// found it.
import { callDesktop, hasDesktopOperation } from '../desktop-bridge.ts';
import { html, type TemplateResult } from '../draw.ts';
import { closeModal, isModalOpen } from '../modal.ts';
import { showContent } from '../view.ts';

let tooltip = '';
let text = '';

/** The header has one, and the choice of a company. */
export function updateBadge(place: 'header' | 'companyManager'): TemplateResult {
  return html`<button type="button" class="update-badge ${text && 'visible'}" id="${place}UpdateBadge" title=${tooltip}
    @click=${goToSoftwareUpdates}><span id="${place}UpdateBadgeText">${text}</span></button>`;
}

export async function initVersionUpdateBadge(): Promise<void> {
  const show = (update: { version?: string } | null) => update?.version && showVersionUpdateBadge(update.version);
  if (hasDesktopOperation('onUpdateAvailableBadge')) void callDesktop('onUpdateAvailableBadge', show);
  show(await callDesktop('getAvailableUpdate'));
}

export function showVersionUpdateBadge(version?: string | null): void {
  text = version ? `Update available (v${version})` : 'Update available';
  tooltip = version
    ? `Version ${version} is available — click to update`
    : 'A newer version is available — click to update';
  for (const badge of document.querySelectorAll<HTMLElement>('.update-badge')) {
    badge.classList.add('visible');
    badge.title = tooltip;
    badge.firstElementChild!.textContent = text;
  }
}

export async function goToSoftwareUpdates(): Promise<void> {
  // Whoever has to choose a company first stays there.
  if (isModalOpen('companyModal') && !(await closeModal('companyModal'))) return;
  await showContent('settings', 'updates');
}

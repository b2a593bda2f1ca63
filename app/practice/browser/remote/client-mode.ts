// Working in a client's books, which stay on the client's computer. The ordinary screens show them: while the mode is on, the
// page's requests for books go there.
import { addStyles, drawInPlace, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showCompanySelector } from '../../../frame/browser/main-app/company-selector.ts';
import { closeOpenModalsBeforeCompanySwitch, takeCompany } from '../../../frame/browser/main-app/company-switch.ts';
import { applyStandardSpecificUI, showMainApp, showOpenCompany } from '../../../frame/browser/main-app/main-app.ts';
import { dropModals } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import type { ConnectedClient } from '../../../frame/browser/places.ts';
import { request } from '../../../frame/browser/request.ts';
import { leaveRemoteClient, remoteClient } from '../../../frame/browser/requests/remote-client.ts';
import { startSessionKeeping } from '../../../frame/browser/requests/session.ts';
import { isScreenShown, markUsable } from '../../../frame/browser/screens.ts';
import { type Company, companyIsKnown, setCompany, setRole, state } from '../../../frame/browser/state.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { leaveView, showContent } from '../../../frame/browser/view.ts';
import styles from './client-mode.css' with { type: 'text' };
import { readConnectedClients } from './connected-clients.ts';

addStyles(styles);

/** Opens a client's books in this window. False when they can't be reached; what was open before stays open then. */
export async function openClient(client: ConnectedClient): Promise<boolean> {
  if (!(await closeOpenModalsBeforeCompanySwitch())) return false;
  if (!remoteClient.isOn && state.companyId !== null) await companyIsKnown();
  const ownCompany = remoteClient.isOn ? remoteClient.ownCompany : state.company;
  try {
    const profile = await latest(openClient, readProfile(client));
    if (!profile) return false;
    enter(client, profile, ownCompany);
  } catch (error) {
    showFailure(error);
    return false;
  }
  void request('POST', `/api/accountant-access/touch/${client.id}`).catch(() => {});
  await showContent('dashboard');
  markUsable();
  return true;
}

/** The same for whoever knows no more of the client than its connection. */
export async function selectClientCompany(connectionId: number): Promise<boolean> {
  const { clients } = await readConnectedClients();
  const client = clients.find(({ id, is_active: isActive }) => isActive && id === Number(connectionId));
  if (client) return openClient(client);
  showNotice('This client is not connected any more.', 'error');
  return false;
}

/** Without it, checks and invoices of the client would carry the accountant's own name. */
async function readProfile(client: ConnectedClient): Promise<Company> {
  const { currentCompany } = await request<{ currentCompany: Company | null }>('POST', '/api/accountant-access/proxy', {
    clientIP: client.client_tailscale_ip,
    relayConnectionId: client.relay_connection_id,
    transport: client.client_tailscale_ip ? 'tailscale' : 'relay',
    targetCompanyId: client.company_id,
    endpoint: '/api/companies/current',
    method: 'GET',
  });
  if (!currentCompany) throw new Error(`The books of ${client.company_name} could not be opened.`);
  return currentCompany;
}

function enter(client: ConnectedClient, profile: Company, ownCompany: Company | null): void {
  leaveView();
  // The client's company may have the number of the one that is open.
  setCompany(null);
  Object.assign(remoteClient, {
    isOn: true,
    address: client.client_tailscale_ip,
    relayConnectionId: client.client_tailscale_ip ? null : client.relay_connection_id,
    connectionId: client.id,
    companyName: client.company_name,
    targetCompanyId: client.company_id,
    ownCompany,
  });
  // The page offers what the grant allows.
  setRole(client.access_level === 'full' ? 'admin' : 'viewer');
  setCompany(profile);
  dropModals();
  if (!isScreenShown('mainApp')) {
    showMainApp();
    startSessionKeeping();
  }
  applyStandardSpecificUI(profile.reporting_standard);
  showOpenCompany();
  showRemoteModeBanner();
}

export function showRemoteModeBanner(): void {
  document.getElementById('remoteModeBanner')?.remove();
  const banner = document.createElement('div');
  banner.id = 'remoteModeBanner';
  banner.setAttribute('role', 'status');
  const way = remoteClient.address
    ? `Connected directly via Tailscale (${remoteClient.address})`
    : 'Connected through the secure relay';
  drawInPlace(
    banner,
    html`<span class="client-banner-text"><strong>📊 Viewing Client Books: ${remoteClient.companyName}</strong>
        <span>${way}</span></span>
      <button type="button" class="btn btn-small" @click=${exitRemoteClientMode}>🔙 ${
        remoteClient.ownCompany ? 'Return to My Books' : 'Choose another client'
      }</button>`,
  );
  document.body.prepend(banner);
}

/** The user's own way back, which asks about what isn't saved. */
export async function exitRemoteClientMode(): Promise<void> {
  if (remoteClient.isOn && (await closeOpenModalsBeforeCompanySwitch()))
    await goHome(() => remoteClient.ownCompany && showNotice('Returned to your own books', 'success'));
}

/** The client has ended the access: what is open can't be saved any more. */
export async function leaveEndedClient(reason?: string): Promise<void> {
  if (!remoteClient.isOn) return;
  for (const form of unsavedChanges.dirtyForms()) unsavedChanges.markClean(form);
  const name = remoteClient.companyName;
  await goHome(() => showNotice(`${name}: ${reason ?? 'The access has ended.'}`, 'warning', null, 0));
}

async function goHome(tell: () => unknown): Promise<void> {
  const { ownCompany } = remoteClient;
  leaveView();
  dropModals();
  tell();
  leaveRemoteClient();
  if (!ownCompany) return showCompanySelector(true);
  takeCompany(ownCompany);
  await showContent('dashboard');
}

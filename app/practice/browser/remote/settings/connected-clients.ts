// The accountant's side: clients whose books stay on their own computers.
import { askAndSend } from '../../../../frame/browser/asked-changes.ts';
import { branding } from '../../../../frame/browser/branding.ts';
import { whileBusy } from '../../../../frame/browser/busy-button.ts';
import { draw, html } from '../../../../frame/browser/draw.ts';
import { field } from '../../../../frame/browser/form.ts';
import { textField } from '../../../../frame/browser/form-fields.ts';
import { latest } from '../../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../../frame/browser/local-dates.ts';
import { showNotice, showProgress } from '../../../../frame/browser/notice.ts';
import type { ConnectedClient } from '../../../../frame/browser/places.ts';
import { RequestError, request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import { clientsChanged, onClientsChanged } from '../changes.ts';
import { openClient } from '../client-mode.ts';
import { readConnectedClients } from '../connected-clients.ts';
import { row } from './rows.ts';

// Connecting and disconnecting below don't reload the list themselves. They call clientsChanged(),
// and this registration is what ties the list to it.
onClientsChanged(loadConnectedClients);

export async function showConnectedClients(container: HTMLElement): Promise<void> {
  container.classList.add('stack');
  draw(
    container,
    html`<p class="text-muted">For accountants: work in the books of a client that stay on the client's computer. They send you a connection and a code.
        The client is connected for <strong>${state.company?.name}</strong>, whose people can then open it.</p>
      <form class="stack" novalidate @submit=${acceptClientInvitation}>
        <div class="form-grid">
          ${textField('Connection or Tailscale address', { id: 'clientTailscaleIP', placeholder: '100.101.102.103' })}
          ${textField('Invitation code', { id: 'clientInvitationCode' })}
        </div>
        <div class="toolbar"><span class="spacer"></span><button type="submit" class="btn" id="acceptClientInvitation">Connect to client</button></div>
      </form>
      <div id="connectedClientsList"></div>`,
  );
  // Comes after the draw, which puts connectedClientsList on the page. Without that element the
  // load returns at once.
  await loadConnectedClients();
}

/**
 * Serves the form's submit and callers without an event, hence the optional parameter. The values
 * come from the fields in either case.
 */
export async function acceptClientInvitation(event?: Event): Promise<void> {
  // Otherwise the browser would submit the form itself and load the page anew.
  event?.preventDefault();
  const place = field('clientTailscaleIP').value.trim();
  // Codes go out in capitals, however they were typed: ' ab12 ' becomes 'AB12'.
  const invitationCode = field('clientInvitationCode').value.trim().toUpperCase();
  if (!place || !invitationCode) {
    // If both fields are empty, the missing address is named first.
    showNotice(place ? 'Please enter an invitation code' : "Please enter your client's Tailscale IP address", 'error');
    return;
  }
  const where = /^[\d.:]+$/.test(place) ? { clientTailscaleIP: place } : { relayConnectionId: place };
  await whileBusy(document.getElementById('acceptClientInvitation'), 'Connecting…', async () => {
    try {
      const body = { invitationCode, ...where };
      const connecting = request('POST', '/api/accountant-access/accept-remote', body);
      const { companyName } = await showProgress("Connecting to client's server...", connecting);
      showNotice(`Successfully connected to ${companyName}!`, 'success');
      // Emptied only after success, so after a refusal the user can correct what was typed instead
      // of starting over.
      field('clientTailscaleIP').value = '';
      field('clientInvitationCode').value = '';
      await clientsChanged();
    } catch (error) {
      // A RequestError brings its own message, which is shown as it is. Any other error gets the
      // general sentence about the connection.
      const sentence =
        error instanceof RequestError
          ? error.message
          : `Error connecting to client. Make sure Tailscale is connected and client's ${branding().app.nameShort} is running.`;
      showNotice(sentence, 'error');
    }
  });
}

export async function loadConnectedClients(): Promise<void> {
  const place = document.getElementById('connectedClientsList');
  if (!place) return;
  // A failed read becomes undefined here, so the list on the page stays as it was and no notice
  // appears.
  const answer = await latest(
    place,
    readConnectedClients().catch(() => undefined),
  );
  if (answer) displayConnectedClients(answer.clients ?? []);
}

/** Those that have ended stay in the list until they are connected again, as the practice's own record. */
export function displayConnectedClients(clients: readonly ConnectedClient[]): void {
  const place = document.getElementById('connectedClientsList');
  // The function is also published by name and may be called while the section isn't on the page.
  if (!place) return;
  draw(
    place,
    clients.length === 0
      ? html`<p class="text-muted">No clients are connected yet.</p>`
      : clients.map((client) => {
          // Whatever isn't 'full' reads as Read-Only. This agrees with client-mode.ts, which gives
          // the role 'viewer' for the same values.
          const level = client.access_level === 'full' ? 'Full Access' : 'Read-Only';
          const way = client.client_tailscale_ip ?? 'Through the relay';
          const since = `Connected: ${formatDateDisplay(client.connected_at)}`;
          // For an ended connection, 'Disconnected' takes the place of the level and the buttons
          // are left out, so neither opening nor disconnecting is offered again. Its line reads,
          // for example, 'Disconnected · Through the relay · Connected: …'.
          return row(
            client.company_name,
            [client.is_active ? level : 'Disconnected', way, since].join(' · '),
            client.is_active &&
              html`<span class="toolbar"><button type="button" class="btn btn-small" aria-label=${`Open the books of ${client.company_name}`}
                  @click=${() => openClient(client)}>Open</button>
                <button type="button" class="btn btn-small" aria-label=${`Disconnect from ${client.company_name}`}
                  @click=${() => disconnectFromClient(client.id)}>Disconnect</button></span>`,
          );
        }),
  );
}

/**
 * Takes the id of the connection, not the number of the client's company.
 */
export async function disconnectFromClient(connectionId: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Disconnect from client',
    message: 'Are you sure you want to disconnect from this client? You will need a new invitation to reconnect.',
    confirmText: 'Disconnect',
    danger: true,
    method: 'DELETE',
    path: `/api/accountant-access/disconnect/${connectionId}`,
    done: 'Disconnected from client successfully',
  });
  // Announced only once the disconnection has been carried out. If it wasn't, nothing is reloaded.
  if (isDone) await clientsChanged();
}

// Who can open these books from outside, and over which way.
import { askAndSend } from '../../../../frame/browser/asked-changes.ts';
import { copyText } from '../../../../frame/browser/clipboard.ts';
import { draw, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { latest } from '../../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../../frame/browser/local-dates.ts';
import { switchRow } from '../../../../frame/browser/main-app/setting-row.ts';
import { showFailure, showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import { accessChanged, onAccessChanged } from '../changes.ts';
import { row } from './rows.ts';

/**
 * Shows the state of the relay, its switch, and the people who have access, each with a button to
 * remove it. showRelayPanel draws an empty holder, and loadRelayPanel fills it from two requests.
 * Nothing is kept between loads: switching the relay or removing a person changes the server, and
 * the panel is then read again instead of being patched. The render functions only turn the
 * answers into templates.
 */
interface RelayState {
  enabled: boolean;
  connected: boolean;
  connectionId: string | null;
  relayUrl?: string | null;
  lastError?: string | null;
  isCopy?: boolean;
}

interface Person {
  id: number;
  accountantEmail: string;
  companyName: string;
  lastAccessedAt: string | null;
  transport: string;
}

// Registered once, when the module loads, and not tied to the panel being open. loadRelayPanel
// therefore has to cope with a missing panel.
onAccessChanged(loadRelayPanel);

export async function showRelayPanel(container: HTMLElement): Promise<void> {
  draw(container, html`<div id="relayConnectionPanel"></div>`);
  await loadRelayPanel();
}

export async function loadRelayPanel(): Promise<void> {
  const panel = document.getElementById('relayConnectionPanel');
  if (!panel) return;
  // Both requests start together, and each catches its own failure as null. Without these catches,
  // one failure would reject the pair and lose the other answer too.
  const reading = Promise.all([
    request<RelayState>('GET', '/api/relay/status').catch(() => null),
    request<{ connections: Person[] }>('GET', '/api/relay/connections').catch(() => null),
  ]);
  const answers = await latest(panel, reading);
  // This tests the answer of latest, not the requests: if both failed, the pair is [null, null],
  // which is truthy and goes on to the drawing.
  if (!answers) return;
  const [relay, people] = answers;
  // Without a relay state the panel is emptied; a missing list of people counts as an empty one.
  draw(panel, relay ? renderPanel(relay, people?.connections ?? []) : nothing);
}

function renderPanel(relay: RelayState, people: readonly Person[]): TemplateResult {
  const { enabled, connected, connectionId, relayUrl, lastError, isCopy } = relay;
  // The order of the cases matters: a copy is told first, whatever the other values say, and
  // lastError counts only while the relay is on but not connected. Enabled, not connected, no
  // error and two people gives "Connecting…"; the same with nobody gives the waiting text.
  const state = isCopy
    ? 'Switched off here: these data came from another computer. Switch it on once this is the one that you work with.'
    : !enabled
      ? 'Off'
      : connected
        ? 'Connected'
        : lastError
          ? `Not connected: ${lastError}`
          : people.length > 0
            ? 'Connecting…'
            : 'On, and waiting for somebody to be invited';
  // The state is replaced by "No relay is set up" only if there is no relayUrl and the relay is
  // off. One that is switched on shows its state even without a URL.
  const hint = html`Your accountant needs no VPN. Everything they see and send passes through the maker's relay. A private network (VPN) is the more private way: direct, encrypted from end to end, and past the maker's services.
    <br><strong>${relayUrl || enabled ? state : 'No relay is set up for this installation.'}</strong>`;
  // The row with the connection id needs both a relay that is on and an id, so switching off also
  // takes the id out of view.
  return html`${switchRow({
    id: 'relaySwitch',
    title: 'Standard connection (relay)',
    hint,
    isOn: enabled,
    onChange: ({ target }) => toggleRelayConnection((target as HTMLInputElement).checked),
  })}
    ${
      enabled && connectionId
        ? row(
            'Connection',
            html`Your accountant enters it together with the code: <strong>${connectionId}</strong>`,
            html`<button type="button" class="btn btn-small" @click=${() => copyText(connectionId)}>Copy</button>`,
          )
        : nothing
    }
    ${renderConnections(people)}`;
}

function renderConnections(people: readonly Person[]): TemplateResult | TemplateResult[] {
  if (people.length === 0)
    return html`<div class="empty-state"><span aria-hidden="true">🔒</span><strong>Nobody has access yet</strong>
      <p>Use the “Invite Your Accountant” form below to send an invitation. Anyone you invite will appear here, and you can remove them at any time.</p></div>`;
  return people.map((person) => {
    // Every transport other than 'relay' is shown as direct.
    const way = person.transport === 'relay' ? 'Standard (relay)' : 'Direct (VPN)';
    // If the person has not opened the books, this stays null and the filter below drops it along
    // with an empty company name. "Miller", "Direct (VPN)" and null become "Miller · Direct
    // (VPN)", with no separator left dangling.
    const lastOpened = person.lastAccessedAt && `last opened ${formatDateDisplay(person.lastAccessedAt)}`;
    return row(
      person.accountantEmail,
      [person.companyName, way, lastOpened].filter(Boolean).join(' · '),
      html`<button type="button" class="btn btn-small" aria-label=${`Remove access of ${person.accountantEmail}`}
        @click=${() => revokeRelayConnection(person.id, person.accountantEmail)}>Remove access</button>`,
    );
  });
}

export async function toggleRelayConnection(enabled: boolean): Promise<void> {
  try {
    // The redraw after a success is put on a timer, 1500 ms after switching on and 200 ms after
    // switching off, so the returned promise settles before the panel shows the new state.
    const { message } = await request('POST', '/api/relay/toggle', { enabled });
    showNotice(message, 'success');
    // The line takes a moment to come up.
    setTimeout(loadRelayPanel, enabled ? 1500 : 200);
  } catch (error) {
    showFailure(error, '', 'Could not change that setting');
    // The click has already moved the switch although the change failed, so the state is read from
    // the server again without delay.
    await loadRelayPanel();
  }
}

export async function revokeRelayConnection(id: number, who: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Remove access',
    message: html`Remove access for ${who}?<br><br>They will not be able to open your books again until you send a new invitation.`,
    confirmText: 'Remove access',
    danger: true,
    method: 'POST',
    path: `/api/relay/connections/${id}/revoke`,
  });
  // Announces the change instead of calling loadRelayPanel directly, which is registered for such
  // changes above. A refused or failed removal announces nothing.
  if (isDone) await accessChanged();
}

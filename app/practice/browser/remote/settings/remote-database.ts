// Named settings with which a user reaches a database from elsewhere, and what others need to reach this one.
import { askAndSend } from '../../../../frame/browser/asked-changes.ts';
import { copyText } from '../../../../frame/browser/clipboard.ts';
import { saveFile } from '../../../../frame/browser/downloads.ts';
import { draw, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../../../frame/browser/form.ts';
import { labelled, textField } from '../../../../frame/browser/form-fields.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { latest } from '../../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../../frame/browser/local-dates.ts';
import { switchRow } from '../../../../frame/browser/main-app/setting-row.ts';
import { mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../../frame/browser/request.ts';
import { tailscaleIP } from './private-network.ts';
import { row } from './rows.ts';

/**
 * Offers the address of this installation as a link or a file, and keeps a list of named database
 * connections that can be added, edited, tested and deleted. connectionProfilesData holds the list
 * as last loaded; drawing, editing and deleting all work from it, so it has to be loaded before a
 * profile can be found by id. Saving and deleting go to the server first and then load the list
 * anew. One dialog, mounted when the module loads, serves both new and existing profiles, and its
 * hidden id field tells them apart.
 */
interface ConnectionProfile {
  id: number;
  profile_name: string;
  host: string;
  port: number;
  database_name: string;
  username: string;
  ssl_enabled: boolean;
  is_default: boolean;
  last_used_at: string | null;
}

/**
 * Replaced as a whole by each successful load; when a load fails, the former list stays.
 */
export let connectionProfilesData: ConnectionProfile[] = [];

/**
 * Serves as the prefilled database name in the dialog and as the name in the connection file. It
 * must stay above the dialog, whose template reads it while the module loads.
 */
const usualDatabase = 'corvanta_pro_db';
/**
 * fill, save and testConnectionProfile can be named here before they appear because function
 * declarations are hoisted; turned into const arrows further down, they would throw at load. The
 * password and the profile id have an id but no name, and are read by that id.
 */
const modal = mountModal({
  id: 'connectionProfileModal',
  title: '📁 New Connection Profile',
  body: html`<input type="hidden" id="connectionProfileId">
    <div class="form-grid">
      ${textField('Profile name', { name: 'profileName', required: true, wide: true })}
      ${textField('Host', { name: 'host', required: true })}
      ${textField('Port', { name: 'port', value: '5432' })}
      ${textField('Database', { name: 'databaseName', value: usualDatabase, required: true })}
      ${textField('Username', { name: 'username', required: true })}
      ${labelled('Password', html`<input class="form-input" type="password" id="connectionProfilePassword" autocomplete="new-password">`)}
    </div>
    <label class="checkbox"><input type="checkbox" name="sslEnabled" checked> SSL</label>
    <label class="checkbox"><input type="checkbox" name="isDefault"> Default</label>
    <div id="connectionTestResult" role="status"></div>`,
  footer: html`<button type="button" class="btn" @click=${testConnectionProfile}>Test connection</button><span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button><button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save,
});

/**
 * The link area starts hidden on each drawing. The profiles are loaded last because their list is
 * drawn into elements that this markup creates.
 */
export async function showRemoteDatabase(container: HTMLElement): Promise<void> {
  draw(
    container,
    html`${switchRow({
      id: 'remoteAccessToggle',
      title: 'Show the connection link',
      hint: 'For people of your own team in the same private network. The switch only shows the link: it opens and closes nothing. Their access ends when you deactivate them under Users; that of an accountant under Accountant Access.',
      onChange: toggleRemoteAccess,
    })}
      <div id="connectionLinkArea" class="setting hidden"><input class="form-input connection-link" id="connectionLink" aria-label="Connection link" readonly>
        <span class="toolbar"><button type="button" class="btn btn-small" @click=${copyConnectionLink}>Copy</button>
        <button type="button" class="btn btn-small" @click=${downloadConnectionFile}>Connection file</button></span></div>
      ${row(
        'Connection profiles',
        'Databases that you reach from this or another computer.',
        html`<button type="button" class="btn btn-small" @click=${() => openConnectionProfileModal()}>${icon('add')}New profile</button>`,
      )}
      <div id="connectionProfilesList"></div>
      <div id="noConnectionProfiles" class="setting text-muted hidden">No connection profiles yet.</div>`,
  );
  await loadConnectionProfiles();
}

/**
 * Works on the page alone and sends nothing to the server. The state comes from the switch itself,
 * so the event that onChange hands over is not needed.
 */
export function toggleRemoteAccess(): void {
  const isOn = field('remoteAccessToggle').checked;
  document.getElementById('connectionLinkArea')!.classList.toggle('hidden', !isOn);
  // Prefers the address in the private network. While that is null, the link carries the host name
  // under which this page was opened.
  const host = tailscaleIP ?? location.hostname;
  // The browser gives an empty port when the scheme's default is used, and the && then adds
  // nothing; port 3000 adds ":3000".
  field('connectionLink').value = `${location.protocol}//${host}${location.port && `:${location.port}`}/`;
  if (isOn) showNotice('Remote access enabled! Share the connection link with authorized users.', 'success');
  else showNotice('Remote access disabled. Users cannot connect remotely.', 'info');
}

export async function copyConnectionLink(): Promise<void> {
  // Copies what toggleRemoteAccess wrote into the field, so the link has to have been shown first.
  await copyText(field('connectionLink').value);
  showNotice('Connection link copied to clipboard!', 'success');
}

export async function downloadConnectionFile(): Promise<void> {
  // tailscaleIP is null until the private network block has had an answer with an address, so the
  // server is asked directly in that case. Unlike the link, the file does not fall back to the
  // page's host name.
  const host = tailscaleIP ?? (await readOwnAddress());
  if (!host) {
    showNotice('Tailscale IP not available. Please check Tailscale status.', 'error');
    return;
  }
  // Only the host varies. Port, database name and SSL are fixed here and not read from the
  // server's settings.
  const content = { host, port: 5432, database: usualDatabase, name: 'Remote Database', ssl_enabled: true };
  const type = 'application/json';
  saveFile(new File([JSON.stringify(content, null, 2)], 'corvanta-connection.corvanta', { type }));
  showNotice('Connection file downloaded!', 'success');
}

/**
 * A failed request and an answer without an address both end as null, so the caller has one case
 * to test. The result is not stored in tailscaleIP.
 */
const readOwnAddress = async (): Promise<string | null> =>
  (await request('GET', '/api/system/tailscale-status').catch(() => null))?.ip_address ?? null;

export async function loadConnectionProfiles(): Promise<void> {
  try {
    const answer = await latest(loadConnectionProfiles, request('GET', '/api/connection-profiles'));
    // Without an answer from latest, the list and the page stay as they are.
    if (!answer) return;
    connectionProfilesData = answer.profiles ?? [];
    displayConnectionProfiles();
  } catch {
    showNotice('Failed to load connection profiles', 'error');
  }
}

export function displayConnectionProfiles(): void {
  const list = document.getElementById('connectionProfilesList');
  // The list can be loaded while the block is not on the page; the data are then kept and only the
  // drawing is left out. The hint about no profiles is created in the same markup, so finding the
  // list means that the hint is there too.
  if (!list) return;
  document.getElementById('noConnectionProfiles')!.classList.toggle('hidden', connectionProfilesData.length > 0);
  draw(list, connectionProfilesData.map(profileTemplate));
}

function profileTemplate(profile: ConnectionProfile): TemplateResult {
  const { id, profile_name: name, last_used_at: lastUsed } = profile;
  return row(
    html`📁 ${name} ${profile.is_default ? html`<span class="badge">⭐ DEFAULT</span>` : nothing}`,
    html`Host: <code>${profile.host}:${profile.port}</code><br>Database: ${profile.database_name} | User: ${profile.username}<br>
      ${lastUsed ? `Last used: ${formatDateDisplay(lastUsed)}` : 'Never used'} | ${profile.ssl_enabled ? '🔒 SSL Enabled' : '⚠️ SSL Disabled'}`,
    html`<span class="toolbar"><button type="button" class="btn btn-small" aria-label=${`Edit ${name}`} @click=${() => editConnectionProfile(id)}>Edit</button>
      <button type="button" class="btn btn-small" aria-label=${`Delete ${name}`} @click=${() => deleteConnectionProfile(id)}>Delete</button></span>`,
  );
}

/**
 * Without an id the dialog is for a new profile. The button for it calls this through an arrow
 * function, as otherwise the click event would arrive as the id.
 */
export const openConnectionProfileModal = (id?: number): Promise<boolean> => openModal('connectionProfileModal', id);
export const editConnectionProfile = (id: number): Promise<boolean> => openConnectionProfileModal(id);

function fill(id?: number): void {
  // For a new profile id is undefined, nothing matches, and the values below stay undefined as
  // well.
  const profile = connectionProfilesData.find((each) => each.id === id);
  modal.querySelector('.modal-title')!.textContent = `📁 ${id ? 'Edit' : 'New'} Connection Profile`;
  // Translates the server's field names into the names of the form fields. The profile carries no
  // password, so none is filled in when editing.
  const values = profile && {
    profileName: profile.profile_name,
    host: profile.host,
    port: profile.port,
    databaseName: profile.database_name,
    username: profile.username,
    sslEnabled: profile.ssl_enabled,
    isDefault: profile.is_default,
  };
  // A new profile gets this computer's private address as its host if that is known; otherwise no
  // values are passed.
  fillForm(modal.querySelector('form')!, values ?? (tailscaleIP ? { host: tailscaleIP } : {}));
  // save chooses between changing and creating by this field. It has to be emptied for a new
  // profile, or saving would overwrite the one edited before.
  field('connectionProfileId').value = profile ? String(profile.id) : '';
  // The dialog is reused, so the result of an earlier test would otherwise still stand there for
  // another profile.
  draw(document.getElementById('connectionTestResult')!, nothing);
}

function readProfile(): Record<string, unknown> {
  const values = readForm(modal.querySelector('form')!);
  // The port and the password come after the spread so that they win over the form's own values.
  // "5432" becomes 5432, while an empty port gives NaN and "0" gives 0, both of which are sent as
  // null.
  return {
    ...values,
    port: Number.parseInt(values.port, 10) || null,
    password: field('connectionProfilePassword').value,
  };
}

/**
 * Failures are not caught here: they reject to the caller, and neither the notice nor the reload
 * takes place.
 */
async function save(): Promise<void> {
  const id = field('connectionProfileId').value;
  const { message } = id
    ? await request('PUT', `/api/connection-profiles/${id}`, readProfile())
    : await request('POST', '/api/connection-profiles', readProfile());
  showNotice(message || 'Connection profile saved successfully!', 'success');
  await loadConnectionProfiles();
}

export async function deleteConnectionProfile(id: number): Promise<void> {
  const profile = connectionProfilesData.find((each) => each.id === id);
  // The name is needed for the question, so an id that is not in the loaded list ends here without
  // asking or sending.
  if (!profile) return;
  const isDone = await askAndSend({
    title: 'Delete connection profile',
    message: html`Are you sure you want to delete the profile "${profile.profile_name}"?<br><br>This cannot be undone.`,
    confirmText: 'Delete',
    danger: true,
    method: 'DELETE',
    path: `/api/connection-profiles/${id}`,
  });
  if (isDone) await loadConnectionProfiles();
}

export async function testConnectionProfile(): Promise<void> {
  const tell = (kind: string, text: unknown) =>
    draw(document.getElementById('connectionTestResult')!, html`<div class="message message-${kind}">${text}</div>`);
  // Written before the request so that the result of an earlier test does not stand while the new
  // one runs.
  tell('warning', '⏳ Testing connection...');
  // Tests what is in the form at this moment, saved or not. The name and the default mark are
  // taken out, as they have no part in making a connection.
  const { profileName, isDefault, ...settings } = readProfile();
  try {
    // A connection can fail in two ways: the server answers with success false and its reason, or
    // the request itself throws. Both end in the same box; only a RequestError shows its own
    // message in the second case.
    const { success, version, error } = await request('POST', '/api/connection-profiles/test', settings);
    if (success) tell('success', html`✅ Connection Successful!<br>Database version: ${version ?? 'Unknown'}`);
    else tell('error', html`❌ Connection Failed<br>${error ?? 'Unknown error'}`);
  } catch (error) {
    const reason = error instanceof RequestError ? error.message : 'Network error or server unreachable';
    tell('error', html`❌ Connection Failed<br>${reason}`);
  }
}

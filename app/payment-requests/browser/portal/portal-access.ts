// Who may send requests through the payee portal: shared links, and people who were invited.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { copyText } from '../../../frame/browser/clipboard.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { type Content, draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request, requestFile } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import type { ListedPortalUser, ListedProfile, PortalState } from '../../common/portal.ts';
import { onPortalChanged } from '../changes.ts';
import { menuCell, menuHead } from '../row-menu.ts';
import { openInvitePortalUserModal } from './invitation-form.ts';
import { openPortalProfileModal } from './profile-form.ts';

const profilesPath = '/api/tamrix/portal-profiles';
const usersPath = '/api/tamrix/portal-users';

/**
 * Draws the whole portal area in one go: messages, portals and people. Nothing is requested where
 * the container isn't on the page, so it can be called from anywhere.
 */
export async function loadTamrixPortal(): Promise<void> {
  const container = document.getElementById('tamrixPortal');
  if (!container) return;
  // The two readings count as one. If either fails, the whole fails and nothing is drawn, so a new
  // list never stands beside a missing one.
  const answers = await latest(
    container,
    Promise.all([
      request<PortalState & { profiles: ListedProfile[] }>('GET', profilesPath),
      request<{ portal_users: ListedPortalUser[] }>('GET', usersPath),
    ]),
  );
  if (!answers) return;
  // The first answer carries the portal's state next to its profiles. Taking the profiles out
  // leaves just the state for stateMessages.
  const [{ profiles, ...portal }, { portal_users: users }] = answers;
  draw(container, [stateMessages(portal), profileSection(profiles), userSection(users)]);
}

// Registered once, when the module loads. Through this, a change announced by the invitation form
// redraws the area without that form importing this module, which itself imports the form.
onPortalChanged(loadTamrixPortal);
/**
 * Both published names run the same function, so asking for either list redraws the portals and
 * the people together.
 */
export const loadTamrixPortalProfiles = loadTamrixPortal;
export const loadTamrixPortalUsers = loadTamrixPortal;

/**
 * At most one message is shown. A missing connection comes first, and the names of access that is
 * still open are listed only when there is a connection.
 */
function stateMessages({ is_connected: isConnected, still_open: stillOpen }: PortalState): Content {
  if (!isConnected)
    return html`<div class="message message-warning">The payee portal belongs to the cloud service, to which this installation is not connected.
      Links and invitations work once it is. Colleagues can submit requests here all the same.</div>`;
  if (stillOpen.length === 0) return '';
  return html`<div class="message message-warning">The portal hasn't been reached yet: the old access of ${stillOpen.join(', ')} still works there.
    What comes through it is left out.</div>`;
}

function profileSection(profiles: readonly ListedProfile[]): TemplateResult {
  // The arrow function around openPortalProfileModal matters: passed directly, it would get the
  // click event as its first argument, where the edit entry passes an id. The invite button can
  // pass its opener directly because that takes no arguments.
  return html`<section class="stack"><div class="toolbar"><h2>Portals</h2><span class="spacer"></span>
      <button type="button" class="btn btn-small writes" @click=${() => openPortalProfileModal()}>${icon('add')}New portal</button></div>
    ${
      profiles.length > 0
        ? html`<div class="table-wrap"><table class="table"><thead><tr><th>Name</th><th>Who may submit</th><th class="col-number amount roomy">People</th>
            <th class="col-number amount">Requests</th><th class="col-status roomy">Status</th>${menuHead}</tr></thead>
          <tbody>${profiles.map(profileRow)}</tbody></table></div>`
        : html`<p class="text-muted">A portal is a page where people outside the company submit requests: by a link or QR code, or after an invitation.</p>`
    }</section>`;
}

function profileRow(profile: ListedProfile): TemplateResult {
  const { id, name, share_url: url, is_active: isActive } = profile;
  const isLink = profile.access_mode === 'link';
  const copy = async () => {
    // The assertion holds because the entry that runs this is offered only where url isn't null.
    if (await copyText(url!)) showNotice('Link copied', 'success');
  };
  // Being switched off outweighs being outdated, so a portal that is both reads "Off". The next
  // line makes the same choices in the same order for the style; a new state has to go into both.
  const status = !isActive ? 'Off' : profile.is_outdated ? 'Waits for the portal' : 'Open';
  const look = !isActive ? 'status-void' : profile.is_outdated ? 'status-soon' : 'status-paid';
  // The three entries that use the share link depend on there being one and not on the right to
  // write. A new link can only be made for a portal in link mode, by somebody who may write.
  return html`<tr><td class="clip" title=${profile.description ?? name}>${name}</td>
    <td>${isLink ? 'Whoever has the link' : 'Invited people'}</td><td class="amount roomy">${profile.invited_user_count}</td>
    <td class="amount">${profile.request_count}</td><td class="roomy"><span class="status ${look}">${status}</span></td>
    ${menuCell(name, [
      url !== null && { text: 'Copy link', icon: 'copy', run: copy },
      url !== null && { text: 'Printable QR sheet', icon: 'print', run: () => downloadPortalProfileQR(id, 'pdf') },
      url !== null && { text: 'QR image', icon: 'download', run: () => downloadPortalProfileQR(id, 'png') },
      mayWrite() && isLink && { text: 'New link', icon: 'repeat', run: () => rotatePortalProfileToken(id) },
      mayWrite() && { text: 'Edit', icon: 'edit', run: () => openPortalProfileModal(id) },
      mayWrite() && { text: 'Delete', icon: 'delete', run: () => deletePortalProfile(id) },
    ])}</tr>`;
}

/**
 * The keys are the values waits_for can take in a listed user, which userRow looks up directly. A
 * further kind of waiting needs its text here.
 */
const waits = { portal: 'Waits for the portal', mail: 'E-mail not sent yet' };

function userSection(users: readonly ListedPortalUser[]): TemplateResult {
  return html`<section class="stack"><div class="toolbar"><h2>Invited people</h2><span class="spacer"></span>
      <button type="button" class="btn btn-small writes" @click=${openInvitePortalUserModal}>${icon('mail')}Invite</button></div>
    ${
      users.length > 0
        ? html`<div class="table-wrap"><table class="table"><thead><tr><th>Name</th><th class="roomy">Email</th><th class="col-date roomy">Last seen</th>
            <th class="col-number amount">Requests</th><th class="col-status">Status</th>${menuHead}</tr></thead>
          <tbody>${users.map(userRow)}</tbody></table></div>`
        : html`<p class="text-muted">Nobody has been invited yet.</p>`
    }</section>`;
}

function userRow({
  id,
  name,
  email,
  role,
  is_active: isActive,
  last_login,
  request_count,
  waits_for,
}: ListedPortalUser) {
  // Waiting outweighs the active flag: a user who is active but whose mail hasn't gone out reads
  // "E-mail not sent yet". The style below follows the same order.
  const status = waits_for ? waits[waits_for] : isActive ? 'Active' : 'Inactive';
  const look = waits_for ? 'status-soon' : isActive ? 'status-paid' : 'status-void';
  // The first ten characters of last_login are taken as its date, the length of YYYY-MM-DD, which
  // drops the time. Somebody who has never logged in gets a dash.
  return html`<tr><td class="clip" title="${name}, ${role}">${name}</td><td class="clip roomy" title=${email}>${email}</td>
    <td class="date roomy">${last_login ? formatDateDisplay(last_login.slice(0, 10)) : '–'}</td><td class="amount">${request_count}</td>
    <td><span class="status ${look}">${status}</span></td>
    ${menuCell(name, [
      mayWrite() && {
        text: isActive ? 'Deactivate' : 'Activate',
        icon: isActive ? 'lock' : 'undo',
        run: () => togglePortalUser(id),
      },
      mayWrite() && { text: 'Delete', icon: 'delete', run: () => deletePortalUser(id) },
    ])}</tr>`;
}

export async function togglePortalUser(id: number): Promise<void> {
  // The request names no target state; the server turns the flag and answers with the new one. The
  // notice uses that answer and not the drawn row, so it is right even if somebody else changed
  // the user meanwhile.
  const { is_active: isActive } = await request('PATCH', `${usersPath}/${id}/toggle`);
  showNotice(`Portal user ${isActive ? 'activated' : 'deactivated'}`, 'success');
  await loadTamrixPortal();
}

export async function deletePortalUser(id: number): Promise<void> {
  const question = 'Delete this portal user? Their submitted requests will be preserved.';
  // The area is drawn again only after a confirmed deletion. Unlike the portals, no text of its
  // own for the success notice is passed.
  if (await deleteRecord(`${usersPath}/${id}`, 'portal user', question)) await loadTamrixPortal();
}

/**
 * Joins the texts with an empty line between them inside one element, so a question and its
 * consequences read as separate paragraphs.
 */
const paragraphs = (...texts: string[]) => html`<span class="lines">${texts.join('\n\n')}</span>`;

export async function deletePortalProfile(id: number): Promise<void> {
  const question = paragraphs(
    'Delete this portal profile?',
    'Its share link and any printed QR codes will stop working immediately. Requests already submitted are kept.',
  );
  const done = 'Portal profile deleted.';
  // Reloading everything, not just the portals, also brings the people and the messages about open
  // access up to date.
  if (await deleteRecord(`${profilesPath}/${id}`, 'portal profile', question, { done })) await loadTamrixPortal();
}

export async function rotatePortalProfileToken(id: number): Promise<void> {
  // Gives a truthy answer only if the new link was made, so turning the question down leaves the
  // area untouched.
  const isNew = await askAndSend({
    title: 'New link',
    message: paragraphs(
      'Generate a new share link?',
      'The current link stops working right away, and every QR code you have already printed or emailed will be dead. Use this if the link got out.',
    ),
    confirmText: 'New link',
    danger: true,
    method: 'POST',
    path: `${profilesPath}/${id}/rotate-token`,
    done: 'New link generated. Reprint any QR codes.',
  });
  // The rows hold the old link in their copy action. Without this reload "Copy link" would go on
  // handing out the address that has just stopped working.
  if (isNew) await loadTamrixPortal();
}

/**
 * The format goes into the request, the file name and the choice of notice: 'pdf' asks for
 * format=pdf, saves tamrix-portal-qr.pdf and speaks of a printable sheet. Anything else is
 * announced as an image.
 */
export async function downloadPortalProfileQR(id: number, format: string): Promise<void> {
  try {
    const file = await requestFile('GET', `${profilesPath}/${id}/qr?format=${format}`);
    // The answer is wrapped in a File to give it a name, and its type is carried over so that it
    // still matches the content.
    saveFile(new File([file], `tamrix-portal-qr.${format}`, { type: file.type }));
    showNotice(format === 'pdf' ? 'Printable QR sheet downloaded.' : 'QR image downloaded.', 'success');
  } catch (error) {
    showFailure(error, '', 'Could not generate QR code');
  }
}

// Inviting somebody to the payee portal.
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedProfile } from '../../common/portal.ts';
import { portalChanged } from '../changes.ts';
import { pushPortalInviteToCloud } from './portal-sync.ts';

const modalId = 'tamrixPortalUserModal';

mountModal({
  id: modalId,
  title: 'Invite to the payee portal',
  size: 'small',
  body: html`<label class="field"><span>Name</span><input class="form-input" id="portalUserName" maxlength="200"></label>
    <label class="field"><span>Email</span><input class="form-input" id="portalUserEmail" type="email"></label>
    <label class="field"><span>Portal</span><select class="form-select" id="portalUserProfile"></select></label>`,
  saveText: 'Invite',
  // The fields are cleared first because they keep their text between openings. The list of
  // portals is read each time, so one that was added or switched off meanwhile is shown correctly.
  async onOpen() {
    field('portalUserName').value = '';
    field('portalUserEmail').value = '';
    await populateInviteProfileOptions();
  },
  save,
});

export const openInvitePortalUserModal = (): Promise<boolean> => openModal(modalId);
export const closePortalUserModal = (): Promise<boolean> => closeModal(modalId);
export const submitPortalUserInvite = (): Promise<boolean> => saveModal(modalId);

/** Nobody is invited to a shared link. */
export async function populateInviteProfileOptions(): Promise<void> {
  // A failed reading counts as no portals. The select then still holds its default entry, so an
  // invitation remains possible.
  const { profiles } = await request<{ profiles: ListedProfile[] }>('GET', '/api/tamrix/portal-profiles').catch(
    (error) => {
      console.warn('The portals could not be read:', error);
      return { profiles: [] };
    },
  );
  // A portal is offered only if it needs a login and is switched on.
  const offered = profiles.filter((profile) => profile.access_mode === 'login' && profile.is_active);
  draw(field('portalUserProfile'), [
    html`<option value="">Default (no special rules)</option>`,
    ...offered.map(({ id, name }) => html`<option value=${id}>${name}</option>`),
  ]);
}

async function save(): Promise<boolean> {
  const [name, email] = [field('portalUserName'), field('portalUserEmail')];
  // Finds the first of the two fields that is empty or holds only spaces, so the complaint lands
  // on that field. If both are empty it is the name.
  const missing = [name, email].find((each) => !each.value.trim());
  if (missing) return complainAbout(missing, 'Name and email are required');
  // The default entry has an empty value, which becomes 0. Spreading 0 into the body below adds
  // nothing, so portal_profile_id is left out; with 7 chosen the body carries portal_profile_id:
  // 7.
  const profileId = Number(field('portalUserProfile').value);
  const { portal_user: invited } = await request('POST', '/api/tamrix/portal-users', {
    name: name.value.trim(),
    email: email.value.trim(),
    role: 'submitter',
    ...(profileId && { portal_profile_id: profileId }),
  });
  showNotice('Portal user invited', 'success');
  // The push to the cloud isn't awaited, so a slow connection doesn't hold up the form. Listeners
  // are told twice: at once by the next line, so the new person appears, and again when the push
  // has finished, as the state may have changed.
  void pushPortalInviteToCloud(invited.id).then(portalChanged);
  await portalChanged();
  return true;
}

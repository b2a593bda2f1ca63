// What the firm's people are offered of the portal on the main page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';
import { state } from '../../frame/browser/state.ts';
import { countUnread } from './management/unread-count.ts';

/**
 * Functions around import(), so that the code of a part is fetched when it is first needed and not
 * with the main page. Later calls get the module that is already loaded. The unread count is the
 * exception: it is imported at the top, so it is at hand before the view is opened.
 */
const management = () => import('./management/management.ts');
const invitations = () => import('./management/invitations.ts');
const documents = () => import('./management/documents.ts');
const messages = () => import('./management/messages.ts');

/**
 * The names given to offer are plain strings, so renaming a function in its module means changing
 * it here too.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'firmPortal',
      contentId: 'firmPortalContent',
      title: 'Client Portal',
      icon: 'chat',
      group: 'Accounting',
      // A function and not a value, so the role is read when the question is asked. Contractors
      // aren't offered the view.
      isOffered: () => isAtHome() && state.role !== 'contractor',
      count: countUnread,
      load: management,
    },
  ],
  modals: [
    { id: 'firmInvitationModal', load: () => import('./management/invitation-form.ts') },
    { id: 'firmDocumentModal', load: () => import('./management/document-form.ts') },
  ],
  published: [
    offer(management, 'switchFirmPortalTab'),
    offer(() => import('./management/settings.ts'), 'saveFirmPortalSettings'),
    offer(() => import('./management/invitation-form.ts'), 'openFirmInvitationModal'),
    offer(() => import('./management/document-form.ts'), 'openFirmDocumentModal'),
    offer(invitations, 'copyFirmInviteLink', 'revokeFirmInvitation'),
    offer(() => import('./management/users.ts'), 'revokeFirmPortalUser'),
    offer(documents, 'deleteFirmPortalDocument'),
    offer(messages, 'refreshFirmPortalMessages', 'sendFirmPortalMessage'),
  ],
};

// Where the firm runs the portal of the open company.
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { mountTabbedView } from '../../../frame/browser/tabbed-view.ts';
import threadStyles from '../thread.css' with { type: 'text' };
import { onPortalChanged } from './changes.ts';
import { openFirmDocumentModal } from './document-form.ts';
import { openFirmInvitationModal } from './invitation-form.ts';
import { managesPortal } from './managers.ts';

// The styles come in as text and are added once, when this module loads. The conversation in the
// Messages tab needs them.
addStyles(threadStyles);

/**
 * Each tab's module is imported only when its load runs. The two forms are imported at once,
 * because their buttons belong to the head of the view and not to one tab.
 */
export const switchFirmPortalTab = mountTabbedView('firmPortal', {
  prefix: 'firm',
  purpose: "Your client's people read reports there, exchange files and messages with you, and pay invoices",
  actions: html`<button type="button" class="btn writes" id="firmUploadButton" @click=${openFirmDocumentModal}>${icon('upload')}Share a document</button>
    <button type="button" class="btn writes" id="firmInviteButton" @click=${openFirmInvitationModal}>${icon('add')}Invite a client</button>`,
  tabs: [
    { key: 'settings', title: 'Settings', load: () => import('./settings.ts') },
    { key: 'invitations', title: 'Invitations', load: () => import('./invitations.ts') },
    { key: 'users', title: 'Users', load: () => import('./users.ts') },
    { key: 'documents', title: 'Documents', load: () => import('./documents.ts') },
    { key: 'messages', title: 'Messages', load: () => import('./messages.ts') },
    { key: 'activity', title: 'Activity', load: () => import('./activity.ts') },
  ],
  follows: [onPortalChanged],
  // Who may not manage the portal sees neither the invite button nor the Invitations tab; sharing
  // a document stays open to them. The role is asked again at each call, so a changed one takes
  // effect.
  onTab(key) {
    const button = (id: string) => document.getElementById(id)!;
    for (const id of ['firmInviteButton', 'firmTab_invitations'])
      button(id).classList.toggle('hidden', !managesPortal());
    // At most one button is highlighted, the one that fits the open tab. On Settings, Messages and
    // Activity neither is.
    button('firmInviteButton').classList.toggle('btn-primary', ['invitations', 'users'].includes(key));
    button('firmUploadButton').classList.toggle('btn-primary', key === 'documents');
  },
});

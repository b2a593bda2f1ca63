// The company's people who have an account of the portal.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { PortalUser } from '../../common/firm-portal.ts';
import { portalChanged } from './changes.ts';
import { managesPortal } from './managers.ts';

/**
 * A missing name shows as an empty cell, but a missing last sign-in is put into words, because it
 * says that the person hasn't come back since registering.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<PortalUser, unknown>(pane, {
    records: 'users',
    columns: [
      { title: 'Email', show: ({ email }) => email },
      { title: 'Name', className: 'roomy', show: ({ client_name: name }) => name ?? '' },
      { title: 'Registered', className: 'spare', show: ({ created_at: created }) => formatMoment(created) },
      { title: 'Last sign-in', show: ({ last_login: last }) => (last ? formatMoment(last) : 'Not since registering') },
      {
        title: 'Status',
        className: 'col-status',
        // Colour and word come from the same flag, so they can't disagree.
        show: ({ is_active: isActive }) =>
          html`<span class="status ${isActive ? 'status-paid' : 'status-void'}">${isActive ? 'Active' : 'Inactive'}</span>`,
      },
    ],
    nameOf: ({ email }) => email,
    // Returns all that the server lists for the open company; there are no pages and no figures.
    async read() {
      const { users } = await request('GET', `/api/firm-portal/users/${state.companyId}`);
      return { rows: users };
    },
    rowActions: [
      {
        text: 'Revoke access',
        icon: 'delete',
        isOffered: managesPortal,
        // managesPortal stands in for isOffered as it is. It ignores the row and looks at the role
        // only, so the action is offered for all rows or for none.
        run: ({ id, email }) => revokeFirmPortalUser(id, email),
      },
    ],
    empty: {
      icon: 'people',
      title: 'Nobody has registered yet',
      text: 'Who was invited appears here with the first sign-in.',
    },
  });

/**
 * The id picks the account; the email serves only the question and the closing notice, so the
 * person sees whose access is meant. The account is removed and not just switched off, as the
 * question says.
 */
export async function revokeFirmPortalUser(userId: number, email: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Revoke access',
    message: `Revoke portal access for ${email}? This will log them out and remove their account.`,
    confirmText: 'Revoke',
    danger: true,
    method: 'DELETE',
    path: `/api/firm-portal/users/${userId}`,
    done: `Portal access revoked for ${email}`,
  });
  // After a no the account is still there, so nothing is announced and the list needn't be read
  // again.
  if (isDone) await portalChanged();
}

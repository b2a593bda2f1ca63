// The third step: the customer lets the team into the books, for a while.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { tellRefusal, wgFormatDate, wgNav } from './parts.ts';
import { jobChanged, wgState } from './state.ts';
import { wgGoStep } from './steps.ts';

/**
 * Giving access posts to this path itself, extending and revoking to paths below it.
 */
const path = '/api/white-glove/grant';

/**
 * Steps are counted from 0: this third one is 2, so it leads back to 1 and on to 3.
 */
export const accessStep = (): Content => html`${wgRenderAccessPanel()}
  ${wgNav({ back: 1, next: 'Next: hand over', run: () => wgGoStep(3) })}`;

/**
 * Knows three states: access is active, the work is delivered and access has ended, or access can
 * still be given. Only the second has no buttons.
 */
export function wgRenderAccessPanel(): Content {
  const { access, accessDays, job } = wgState;
  // Delivery alone doesn't end it. While access is still active after delivery, the panel goes on
  // showing it with the buttons to extend and revoke.
  const isOver = job?.status === 'delivered' && !access.active;
  // Access that is given anew while we work runs its whole time.
  const length = job?.started_at ? 'It lasts 30 days at most' : `Once we begin it lasts ${accessDays} days`;
  // Active access is tested first, so its end date is shown whatever the state of the job.
  const text = access.active
    ? `${access.grantedTo} may work in these books until ${wgFormatDate(access.expiresAt)}.${access.connected ? ' They are connected.' : ''}`
    : isOver
      ? 'Nobody of our team can get into these books any more.'
      : `Our team works in your books directly. You give access to this company only. ${length}, and you can end it at any time.`;
  return html`<section class="card stack"><h3>Access to your books</h3>
    <p>${access.active ? html`<span class="status status-paid">Granted</span> ` : nothing}${text}</p>
    ${isOver ? nothing : accessButtons(access.active)}</section>`;
}

function accessButtons(isActive: boolean): Content {
  // A role that isn't known counts as administrator here. The primary administrator gets the
  // buttons with any role, while a contractor, for instance, sees only the sentence.
  if ((state.role ?? 'admin') !== 'admin' && !state.user?.isPrimaryAdmin)
    return html`<p class="text-muted">An administrator of this company decides about it.</p>`;
  return html`<div class="toolbar">${
    isActive
      ? html`<button type="button" class="btn" @click=${wgExtendAccess}>Extend access</button>
        <button type="button" class="btn btn-quiet text-danger" @click=${wgRevokeAccess}>Revoke access</button>`
      : html`<button type="button" class="btn" @click=${wgGrantAccess}>Give access</button>`
  }</div>`;
}

/**
 * A refusal is told and ends the function, so neither the notice of success nor `jobChanged`
 * follows. Extending and revoking keep to the same order.
 */
export async function wgGrantAccess(): Promise<void> {
  try {
    await request('POST', path, { reason: 'QuickBooks white-glove import' });
  } catch (error) {
    tellRefusal(error, 'Could not grant access');
    return;
  }
  showNotice('Access granted', 'success');
  await jobChanged();
}

export async function wgExtendAccess(): Promise<void> {
  try {
    // The new end comes from the server's answer and isn't worked out here.
    const { expiresAt } = await request('POST', `${path}/extend`);
    showNotice(`Access now expires ${wgFormatDate(expiresAt)}`, 'success');
  } catch (error) {
    tellRefusal(error, 'Could not extend access');
    return;
  }
  await jobChanged();
}

export async function wgRevokeAccess(): Promise<void> {
  try {
    await request('POST', `${path}/revoke`);
  } catch (error) {
    tellRefusal(error, 'Could not revoke access');
    return;
  }
  showNotice('Access revoked', 'success');
  // Runs only after the server has accepted the change, as in the other two functions.
  await jobChanged();
}

// The company's sign-up forms, and what can be done with each.
import { copyText } from '../../../frame/browser/clipboard.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request, requestFile } from '../../../frame/browser/request.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { RegistrationPortal } from '../../common/registration.ts';
import { regOpenBuilder } from './builder.ts';
import { registrationsChanged } from './changes.ts';
import { regPortalsCache } from './portal-cache.ts';

/**
 * Describes the list as data: columns, how to read the rows, and the actions of each row. Opening
 * a row leads to the builder. The actions that change a portal go through the functions below,
 * which take only its id.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<RegistrationPortal, unknown>(pane, {
    records: 'portals',
    ids: { body: 'regPortalsList' },
    columns: [
      { title: 'Portal', show: (portal) => portal.name },
      { title: 'Link', className: 'spare', show: (portal) => portal.share_url ?? '' },
      { title: 'Closes', className: 'col-date roomy', show: (portal) => portal.closes_at ?? '' },
      {
        title: 'To review',
        className: 'col-quantity',
        leads: true,
        // A count of 0 becomes an empty cell, so that only portals with something waiting stand
        // out.
        show: (portal) => html`${portal.pending_count || ''}`,
      },
      { title: 'Registered', className: 'col-quantity roomy', show: (portal) => html`${portal.total_count || ''}` },
      { title: 'Status', className: 'col-status', show: statusOf },
    ],
    nameOf: (portal) => portal.name,
    open: (portal) => regOpenBuilder(portal.id),
    async read() {
      const { portals } = await request<{ portals: RegistrationPortal[] }>('GET', '/api/registration-portals');
      // Replaces the contents and keeps the array, since the builder and regTogglePortal hold a
      // reference to this same one. With three old portals and two new, all three are removed and
      // the two inserted.
      regPortalsCache.splice(0, Number.POSITIVE_INFINITY, ...portals);
      return { rows: portals };
    },
    rowActions: [
      {
        text: 'Copy link',
        icon: 'copy',
        reads: true,
        // This condition is what allows the "!" in run: without a link the action is not offered.
        isOffered: (portal) => portal.share_url !== null,
        run: async (portal) => {
          if (await copyText(portal.share_url!)) showNotice('Link copied', 'success');
        },
      },
      { text: 'Edit', icon: 'edit', run: (portal) => regOpenBuilder(portal.id) },
      { text: 'QR code as a picture', icon: 'download', reads: true, run: (portal) => regDownloadQR(portal.id, 'png') },
      { text: 'Poster to print', icon: 'download', reads: true, run: (portal) => regDownloadQR(portal.id, 'pdf') },
      {
        text: 'Start live mode',
        icon: 'clock',
        // Starting needs an open portal that is not live already, while ending needs only a live
        // one. A portal that was closed during live mode can therefore still end it.
        isOffered: (portal) => portal.is_open && !portal.live_until,
        run: (portal) => regSetLive(portal.id, true),
      },
      {
        text: 'End live mode',
        icon: 'clock',
        isOffered: (portal) => portal.live_until !== null,
        run: (portal) => regSetLive(portal.id, false),
      },
      {
        text: 'Close',
        icon: 'lock',
        isOffered: (portal) => portal.is_open,
        run: (portal) => regTogglePortal(portal.id, false),
      },
      {
        text: 'Reopen',
        icon: 'undo',
        // The exact opposite of the condition for Close, so one of the two is offered at any time.
        isOffered: (portal) => !portal.is_open,
        run: (portal) => regTogglePortal(portal.id, true),
      },
      { text: 'New link', icon: 'link', run: (portal) => regRotate(portal.id) },
      { text: 'Delete', icon: 'delete', run: (portal) => regDeletePortal(portal.id) },
    ],
    empty: {
      icon: 'people',
      title: 'No registration portals yet',
      text: 'A registration portal is a sign-up form people open from a link or QR code, with no account needed. You choose the fields. Each registration lands here for review and becomes a customer with one click.',
    },
    create: { text: 'Create your first portal', icon: 'add', run: () => regOpenBuilder() },
  });

/**
 * The same function as registrationsChanged: calling it announces a change to whoever listens and
 * does not read the list itself.
 */
export const regLoadPortalList = registrationsChanged;

/**
 * The first condition that holds wins. A closed portal whose last changes are not online yet shows
 * "Not online yet" and not "Closed", and "Live" appears only for an open, published one.
 */
function statusOf({ is_open, live_until, needs_publish }: RegistrationPortal): TemplateResult {
  if (needs_publish)
    return html`<span class="status status-soon" title="The online form does not have the last changes yet">Not online yet</span>`;
  if (!is_open) return html`<span class="status status-void">Closed</span>`;
  if (!live_until) return html`<span class="status status-paid">Open</span>`;
  // In the browser's own time zone, for example "3:05 PM".
  const until = new Date(live_until).toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' });
  return html`<span class="status status-paid" title="Live until ${until}: new registrations arrive every minute">Live</span>`;
}

/**
 * Fetches the code as a picture or as a poster in PDF, depending on the format, and hands the file
 * to the browser's download.
 */
export async function regDownloadQR(id: number, format: 'png' | 'pdf'): Promise<void> {
  saveFile(await requestFile('GET', `/api/registration-portals/${id}/qr?format=${format}`));
}

export async function regSetLive(id: number, on: boolean): Promise<void> {
  // The hours are sent when switching off as well. The notice below names the same 3 hours in its
  // text, so both must be changed together.
  await request('POST', `/api/registration-portals/${id}/live`, { on, hours: 3 });
  showNotice(on ? 'Live mode on: checking every minute for the next 3 hours.' : 'Live mode off.', 'success');
  await registrationsChanged();
}

/**
 * Closes or reopens a portal with the data of the last listing. An id that is not in the cache
 * does nothing.
 */
export async function regTogglePortal(id: number, makeActive: boolean): Promise<void> {
  const portal = regPortalsCache.find((each) => each.id === id);
  if (!portal) return;
  // Reopening alone would not help once the closing date has passed, so the builder opens for a
  // new one and no request is sent here. A portal without a closing date goes straight on, and
  // closing is never held up by the date.
  if (makeActive && portal.closes_at && Date.parse(portal.closes_at) <= Date.now()) {
    showNotice('Its closing date has passed. Edit the portal and set a new closing date to reopen it.', 'error');
    await regOpenBuilder(id);
    return;
  }
  try {
    // The portal goes back whole, as it was last listed, with only is_active replaced.
    await request('PUT', `/api/registration-portals/${id}`, { ...portal, is_active: makeActive });
    showNotice(makeActive ? 'Portal reopened.' : 'Portal closed. The form now says registration is closed.', 'success');
  } finally {
    // Announced after a failure too, so that a list which no longer matches the server can be
    // renewed. The error still reaches the caller.
    await registrationsChanged();
  }
}

/**
 * Asks first, because the old link and the printed codes cannot be used afterwards. The change is
 * then announced, since the cached share_url is the old one.
 */
export async function regRotate(id: number): Promise<void> {
  const agrees = await confirmDialog({
    title: 'New link',
    message:
      'Create a new link for this portal?\n\nThe current link stops working right away, and any QR codes you have printed or shared will stop working too.',
    confirmText: 'Create new link',
    danger: true,
  });
  // Anything but agreement ends here, before a request is sent.
  if (!agrees) return;
  await request('POST', `/api/registration-portals/${id}/rotate-token`);
  showNotice('New link created. Reprint any QR codes.', 'success');
  await registrationsChanged();
}

/**
 * Removes the form after a confirmation. If the request fails, neither the notice nor the
 * announcement follows, and the error goes to the caller.
 */
export async function regDeletePortal(id: number): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Delete portal',
    message:
      'Delete this registration portal?\n\nIts link and QR codes stop working immediately. Registrations already received are kept.',
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return;
  await request('DELETE', `/api/registration-portals/${id}`);
  showNotice('Portal deleted.', 'success');
  await registrationsChanged();
}

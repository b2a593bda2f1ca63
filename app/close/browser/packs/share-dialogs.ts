// Links to a pack for people without an account: made, handed on, extended and taken back.

import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { copyText } from '../../../frame/browser/clipboard.ts';
import { type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay, formatMoment, localDateStr } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { markup } from '../../../frame/common/markup.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Pack } from '../../common/packs.ts';
import { type Expiry, isPin, type Share, type ShareViews } from '../../common/shares.ts';
import { nameDialog } from './dialog-parts.ts';

/**
 * The little that these dialogs need of a pack. A new link goes from the share dialog to the link
 * dialog; the list of links opens the dialogs for QR code, views, expiry and PIN, and the shares
 * that the server answers with come back to it through `takeShare`.
 */
type NamedPack = Pick<Pack, 'id' | 'name'>;

const inside = (modal: HTMLElement) => modal.querySelector<HTMLElement>('.modal-body')!;

const EXPIRY_OPTS: [Expiry, string][] = [
  ['7d', 'In 7 days'],
  ['30d', 'In 30 days'],
  ['90d', 'In 90 days'],
  ['none', 'Never'],
];

/**
 * Thirty days are preselected at each drawing, also when a link is extended, whatever its present
 * expiry.
 */
const expiryChoice = (label: string) =>
  html`<label class="field"><span>${label}</span><select class="form-select" name="expiry">${EXPIRY_OPTS.map(
    ([value, text]) => html`<option value=${value} ?selected=${value === '30d'}>${text}</option>`,
  )}</select></label>`;

/**
 * `inputmode` only suggests a keypad and keeps no letters out, so each dialog checks the digits
 * with `isPin` when it saves.
 */
const pinField = (label: string) =>
  html`<label class="field"><span>${label}</span><span class="pack-field"><input type="password" class="form-input" name="pin" inputmode="numeric"
      maxlength="8" autocomplete="new-password" placeholder="4 to 8 digits" data-secret>
    <button type="button" class="btn" aria-pressed="false" @click=${showPin}>Show</button></span></label>`;

/**
 * Finds the field through the button's parent, which lets the share and the PIN dialog use the
 * same handler.
 */
function showPin({ currentTarget }: Event): void {
  const button = currentTarget as HTMLButtonElement;
  const field = button.parentElement!.querySelector('input')!;
  // The state after this click, not before it: a field of type 'password' gives true, turns into
  // 'text', and its button then reads 'Hide' and counts as pressed.
  const isShown = field.type === 'password';
  field.type = isShown ? 'text' : 'password';
  button.textContent = isShown ? 'Hide' : 'Show';
  button.ariaPressed = String(isShown);
}

/**
 * What the open share dialog is about. Opening sets it, because `save` is not handed the pack or
 * the revision.
 */
let shared: { pack: NamedPack; revisionId: number };
const shareModal = mountModal({
  id: 'packShareModal',
  title: 'Share a link',
  body: '',
  saveText: 'Create link',
  onOpen(pack: NamedPack, revisionId: number) {
    shared = { pack, revisionId };
    nameDialog(shareModal, `Share ${pack.name}`, 'A copy of the pages leaves this computer, and none of your books.');
    draw(
      inside(shareModal),
      html`<label class="field"><span>Who is it for?</span><input class="form-input" name="label" maxlength="120" placeholder="Savings bank"></label>
        <div class="form-grid">${pinField('PIN (optional)')}${expiryChoice('Expires')}</div>
        <label class="checkbox"><input type="checkbox" name="follow_latest" checked @change=${followScope}>Show newer revisions, too</label>
        <label class="field"><span>Which ones</span><select class="form-select" name="scope">
          <option value="edition">Revisions of this period</option><option value="pack">The newest period of the pack</option></select></label>
        <div data-refused></div>`,
    );
  },
  // Creates the link and passes it on to the link dialog. A refusal for want of a review is
  // answered inside this dialog; other errors go on to the caller.
  async save(requestKey) {
    const form = shareModal.querySelector('form')!;
    const { label, pin, expiry, follow_latest, scope } = readForm(form);
    // The PIN is optional here: an empty one skips the check and is sent as null.
    if (pin && !isPin(pin)) return complainAbout(form.querySelector('[name="pin"]')!, 'The PIN must be 4 to 8 digits.');
    // The scope counts only while newer revisions are followed. Without that 'edition' is sent,
    // even if 'pack' had been chosen before the box was cleared.
    const body = { label, pin: pin || null, expiry, follow_latest, scope: follow_latest ? scope : 'edition' };
    // Taken before the request, so the link dialog gets the pack that the link was made for, even
    // if `shared` is set again during the wait.
    const { pack, revisionId } = shared;
    try {
      const path = `/api/boardroom/revisions/${revisionId}/share`;
      const { share } = await request<{ share: Share }>('POST', path, { ...body, request_key: requestKey });
      // Put off to a later task, so the link dialog opens only after this function has returned.
      // The last argument marks the link as new.
      setTimeout(() => openModal('packLinkModal', pack, share, true));
    } catch (error) {
      // Only this one refusal can be settled by the user at once. The others are thrown again,
      // network failures included.
      if (!(error instanceof RequestError) || error.body?.code !== 'review_required') throw error;
      offerReview(error.message, error.body.revision_id);
      // No link was made, and false tells the caller so; a successful save returns nothing.
      return false;
    }
  },
});

/**
 * Greys out the choice of scope while the link stays with one revision. The dialog is drawn with
 * the box checked and the choice enabled, so the two agree before the first change.
 */
function followScope({ target }: Event): void {
  shareModal.querySelector<HTMLSelectElement>('[name="scope"]')!.disabled = !(target as HTMLInputElement).checked;
}

/**
 * Shows the server's sentence with a way to the review. The revision to review is the one named in
 * the error. The review opens only if this dialog did close.
 */
function offerReview(sentence: string, revisionId: number): void {
  const review = async () => (await closeModal('packShareModal')) && openModal('packReviewModal', revisionId);
  draw(
    shareModal.querySelector('[data-refused]')!,
    html`<p class="message message-warning" role="alert">${sentence} <button type="button" class="btn-link" @click=${review}>Review insights</button></p>`,
  );
}

const expiryText = ({ expires_at }: Share) =>
  expires_at ? formatDateDisplay(localDateStr(new Date(expires_at))) : 'Never';

/**
 * Says in words what a viewer will get. A link that doesn't follow is tied to the revision it was
 * made from: number 2 of March 2026 gives 'Revision 2 of March 2026, always'. A following one with
 * scope 'edition' gives 'The latest revision of March 2026'; with scope 'pack' no period is named,
 * since it moves on.
 */
function showsText({ follow_latest, scope, edition_period_label, created_revision_no }: Share): string {
  if (!follow_latest)
    return `Revision ${created_revision_no ?? '?'} of ${edition_period_label ?? 'its period'}, always`;
  return scope === 'pack'
    ? 'The latest revision of the newest period'
    : `The latest revision of ${edition_period_label ?? 'its period'}`;
}

const accessBanner = ({ has_pin }: Share): TemplateResult =>
  has_pin
    ? html`<p class="message">${icon('lock')} <strong>PIN required.</strong> Viewers must enter the PIN. Send it separately from the link, for example by text message.</p>`
    : html`<p class="message message-warning">${icon('warning')} <strong>Anyone with the link can open it.</strong> Add a PIN from Shared links if it may be forwarded.</p>`;

/** As an image: whatever its markup holds, nothing of it runs. */
const qrAddress = ({ qr_svg }: Share) => (qr_svg ? `data:image/svg+xml,${encodeURIComponent(qr_svg)}` : null);

/** A link to hand on: copied, scanned, or printed. */
const linkModal = mountModal({
  id: 'packLinkModal',
  title: 'Link',
  body: '',
  footer: html`<button type="button" class="btn" data-close>Done</button>`,
  // Serves two callers: the share dialog, with `isNew` set, and the QR button in the list, without
  // it. Title and footer depend on that.
  onOpen(pack: NamedPack, share: Share, isNew = false) {
    const label = share.label || 'Shared link';
    nameDialog(linkModal, isNew ? 'Your link is ready' : `QR code: ${label}`);
    // Null if the share has no QR code. A sentence then takes the place of the image, and the
    // print button is left out.
    const picture = qrAddress(share);
    // Copying can fail, and the notice then sends the user to the field, which is read-only but
    // can still be selected.
    const copy = async () => {
      if (await copyText(share.url)) showNotice('Link copied', 'success');
      else showNotice('Copy did not work here. Select the link and copy it by hand.', 'warning');
    };
    draw(
      inside(linkModal),
      html`<label class="field"><span>Link: ${label}</span><span class="pack-field"><input class="form-input" readonly data-secret value=${share.url}>
          <button type="button" class="btn btn-primary" autofocus @click=${copy}>Copy</button></span></label>
        ${accessBanner(share)}
        <dl class="facts"><div><dt>Expiry</dt><dd>${expiryText(share)}</dd></div><div><dt>Shows</dt><dd>${showsText(share)}</dd></div></dl>
        ${
          picture
            ? html`<figure class="pack-qr"><img src=${picture} alt="QR code for the link"><figcaption class="text-muted">Scan with a phone camera</figcaption></figure>`
            : html`<p class="text-muted">A QR code could not be made on this installation. Share the link instead.</p>`
        }
        <p class="text-muted">Revoke or extend it at any time from Shared links. Views are counted; no viewer identity is collected.</p>`,
    );
    // Goes on to the list only if this dialog was closed.
    const showLinks = async () => (await closeModal('packLinkModal')) && openModal('packLinksModal', pack);
    // Drawn at every opening, because the buttons hold on to the pack, share and picture of this
    // one. 'Shared links' is offered for a new link only; otherwise the user has come from that
    // list.
    draw(
      linkModal.querySelector('.modal-footer')!,
      html`${isNew ? html`<button type="button" class="btn btn-quiet" @click=${showLinks}>Shared links</button><span class="spacer"></span>` : nothing}
        ${picture ? html`<button type="button" class="btn" @click=${() => printQr(pack, share, picture)}>Print QR</button>` : nothing}
        <button type="button" class="btn" data-close>Done</button>`,
    );
  },
});

/**
 * Prints a page of its own with the code and the address in plain text, for those who can't scan.
 * It says that a PIN is required but not which. The window is opened first, still within the
 * click.
 */
async function printQr({ name }: NamedPack, { label, url, has_pin }: Share, picture: string): Promise<void> {
  const paper = openPaper();
  if (!paper) return;
  const page = markup`<!DOCTYPE html><html lang="en"><head><meta charset="utf-8"><title>QR code: ${name}</title>
    <style>@page{size:Letter;margin:.8in}body{font:14pt/1.4 Helvetica,Arial,sans-serif;text-align:center}
    img{width:3.4in;margin:.4in 0}code{font-size:9pt;overflow-wrap:anywhere}</style></head>
    <body><h1>${name}</h1><p>${label}</p><img src="${picture}" alt="">
    <p>Scan with a phone camera to open the board pack.${has_pin && ' A PIN is required.'}</p><code>${url}</code></body></html>`;
  await printPage(paper, page.text);
}

const statuses: Record<Share['status'], [text: string, className: string]> = {
  active: ['Active', 'status-paid'],
  revoked: ['Revoked', 'status-void'],
  expired: ['Expired', 'status-void'],
  locked: ['Locked', 'status-refused'],
};

/**
 * What is pending matters only for an active link: a revoked one reads 'Revoked' even with an
 * update outstanding. An active one reads 'Waiting for review' if that is the reason, and 'Update
 * pending' for any other.
 */
function statusChip({ status, pending }: Share): TemplateResult {
  const [text, className] =
    status !== 'active' || !pending
      ? statuses[status]
      : [pending.reason === 'review' ? 'Waiting for review' : 'Update pending', 'status-pending'];
  return html`<span class="status ${className}">${text}</span>`;
}

/**
 * The pack and links on display. It is set once the list has arrived, and `takeShare` puts changed
 * links into it, so the rows can be redrawn without asking the server again.
 */
let listed: { pack: NamedPack; shares: Share[] };
const linksModal = mountModal({
  id: 'packLinksModal',
  title: 'Shared links',
  size: 'large',
  body: '',
  async onOpen(pack: NamedPack) {
    nameDialog(linksModal, `Shared links of ${pack.name}`);
    draw(inside(linksModal), html`<p class="text-muted" role="status">Asking how often they were opened…</p>`);
    const { shares } = await request<{ shares: Share[] }>('GET', `/api/boardroom/packs/${pack.id}/shares`);
    listed = { pack, shares };
    drawLinks();
  },
});

function drawLinks(): void {
  const { shares } = listed;
  draw(
    inside(linksModal),
    shares.length === 0
      ? html`<p>Nobody was sent a link yet. Display a revision and press Share.</p>`
      : html`<ul class="pack-links">${shares.map(shareRow)}</ul>`,
  );
}

/**
 * Puts a share from an answer in place of the one with the same id and keeps the order. An id that
 * is not in the list changes nothing. Needs `listed`, so the list must have been loaded before.
 */
function takeShare(share: Share): void {
  listed.shares = listed.shares.map((each) => (each.id === share.id ? share : each));
  drawLinks();
}

/**
 * One link with the actions its status permits. The spoken label of each button includes the
 * link's name, since the same words occur in every row.
 */
function shareRow(share: Share): TemplateResult {
  const { id, status, url, view_count, last_error, has_pin } = share;
  const label = share.label || 'Shared link';
  // Expired and locked links count as open here: they can still be extended, given another PIN or
  // revoked. Only revoking ends that.
  const isOpen = status !== 'revoked';
  const button = (text: string, run: () => unknown, look = '') =>
    html`<button type="button" class="btn btn-quiet ${look}" aria-label="${text}: ${label}" @click=${run}>${text}</button>`;
  return html`<li><p><strong>${label}</strong> ${statusChip(share)}</p>
    <p class="text-muted">${showsText(share)} · expires ${expiryText(share).toLowerCase()} · ${countOf(view_count, 'view')}${has_pin ? ' · PIN' : ''}</p>
    <p class="pack-url" data-secret>${url}</p>
    ${last_error ? html`<p class="text-danger">${last_error}</p>` : nothing}
    <p class="buttons">
      ${share.qr_svg ? button('QR code', () => openModal('packLinkModal', listed.pack, share)) : nothing}
      ${button('Views', () => openModal('packViewsModal', share))}
      ${isOpen ? button('Extend', () => openModal('packExpiryModal', share), 'writes') : nothing}
      ${isOpen ? button(has_pin ? 'Change PIN' : 'Add a PIN', () => openModal('packPinModal', share), 'writes') : nothing}
      ${status === 'locked' ? button('Unlock', () => change(id, { unlock: true }, 'Link unlocked'), 'writes') : nothing}
      ${isOpen ? button('Revoke', () => revoke(share), 'writes text-danger') : nothing}</p></li>`;
}

/**
 * Sends just the fields to be changed and shows the share as the server returns it. If the request
 * fails, neither the notice nor the new row appears. Unlocking, expiry and PIN all go through
 * here.
 */
async function change(id: number, body: object, done: string): Promise<void> {
  const { share } = await request<{ share: Share }>('PATCH', `/api/boardroom/shares/${id}`, body);
  showNotice(done, 'success');
  takeShare(share);
}

/**
 * The callback has to return the text of the notice, so the share leaves it through the outer
 * variable. If the question is declined, that stays undefined and the list is left alone.
 */
async function revoke({ id, label }: Share): Promise<void> {
  let revoked: Share | undefined;
  const isDone = await askAndSend({
    title: 'Revoke link',
    message: `Revoke “${label || 'Shared link'}”? Whoever has it can't open the pack any more.`,
    ...{ confirmText: 'Revoke', danger: true, method: 'DELETE', path: `/api/boardroom/shares/${id}` },
    done: (answer: { share: Share; message: string | null }) => {
      revoked = answer.share;
      return answer.message ?? 'Link revoked';
    },
  });
  if (isDone && revoked) takeShare(revoked);
}

/**
 * The link being changed, for both the expiry and the PIN dialog. Each sets it on opening, so it
 * belongs to the one opened last.
 */
let changed: Share;
const expiryModal = mountModal({
  id: 'packExpiryModal',
  title: 'Extend the link',
  size: 'small',
  body: '',
  onOpen(share: Share) {
    changed = share;
    draw(
      inside(expiryModal),
      html`${expiryChoice('New expiry, counted from today')}<p class="text-muted">Currently: ${expiryText(share)}.</p>`,
    );
  },
  // Sends the choice itself, such as '30d', and no date; the new date comes back with the share.
  save: () => change(changed.id, { expiry: expiryModal.querySelector('select')!.value }, 'Expiry changed'),
});

const pinModal = mountModal({
  id: 'packPinModal',
  title: 'PIN',
  size: 'small',
  body: '',
  saveText: 'Save PIN',
  onOpen(share: Share) {
    changed = share;
    nameDialog(pinModal, share.has_pin ? 'Change or remove the PIN' : 'Add a PIN');
    // Works at once, without the save button, and so has to close the dialog itself. It does that
    // only after the change has succeeded; a failure leaves the dialog open.
    const remove = async () => {
      await change(share.id, { pin: null }, 'PIN removed');
      await closeModal('packPinModal');
    };
    draw(
      inside(pinModal),
      html`${pinField(share.has_pin ? 'New PIN' : 'PIN')}
        <p class="text-muted">Anyone opening the link must enter it. The PIN is stored only as a hash on the sharing service.</p>
        ${share.has_pin ? html`<button type="button" class="btn" @click=${remove}>Remove PIN</button>` : nothing}`,
    );
  },
  async save() {
    const field = pinModal.querySelector<HTMLInputElement>('[name="pin"]')!;
    // Unlike in the share dialog, an empty field is not let past the check: taking a PIN away has
    // its own button. The PIN stays text, so '0042' keeps its zeros.
    const pin = field.value.trim();
    if (!isPin(pin)) return complainAbout(field, 'The PIN must be 4 to 8 digits.');
    await change(changed.id, { pin }, 'PIN saved');
  },
});

const devices: Record<string, string> = { mobile: 'Phone', tablet: 'Tablet', desktop: 'Computer' };

const viewsModal = mountModal({
  id: 'packViewsModal',
  title: 'View log',
  body: '',
  async onOpen(share: Share) {
    nameDialog(viewsModal, `View log: ${share.label || 'Shared link'}`);
    draw(inside(viewsModal), html`<p class="text-muted" role="status">Loading views…</p>`);
    const log = await request<ShareViews>('GET', `/api/boardroom/shares/${share.id}/views`);
    // The log brings the share along with it, so the count in the list behind is brought up to
    // date as well.
    takeShare(log.share);
    draw(inside(viewsModal), viewsTemplate(log));
  },
});

/**
 * The total is `view_count` and not the number of rows, as the two can differ. Offline without
 * rows, the table is simply left out: 'Nobody has opened this link yet' would claim more than is
 * known.
 */
function viewsTemplate({ offline, message, views, view_count, last_viewed_at }: ShareViews): Content {
  const last = last_viewed_at ? ` · last ${formatMoment(last_viewed_at)}` : '';
  // A missing country or device reads 'Unknown'. A device type without a word of its own is shown
  // as it came: 'mobile' becomes 'Phone', 'watch' would stay 'watch'.
  const rows = views.map(
    ({
      viewed_at,
      country,
      device_type,
    }) => html`<tr><td>${formatMoment(viewed_at)}</td><td>${country ?? 'Unknown'}</td>
      <td>${device_type ? (devices[device_type] ?? device_type) : 'Unknown'}</td></tr>`,
  );
  return html`${offline ? html`<p class="message message-warning">${message ?? 'Offline: showing the last synced count.'}</p>` : nothing}
    <p>${countOf(view_count, 'view')}${last}. Approximate location and device type only; no viewer identity is collected.</p>
    ${
      rows.length > 0
        ? html`<table class="table"><thead><tr><th>When</th><th>Where</th><th>Device</th></tr></thead><tbody>${rows}</tbody></table>`
        : offline
          ? nothing
          : html`<p>Nobody has opened this link yet.</p>`
    }`;
}

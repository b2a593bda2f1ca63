// The public giving page: what it offers, whether it is live, and what came in through it.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { isManager } from '../../../frame/browser/state.ts';
import { countOf } from '../../../frame/common/words.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { GivingConfig, GivingSettings, GivingSync } from '../../common/online-giving.ts';
import { givingChanged } from '../changes.ts';
import { drawPane, paneHead } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { loadGifts } from './online-gifts.ts';
import { chLoadRecurring } from './recurring-gifts.ts';

/**
 * Settings are read from and written to this address; publish, unpublish, sync and qr hang below
 * it.
 */
const path = '/api/church/giving';

/** What somebody is typing into the settings stays, whatever else has changed. */
export async function paneOnline(pane: HTMLElement): Promise<void> {
  // An answer that latest does not hand on ends the drawing here and leaves the pane as it is.
  const settings = await latest(pane, vxUi.api<GivingSettings>('GET', path));
  if (!settings) return;
  // data-edited marks a settings form somebody has typed into. Then just the state block at the
  // top is redrawn, and the typed values survive. Without the mark, the whole pane is drawn from
  // the fresh settings.
  if (pane.querySelector('[data-edited]')) draw(document.getElementById('chGivingState')!, stateTemplate(settings));
  else drawPane(pane, paneTemplate(settings));
  const { stats, stripe_connected } = settings;
  // The gifts start with those to review whenever there are any, by the same test that ticks the
  // checkbox in paneTemplate. Without a Stripe connection the second entry is simply false, which
  // Promise.all accepts, and the recurring gifts are not requested.
  await Promise.all([loadGifts(stats.needs_review > 0), stripe_connected && chLoadRecurring()]);
}

function paneTemplate(settings: GivingSettings): Content {
  const { config, funds, stats } = settings;
  // Input events bubble up from the fields, so one listener on the fieldset is enough.
  // currentTarget is that fieldset, the element paneOnline searches for, while target would be the
  // single input. An empty value will do, because the selector asks only whether the attribute
  // exists.
  const noteEdit = ({ currentTarget }: Event) => {
    (currentTarget as HTMLElement).dataset.edited = '';
  };
  // The state block has its own container so that it can be redrawn without touching the form. The
  // gift boxes start empty and are filled by their loaders after this is drawn. Disabling the
  // fieldset locks every field in it at once for those who are not managers.
  return html`<div class="stack" id="chGivingState">${stateTemplate(settings)}</div>
    <div class="vx-columns">
      <section class="stack"><div class="vx-head"><h2>Gifts</h2><span class="spacer"></span>
          <label class="checkbox"><input type="checkbox" id="chGiftsReview" ?checked=${stats.needs_review > 0}
            @change=${(event: Event) => loadGifts((event.target as HTMLInputElement).checked)}> Only those to review</label></div>
        <div id="chGiftsBox"></div>
        <div class="vx-head"><h2>Recurring gifts</h2></div><div id="chRecurringBox"></div></section>
      <fieldset class="stack vx-plain" id="chGivingForm" ?disabled=${!isManager()} @input=${noteEdit}>${settingsTemplate(config, funds)}</fieldset>
    </div>`;
}

/**
 * Also called on its own by paneOnline while the form is being edited, so it must not contain any
 * settings fields. The address is a link only when the page is live; before that it is plain text,
 * as there is nothing to open yet.
 */
function stateTemplate({ config, public_url: address, stripe_connected, stats }: GivingSettings): Content {
  return html`${paneHead('Online giving', undefined, buttonsOf(config, !isManager()))}
    ${
      stripe_connected
        ? null
        : html`<div class="message message-warning">Connect Stripe first: Company Settings → Payment Gateway. Online giving uses your
            own Stripe account, so gifts land in your bank.</div>`
    }
    <p>${
      config.is_live
        ? html`<span class="status status-paid">Live</span> at <a href=${address} target="_blank" rel="noopener">${address}</a>`
        : html`<span class="status status-draft">Offline</span> Its address will be ${address}`
    }</p>
    <dl class="figures">${figure('Online gifts', leadingAmount(stats.total))}${figure('Last 30 days', leadingAmount(stats.last_30))}
      ${figure('Monthly givers', String(stats.recurring_donors))}${figure('To review', String(stats.needs_review))}</dl>`;
}

/**
 * Publishing and taking offline are locked for those who are not managers; the QR code and the
 * recording of new gifts are not tied to that lock.
 */
function buttonsOf({ is_live }: GivingConfig, isLocked: boolean): Content {
  return html`<button type="button" class="btn btn-quiet" @click=${chGivingQr}>QR code</button>
    <button type="button" class="btn writes" @click=${chGivingSync}>${icon('repeat')}Record new gifts</button>
    ${is_live ? html`<button type="button" class="btn writes" ?disabled=${isLocked} @click=${chGivingUnpublish}>Take offline</button>` : null}
    <button type="button" class="btn writes" ?disabled=${isLocked} @click=${chGivingPublish}>${is_live ? 'Save and publish' : 'Publish'}</button>`;
}

/**
 * The ids and the chGvFund class are how givingBody finds the values again, so both functions have
 * to change together.
 */
function settingsTemplate(config: GivingConfig, funds: GivingSettings['funds']): Content {
  const text = (
    id: string,
    label: string,
    value: string | null,
    type = 'text',
  ) => html`<label class="field"><span>${label}</span>
    <input class="form-input" type=${type} id=${id} value=${value ?? ''}></label>`;
  const box = (id: string, label: string, isChecked: boolean) =>
    html`<label class="checkbox"><input type="checkbox" id=${id} ?checked=${isChecked}> ${label}</label>`;
  // Presets are shown as one line of text, so 25, 50 and 100 appear as '25, 50, 100', and that
  // text is sent back as typed. Inactive funds are left out, so they cannot be ticked for the
  // page.
  return html`<div class="vx-head"><h2>The page</h2></div>
    ${text('chGvSlug', 'Web address', config.slug)}${text('chGvHeadline', 'Headline', config.headline)}
    <label class="field"><span>Message</span><textarea class="form-input" rows="3" id="chGvMessage">${config.message}</textarea></label>
    ${text('chGvPresets', 'Suggested amounts, separated by commas', config.presets.join(', '))}
    ${text('chGvEmail', 'Contact email', config.contact_email, 'email')}
    ${text('chGvPortal', 'Address where givers manage recurring gifts', config.manage_portal_url, 'url')}
    ${box('chGvRecurring', 'Offer monthly gifts', config.offer_recurring)}
    ${box('chGvCustom', 'Let givers type an amount', config.allow_custom_amount)}
    ${box('chGvFee', 'Let givers cover the processing fee', config.offer_fee_coverage)}
    <div class="field"><span class="field-label">Funds on the page</span>${funds
      .filter((fund) => fund.is_active)
      .map(
        (fund) => html`<label class="checkbox"><input type="checkbox" class="chGvFund" value=${fund.id}
          ?checked=${fund.online_enabled}> ${fund.name}</label>`,
      )}</div>`;
}

/**
 * Reads the form as it stands on the page, including values not saved before.
 */
function givingBody(): Record<string, unknown> {
  // Collects just the ticked boxes. With none ticked, online_funds is an empty list, not a missing
  // one.
  const funds = document.querySelectorAll<HTMLInputElement>('.chGvFund:checked');
  // An empty message, email or portal address is sent as null. Web address, headline and presets
  // go out as typed, even when empty. Fund ids come from the checkboxes as text and are turned
  // back into numbers.
  return {
    slug: vxUi.val('chGvSlug'),
    headline: vxUi.val('chGvHeadline'),
    message: vxUi.val('chGvMessage') || null,
    presets: vxUi.val('chGvPresets'),
    contact_email: vxUi.val('chGvEmail') || null,
    manage_portal_url: vxUi.val('chGvPortal') || null,
    offer_recurring: vxUi.checked('chGvRecurring'),
    allow_custom_amount: vxUi.checked('chGvCustom'),
    offer_fee_coverage: vxUi.checked('chGvFee'),
    online_funds: [...funds].map((box) => Number(box.value)),
  };
}

/**
 * Saves and publishes in two requests, for a first publishing as well as for 'Save and publish'.
 */
async function chGivingPublish(): Promise<void> {
  // Has to succeed before publishing starts, so that the page is not published with settings older
  // than those in the form. If it throws, nothing below runs.
  await vxUi.api('PUT', path, givingBody());
  // The typed values are now stored, so the mark can go and the next drawing may replace the form.
  // It is removed only after the save: when that fails, the mark and the typed text stay.
  document.getElementById('chGivingForm')?.removeAttribute('data-edited');
  const publishing = vxUi.api<{ url: string }>('POST', `${path}/publish`);
  // The request is already running; showProgress is given its promise and hands back the result
  // with the address.
  const { url } = await showProgress('Publishing — creating your payment links…', publishing);
  showNotice(`Giving page is live at ${url}`, 'success');
  await givingChanged();
}

async function chGivingUnpublish(): Promise<void> {
  const isDone = await askAndSend({
    title: 'Take the giving page offline?',
    message: 'Anyone opening the link will see that it is unavailable. Recurring gifts already set up keep running.',
    confirmText: 'Take offline',
    method: 'POST',
    path: `${path}/unpublish`,
    done: 'Giving page is offline',
  });
  // Without a completed change the pane is still right, so nothing is reloaded.
  if (isDone) await givingChanged();
}

/**
 * Gifts that could not be recorded do not make the request fail; they come back in errors beside
 * the counts.
 */
async function chGivingSync(): Promise<void> {
  const reading = vxUi.api<GivingSync>('POST', `${path}/sync`);
  const { recorded, refunded, errors } = await showProgress('Reading your Stripe account…', reading);
  // The notice is put together from up to three parts. With 5 recorded, 1 refunded and 2 errors,
  // all three appear and it is a warning. With 5 recorded and nothing else, it holds just the gift
  // count and is a success.
  const refunds = refunded > 0 ? `, ${countOf(refunded, 'refund')}` : '';
  const failures = errors.length > 0 ? ` — ${errors.length} could not be recorded` : '';
  showNotice(countOf(recorded, 'new gift') + refunds + failures, errors.length > 0 ? 'warning' : 'success');
  // Announced even when some gifts failed, because the others may have added entries to the
  // journal.
  journalChanged();
  await givingChanged();
  // The details come last, after the refresh, so the recorded gifts are already up to date while
  // the user reads what is missing.
  if (errors.length === 0) return;
  console.warn('Online gifts that could not be recorded:', errors);
  await messageDialog(
    'Not recorded yet',
    html`<ul class="bullets">${errors.map((error) => html`<li>${error}</li>`)}</ul>`,
  );
}

/**
 * One answer from the server carries both the image, as a data URL, and the address it leads to.
 */
async function chGivingQr(): Promise<void> {
  const { dataUrl, url } = await vxUi.api<{ dataUrl: string; url: string }>('GET', `${path}/qr`);
  const openImage = () => {
    // A browser that blocks the new window returns null, and then nothing is drawn. The QR code is
    // still visible in the dialog.
    const image = window.open('', '_blank');
    if (image) drawPane(image.document.body, html`<img src=${dataUrl} alt="QR code to the giving page">`);
  };
  // The image is drawn straight from the data URL, so neither the dialog nor the new window needs
  // another request for it.
  await vxUi.openModal(
    'Giving QR Code',
    html`<p><img src=${dataUrl} width="280" height="280" alt="QR code to the giving page"></p>
      <p class="vx-hint">Put this in the bulletin, on the welcome card, or on a sign in the foyer. It opens ${url}</p>`,
    html`<button type="button" class="btn" @click=${openImage}>Open image</button>
      <button type="button" class="btn btn-primary" data-close>Close</button>`,
  );
}

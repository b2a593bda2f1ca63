// When the company works, how it takes appointments, and the page on which customers book.
import { copyText } from '../../../frame/browser/clipboard.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { settingRow, switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { BusinessDay, DovariSettings } from '../../common/appointments.ts';
import { readSettings } from './basics.ts';
import { appointmentsChanged } from './changes.ts';
import styles from './settings.css' with { type: 'text' };

addStyles(styles);

/**
 * The settings as last read or saved. `localPage` takes the booking token from here, so `show` has
 * to fill it before a link or preview can be made.
 */
let dovariSettings: DovariSettings;
/**
 * Stays null until `dovariLoadCloudUrls` has run, and also when the answer has no `cloud_url`. The
 * preview falls back on it when there is no local page.
 */
let _dovariCloudBookingUrl: string | null = null;

/**
 * Reads settings and hours side by side, draws them as two forms that save independently, and then
 * fits the visible rows to the switches.
 */
export async function show(pane: HTMLElement): Promise<void> {
  const answer = await latest(
    pane,
    Promise.all([readSettings(), request<BusinessDay[]>('GET', '/api/dovari/business-hours')]),
  );
  // Without an answer from `latest` nothing is drawn and the shared settings keep their former
  // value.
  if (!answer) return;
  const [settings, hours] = answer;
  dovariSettings = settings;
  draw(
    pane,
    html`${readOnlyCard(settings)}
      <form class="card settings-card" @submit=${submits(dovariSaveBusinessHours)}><h2>Business hours</h2>
        ${hours.map(dayRow)}
        <div class="save-bar writes"><button type="submit" class="btn">Save hours</button></div></form>
      <form class="card settings-card" id="dovariSettingsForm" @submit=${submits(dovariSaveSettings)} @change=${showWhatIsOn}>
        <h2>Appointments</h2>${generalRows(settings)}
        <h2>Discounts</h2>${discountRows(settings)}
        <h2>Online booking</h2>${bookingRows(settings)}
        <div class="save-bar writes"><button type="submit" class="btn btn-primary">Save settings</button></div></form>`,
  );
  // Has to follow the drawing, because it looks elements up by id. The templates draw the discount
  // rows and booking options visible, so without this call they would show even while their switch
  // is off.
  showWhatIsOn();
  // The same two conditions decide in `bookingRows` whether the link fields are drawn. The token
  // also guarantees that `localPage` has a path to offer if there is no cloud address.
  if (settings.allow_public_booking && settings.public_booking_token) await dovariLoadCloudUrls();
}

/**
 * Makes a submit handler from a save function. Without `preventDefault` the browser would submit
 * the form itself and load the page anew.
 */
const submits = (save: () => Promise<void>) => (event: Event) => {
  event.preventDefault();
  return save();
};

/**
 * Draws either the warning with its reason or the offer to turn read-only on; each button asks
 * `dovariSetReadOnly` for the opposite of the present state.
 */
const readOnlyCard = ({ read_only: isOn, read_only_reason: reason }: DovariSettings): TemplateResult =>
  isOn
    ? html`<div class="message message-warning read-only-note" role="status"><p>${reason}</p>
        <button type="button" class="btn writes" @click=${() => dovariSetReadOnly(false)}>Invoice from here again</button></div>`
    : html`<div class="card settings-card">${settingRow(
        'Another system writes the invoices',
        html`<button type="button" class="btn writes" @click=${() => dovariSetReadOnly(true)}>Make read-only</button>`,
        'The calendar goes on. Invoices and card payments of appointments rest, so that nobody is billed twice.',
      )}</div>`;

/**
 * The position is the `day_of_week`, with 0 for Sunday. Saving walks through this list too, so its
 * order decides which day number each row of inputs is sent under.
 */
const weekdays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

/**
 * Ids end in the day number, so Monday's opening time is `dovariBhOpenTime1`. Toggling and saving
 * find the inputs by these ids alone; a changed stem has to be changed there as well.
 */
function dayRow(day: BusinessDay): TemplateResult {
  const { day_of_week: d, is_open: isOpen } = day;
  const time = (id: string, value: string, label: string) =>
    html`<input class="form-input" type="time" id="${id}${d}" value=${value} aria-label="${weekdays[d]} ${label}" ?disabled=${!isOpen}>`;
  // A null `break_start` means no break. The break fields are drawn even then, hidden and preset
  // to 12:00 and 13:00, so pressing Break shows a usable pair at once.
  const hasBreak = day.break_start !== null;
  return html`<div class="setting day-hours"><label class="checkbox"><input type="checkbox" id="dovariBhOpen${d}" ?checked=${isOpen}
      @change=${() => dovariToggleDayInputs(d)}> <strong>${weekdays[d]}</strong></label>
    <small id="dovariBhWord${d}">${isOpen ? 'Open' : 'Closed'}</small>
    <button type="button" class="btn btn-quiet" id="dovariBhBreak${d}" aria-pressed=${hasBreak} aria-label="Break on ${weekdays[d]}"
      ?disabled=${!isOpen} @click=${() => toggleBreak(d)}>Break</button>
    <span class="toolbar">${time('dovariBhOpenTime', day.open_time, 'from')} – ${time('dovariBhCloseTime', day.close_time, 'to')}</span>
    <span class="toolbar break-times ${hasBreak ? '' : 'hidden'}" id="dovariBhBreakTimes${d}">Break
      ${time('dovariBhBreakStart', day.break_start ?? '12:00', 'break from')} – ${time('dovariBhBreakEnd', day.break_end ?? '13:00', 'break to')}</span></div>`;
}

/**
 * Id stems of what is disabled on a closed day; `Break` is the button, the others are time fields.
 * The checkbox itself is not among them, or a closed day could not be opened again.
 */
const dayInputs = ['OpenTime', 'CloseTime', 'Break', 'BreakStart', 'BreakEnd'].map((name) => `dovariBh${name}`);

export function dovariToggleDayInputs(d: number): void {
  const isOpen = field(`dovariBhOpen${d}`).checked;
  // Disabling leaves the values in place, so a day that is closed and opened again shows its
  // former times.
  for (const id of dayInputs) field(`${id}${d}`).disabled = !isOpen;
  document.getElementById(`dovariBhWord${d}`)!.textContent = isOpen ? 'Open' : 'Closed';
}

/**
 * The button's pressed state is where the choice of a break is kept until saving. `ariaPressed`
 * holds text, hence the comparison with 'true'.
 */
const takesBreak = (d: number) => field(`dovariBhBreak${d}`).ariaPressed === 'true';

function toggleBreak(d: number): void {
  // `toggle` returns true when it has just added the class, that is, when the times are now
  // hidden. The pressed state is set to the opposite, which keeps the button and the fields in
  // step.
  const isHidden = document.getElementById(`dovariBhBreakTimes${d}`)!.classList.toggle('hidden');
  field(`dovariBhBreak${d}`).ariaPressed = String(!isHidden);
}

export async function dovariSaveBusinessHours(): Promise<void> {
  // Collects all seven days, closed ones included, since a disabled input can still be read by
  // script. An emptied time becomes 09:00 or 17:00. Spreading `false` adds nothing, so a day
  // without a break is sent without the keys `break_start` and `break_end`.
  const hours = weekdays.map((_, d) => ({
    day_of_week: d,
    is_open: field(`dovariBhOpen${d}`).checked,
    open_time: field(`dovariBhOpenTime${d}`).value || '09:00',
    close_time: field(`dovariBhCloseTime${d}`).value || '17:00',
    ...(takesBreak(d) && {
      break_start: field(`dovariBhBreakStart${d}`).value,
      break_end: field(`dovariBhBreakEnd${d}`).value,
    }),
  }));
  await request('PUT', '/api/dovari/business-hours', { hours });
  showNotice('Business hours saved!', 'success');
}

/**
 * `Number` also takes values that arrive as text, so '10.00' is shown as 10. With the default step
 * of 1 the browser accepts whole numbers only; 'any' admits fractions such as 7.5.
 */
const number = (id: string, value: number | string, unit: string, step: number | 'any' = 1): TemplateResult =>
  html`<span class="with-unit"><input class="form-input amount" type="number" id=${id} min="0" step=${step} value=${Number(value)}>${unit}</span>`;

function generalRows(settings: DovariSettings): TemplateResult {
  // Marks the stored mode as selected. The option values are what `dovariSaveSettings` sends back,
  // so they have to stay the same as the stored ones.
  const mode = (value: string, text: string) =>
    html`<option value=${value} ?selected=${settings.default_payment_mode === value}>${text}</option>`;
  return html`${settingRow(
    'Usual place',
    html`<input class="form-input" id="dovariLocation" autocomplete="off" value=${settings.default_location ?? ''}>`,
  )}
    ${settingRow(
      'Usual payment',
      html`<select class="form-select" id="dovariPaymentMode">${mode('pay_later', 'Later, by invoice')}
        ${mode('card_on_file', 'Card, when done')}${mode('prepaid', 'Card, in advance')}</select>`,
    )}
    ${settingRow('Remind customers', number('dovariReminderHours', settings.default_reminder_hours, 'hours before'), 'By e-mail, if they have an address.')}
    ${switchRow({
      id: 'dovariAutoInvoice',
      title: 'Invoice what is completed',
      hint: '"Completed" writes the invoice, and charges a card on file.',
      isOn: settings.auto_invoice_on_complete,
    })}`;
}

/**
 * Keys and ids are put together from the type: 'military' reads `military_discount_enabled` and
 * `military_discount_percent`, and draws `dovariMilitaryDiscount`, `dovariMilitaryRow` and
 * `dovariMilitaryPercent`. `showWhatIsOn` and `dovariSaveSettings` spell these ids out, so they
 * have to change together.
 */
const discountRows = (settings: DovariSettings): TemplateResult =>
  html`${(['military', 'senior'] as const).map((type) => {
    const [id, title] = type === 'military' ? ['dovariMilitary', 'Military'] : ['dovariSenior', 'Senior citizens'];
    return html`${switchRow({ id: `${id}Discount`, title, isOn: settings[`${type}_discount_enabled`] })}
      <div id="${id}Row">${settingRow(`Off the price for ${title.toLowerCase()}`, number(`${id}Percent`, settings[`${type}_discount_percent`], '%', 'any'))}</div>`;
  })}`;

/**
 * Link, embed codes and previews depend on the stored settings, not on the switch as it stands:
 * turning it on reveals the other options at once, but these parts appear only when the tab is
 * drawn again with a token and booking saved as on.
 */
function bookingRows(settings: DovariSettings): TemplateResult {
  const text = (id: string, value: string | null) =>
    html`<input class="form-input" id=${id} autocomplete="off" value=${value ?? ''}>`;
  // Drawn empty and read-only; `dovariLoadCloudUrls` fills the field by its id afterwards. Focus
  // selects the whole text, ready for copying.
  const copied = (title: string, id: string, hint: string) =>
    settingRow(title, html`<input class="form-input" id=${id} readonly @focus=${selectAll}>`, hint);
  // A color input cannot be empty and would show black without a value, so a missing color is
  // replaced before both the input and its label are drawn.
  const color = settings.booking_page_color ?? '#1976D2';
  return html`${switchRow({
    id: 'dovariPublicBooking',
    title: 'Customers book by themselves',
    hint: 'On a page of your own, at times that are free.',
    isOn: settings.allow_public_booking,
  })}
    <div id="dovariPublicBookingOptions">
      ${settingRow('Times begin every', number('dovariSlotMinutes', settings.slot_duration_minutes, 'minutes'))}
      ${settingRow('Gap between appointments', number('dovariBuffer', settings.buffer_minutes, 'minutes'))}
      ${settingRow('At most', number('dovariMaxDaily', settings.max_daily_appointments, 'a day'))}
      ${settingRow('Title of the page', text('dovariPageTitle', settings.booking_page_title))}
      ${settingRow(
        'Introduction',
        html`<textarea class="form-textarea" id="dovariPageDescription" rows="2">${settings.booking_page_description ?? ''}</textarea>`,
      )}
      ${settingRow(
        'Color',
        html`<span class="with-unit"><input type="color" id="dovariPageColor" value=${color} @input=${showColor}><span id="dovariColorLabel">${color}</span></span>`,
      )}
      ${
        settings.public_booking_token && settings.allow_public_booking
          ? html`<div class="setting"><span><strong>Booking link</strong></span>
              <span class="toolbar"><input class="form-input" id="dovariBookingLink" readonly aria-label="Booking link" @focus=${selectAll}>
                <button type="button" class="btn" @click=${() => dovariCopyBookingLink()}>${icon('copy')}Copy</button></span></div>
            ${copied('Button for your web site', 'dovariWidgetEmbed', 'Paste this code where the booking button should be.')}
            ${copied('Page within your web site', 'dovariEmbedCode', 'Paste this code to show the whole page.')}
            <div class="setting"><span><strong>How it looks</strong></span><span class="toolbar">
              <button type="button" class="btn" @click=${() => dovariShowInlinePreview()}>Show here</button>
              <button type="button" class="btn" @click=${() => dovariPreviewCloudBooking()}>${icon('window')}Open the page</button></span></div>
            <div id="dovariInlinePreviewContainer" class="hidden"><iframe id="dovariPreviewIframe" title="Booking page"></iframe></div>`
          : nothing
      }</div>`;
}

const selectAll = (event: Event) => (event.target as HTMLInputElement).select();
/**
 * Runs on `input`, so the label follows while a color is still being picked.
 */
const showColor = (event: Event) => {
  document.getElementById('dovariColorLabel')!.textContent = (event.target as HTMLInputElement).value;
};

/**
 * Reads the checkboxes as they stand, after drawing and on each change within the settings form.
 * The second argument of `toggle` is true when the rows should be hidden. Hidden fields stay in
 * the document, so saving still finds and sends them.
 */
function showWhatIsOn(): void {
  for (const [box, rows] of [
    ['dovariMilitaryDiscount', 'dovariMilitaryRow'],
    ['dovariSeniorDiscount', 'dovariSeniorRow'],
    ['dovariPublicBooking', 'dovariPublicBookingOptions'],
  ] as const)
    document.getElementById(rows)!.classList.toggle('hidden', !field(box).checked);
}

/**
 * An empty field parses to NaN, which is falsy like 0, so both give the usual value: an empty slot
 * length becomes 60. For the buffer the usual value is 0, so a zero typed there stays zero.
 * Decimals are cut off, 15.5 to 15.
 */
const wholeNumber = (id: string, usual: number) => Number.parseInt(field(id).value, 10) || usual;

export async function dovariSaveSettings(): Promise<void> {
  // Taken before the request, so that a switch turned while waiting does not change which notice
  // follows.
  const isPublic = field('dovariPublicBooking').checked;
  // The answer replaces the shared settings because the token is not among the values sent; it can
  // only be learnt from what comes back. An empty title or introduction is sent as null, an empty
  // place as an empty string. Percentages go through `parseFloat`, so 7.5 is kept.
  dovariSettings = await request<DovariSettings>('PUT', '/api/dovari/settings', {
    slot_duration_minutes: wholeNumber('dovariSlotMinutes', 60),
    buffer_minutes: wholeNumber('dovariBuffer', 0),
    max_daily_appointments: wholeNumber('dovariMaxDaily', 20),
    default_payment_mode: field('dovariPaymentMode').value,
    auto_invoice_on_complete: field('dovariAutoInvoice').checked,
    default_location: field('dovariLocation').value.trim(),
    default_reminder_hours: wholeNumber('dovariReminderHours', 24),
    military_discount_enabled: field('dovariMilitaryDiscount').checked,
    military_discount_percent: Number.parseFloat(field('dovariMilitaryPercent').value) || 10,
    senior_discount_enabled: field('dovariSeniorDiscount').checked,
    senior_discount_percent: Number.parseFloat(field('dovariSeniorPercent').value) || 10,
    allow_public_booking: isPublic,
    booking_page_title: field('dovariPageTitle').value.trim() || null,
    booking_page_description: field('dovariPageDescription').value.trim() || null,
    booking_page_color: field('dovariPageColor').value || '#1976D2',
  });
  // Takes both the wish and a token in the answer. Only then does the notice speak of syncing and
  // is `appointmentsChanged` called.
  const isShown = isPublic && dovariSettings.public_booking_token;
  showNotice(isShown ? 'Settings saved! Syncing to cloud...' : 'Settings saved!', 'success');
  if (isShown) await appointmentsChanged();
}

/**
 * A path without a host, or null while there is no token. Callers have to deal with the null: the
 * previews turn to another address or to a warning.
 */
const localPage = () => (dovariSettings.public_booking_token ? `/book/${dovariSettings.public_booking_token}` : null);

/** Without an online service the page of this server is all there is. */
export async function dovariLoadCloudUrls(): Promise<void> {
  // The local page stands in for a missing `cloud_url`. It is resolved against the current
  // location, because a bare path like `/book/abc` would be useless once copied elsewhere.
  const answer = await request<Record<string, string | null>>('GET', '/api/dovari/cloud-url');
  _dovariCloudBookingUrl = answer.cloud_url ?? null;
  const texts = {
    dovariBookingLink: answer.cloud_url ?? new URL(localPage()!, location.href).href,
    dovariWidgetEmbed: answer.widget_embed,
    dovariEmbedCode: answer.iframe_embed,
  };
  // Texts that the answer lacks are skipped, which leaves their fields empty. The second test
  // covers fields that are not on the page, for instance because the pane was emptied during the
  // request.
  for (const [id, text] of Object.entries(texts)) if (text && field(id)) field(id).value = text;
}

export async function dovariCopyBookingLink(): Promise<void> {
  const link = field('dovariBookingLink');
  // The notice depends on the result of `copyText`, so nothing claims success when copying did not
  // work.
  if (link && (await copyText(link.value))) showNotice('Booking link copied to clipboard!', 'success');
}

const noPage = () => showNotice('No booking token found. Save settings with public booking enabled first.', 'warning');

export function dovariPreviewCloudBooking(): void {
  // The page of this server comes first here and the cloud address second, the other way round
  // from the link field.
  const address = localPage() ?? _dovariCloudBookingUrl;
  // With 'noopener' the new window gets no reference back to this one.
  if (address) window.open(address, '_blank', 'noopener');
  else noPage();
}

export function dovariShowInlinePreview(): void {
  const container = document.getElementById('dovariInlinePreviewContainer');
  const frame = document.getElementById('dovariPreviewIframe') as HTMLIFrameElement | null;
  // Both elements belong to the block that `bookingRows` draws only with a token and booking on,
  // so either may be absent.
  if (!container || !frame) return;
  const address = localPage();
  // `void` discards what the notice returns, so that the function can leave in one statement.
  if (!address) return void noPage();
  // The address is set only on request, so the booking page is not loaded along with the settings.
  // The container is revealed before scrolling, since a hidden element has no position to scroll
  // to.
  frame.src = address;
  container.classList.remove('hidden');
  container.scrollIntoView({ behavior: 'smooth', block: 'start' });
}

export async function dovariSetReadOnly(isReadOnly: boolean): Promise<void> {
  const message =
    'Let Dovari create invoices and take card payments again?\n\nIf another system (such as Jobber) is still invoicing these books, the same job can end up billed twice.';
  // Only the way back to invoicing asks first, because that is where double billing threatens;
  // turning read-only on goes straight to the request. A declined dialog changes nothing.
  if (!isReadOnly && !(await confirmDialog({ title: 'Invoice from here again', message }))) return;
  await request('POST', '/api/dovari/read-only', { read_only: isReadOnly });
  showNotice(isReadOnly ? 'Dovari is now read-only' : 'Dovari can invoice again', 'success');
  await appointmentsChanged();
}

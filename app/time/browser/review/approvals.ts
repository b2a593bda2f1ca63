// A week of the time clock, employee by employee: what a manager approves, corrects or rejects before payroll gets it.
import { appPrompt, confirmDialog, dismissDialog, showModal } from '../../../frame/browser/dialogs.ts';
import {
  addStyles,
  draw,
  drawInPlace,
  html,
  nothing,
  repeat,
  type TemplateResult,
} from '../../../frame/browser/draw.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, localDateStr, todayLocal } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { isAborted, request, requestFile } from '../../../frame/browser/request.ts';
import { isAtHome } from '../../../frame/browser/requests/remote-client.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { parseLocalDate } from '../../../frame/common/local-dates.ts';
import {
  type ApprovalStatus,
  type BulkApproval,
  type ClockSettings,
  type ListedPunch,
  managesClock,
  type PunchList,
} from '../../common/time-clock.ts';
import { formatTime } from '../elapsed.ts';
import styles from './approvals.css' with { type: 'text' };

addStyles(styles);

/**
 * Sent as the limit of each page. The server's `totalPages` is only right for readWeek while all
 * its requests use the same size.
 */
const pageSize = 500;
/**
 * In hours. Holds when the settings could not be read or name no threshold.
 */
const usualThresholdHours = 40;
/**
 * Numbered as `Date.getDay()` does, where Sunday is 0.
 */
const monday = 1;
const statusLook: Record<ApprovalStatus, string> = {
  pending: 'status-pending',
  approved: 'status-paid',
  auto_approved: 'status-paid',
  rejected: 'status-refused',
};

let container: HTMLElement | null = null;
/**
 * First day of the week on screen, as a date string. Empty means that no week is chosen yet, and
 * readWeekRules then picks the current one.
 */
let weekStart = '';
let thresholdHours = usualThresholdHours;
let punches: readonly ListedPunch[] = [];
/**
 * Ticked punches of the shown week. Changes made by a click need drawSelection afterwards, since
 * the button's count is not bound to this set.
 */
const selectedIds = new Set<number>();

/** Those that were seen, until another week is shown. */
const photos = new Map<number, string>();
/**
 * Photos are fetched only for rows that scroll into view. drawWeek registers the images that have
 * no `src` yet, and showThumbnail takes each off again.
 */
const photosInSight = new IntersectionObserver((entries) => {
  for (const { isIntersecting, target } of entries) if (isIntersecting) void showThumbnail(target as HTMLImageElement);
});

/** Whose punches are drawn. Those of others only keep their place: a large company has a thousand in a week. */
const drawnEmployees = new Set<number>();
/**
 * Assumed height of a table row. An employee with 4 punches gets a placeholder of (4 + 1) × 33 =
 * 165 px, the extra row being the table head, so the scrollbar hardly jumps when the real table
 * replaces it.
 */
const rowPx = 33;
/**
 * Draws the tables of employees who come within 600 px above or below the visible part of the
 * content area, so that they are usually there before someone scrolls to them. Those already in
 * `drawnEmployees` are passed over, which keeps a late entry from causing another drawing.
 */
const employeesNearby = new IntersectionObserver(
  (entries) => {
    const arrived = entries
      .filter(({ isIntersecting }) => isIntersecting)
      .map(({ target }) => Number((target as HTMLElement).dataset.employee))
      .filter((id) => !drawnEmployees.has(id));
    const body = document.getElementById('tcaBody');
    // Entries arrive asynchronously, so the page may have been left meanwhile and the body be
    // gone.
    if (arrived.length === 0 || !body) return;
    for (const id of arrived) drawnEmployees.add(id);
    drawWeek(body);
  },
  { root: document.getElementById('content-area'), rootMargin: '600px 0px' },
);

// Nothing of one company may show up under another. The empty `weekStart` also makes readWeekRules
// work out the week again, as the next company may start its week on another day.
onCompanyChanged(() => {
  weekStart = '';
  punches = [];
  selectedIds.clear();
  forgetPhotos();
});

const mayReview = () => managesClock(state.role ?? '');
/**
 * A punch without an end has no final duration, so it can't be approved while it runs, though its
 * status is already pending.
 */
const isApprovable = (punch: ListedPunch) => punch.approval_status === 'pending' && punch.punch_out_at !== null;
/**
 * The last day is included: start plus 6 makes seven days.
 */
const weekEnd = () => addDays(weekStart, 6);

/**
 * The order matters: the toolbar and `#tcaBody` must stand before refresh looks for them, and
 * readWeekRules must have set the first day and the threshold before a week can be asked for and
 * added up.
 */
export async function show(place: HTMLElement): Promise<void> {
  container = place;
  // Whoever works for a client from elsewhere gets the hours, and not who was where.
  if (!isAtHome()) {
    draw(
      place,
      html`<div class="empty-state">${icon('clock')}<strong>Hours for payroll</strong>
        <p>The company itself reviews its punches. The hours that it has approved can be exported here.</p>
        <button type="button" class="btn" @click=${openExport}>${icon('download')}Export to payroll</button></div>`,
    );
    // The export still needs a period to propose, even though no punches are read here.
    return readWeekRules();
  }
  draw(
    place,
    html`<div class="toolbar tca-week">
        ${rowButton('left', 'Week before', () => moveWeek(-7))}<strong id="tcaWeekLabel" role="status"></strong>
        ${rowButton('right', 'Next week', () => moveWeek(7))}
        <span class="spacer"></span>
        <button type="button" class="btn" id="tcaApproveSelected" @click=${bulkApprove}></button>
        <button type="button" class="btn" @click=${openExport}>${icon('download')}Export to payroll</button>
      </div><div id="tcaBody"></div>`,
  );
  // The approve button was drawn without content, and gets its label, its count and its visibility
  // here.
  drawSelection();
  await readWeekRules();
  await refresh();
}

export function toggleSelect(id: number): void {
  // `delete` returns false when the id wasn't in the set, and only then is it added.
  if (!selectedIds.delete(id)) selectedIds.add(id);
  drawSelection();
}

export async function approveOne(id: number): Promise<void> {
  await attempt(async () => {
    await request('POST', `/api/time-clock/punches/${id}/approve`);
    // refresh drops the id as well, but only if its reading succeeds; the punch is approved in
    // either case.
    selectedIds.delete(id);
    await refresh();
  });
}

export async function rejectOne(id: number): Promise<void> {
  const options = { title: 'Reject Punch', placeholder: 'Reason (optional)', okLabel: 'Reject' };
  const reason = await appPrompt('Reject punch — reason (optional):', '', options);
  // Null ends it without a rejection, whereas an empty text is a valid answer, because the reason
  // is optional.
  if (reason === null) return;
  await attempt(async () => {
    await request('POST', `/api/time-clock/punches/${id}/reject`, { reason });
    showNotice('Punch rejected', 'success');
    selectedIds.delete(id);
    await refresh();
  });
}

export async function bulkApprove(): Promise<void> {
  // A copy, so that what gets approved is what the question counted, even if the selection changes
  // while the dialog is open.
  const ids = [...selectedIds];
  if (ids.length === 0 || !(await agreesTo(ids, `Approve ${ids.length} punch(es)?`))) return;
  // After a failed request the ticks stay for another try. The week is read again in both cases,
  // since the server's state may differ from what is on screen.
  if (await approve(ids)) selectedIds.clear();
  await refresh();
}

export async function approveEmployeeWeek(employeeId: number): Promise<void> {
  // Taken from the loaded week and not from the table, so it also works for an employee whose rows
  // are still a placeholder. Ticks play no part.
  const ids = punches.filter((punch) => punch.employee_id === employeeId && isApprovable(punch)).map(({ id }) => id);
  if (ids.length === 0) showNotice('Nothing pending for this employee', 'info');
  else if (await agreesTo(ids, `Approve all ${ids.length} pending punch(es) for this employee?`)) {
    await approve(ids);
    await refresh();
  }
}

export async function openPhoto(id: number): Promise<void> {
  await attempt(async () => {
    const photo = await readPhoto(id);
    const dialog = showModal('Clock-in photo', html`<img src=${photo} alt="Clock-in photo">`);
    dialog.classList.add('tca-photo-modal');
    // A click anywhere in the dialog closes it, the photo included.
    dialog.addEventListener('click', () => dismissDialog(dialog.id));
  });
}

export async function editPunch(id: number): Promise<void> {
  const punch = punches.find((each) => each.id === id);
  // The form is loaded at its first use. An id that is not in the loaded week does nothing.
  if (punch) await (await import('./punch-form.ts')).openPunchForm(punch, refresh);
}

export async function openExport(): Promise<void> {
  await (await import('./payroll-export.ts')).openPayrollExport(weekStart, weekEnd(), refresh);
}

/** Reads the whole week, however many punches it has, and leaves what is on screen until it is there. */
export async function refresh(): Promise<void> {
  const body = container?.querySelector<HTMLElement>('#tcaBody');
  // The view for work from elsewhere has no `#tcaBody`. The export hands over this method there
  // too, and it then ends here.
  if (!body) return;
  // Someone who steps quickly through the weeks starts several readings at once. `asking` ties
  // this one to the body, so that an older answer doesn't overwrite a newer week.
  const asking = askFor(body);
  const label = document.getElementById('tcaWeekLabel')!;
  label.textContent = `${formatDateDisplay(weekStart)} – ${formatDateDisplay(weekEnd())}`;
  body.ariaBusy = 'true';
  // A table that is already there stays, marked as busy, so that the page doesn't flicker after
  // each approval.
  if (!body.querySelector('table')) drawInPlace(body, html`<p class="text-muted">Loading…</p>`);
  try {
    const found = await asking.answer(readWeek());
    if (!found) return;
    punches = found;
    // Ticks survive a refresh only for punches that can still be approved. One that somebody else
    // approved or rejected meanwhile must not be sent again by the next bulk approval.
    const open = new Set(punches.filter(isApprovable).map(({ id }) => id));
    for (const id of selectedIds) if (!open.has(id)) selectedIds.delete(id);
    drawWeek(body);
  } catch (error) {
    if (!isAborted(error))
      drawInPlace(
        body,
        html`<p class="message message-error" role="alert">Unable to load: ${(error as Error).message}</p>`,
      );
  } finally {
    // An older reading that ends late must not take the busy mark away while a newer one is still
    // running.
    if (asking.isLatest()) body.ariaBusy = null;
  }
}

/** Without an answer the usual week holds. */
async function readWeekRules(): Promise<void> {
  // Settings are asked for only at home. Elsewhere, or when the request fails, null leads to 40
  // hours and a week from Monday.
  const settings = isAtHome() ? await readSettings().catch(() => null) : null;
  // `??` replaces only a missing value, so a threshold of 0 stays 0.
  thresholdHours = Number(settings?.ot_threshold_weekly_hours ?? usualThresholdHours);
  // The week that was chosen before is kept when the page is shown again; the threshold above is
  // renewed each time.
  if (weekStart) return;
  const today = todayLocal();
  // Adding 7 keeps the remainder from going negative. With a week from Monday, a Wednesday gives
  // (3 − 1 + 7) % 7 = 2 days back, and a Sunday (0 − 1 + 7) % 7 = 6, so Sunday ends the week.
  const daysInto = (parseLocalDate(today)!.getDay() - (settings?.workweek_starts_on ?? monday) + 7) % 7;
  weekStart = addDays(today, -daysInto);
}

async function readSettings(): Promise<ClockSettings> {
  return (await request<{ settings: ClockSettings }>('GET', '/api/time-clock/settings')).settings;
}

/** Two pages hold what most companies have in a week, so they are asked for at once. */
async function readWeek(): Promise<ListedPunch[]> {
  const read = (page: number) =>
    request<PunchList>(
      'GET',
      `/api/time-clock/punches?start_date=${weekStart}&end_date=${weekEnd()}&page=${page}&limit=${pageSize}`,
    );
  // Page 2 is requested before anyone knows whether it exists, so the server must answer a page
  // past the end with an empty list and not an error.
  const first = await Promise.all([read(1), read(2)]);
  // With 4 pages the length is 2 and the indexes 0 and 1 ask for pages 3 and 4. With one or two
  // pages nothing more is asked.
  const others = Array.from({ length: Math.max(0, first[0].pagination!.totalPages - 2) }, (_, index) =>
    read(index + 3),
  );
  // One failed page rejects the whole reading, so a week with gaps is never added up as if it were
  // complete.
  const all = [...first, ...(await Promise.all(others))].flatMap((page) => page.punches);
  // A punch that was made meanwhile moves others to the next page.
  return [...new Map(all.map((punch) => [punch.id, punch])).values()];
}

/**
 * Ticks, drawn tables and photos belong to the week that is left. They are cleared before the
 * reading, so the approve button can't send punches that are about to leave the screen.
 */
async function moveWeek(days: number): Promise<void> {
  weekStart = addDays(weekStart, days);
  selectedIds.clear();
  drawnEmployees.clear();
  forgetPhotos();
  drawSelection();
  await refresh();
}

function drawWeek(body: HTMLElement): void {
  drawSelection();
  // groupBy makes no empty groups, so the first punch of each is there to give the name for
  // sorting.
  const groups = [...Map.groupBy(punches, (punch) => punch.employee_id)].sort(([, [a]], [, [b]]) =>
    nameOf(a!).localeCompare(nameOf(b!)),
  );
  // The employee is the key, so a section's element stays with its person when the order changes.
  // The observer watches elements and relies on that.
  drawInPlace(
    body,
    groups.length > 0
      ? repeat(
          groups,
          ([employeeId]) => employeeId,
          ([employeeId, own]) => employeeTemplate(employeeId, own),
        )
      : html`<div class="empty-state"><strong>No punches in this week</strong>
          <p>People clock in at a kiosk, on their own link, or here. Settings → Time Clock prepares all three.</p></div>`,
  );
  // Runs after every drawing, as sections come and go. An observer reports once when it starts to
  // watch, so employees already in view get their table without any scrolling. Observing an
  // element twice has no effect.
  for (const section of body.querySelectorAll<HTMLElement>('[data-employee]'))
    if (!drawnEmployees.has(Number(section.dataset.employee))) employeesNearby.observe(section);
    else employeesNearby.unobserve(section);
  // Images that already have their photo carry a `src` and are left out.
  for (const thumbnail of body.querySelectorAll('.tca-photo-thumb:not([src])')) photosInSight.observe(thumbnail);
}

function drawSelection(): void {
  // The button is missing in the view for work from elsewhere, and when another page is open.
  const button = document.getElementById('tcaApproveSelected') as HTMLButtonElement | null;
  if (!button) return;
  button.classList.toggle('hidden', !mayReview());
  button.disabled = selectedIds.size === 0;
  draw(button, html`${icon('done')}Approve selected (${selectedIds.size})`);
}

function employeeTemplate(employeeId: number, own: readonly ListedPunch[]): TemplateResult {
  // Rejected punches don't count, but pending ones do, so the total is what the week would come to
  // if the rest were approved. A running punch without a duration adds 0.
  const minutes = own
    .filter((punch) => punch.approval_status !== 'rejected')
    .reduce((sum, punch) => sum + (punch.duration_minutes ?? 0), 0);
  // At a threshold of 40 hours, 2550 minutes leave 2550 − 2400 = 150, shown as 2.5 hours above.
  // Fewer minutes give 0 and no badge.
  const overtimeMinutes = Math.max(0, minutes - thresholdHours * 60);
  // Counts what approveEmployeeWeek would send, so a punch that still runs is not in the number.
  const pending = own.filter(isApprovable).length;
  const { employee_number: number } = own[0]!;
  return html`<section class="tca-employee" data-employee=${employeeId} aria-label=${nameOf(own[0]!)}>
    <header class="toolbar"><h2>${nameOf(own[0]!)}</h2>${number ? html`<span class="text-muted">${number}</span>` : nothing}
      <span class="spacer"></span><span>${hoursOf(minutes)} hours</span>
      ${overtimeMinutes > 0 ? html`<span class="badge badge-warning">${hoursOf(overtimeMinutes)} above ${thresholdHours}</span>` : nothing}
      ${
        pending > 0 && mayReview()
          ? html`<button type="button" class="btn btn-small" @click=${() => approveEmployeeWeek(employeeId)}>Approve all (${pending})</button>`
          : nothing
      }</header>
    ${
      drawnEmployees.has(employeeId)
        ? renderPunchDetail(own)
        : html`<div style="height: ${(own.length + 1) * rowPx}px"></div>`
    }
  </section>`;
}

function renderPunchDetail(own: readonly ListedPunch[]): TemplateResult {
  // Sorted as instants and into a new array, which leaves the loaded list in its order.
  const sorted = own.toSorted((a, b) => Date.parse(a.punch_in_at) - Date.parse(b.punch_in_at));
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th class="col-tick"><span class="visually-hidden">Select</span></th><th class="col-date">Date</th><th class="col-number">Clock In</th>
      <th class="col-number">Clock Out</th><th class="col-quantity amount">Duration</th><th class="roomy tca-notes">Project / Notes</th><th class="col-status roomy">Status</th>
      <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${repeat(sorted, ({ id }) => id, punchTemplate)}</tbody></table></div>`;
}

function punchTemplate(punch: ListedPunch): TemplateResult {
  const { id, punch_in_at: from, punch_out_at: until, approval_status: status } = punch;
  // The day is that of the clock-in in the browser's time zone, so a shift over midnight stands
  // under the day on which it began.
  const [date, time] = [formatDateDisplay(localDateStr(new Date(from))), formatTime(from)];
  // Names the person and the time in each label, because a screen reader would otherwise read the
  // same "Approve" on every row.
  const what = `${nameOf(punch)}, ${date} ${time}`;
  // Approving needs an end, rejecting only the pending status. Editing depends on the export
  // alone, so an approved punch can be corrected until payroll has it.
  const approvable = mayReview() && isApprovable(punch);
  return html`<tr>
    <td class="col-tick">${
      approvable
        ? html`<input type="checkbox" aria-label="Select ${what}" .checked=${selectedIds.has(id)} @change=${() => toggleSelect(id)}>`
        : nothing
    }</td>
    <td class="date">${date}</td>
    <td class="date">${time}</td>
    <td class="date">${until ? formatTime(until) : html`<span class="status status-paid">Still on clock</span>`}</td>
    <td class="amount leads ${punch.is_too_long ? 'text-danger' : ''}">${punch.duration_minutes === null ? '–' : hoursOf(punch.duration_minutes)}</td>
    <td class="roomy tca-notes">${notesTemplate(punch)}</td>
    <td class="col-status roomy"><span class="status ${statusLook[status]} ${status}" title=${punch.rejection_reason ?? ''}>${status}</span></td>
    <td class="row-actions">
      ${approvable ? rowButton('done', 'Approve', () => approveOne(id), `Approve ${what}`) : nothing}
      ${mayReview() && status === 'pending' ? rowButton('close', 'Reject', () => rejectOne(id), `Reject ${what}`) : nothing}
      ${mayReview() && !punch.exported_to_payroll ? rowButton('edit', 'Edit', () => editPunch(id), `Edit ${what}`) : nothing}
    </td></tr>`;
}

function notesTemplate(punch: ListedPunch): TemplateResult {
  const { id, project_name: project, punch_out_notes: notes, manager_note: note } = punch;
  // The tooltip carries the whole text; empty parts are left out so that no dash stands alone.
  const text = [project, notes, note].filter(Boolean).join(' — ');
  return html`<div class="tca-detail">
    ${
      punch.has_photo
        ? html`<button type="button" class="tca-photo" title="Show the photo" @click=${() => openPhoto(id)}
      ><img class="tca-photo-thumb" data-id=${id} alt="Clock-in photo"></button>`
        : nothing
    }
    ${punch.is_too_long ? html`<span class="badge badge-warning" title="Longer than the longest shift">Forgot to clock out?</span>` : nothing}
    ${placeTemplate('in', punch.punch_in_latitude, punch.punch_in_longitude)}
    ${placeTemplate('out', punch.punch_out_latitude, punch.punch_out_longitude)}
    <span class="clip" title=${text}>${project ? html`<strong>${project}</strong>` : nothing}${notes ? ` — ${notes}` : nothing}${
      note ? html` <em>${note}</em>` : nothing
    }</span></div>`;
}

function placeTemplate(
  label: string,
  latitude: number | null,
  longitude: number | null,
): TemplateResult | typeof nothing {
  // Compared with null, so that a latitude of 0, on the equator, still gets its link.
  if (latitude === null) return nothing;
  return html`<a class="tca-geo-link" target="_blank" rel="noopener noreferrer"
    href="https://www.google.com/maps?q=${latitude},${longitude}">${icon('place')}${label}</a>`;
}

/** The photo needs the session, which an image's own address can't send. */
async function showThumbnail(image: HTMLImageElement): Promise<void> {
  // Taken off before the request, or scrolling away and back while it runs would start a second
  // one.
  photosInSight.unobserve(image);
  try {
    image.src = await readPhoto(Number(image.dataset.id));
  } catch {
    // A photo that can't be read takes its button along, and the rest of the row stays usable.
    image.closest('button')?.remove();
  }
}

async function readPhoto(id: number): Promise<string> {
  const known = photos.get(id);
  if (known) return known;
  // An object URL keeps its data in memory until it is revoked. `photos` therefore remembers each
  // one, both to avoid a second download and for forgetPhotos to release it.
  const photo = URL.createObjectURL(await requestFile('GET', `/api/time-clock/punches/${id}/photo`));
  photos.set(id, photo);
  return photo;
}

function forgetPhotos(): void {
  // Must come before the map is cleared, as the addresses are known nowhere else.
  for (const photo of photos.values()) URL.revokeObjectURL(photo);
  photos.clear();
}

/** False when nothing was approved. */
async function approve(ids: readonly number[]): Promise<boolean> {
  return attempt(async () => {
    const { approved, errors } = await request<BulkApproval>('POST', '/api/time-clock/punches/bulk-approve', {
      punch_ids: ids,
    });
    // Each reason is named once, however many punches share it: three refusals for two reasons
    // give two texts after the count.
    const why = errors.length > 0 ? `: ${[...new Set(errors.map(({ error }) => error))].join(', ')}` : '';
    showNotice(`Approved ${approved} of ${ids.length}${why}`, errors.length > 0 ? 'warning' : 'success');
  });
}

/** Whoever approves many at once may overlook a shift that nobody ended, or one whose other end is missing. */
function agreesTo(ids: readonly number[], question: string): Promise<boolean> {
  // Looks only at the loaded week, where ids that can be ticked come from.
  const chosen = punches.filter(({ id }) => ids.includes(id));
  const tooLong = chosen.filter((punch) => punch.is_too_long).length;
  // Only a duration of exactly 0 counts; null means that the punch has no duration yet.
  const empty = chosen.filter((punch) => punch.duration_minutes === 0).length;
  const message = [
    question,
    tooLong > 0 && `Forgot to clock out? Longer than the longest shift: ${tooLong}`,
    empty > 0 && `Forgot to clock in? Nothing will be paid for those without any time: ${empty}`,
  ];
  return confirmDialog({ title: 'Approve', message: message.filter(Boolean).join('\n\n'), confirmText: 'Approve' });
}

/** True when it worked; otherwise the user was told why not. */
async function attempt(work: () => Promise<unknown>): Promise<boolean> {
  // refresh handles its own failures, so where it runs inside `work`, a false result comes from
  // the request before it.
  try {
    await work();
    return true;
  } catch (error) {
    showFailure(error);
    return false;
  }
}

const nameOf = ({ first_name: first, last_name: last }: ListedPunch) => `${first} ${last}`;
const hoursOf = (minutes: number) => formatNumber(minutes / 60);

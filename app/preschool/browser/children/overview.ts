// How full the rooms are, whether they have enough staff, and who waits for a seat.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { recordPart } from '../../../frame/browser/record-parts.ts';
import { request } from '../../../frame/browser/request.ts';
import type { AgingReport, EnrollmentReport, ListedChild, RoomReport } from '../../common/preschool.ts';
import { psOpenRoom } from '../setup/setup-forms.ts';
import { psEnrollFromWaitlist, psOpenChild } from './child-form.ts';

/**
 * Needs two reports: enrollment gives the rooms, the waitlist and the totals, while aging is used
 * for the past due figure alone. They are requested together, and a failure of either keeps the
 * whole pane from being drawn.
 */
export async function show(pane: HTMLElement): Promise<void> {
  const answers = await latest(
    pane,
    Promise.all([
      request<EnrollmentReport>('GET', '/api/preschool/reports/enrollment'),
      request<AgingReport>('GET', '/api/preschool/reports/aging'),
    ]),
  );
  // Leaves the pane as it is when `latest` has no answer to draw.
  if (!answers) return;
  const [{ rooms, waitlist, unassigned, totals }, aging] = answers;
  // Whatever is owed beyond the current bucket is late. With 900 owed in total and 650 of it
  // current, 250 is past due, and the figure turns red; at 0 it keeps its normal colour.
  const late = aging.totals.total - aging.totals.current;
  // The room totals leave out children without a classroom, so they are added to the first figure:
  // 18 in rooms and 2 unassigned show as 20 enrolled. The warning explains why the Enrolled column
  // then adds up to less than that figure.
  draw(
    pane,
    html`<dl class="figures">${figure('Enrolled', `${totals.enrolled + unassigned}`)}
        ${figure('Licensed seats', String(totals.capacity))}${figure('Waitlist', String(waitlist.length))}
        ${figure('Monthly tuition', leadingAmount(totals.monthly_tuition))}
        ${figure('Past due', leadingAmount(late), late > 0 ? 'text-danger' : '')}</dl>
      ${
        unassigned > 0
          ? html`<div class="message message-warning">${unassigned} enrolled without a classroom: they count in none of the rooms below.</div>`
          : nothing
      }
      ${recordPart({
        title: 'Rooms',
        heads: html`<th>Room</th><th class="col-quantity amount">Enrolled</th><th class="col-quantity amount roomy">Seats</th>
          <th class="col-quantity amount roomy">Open</th><th class="col-quantity amount roomy">Waitlist</th>
          <th class="col-amount amount roomy">Tuition</th><th class="col-status">Staff</th>`,
        rows: rooms.map(roomRow),
        empty: 'Add each room with its seats and staffing ratio, and see here whether it is full or short of staff.',
        actions: html`<button type="button" class="btn btn-small writes" @click=${() => psOpenRoom()}>${icon('add')}Classroom</button>`,
      })}
      ${recordPart({
        title: 'Waitlist',
        heads: html`<th>Child</th><th class="roomy">Family</th><th class="roomy">Room</th><th class="col-date">Since</th><th></th>`,
        rows: waitlist.map(waitingRow),
        empty: 'Nobody waits for a seat.',
      })}`,
  );
}

/**
 * Both verdicts, `over_capacity` and `ratio_ok`, come with the report; nothing is compared here. A
 * room with enough staff shows just the number assigned, one that falls short shows both numbers,
 * such as 1 of 2. An overfull room has its enrolled count in red.
 */
const roomRow = (
  room: RoomReport,
) => html`<tr><td>${room.name} <small class="text-muted">${room.age_group ?? ''}</small></td>
  <td class="amount ${room.over_capacity ? 'text-danger' : ''}">${room.enrolled}</td><td class="amount roomy">${room.capacity}</td>
  <td class="amount roomy">${room.open_seats}</td><td class="amount roomy">${room.waitlist}</td>${amountCell(room.monthly_tuition, 'roomy')}
  <td class="col-status">${
    room.ratio_ok
      ? html`<span class="status status-paid">${room.staff_assigned}</span>`
      : html`<span class="status status-refused">${room.staff_assigned} of ${room.staff_required}</span>`
  }</td></tr>`;

/**
 * The name opens the form with the whole child, which the form needs to fill its fields and to
 * send back `updated_at`. The Enroll button needs only the id and enrolls at once, without opening
 * the form. A child who waits for no particular room gets an empty cell.
 */
const waitingRow = (child: ListedChild) => html`<tr>
  <td><button type="button" class="btn-link" @click=${() => psOpenChild(child)}>${child.first_name} ${child.last_name}</button></td>
  <td class="roomy">${child.family_name}</td><td class="roomy">${child.classroom_name ?? ''}</td>
  <td class="date">${formatDateDisplay(child.waitlist_date)}</td>
  <td class="row-actions"><button type="button" class="btn btn-small btn-quiet writes" aria-label="Enroll ${child.first_name} ${child.last_name}"
    @click=${() => psEnrollFromWaitlist(child.id)}>Enroll</button></td></tr>`;

// Classrooms, and what a month of care costs by schedule.
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { recordPart } from '../../../frame/browser/record-parts.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Classroom, TuitionPlan } from '../../common/preschool.ts';
import { psOpenPlan, psOpenRoom } from './setup-forms.ts';

export async function show(pane: HTMLElement): Promise<void> {
  // Both lists are asked for at the same time and `latest` wraps the pair, so the pane is drawn
  // once with both. If one request rejects, neither list is drawn.
  const answers = await latest(
    pane,
    Promise.all([
      request<Classroom[]>('GET', '/api/preschool/classrooms'),
      request<TuitionPlan[]>('GET', '/api/preschool/plans'),
    ]),
  );
  // Nothing to draw; what the pane shows stays.
  if (!answers) return;
  const [rooms, plans] = answers;
  // The extra arrow function drops the click event. `psOpenRoom` and `psOpenPlan` take an optional
  // record, and handed over as the handler itself they would get the event and open it for
  // editing.
  const add = (text: string, open: () => unknown) =>
    html`<button type="button" class="btn btn-small writes" @click=${() => open()}>${icon('add')}${text}</button>`;
  // Inactive rooms and plans stay in the lists, greyed, since the Edit button of their row is the
  // way to make them active again. A ratio of 10 is written as 1:10. An age group or schedule of
  // null leaves its cell empty.
  draw(
    pane,
    html`${recordPart({
      title: html`Classrooms<span data-help-tip="ps-ratio"></span>`,
      heads: html`<th>Room</th><th class="roomy">Ages</th><th class="col-quantity amount">Capacity</th><th class="col-quantity amount roomy">Ratio</th>
        <th class="col-quantity amount roomy">Staff</th><th class="col-quantity amount roomy">Enrolled</th><th></th>`,
      rows: rooms.map(
        (
          room,
        ) => html`<tr class=${room.is_active ? '' : 'text-muted'}><td><strong>${room.name}</strong></td><td class="roomy">${room.age_group ?? ''}</td>
          <td class="amount">${room.capacity}</td><td class="amount roomy">1:${room.ratio_children_per_staff}</td>
          <td class="amount roomy">${room.staff_assigned}</td><td class="amount roomy">${room.enrolled}</td>
          <td class="row-actions">${edit(room.name, () => psOpenRoom(room))}</td></tr>`,
      ),
      empty:
        'Add each room with its licensed capacity and the child-to-staff ratio your state requires for that age group.',
      actions: add('Classroom', psOpenRoom),
    })}
    ${recordPart({
      title: 'Tuition plans',
      heads: html`<th>Plan</th><th class="roomy">Schedule</th><th class="col-amount amount">Monthly</th><th class="col-quantity amount roomy">Enrolled</th><th></th>`,
      rows: plans.map(
        (
          plan,
        ) => html`<tr class=${plan.is_active ? '' : 'text-muted'}><td><strong>${plan.name}</strong></td><td class="roomy">${plan.schedule_description ?? ''}</td>
          ${amountCell(plan.monthly_amount, 'col-amount')}<td class="amount roomy">${plan.enrolled}</td>
          <td class="row-actions">${edit(plan.name, () => psOpenPlan(plan))}</td></tr>`,
      ),
      empty:
        'E.g. "Full day, 5 days — $1,100/mo", "Half day, 3 days — $520/mo". Any child can also carry a custom rate.',
      actions: add('Plan', psOpenPlan),
    })}`,
  );
}

/**
 * Stands below `show` as a constant, which is fine because `show` is called after the whole module
 * has run. The label carries the name, so that a screen reader can tell one Edit button from the
 * next. `open` may be the handler itself here: the callers pass functions without parameters,
 * which ignore the event.
 */
const edit = (name: string, open: () => unknown) =>
  html`<button type="button" class="btn btn-small btn-quiet writes" aria-label="Edit ${name}" @click=${open}>Edit</button>`;

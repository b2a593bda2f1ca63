// Plans of services, and how many of its bookings each customer has used.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { drawInPlace, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { recordPart } from '../../../frame/browser/record-parts.ts';
import { type MenuItem, openRowMenu } from '../../../frame/browser/records/row-menu.ts';
import { request } from '../../../frame/browser/request.ts';
import { type Enrolment, monthsOfCycle, type ServicePlan } from '../../common/appointments.ts';
import { appointmentsChanged } from './changes.ts';
import { cycleWords, dovariEnrollCustomer, dovariOpenPlanModal } from './plan-forms.ts';
import { placeIn } from './tab-place.ts';

/**
 * Shows a company's plans and, below them, the enrolled customers with the bookings they have
 * used. Both lists are read together and drawn in one go; without an answer, what is on screen
 * stays. Plans without a price are left out, and planRow relies on that. The row menus lead to the
 * modals for plans or to deactivate and end, which announce a change once it is done so that the
 * lists can be read again.
 */
export async function show(pane: HTMLElement): Promise<void> {
  const answer = await latest(
    pane,
    Promise.all([
      request<ServicePlan[]>('GET', '/api/dovari/plans'),
      request<Enrolment[]>('GET', '/api/dovari/subscriptions?status=active'),
    ]),
  );
  if (!answer) return;
  const [plans, enrolments] = answer;
  drawInPlace(
    placeIn(pane),
    html`${recordPart({
      title: 'Plans',
      heads: html`<th>Plan</th><th class="col-type roomy">Bookings</th><th class="col-type roomy">For</th><th class="col-amount amount">Price</th>
        <th class="col-status roomy">Status</th><th class="col-action folds"><span class="visually-hidden">Actions</span></th>`,
      rows: plans.filter((plan) => plan.price !== null).map(planRow),
      empty: 'A plan has a price and, if you want, a limit of bookings a month.',
    })}
    ${recordPart({
      title: 'Enrolled customers',
      heads: html`<th>Customer</th><th class="roomy">Plan</th><th class="col-type roomy">Period</th>
        <th class="col-type">Bookings used</th><th class="col-action folds"><span class="visually-hidden">Actions</span></th>`,
      rows: enrolments.map(enrolmentRow),
      empty: 'Nobody is enrolled yet.',
    })}
    <p class="text-muted">Plans count bookings. They send no invoices: write those yourself, or use a subscription.</p>`,
  );
}

/**
 * The menu is opened at currentTarget, which is the button itself; target could be the icon inside
 * it.
 */
const rowMenu = (name: string, items: readonly MenuItem[]): TemplateResult =>
  html`<button type="button" class="row-button writes" title="More" aria-label="More for ${name}" aria-haspopup="menu"
    @click=${({ currentTarget }: Event) => openRowMenu(currentTarget as HTMLElement, items)}>${icon('more')}</button>`;

/**
 * A plan that is no longer offered keeps its row and can still be edited, but its menu has neither
 * enrolling nor stopping.
 */
function planRow(plan: ServicePlan): TemplateResult {
  const { id, plan_name: name, price, billing_cycle, max_bookings_per_month: most, is_active: isActive } = plan;
  return html`<tr><td class="clip"><button type="button" class="btn-link" @click=${() => dovariOpenPlanModal(plan)}>${name}</button></td>
    <td class="roomy">${most ? `${most} a month` : 'No limit'}</td>
    <td class="roomy">each ${cycleWords[billing_cycle] ?? 'month'}</td>${amountCell(price!)}
    <td class="roomy"><span class="status status-${isActive ? 'paid' : 'void'}">${isActive ? 'Offered' : 'Not offered'}</span></td>
    <td class="row-actions folds">${rowMenu(name, [
      ...(isActive ? [{ text: 'Enroll a customer', icon: 'add' as const, run: () => dovariEnrollCustomer(id) }] : []),
      { text: 'Edit', icon: 'edit', run: () => dovariOpenPlanModal(plan) },
      ...(isActive ? [{ text: 'Stop offering', icon: 'void' as const, run: () => deactivate(plan) }] : []),
    ])}</td></tr>`;
}

function enrolmentRow(enrolment: Enrolment): TemplateResult {
  const { customer_name: name, plan_name, period_start, period_end, actual_bookings_used: used } = enrolment;
  const { max_bookings_per_month: ofMonth, billing_cycle: cycle } = enrolment;
  // The limit is for a month but the period may be longer, so the two are multiplied: 4 a month
  // over a cycle of 3 months allows 12. Then 12 used is within the limit and 13 is marked. An
  // enrollment without a cycle counts as monthly.
  const most = ofMonth && ofMonth * monthsOfCycle[cycle ?? 'monthly'];
  // Null stands for no limit, so such an enrollment is not marked however many bookings are used.
  const isOver = most !== null && used > most;
  return html`<tr><td class="clip">${name}</td><td class="clip roomy">${plan_name}</td>
    <td class="roomy date">${formatDateDisplay(period_start)} – ${formatDateDisplay(period_end)}</td>
    <td class=${isOver ? 'text-danger' : ''}>${used}${most ? ` of ${most}` : ''}</td>
    <td class="row-actions folds">${rowMenu(`${plan_name} of ${name}`, [
      { text: 'End enrollment', icon: 'close', run: () => end(enrolment) },
    ])}</td></tr>`;
}

/**
 * The change is announced only when askAndSend reports that it was done; otherwise the list stays
 * as drawn.
 */
async function deactivate({ id, plan_name }: ServicePlan): Promise<void> {
  const isDone = await askAndSend({
    title: 'Stop offering',
    message: `Stop offering ${plan_name}? Customers who have it keep it.`,
    confirmText: 'Stop offering',
    method: 'DELETE',
    path: `/api/dovari/plans/${id}`,
  });
  if (isDone) await appointmentsChanged();
}

/**
 * The enrollment's id is used under the path of subscriptions, not under that of plans. show asks
 * for active enrollments, so the row can go when the lists are read again after the announcement.
 */
async function end({ id, plan_name, customer_name }: Enrolment): Promise<void> {
  const isDone = await askAndSend({
    title: 'End enrollment',
    message: `End ${plan_name} of ${customer_name} today?`,
    confirmText: 'End it',
    method: 'POST',
    path: `/api/subscriptions/${id}/cancel`,
    body: {},
    done: 'Enrollment ended',
  });
  if (isDone) await appointmentsChanged();
}

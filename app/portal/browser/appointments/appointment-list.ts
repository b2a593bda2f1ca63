// All appointments, page by page, the latest first.
import { html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { appointmentStatuses, formatTime, type ListedAppointment } from '../../common/appointments.ts';
import { dovariShowDetail } from './appointment-detail.ts';
import { dovariEditAppointment, dovariOpenAppointmentModal } from './appointment-form.ts';
import { dovariStatusBadge, statusWords } from './status.ts';

/**
 * Lists the appointments in a tab, handing `listInTab` the columns, the filters and a `read` that
 * fetches one page for the current query. A row opens the detail modal, while its Edit action and
 * the button for a new appointment go straight to the form. Missing values are settled per column:
 * a dash for customer and service, nothing for the staff member, and 0 for the price. The columns
 * use `timesOf`, declared further down, which works because `show` is called only after the module
 * has loaded.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<ListedAppointment, unknown>(pane, {
    records: 'appointments',
    ids: { body: 'dovariApptListBody' },
    columns: [
      { title: 'Customer', show: (each) => each.customer_name || '-' },
      {
        title: 'Date',
        className: 'col-date',
        // The start time is repeated here in a span of the class `unless-roomy`, the counterpart
        // to the separate Time column with its class `roomy`.
        show: (each) =>
          html`${formatDateDisplay(each.appointment_date)}<span class="unless-roomy">&nbsp;${formatTime(each.start_time)}</span>`,
      },
      { title: 'Time', className: 'roomy', show: timesOf },
      { title: 'Service', className: 'roomy', show: (each) => each.service_name || each.title || '-' },
      { title: 'With', className: 'col-type spare', show: (each) => each.assigned_user_name ?? '' },
      { title: 'Price', className: 'col-amount roomy', show: (each) => each.price ?? 0 },
      { title: 'Status', className: 'col-status', show: (each) => dovariStatusBadge(each.status) },
    ],
    // Puts a row into words, with "appointment" standing in for a missing customer. The date is
    // the stored value, not the display format of the column.
    nameOf: (each) => `${each.customer_name ?? 'appointment'} on ${each.appointment_date}`,
    filters: html`<select class="form-select" name="status" aria-label="Status"><option value="">All</option>
      ${appointmentStatuses.map((status) => html`<option value=${status}>${statusWords[status]}</option>`)}</select>
      <label class="date-range"><span>From</span><input class="form-input" type="date" name="start_date"></label>
      <label class="date-range"><span>To</span><input class="form-input" type="date" name="end_date"></label>`,
    // The query already carries filters and page, so it is appended as it is. The server's
    // `appointments` are handed on as `rows`, the name the list expects.
    async read(query) {
      const path = `/api/dovari/appointments?${query}`;
      const answer = await request<{ appointments: ListedAppointment[]; pagination: Pagination }>('GET', path);
      return { rows: answer.appointments, pagination: answer.pagination };
    },
    open: ({ id }) => dovariShowDetail(id),
    rowActions: [{ text: 'Edit', icon: 'edit', run: ({ id }) => dovariEditAppointment(id) }],
    create: { text: 'New appointment', icon: 'add', run: () => dovariOpenAppointmentModal() },
    empty: {
      icon: 'calendar',
      title: 'No appointments found',
      text: 'Write the first one here, or let customers book online: you find that under Settings.',
    },
  });

/**
 * If one of the two times is empty it is dropped together with the dash, so a lone start time
 * stands by itself.
 */
const timesOf = ({ start_time, end_time }: ListedAppointment) =>
  [formatTime(start_time), formatTime(end_time)].filter(Boolean).join(' - ');

// The children in care and on the waitlist.
import { html, nothing } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { ListedChild } from '../../common/preschool.ts';
import { psOpenCharge } from '../billing/charge-form.ts';
import { psEnrollFromWaitlist, psOpenChild, psWithdraw } from './child-form.ts';
import { childStatus } from './child-status.ts';

/**
 * Describes the list to `listInTab`, which does the drawing. The last argument reads the children
 * without a filter, so it tells "no children at all" apart from "none with the chosen status". The
 * helpers at the end of the file are constants, usable here because `show` runs after the module
 * has loaded.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<ListedChild, unknown>(
    pane,
    {
      records: 'children',
      columns: [
        {
          title: 'Child',
          show: (child) =>
            html`${nameOf(child)}${child.date_of_birth ? html` <small class="text-muted">DOB ${formatDateDisplay(child.date_of_birth)}</small>` : nothing}`,
        },
        { title: 'Family', show: (child) => child.family_name },
        { title: 'Status', className: 'col-status', show: (child) => childStatus(child.status) },
        { title: 'Room', className: 'col-type roomy', show: (child) => child.classroom_name ?? '' },
        { title: 'Plan', className: 'col-type spare', show: (child) => child.plan_name ?? '' },
        { title: 'Rate/mo', className: 'col-amount', leads: true, show: (child) => child.monthly_rate },
        { title: 'Subsidy', className: 'col-amount roomy', show: (child) => child.subsidy_monthly_amount },
        { title: 'Started', className: 'col-date spare', show: (child) => child.start_date },
      ],
      nameOf,
      filters: html`<select class="form-select" id="psChStatus" name="status" aria-label="Status">
        <option value="enrolled,waitlist" selected>Enrolled + waitlist</option><option value="enrolled">Enrolled</option>
        <option value="waitlist">Waitlist</option><option value="withdrawn">Withdrawn</option><option value="">All</option></select>`,
      // The query carries the value of the status filter. A missing status is treated like "All".
      read: async (query) => ({ rows: await readChildren(query.get('status') ?? '') }),
      open: (child) => psOpenChild(child),
      rowActions: [
        { text: 'Add charge', icon: 'add', run: ({ id }) => psOpenCharge(id), isOffered: isEnrolled },
        {
          text: 'Enroll',
          icon: 'done',
          // Each status has its own actions: an enrolled child can be charged or withdrawn, one on
          // the waitlist can be enrolled, and a withdrawn one can only be edited.
          run: ({ id }) => psEnrollFromWaitlist(id),
          isOffered: ({ status }) => status === 'waitlist',
        },
        {
          text: 'Withdraw',
          icon: 'sign-out',
          // The name goes along because the withdrawal dialog shows it in its title and loads
          // nothing itself.
          run: (child) => psWithdraw(child.id, nameOf(child)),
          isOffered: isEnrolled,
        },
        { text: 'Edit', icon: 'edit', run: (child) => psOpenChild(child) },
      ],
      create: { text: 'Enroll Child', icon: 'add', run: () => psOpenChild() },
      empty: {
        icon: 'blocks',
        title: 'No children here',
        text: 'Click + Enroll Child — pick the family (or create it right there), the classroom and the tuition plan.',
      },
    },
    async () => (await readChildren('')).length === 0,
  );

/**
 * Shared by the first column, the list's own `nameOf` and the withdrawal, so a child is called the
 * same in all three.
 */
const nameOf = ({ first_name, last_name }: ListedChild) => `${first_name} ${last_name}`;
const isEnrolled = ({ status }: ListedChild) => status === 'enrolled';

/**
 * The parameter is left out when the status is empty, which asks for every child. The filter's
 * first option sends two statuses in one parameter, `status=enrolled%2Cwaitlist`, as
 * `URLSearchParams` encodes the comma.
 */
const readChildren = (status: string): Promise<ListedChild[]> =>
  request('GET', `/api/preschool/children?${new URLSearchParams(status ? { status } : {})}`);

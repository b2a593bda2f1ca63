// The firm's matters, the open ones first.
import { html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { ListedMatter } from '../../common/matters.ts';
import { inWords, statusBadge } from '../kit.ts';
import { lfOpenMatterDetail } from './matter.ts';
import { lfBillWip, lfChangeStatus, lfQuickTime } from './matter-forms.ts';

/**
 * Hands the whole list to listInTab as a description: how to read the rows, how to show them and
 * what can be done with one. The function at the end answers a separate question, whether there
 * are no matters at all, and so reads without filters; the default filter hides closed ones, and a
 * firm with only those would otherwise look like a new one.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<ListedMatter, unknown>(
    pane,
    {
      records: 'matters',
      columns: [
        { title: 'Matter #', className: 'col-number roomy', show: (matter) => matter.matter_number },
        {
          title: 'Name',
          // The mark stands in the name cell, so a matter without a cleared check is noticed in
          // the list already and not only on its own page.
          show: (matter) => html`${matter.matter_name}${matter.conflict_check_cleared ? nothing : uncleared}`,
        },
        { title: 'Client', show: (matter) => matter.customer_name },
        { title: 'Status', className: 'col-status', show: (matter) => statusBadge(matter.status) },
        { title: 'Billing', className: 'col-type spare', show: (matter) => inWords(matter.billing_method) },
        { title: 'Trust Balance', className: 'col-amount', show: (matter) => matter.trust_balance },
        { title: 'Unbilled WIP', className: 'col-amount roomy', leads: true, show: (matter) => matter.unbilled_amount },
        { title: 'SOL', className: 'col-date spare', show: (matter) => (matter.sol_alert ? alarm(matter) : '') },
      ],
      nameOf: (matter) => `${matter.matter_number} ${matter.matter_name}`,
      search: { id: 'lfMatterSearch' },
      filters: html`<select class="form-select" id="lfMatterStatus" name="status" aria-label="Status">
        <option value="prospective,active,on_hold" selected>Open (default)</option><option value="active">Active only</option>
        <option value="closed,settled,withdrawn">Closed / Settled / Withdrawn</option><option value="">All</option></select>`,
      // Turns the list's query into what the server takes: the search text is sent as q. An empty
      // text and the choice "All", whose value is empty, are left out instead of being sent blank.
      // Searching "smith" under the default choice gives q "smith" and status
      // "prospective,active,on_hold".
      async read(query) {
        const [text, status] = [query.get('search'), query.get('status')];
        return { rows: await readMatters({ ...(text && { q: text }), ...(status && { status }) }) };
      },
      // Only the id is passed on. The matter's page reads the rest itself, since a row here has no
      // costs or history to show.
      open: (matter) => lfOpenMatterDetail(matter.id),
      rowActions: [
        { text: 'Add time', icon: 'clock', run: ({ id }) => lfQuickTime(id) },
        { text: 'Bill unbilled work', icon: 'invoice', run: ({ id }) => lfBillWip(id) },
        { text: 'Change status', icon: 'edit', run: ({ id, status }) => lfChangeStatus(id, status) },
      ],
      empty: {
        icon: 'scales',
        title: 'No matters yet',
        text: 'Every case or engagement is a matter. Click "New Matter" (top right) to run a conflict check and open your first one — retainers, time, and invoices all hang off it.',
      },
    },
    async () => (await readMatters({})).length === 0,
  );

/**
 * Serves both the filtered list and the check for any matter. URLSearchParams encodes the values,
 * so spaces, ampersands and the commas between statuses arrive intact. Without filters the address
 * just ends in a question mark.
 */
const readMatters = (filters: Record<string, string>): Promise<ListedMatter[]> =>
  request('GET', `/api/matters?${new URLSearchParams(filters)}`);

/**
 * Built once and used by all the rows, as nothing in it depends on the matter. It may stand below
 * show because the cells are drawn only after the whole module has loaded.
 */
const uncleared = html` <span class="text-warning" title="Conflict check not cleared">${icon('warning')}</span>`;

/**
 * Called only for rows with sol_alert set, so other matters have an empty cell even if they have a
 * date. When to alert is not worked out here. The title spells out what the short column heading
 * means.
 */
function alarm({ statute_of_limitations_date: date }: ListedMatter) {
  const day = formatDateDisplay(date);
  return html`<span class="text-danger" title="Statute of limitations ${day}">${day}</span>`;
}

// The firm's matters, the open ones first.
import type { Place } from '../../../frame/browser/address.ts';
import { html, nothing } from '../../../frame/browser/draw.ts';
import { fillForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedMatter } from '../../common/matters.ts';
import { inWords, statusBadge } from '../kit.ts';
import { lfOpenMatterDetail } from './matter.ts';
import { lfBillWip, lfChangeStatus, lfQuickTime } from './matter-forms.ts';

const openOnes = 'prospective,active,on_hold';
const finished = 'closed,settled,withdrawn';

export async function show(pane: HTMLElement, _place: Place): Promise<void> {
  const mounted = lists.get(pane.firstElementChild!) ?? mountList(pane);
  await mounted.load();
}

const lists = new WeakMap<Element, RecordList<ListedMatter>>();

function mountList(pane: HTMLElement): RecordList<ListedMatter> {
  const place = pane.appendChild(document.createElement('div'));
  place.className = 'tab-pane';
  /** Nobody has opened a matter yet, whatever the filters say. */
  let hasNone = false;
  const list = new RecordList<ListedMatter>(place, {
    records: 'matters',
    columns: [
      { title: 'Matter #', className: 'col-number roomy', show: (matter) => matter.matter_number },
      {
        title: 'Name',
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
        <option value=${openOnes} selected>Open (default)</option><option value="active">Active only</option>
        <option value=${finished}>Closed / Settled / Withdrawn</option><option value="">All</option></select>`,
    get filtersKeepAll() {
      return hasNone || undefined;
    },
    async read(query) {
      const [text, status] = [query.get('search'), query.get('status')];
      const rows = await readMatters({ ...(text && { q: text }), ...(status && { status }) });
      hasNone =
        rows.length === 0 && !text && status === openOnes && (await readMatters({ status: finished })).length === 0;
      return { rows };
    },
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
  });
  fillForm(place.querySelector('form')!, {});
  lists.set(place, list);
  return list;
}

const readMatters = (filters: Record<string, string>): Promise<ListedMatter[]> =>
  request('GET', `/api/matters?${new URLSearchParams(filters)}`);

const uncleared = html` <span class="text-warning" title="Conflict check not cleared">${icon('warning')}</span>`;

function alarm({ statute_of_limitations_date: date }: ListedMatter) {
  const day = formatDateDisplay(date);
  return html`<span class="text-danger" title="Statute of limitations ${day}">${day}</span>`;
}

// What donors allow their gifts to be spent on, and what is left of each.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { toCents } from '../../../frame/common/money.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ListedRestriction } from '../../common/restrictions.ts';
import { onRestrictionsChanged, restrictionsChanged } from '../changes.ts';
import { openReleaseRestrictionModal } from './release-form.ts';
import { showRestrictedEntries } from './restriction-entries.ts';
import { openEditDonorRestrictionModal, openNewDonorRestrictionModal } from './restriction-form.ts';
import { typeNames } from './type-names.ts';

const view = 'donor-restrictions';
const path = '/api/donor-restrictions';
/**
 * Kept for as long as the page lives, so the choice still holds when the view is left and shown
 * again.
 */
let withReleased = false;

/**
 * The handlers are wrapped in arrow functions, so the click event isn't passed on as an argument.
 */
const section = mountView(view, {
  actions: html`<button type="button" class="btn btn-quiet" id="toggleReleasedRestrictions"
      @click=${() => toggleReleasedRestrictions()}>Show Released</button>
    <button type="button" class="btn btn-primary writes" @click=${() => openNewDonorRestrictionModal()}>${icon('add')}New Restriction</button>`,
  body: html`<div id="donorRestrictionsList"></div>`,
});

/**
 * The list reads its rows through `read` and draws them by the columns. Its actions hand over to
 * the modals, which report a change when they are done, and that brings the list back to `read`.
 */
const list = new RecordList<ListedRestriction>(section.querySelector<HTMLElement>('#donorRestrictionsList')!, {
  records: 'restrictions',
  // Looks at `withReleased` at each call, so a reload after the toggle asks for the other set of
  // rows.
  async read() {
    const { restrictions } = await request('GET', withReleased ? `${path}?include_released=true` : path);
    return { rows: restrictions };
  },
  columns: [
    { title: 'Restriction', show: (each) => each.name },
    { title: 'Type', className: 'col-type', show: (each) => typeNames[each.restriction_type] },
    { title: 'Donor', className: 'roomy', show: (each) => each.donor_name },
    { title: 'Released when', className: 'spare', show: (each) => each.released_when_condition },
    { title: 'Original', className: 'col-amount roomy', show: (each) => each.original_amount },
    { title: 'Released', className: 'col-amount spare', show: (each) => each.released_amount },
    { title: 'Remaining', className: 'col-amount', leads: true, show: (each) => each.remaining_balance },
  ],
  nameOf: (each) => each.name,
  open: (each) => openEditDonorRestrictionModal(each.id),
  rowActions: [
    { text: 'Release', icon: 'done', isOffered: isReleasable, run: (each) => openReleaseRestrictionModal(each.id) },
    { text: 'Entries', icon: 'report', reads: true, run: (each) => showRestrictedEntries(each) },
    { text: 'Edit', icon: 'edit', run: (each) => openEditDonorRestrictionModal(each.id) },
    { text: 'Delete', icon: 'delete', run: (each) => deleteDonorRestriction(each.id) },
  ],
  create: { text: 'New Restriction', icon: 'add', run: () => openNewDonorRestrictionModal() },
  empty: {
    icon: 'lock',
    title: 'No active restrictions',
    text: 'Record here what a donor has given for a purpose, for a later time, or to be kept for good.',
  },
});
// The rows are read again whenever the view is shown, so changes made while another view was open
// turn up here.
registerView(view, { onShow: () => list.load() });
// Rows of the former company must not stay on the screen of the next one.
onCompanyChanged(() => list.reset());
/**
 * One handler serves both events: an entry in the journal can change what is left of a restriction
 * just as an edit of the restriction can.
 */
const readAnew = whileShown(view, () => list.load());
onRestrictionsChanged(readAnew);
onJournalChanged(readAnew);

/**
 * A restriction qualifies if it isn't permanent, is active and has at least a cent left; "0.00"
 * gives 0 cents and is refused. As a function declaration it is hoisted, so the list above can
 * already refer to it.
 */
function isReleasable({ restriction_type: type, status, remaining_balance }: ListedRestriction): boolean {
  return type !== 'permanent' && status === 'active' && toCents(remaining_balance)! > 0;
}

/**
 * Without a company there is nothing to ask for, so it answers an empty list without a request.
 * Otherwise it waits for the load and hands back the rows that the list now holds.
 */
export async function loadDonorRestrictions(): Promise<readonly ListedRestriction[]> {
  if (state.companyId === null) return [];
  await list.load();
  return list.rows;
}

/**
 * The flag must change before the load, which builds its address from it. The button names what
 * the next click will do, not the present state.
 */
export async function toggleReleasedRestrictions(): Promise<void> {
  withReleased = !withReleased;
  section.querySelector('#toggleReleasedRestrictions')!.textContent = withReleased ? 'Hide Released' : 'Show Released';
  await list.load();
}

export async function deleteDonorRestriction(id: number): Promise<void> {
  // The name comes from the rows at hand. An id that isn't among them, such as one called for
  // before the list was loaded, is asked about without a name.
  const name = list.rows.find((each) => each.id === id)?.name;
  const isAgreed = await confirmDialog({
    title: 'Delete restriction',
    message: `Delete donor restriction ${name ? `"${name}"` : 'this restriction'}? This cannot be undone.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!isAgreed) return;
  // Awaited before the notice, so a request that throws is not followed by word of success or a
  // refresh.
  await request('DELETE', `${path}/${id}`);
  showNotice('Donor restriction deleted', 'success');
  await restrictionsChanged();
}

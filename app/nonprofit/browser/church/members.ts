/*
 * Shows the giving households as a searchable list and leads from a row to the forms and reports
 * about that household. The list kit calls read with the current query, the rows come from the
 * server, and the columns turn each row into text. Opening, recording a gift, viewing the giving
 * and removing are handed to other modules, which get the member or its id. Nothing is kept here
 * between calls.
 */
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import type { Member } from '../../common/church.ts';
import { MEMBER_STATUSES } from '../../common/gifts.ts';
import { removeDonor } from '../donors/donor-removal.ts';
import { showGiving } from '../donors/giving.ts';
import { listInPane, paneHead } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { chOpenGift } from './gift-form.ts';
import { chOpenMember } from './member-form.ts';

export function paneMembers(pane: HTMLElement): Promise<void> {
  // The first four characters of the date, so '2031-04-09' gives '2031'. It serves the column
  // heading only; the amount below it is the ytd_total the server sends.
  const year = vxUi.today().slice(0, 4);
  // Phones have no room for the one beside the title.
  const add = html`<button type="button" class="btn writes" @click=${() => chOpenMember()}>${icon('add')}Member</button>`;
  return listInPane<Member>(pane, paneHead('Members & giving households', undefined, add), {
    records: 'members',
    search: { id: 'chMemSearch' },
    // Encoding keeps a search such as 'Smith & Sons' in one piece, since a bare & would end the q
    // parameter. Without a search, q is sent empty.
    async read(query) {
      const text = encodeURIComponent(query.get('search') ?? '');
      return { rows: await vxUi.api<Member[]>('GET', `/api/church/members?q=${text}`) };
    },
    columns: [
      { title: 'Name', show: (member) => member.donor_name },
      { title: 'Env #', className: 'col-number roomy', show: (member) => member.envelope_number },
      { title: 'Household', className: 'spare', show: (member) => member.household_members },
      {
        title: 'Status',
        className: 'col-type roomy',
        // A status without a label is shown as its raw key, so the cell is not left blank.
        show: (member) => MEMBER_STATUSES[member.member_status] ?? member.member_status,
      },
      {
        title: 'Contact',
        className: 'roomy',
        // Missing parts are dropped before joining, so a member with only a phone gets no stray
        // dot.
        show: (member) => [member.email, member.phone].filter(Boolean).join(' · '),
      },
      { title: 'Statement', className: 'col-status spare', show: (member) => member.statement_delivery },
      { title: `Given ${year}`, className: 'col-amount', leads: true, show: (member) => member.ytd_total },
      { title: 'Last gift', className: 'col-date roomy', show: (member) => member.last_gift_date },
    ],
    nameOf: (member) => member.donor_name,
    open: (member) => chOpenMember(member.id),
    rowActions: [
      { text: 'Giving', icon: 'report', reads: true, run: (member) => showGiving(member) },
      { text: 'Record a gift', icon: 'add', run: (member) => chOpenGift(member.id) },
      { text: 'Edit', icon: 'edit', run: (member) => chOpenMember(member.id) },
      { text: 'Remove', icon: 'delete', run: (member) => removeDonor(member.id, 'Remove this member?') },
    ],
    empty: {
      icon: 'people',
      title: 'No members yet',
      text: 'Add each giving household once — name, address and (optionally) an envelope number. Gifts are credited to them and their year-end statement builds itself.',
    },
  });
}

// A giving household.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import type { Member } from '../../common/church.ts';
import { type Donor, deliveries, MEMBER_STATUSES } from '../../common/gifts.ts';
import { givingChanged } from '../changes.ts';
import { memberList } from '../donors/member-list.ts';
import { vxUi } from '../kit/vx-ui.ts';

/**
 * The select looks up a label here for every entry of deliveries, so a new kind of delivery needs
 * a label here as well.
 */
const deliveryNames = { email: 'Email', print: 'Print', none: 'None' };

/**
 * The member found here, or null, steers the rest: the filled-in values, the title, the button
 * text and, at submit, whether a record is changed or created. Called without an id, it skips
 * loading the list and opens a blank form.
 */
export async function chOpenMember(memberId: number | null = null): Promise<void> {
  const member = memberId === null ? null : ((await memberList.load()).find(({ id }) => id === memberId) ?? null);
  const text = (
    id: string,
    label: string,
    value: string | null | undefined,
    more: { type?: string; hint?: string } = {},
  ) =>
    html`<label class="field"><span>${label}</span><input class="form-input" id=${id} type=${more.type ?? 'text'}
      placeholder=${more.hint ?? ''} value=${value ?? ''}></label>`;
  // chSubmitMember reads these inputs back by their ids, so an id has to be changed in both
  // places. A new member starts with the status 'member'. The blank delivery choice is offered
  // only for a new member; an existing one shows the stored delivery.
  const body = html`<div class="form-grid">
    <label class="field wide"><span>Household / name on statement</span>
      <input class="form-input" id="chMbName" required placeholder="John and Mary Smith" value=${member?.donor_name ?? ''}></label>
    <label class="field"><span>Envelope # ${vxUi.tip('ch-envelope')}</span>
      <input class="form-input" id="chMbEnv" value=${member?.envelope_number ?? ''}></label>
    <label class="field"><span>Status</span><select class="form-select" id="chMbStatus">${Object.entries(
      MEMBER_STATUSES,
    ).map(
      ([key, label]) =>
        html`<option value=${key} ?selected=${key === (member?.member_status ?? 'member')}>${label}</option>`,
    )}</select></label>
    ${text('chMbHousehold', 'Household members', member?.household_members, { hint: 'John, Mary, Emma, Luke' })}
    ${text('chMbEmail', 'Email', member?.email, { type: 'email' })}${text('chMbPhone', 'Phone', member?.phone, { type: 'tel' })}
    <label class="field wide"><span>Address</span><input class="form-input" id="chMbAddr" value=${member?.address_line1 ?? ''}></label>
    ${text('chMbCity', 'City', member?.city)}${text('chMbState', 'State', member?.state)}${text('chMbZip', 'ZIP', member?.postal_code)}
    <label class="field"><span>Year-end statement by</span><select class="form-select" id="chMbDelivery">
      ${member ? null : html`<option value="">Email, if there is an address</option>`}${deliveries.map(
        (delivery) =>
          html`<option value=${delivery} ?selected=${delivery === member?.statement_delivery}>${deliveryNames[delivery]}</option>`,
      )}</select></label>
  </div>`;
  const foot = html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">${member ? 'Save' : 'Add Member'}</button>`;
  const title = member ? `Edit ${member.donor_name}` : 'New Member';
  // The callback keeps the member as it was when the form opened, so the updated_at sent later
  // belongs to the values the user started from.
  await vxUi.openModal(title, body, foot, false, (requestKey) => chSubmitMember(member, requestKey));
}

/**
 * Gives false when nothing was saved and true once the change is stored and announced. A request
 * that throws passes through to the caller, with no success notice.
 */
async function chSubmitMember(member: Member | null, request_key: string): Promise<boolean> {
  // An emptied input is sent as null, not as an empty string. Delivery is different: with the
  // blank choice, the spread of an empty string adds no property, so the body has no
  // statement_delivery at all; with 'print' chosen it carries statement_delivery: 'print'.
  const body = {
    donor_name: vxUi.val('chMbName') || null,
    envelope_number: vxUi.val('chMbEnv') || null,
    member_status: vxUi.val('chMbStatus'),
    household_members: vxUi.val('chMbHousehold') || null,
    email: vxUi.val('chMbEmail') || null,
    phone: vxUi.val('chMbPhone') || null,
    address_line1: vxUi.val('chMbAddr') || null,
    city: vxUi.val('chMbCity') || null,
    state: vxUi.val('chMbState') || null,
    postal_code: vxUi.val('chMbZip') || null,
    ...(vxUi.val('chMbDelivery') && { statement_delivery: vxUi.val('chMbDelivery') }),
  };
  const path = '/api/church/members';
  // A change goes out as a PATCH with the updated_at of the opened record, for sendUnlessChanged
  // to work with. A new member has no such stamp and carries the request key of the modal instead.
  const saved = member
    ? await sendUnlessChanged({ ...body, updated_at: member.updated_at }, (sent) =>
        vxUi.api<Donor>('PATCH', `${path}/${member.id}`, sent),
      )
    : await vxUi.api<Donor>('POST', path, { ...body, request_key });
  // An empty result means the change was not stored, so neither the notice nor the refresh may
  // follow.
  if (!saved) return false;
  showNotice(member ? 'Member updated' : 'Member added', 'success');
  await givingChanged();
  return true;
}

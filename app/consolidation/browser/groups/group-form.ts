// The form of a consolidation group: its parent, what its matcher tolerates, and the other companies in it.
import { currencyList, currencyOption } from '../../../documents/browser/exchange-rates.ts';
import { draw, drawInto, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { ConsolidationGroup, GroupMember } from '../../common/groups.ts';
import { consolidation, readGroupsAndCompanies } from '../consolidation-view.ts';

/**
 * Keeps one modal for both new and stored groups. Opening it leads to fill, which loads the lists,
 * remembers the stored group in edited, or null, and draws the fields and a row for every member
 * but the parent. The rows exist only in the page: addMember draws them, their buttons take them
 * away, and save reads back whatever stands there. save also looks at edited to decide between
 * changing and creating, so fill has to have run before it.
 */
const modal = mountModal({
  id: 'consolidationGroupModal',
  title: 'Consolidation Group',
  size: 'large',
  body: html`<div class="form-grid">
      <label class="field wide"><span>Name</span><input class="form-input" name="name" maxlength="200" required></label>
      <label class="field"><span>Parent company</span><select class="form-select" name="parent_company_id" id="consolidationParent" required></select></label>
      <label class="field"><span>Reporting currency</span><select class="form-select" name="reporting_currency" id="consolidationCurrency"
        title="Amounts are added up as they stand in the books"></select></label>
      <label class="field"><span>Amounts may differ by</span><input class="form-input amount amount-field" name="match_amount_tolerance" inputmode="decimal" value="1.00"></label>
      <label class="field"><span>Dates may differ by (days)</span><input class="form-input" type="number" min="0" max="365" name="match_date_window_days" value="7"></label>
    </div>
    <fieldset class="stack consolidation-members"><legend>Other companies of the group</legend>
      <div class="member-row field-label" aria-hidden="true"><span>Company</span><span>Ownership %</span><span>Acquired</span></div>
      <div class="stack" id="consolidationMembers"></div>
      <div><button type="button" class="btn btn-quiet" @click=${() => addMember()}>${icon('add')}Add company</button></div></fieldset>`,
  onOpen: fill,
  save,
  openSaved: openConsolidationGroupModal,
});
const form = modal.querySelector('form')!;
/**
 * Looked up afresh at each call, as rows come and go. The child selector passes over the heading
 * row, which has the same class but stands outside the container.
 */
const rows = () => [...document.querySelectorAll<HTMLElement>('#consolidationMembers > .member-row')];
let edited: ConsolidationGroup | null = null;

/** For a new group, or with its id for a stored one. */
export async function openConsolidationGroupModal(groupId?: number): Promise<boolean> {
  return openModal('consolidationGroupModal', groupId);
}

async function fill(groupId?: number): Promise<void> {
  const [currencies] = await Promise.all([currencyList.load(), readGroupsAndCompanies()]);
  // Without an id nothing matches, and null marks a new group.
  edited = consolidation.groups.find(({ id }) => id === groupId) ?? null;
  modal.querySelector('.modal-title')!.textContent = edited ? 'Edit Group' : 'New Group';
  const parent = field('consolidationParent');
  // The parent's own member record goes along, so that an archived parent still has an option to
  // show.
  draw(parent, companyOptions(edited?.members.find((member) => member.company_id === edited!.parent_company_id)));
  // The parent of a stored group is fixed; save takes it from edited instead of this field.
  parent.disabled = edited !== null;
  draw(field('consolidationCurrency'), currencies.map(currencyOption));
  // Comes after both selects have their options, since a select can't take a value it has no
  // option for. A stored currency overrides USD, and spreading null adds nothing.
  fillForm(form, { reporting_currency: 'USD', ...edited });
  // Rows of the last opening would otherwise stay above the new ones.
  draw(document.getElementById('consolidationMembers')!, '');
  for (const member of edited?.members ?? []) if (member.company_id !== edited!.parent_company_id) addMember(member);
  if (!edited) addMember();
}

/** An archived company is offered no more, but stays in its group. */
function companyOptions(member?: GroupMember): TemplateResult[] {
  const { companies } = consolidation;
  // With companies 3 and 5 on offer, a named member 7 adds a third option, while member 5 adds
  // none.
  const isArchived = member?.company_name && !companies.some(({ id }) => id === member.company_id);
  const offered = isArchived ? [...companies, { id: member.company_id, name: member.company_name! }] : companies;
  return [
    html`<option value="">— Select company —</option>`,
    ...offered.map(({ id, name }) => html`<option value=${id}>${name}</option>`),
  ];
}

function addMember(member?: GroupMember): void {
  const row = drawInto(document.getElementById('consolidationMembers')!, memberRowHtml(member));
  // Set once the options are drawn; a new row falls on the option without a value, which the
  // required select refuses.
  row.querySelector('select')!.value = String(member?.company_id ?? '');
  row.querySelector('button')!.addEventListener('click', () => row.remove());
}

/**
 * An ownership of 0 stays 0, as only a missing one becomes 100. The date field takes just year,
 * month and day, so 2024-03-01T00:00:00Z is cut to 2024-03-01.
 */
function memberRowHtml(member?: GroupMember): TemplateResult {
  return html`<div class="member-row">
    <select class="form-select" name="company_id" aria-label="Company" required>${companyOptions(member)}</select>
    <input class="form-input" type="number" name="ownership_pct" min="0" max="100" step="0.01" title="Ownership %" aria-label="Ownership %"
      value=${Number(member?.ownership_pct ?? 100)}>
    <input class="form-input" type="date" name="acquired_date" title="Acquired date (optional)" aria-label="Acquired date (optional)"
      value=${member?.acquired_date?.slice(0, 10) ?? ''}>
    <button type="button" class="row-button delete" title="Remove member" aria-label="Remove member">${icon('delete')}</button></div>`;
}

async function save(request_key: string): Promise<boolean> {
  // The member rows lie inside the same form, so their three names are taken out here and read row
  // by row below.
  const { company_id, ownership_pct, acquired_date, ...fields } = readForm(form);
  const members = rows().map(readForm);
  const parentId = String(edited?.parent_company_id ?? fields.parent_company_id);
  const chosen = [parentId, ...members.map((member) => member.company_id)];
  // The parent stands first in chosen, which puts member 0 at place 1. With parent 3 and members 5
  // and 3, chosen is 3, 5, 3: the last member, index 1, is first found at place 0, and 0 <= 1
  // marks it as a repeat.
  const twice = members.findIndex((member, index) => chosen.indexOf(member.company_id) <= index);
  if (twice >= 0) return complainAbout(rows()[twice]!.querySelector('select')!, 'This company is in the group already');
  const body = { ...fields, members, request_key };
  if (edited) await request('PUT', `/api/consolidation-groups/${edited.id}`, body);
  else await request('POST', '/api/consolidation-groups', body);
  showNotice(edited ? 'Consolidation group updated' : 'Consolidation group created', 'success');
  await showContent('consolidation');
  return true;
}

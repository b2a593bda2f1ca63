// The form for a deal, which shows what everybody gets while it is filled.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field, selectOf } from '../../../frame/browser/form.ts';
import {
  amountField,
  choiceField,
  dateField,
  fillRecord,
  labelled,
  notesField,
  numberField,
  pickerField,
  readRecord,
  textField,
} from '../../../frame/browser/form-fields.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { customerList, vendorList } from '../../../frame/browser/lists.ts';
import { loadVerticalSidebarVisibility } from '../../../frame/browser/main-app/sidebar.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker, vendorPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import type { SalesRep } from '../../../parties/common/sales-rep.ts';
import { computeDealSplit, type Deal, dealSides, type ListedDeal } from '../../common/deals.ts';
import { realEstateChanged } from '../changes.ts';
import '../help-tips.ts';
import { splitBox } from './split-box.ts';

/**
 * The field names are the record's keys: fill writes the deal into them and save reads it back
 * out, so a renamed field must match the deal's property. Input events bubble up to the grid,
 * which therefore redraws the split on typing in any of its fields. The notes stand outside the
 * grid, as they have no part in the sum.
 */
const modal = mountModal({
  id: 'reDealModal',
  title: html`<span id="reDlTitle"></span>`,
  size: 'large',
  body: html`<div class="form-grid" @input=${showSplit}>
    ${textField('Property address', { id: 'reDlAddress', name: 'property_address', placeholder: '123 Main St, Springfield', required: true, wide: true })}
    ${choiceField(
      'Side',
      dealSides.map((side) => [side, side] as const),
      { id: 'reDlSide', name: 'side', tip: 're-deal-side' },
    )}
    ${pickerField('Client (buyer/seller)', { id: 'reDlCustomer', name: 'customer_id' })}
    ${labelled('Agent', html`<select class="form-select" id="reDlRep" name="sales_rep_id" @change=${takeAgentsPercent}></select>`)}
    ${numberField('Agent split %', { id: 'reDlSplit', name: 'agent_split_percent', max: 100, step: 'any', placeholder: 'Auto from agent tier', tip: 're-agent-split' })}
    ${amountField('Sale price', { id: 'reDlPrice', name: 'sale_price' })}
    ${numberField('Commission rate %', { id: 'reDlRate', name: 'commission_rate', max: 100, step: 'any', placeholder: 'e.g. 3', tip: 're-commission-rate' })}
    ${amountField('Gross commission', { id: 'reDlGross', name: 'gross_commission', placeholder: 'In place of price × rate' })}
    ${amountField('Referral fee $', { id: 'reDlReferral', name: 'referral_fee' })}
    ${pickerField('Referral to (vendor)', { id: 'reDlVendor', name: 'referral_vendor_id' })}
    ${dateField('Contract date', { id: 'reDlContract', name: 'contract_date' })}
    ${dateField('Expected closing', { id: 'reDlClosing', name: 'expected_closing_date' })}
    ${amountField('Earnest money expected', { id: 'reDlEarnest', name: 'earnest_money_amount', tip: 're-earnest-money' })}
  </div><div id="reDlSplitBox"></div>${notesField('Notes', { id: 'reDlNotes', name: 'notes' })}`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="reDlSave"></button>`,
  onOpen: fill,
  save,
});
const form = modal.querySelector('form')!;
customerPicker(selectOf('reDlCustomer'), { placeholder: 'No client yet' });
vendorPicker(selectOf('reDlVendor'), { placeholder: 'Nobody' });
activateHelpTips(modal);

/**
 * Null while a new deal is entered. It decides in save between PATCH and POST, and keeps the
 * updated_at with which the deal was opened.
 */
let edited: ListedDeal | null = null;
/**
 * Read anew at each opening, and kept so that takeAgentsPercent can look up the chosen agent
 * without another request.
 */
let agents: readonly SalesRep[] = [];

export const reOpenNewDeal = (): Promise<boolean> => openModal('reDealModal', null);
export const reOpenEditDeal = (deal: ListedDeal): Promise<boolean> => openModal('reDealModal', deal);

/**
 * Runs at each opening, with null for a new deal. Title, button, agents and fields are all set
 * again here, because the same modal serves new, edited and closed deals in turn.
 */
async function fill(deal: ListedDeal | null): Promise<void> {
  // The three loads run side by side, and nothing below starts before all of them are there. If
  // one fails, edited and the fields stay as they were.
  [agents] = await Promise.all([request<SalesRep[]>('GET', '/api/sales-reps'), customerList.load(), vendorList.load()]);
  edited = deal;
  const isClosed = deal?.status === 'closed';
  document.getElementById('reDlTitle')!.textContent = deal
    ? `${isClosed ? '' : 'Edit '}Deal ${deal.deal_number}`
    : 'New Deal';
  document.getElementById('reDlSave')!.textContent = deal ? 'Save' : 'Create Deal';
  // A closed deal opens only to be looked at: there is no save button, and the inert body takes
  // neither clicks nor focus.
  document.getElementById('reDlSave')!.classList.toggle('hidden', isClosed);
  // It shows what was posted. Whoever has to correct that reopens the deal.
  form.querySelector<HTMLElement>('.modal-body')!.inert = isClosed;
  // An agent who is no longer active is left out unless this deal already has them. Without that
  // exception the select would have no option for the deal's agent, and saving would lose them.
  // The options must also be drawn before fillRecord, since a select can't take a value it has no
  // option for.
  draw(selectOf('reDlRep'), [
    html`<option value="">No agent</option>`,
    ...agents
      .filter((agent) => agent.is_active !== false || agent.id === deal?.sales_rep_id)
      .map((agent) => html`<option value=${agent.id}>${agent.name}</option>`),
  ]);
  // Number drops the trailing zeros, so "3.000" is shown as 3. A missing value stays empty, while
  // the text "0.00" counts as a value and is shown as 0.
  const percent = (value?: string | null) => (value ? Number(value) : '');
  // The later keys win over those of the deal, so the order of the spreads matters. For a new
  // deal, spreading null adds nothing and only the three keys below are given.
  fillRecord(form, {
    ...deal,
    ...{ agent_split_percent: percent(deal?.agent_split_percent), commission_rate: percent(deal?.commission_rate) },
    // An empty field says it better than 0.00.
    referral_fee: Number(deal?.referral_fee) ? deal!.referral_fee : null,
  });
  // A value set from code fires no input event by itself, so the box has to be drawn here for the
  // deal just filled in.
  showSplit();
}

/**
 * Puts the agent's usual percentage in place of what stood in the field: "60.00" becomes 60. With
 * "No agent", or an agent who has no usual percentage, the field keeps what it had. The select's
 * own input event has drawn the split before this with the old percentage, so it is drawn once
 * more.
 */
function takeAgentsPercent(): void {
  const agent = agents.find(({ id }) => String(id) === selectOf('reDlRep').value);
  if (agent?.default_commission_percent) field('reDlSplit').value = String(Number(agent.default_commission_percent));
  showSplit();
}

/** As the server works it out. */
function showSplit(): void {
  // Reads the fields just as save does, so the box shows the split of what would be sent. While no
  // gross commission results from them, the box is emptied.
  const split = computeDealSplit(readRecord(form));
  draw(document.getElementById('reDlSplitBox')!, split.gross === null ? nothing : splitBox(split));
}

/**
 * Returns false when an edit wasn't sent through, which tells the modal that nothing was saved.
 * The request key goes along only when a deal is created; an edit carries updated_at instead.
 */
async function save(request_key: string): Promise<unknown> {
  const deal = readRecord(form);
  // The counterpart of fill, which shows a fee of 0 as an empty field: an empty one goes back as
  // 0, not as null.
  deal.referral_fee ??= 0;
  if (edited) {
    // The time stamp is the one from the opening, not a fresh one. Only so can a change made by
    // somebody else meanwhile be noticed.
    const body = { ...deal, updated_at: edited.updated_at };
    const path = `/api/realestate/deals/${edited.id}`;
    if (!(await sendUnlessChanged(body, (sent) => request('PATCH', path, sent)))) return false;
    showNotice('Deal updated', 'success');
  } else {
    const { deal_number } = await request<Deal>('POST', '/api/realestate/deals', { ...deal, request_key });
    showNotice(`Deal ${deal_number} created`, 'success');
    // The first deal tells that the company is a broker.
    void loadVerticalSidebarVisibility();
  }
  // Not awaited, so that the modal needn't wait until the lists behind it have been read again.
  void realEstateChanged();
}

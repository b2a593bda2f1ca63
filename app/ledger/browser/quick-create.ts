// A small form that puts a customer or vendor on file without leaving the entry that names them.
import { html } from '../../frame/browser/draw.ts';
import { customerList, vendorList } from '../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import { request } from '../../frame/browser/request.ts';
import type { PartyType } from './party-field.ts';

export interface CreatedParty {
  type: PartyType;
  id: number;
  name: string;
}

type QuickCreateCallback = (type: PartyType, name: string, id: number) => unknown;

/**
 * The type also shapes the request: 'vendor' gives the path /api/vendors and the keys vendorName
 * and vendorId.
 */
const types = [
  { type: 'customer', label: 'Customer', list: customerList },
  { type: 'vendor', label: 'Vendor', list: vendorList },
] as const;

/** Set by code outside the bundle before it opens the form; it serves the next record that is created. */
let quickCreateCallback: QuickCreateCallback | null = null;
/**
 * Stays null until the server has stored the record, so closing the form earlier counts as giving
 * up.
 */
let created: CreatedParty | null = null;
let finish: ((party: CreatedParty | null) => void) | null = null;

const modal = mountModal({
  id: 'quickCreateModal',
  title: 'New customer or vendor',
  size: 'small',
  saveText: 'Create',
  body: html`
    <div class="segments" role="group" aria-label="Kind">${types.map(
      ({ type, label }) =>
        html`<button type="button" class="entity-type-btn" data-type=${type} @click=${() => chooseType(type)}>
          ${label}</button>`,
    )}</div>
    <label class="field" for="quickCreateName"><span>Name</span>
      <input class="form-input" id="quickCreateName" maxlength="100" autocomplete="off"></label>
    <label class="field" for="quickCreateEmail"><span>E-mail</span>
      <input class="form-input" id="quickCreateEmail" type="email" autocomplete="off"></label>`,
  // Clears what the last use left behind. Without a type neither button is selected, and saving is
  // refused until one is chosen.
  onOpen: (type: PartyType | null = null, name = '') => {
    created = null;
    chooseType(type);
    field('quickCreateName').value = name;
    field('quickCreateEmail').value = '';
  },
  save: saveQuickCreate,
  // Closing, not saving, answers the waiting caller. `finish` is then dropped, so a later closing
  // can't answer for an opening that is over.
  onClose: () => {
    finish?.(created);
    finish = null;
  },
});
publishValue(
  'quickCreateCallback',
  () => quickCreateCallback,
  (callback: QuickCreateCallback | null) => (quickCreateCallback = callback),
);

/** Resolves to the new customer or vendor, which the shared lists already hold, or to null when the user gives up. */
export async function openQuickCreate(type: PartyType | null, typedName: string): Promise<CreatedParty | null> {
  const answer = new Promise<CreatedParty | null>((resolve) => {
    // A caller still waiting from an earlier opening gets null; its `finish` is replaced next, and
    // its promise would never settle.
    finish?.(null);
    finish = resolve;
  });
  await openModal('quickCreateModal', type, typedName);
  return answer;
}

/**
 * Answers false, with nothing sent, when the trimmed name is empty or no type is chosen.
 */
async function saveQuickCreate(): Promise<boolean> {
  const name = field('quickCreateName').value.trim();
  const email = field('quickCreateEmail').value.trim();
  const kind = types.find(({ type }) => typeButton(type).classList.contains('selected'));
  if (name === '' || !kind) {
    showNotice('Please enter a name and select entity type', 'error');
    return false;
  }
  const { type, label, list } = kind;
  const answer = await request('POST', `/api/${type}s`, { [`${type}Name`]: name, email });
  // Set before the steps that can still fail, so that closing the form after such a failure still
  // reports the stored record.
  created = { type, id: answer[`${type}Id`], name };
  showNotice(`${label} created successfully!`, 'success');
  // Reloaded before the callback runs, so that it can already find the new id in the list.
  await list.reload();
  const callback = quickCreateCallback;
  // Cleared before the call: it serves one record, and a callback that sets another for the next
  // must not have it wiped.
  quickCreateCallback = null;
  await callback?.(type, name, created.id);
  return true;
}

/**
 * The 'selected' class is the only record of the choice, and saveQuickCreate reads it back. Null
 * deselects both buttons.
 */
function chooseType(chosen: PartyType | null): void {
  for (const { type } of types) {
    typeButton(type).classList.toggle('selected', type === chosen);
    typeButton(type).classList.toggle('active', type === chosen);
    typeButton(type).setAttribute('aria-pressed', String(type === chosen));
  }
}

function typeButton(type: PartyType): HTMLElement {
  return modal.querySelector<HTMLElement>(`.entity-type-btn[data-type="${type}"]`)!;
}

function field(id: string): HTMLInputElement {
  return document.getElementById(id) as HTMLInputElement;
}

// A small form that puts a customer or vendor on file without leaving the entry that names them.

import { html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import type { CreatedParty, PartyType } from '../../frame/browser/inputs/party-field.ts';
import { customerList, vendorList } from '../../frame/browser/lists.ts';
import { mountModal, saveModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import { request } from '../../frame/browser/request.ts';
import { endPartyRequest } from './party-requests.ts';

/**
 * `type` also builds the request: for 'vendor' the path is `/api/vendors`, the name is sent as
 * `vendorName` and the id is read from `vendorId`.
 */
const types = [
  { type: 'customer', label: 'Customer', list: customerList },
  { type: 'vendor', label: 'Vendor', list: vendorList },
] as const;

/** Code outside the bundle sets it before it opens the form. It serves one new record. */
let quickCreateCallback: ((type: PartyType, name: string, id: number) => unknown) | null = null;

/**
 * Null from each opening until the server has answered a save. Still null at closing, it means
 * that nothing was created.
 */
let created: CreatedParty | null = null;
/**
 * The opener's own callback, held from opening to closing.
 */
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
  onOpen: (type: PartyType | null = null, name = '', onFinish: typeof finish = null) => {
    // An earlier opener that still waits gets null before its callback is replaced, or it would
    // never hear an end.
    finish?.(null);
    finish = onFinish;
    created = null;
    chooseType(type);
    field('quickCreateName').value = name;
    field('quickCreateEmail').value = '';
  },
  save,
  onClose: () => {
    finish?.(created);
    finish = null;
    tellWhoWaits();
  },
});
// Page code that assigns the value reaches the variable of this module, which `tellWhoWaits` can
// then reset.
publishValue(
  'quickCreateCallback',
  () => quickCreateCallback,
  (callback: typeof quickCreateCallback) => (quickCreateCallback = callback),
);

/** Creates the record that stands in the form and closes it when that worked. */
export const saveQuickCreate = () => saveModal('quickCreateModal');

/**
 * Gives false when input is missing or the request fails, and true once the record exists.
 * `created` is set on the way, for `onClose` to pass on.
 */
async function save(requestKey: string): Promise<boolean> {
  const name = field('quickCreateName').value.trim();
  const email = field('quickCreateEmail').value.trim();
  // The choice is kept nowhere but in the `selected` class of the buttons. With neither selected,
  // `kind` is undefined.
  const kind = types.find(({ type }) => typeButton(type).classList.contains('selected'));
  if (name === '' || !kind) {
    showNotice('Please enter a name and select entity type', 'error');
    return false;
  }
  const { type, label, list } = kind;
  try {
    const answer = await request('POST', `/api/${type}s`, { [`${type}Name`]: name, email, request_key: requestKey });
    created = { type, id: answer[`${type}Id`], name };
  } catch (error) {
    showFailure(error, 'Error: ', 'Failed to create entity. Please try again.');
    return false;
  }
  showNotice(`${label} created successfully!`, 'success');
  // The record is on file whether or not the list can be read: the form must not offer to create it again.
  await list.reload().catch((error) => console.error('The list of names could not be read again:', error));
  return true;
}

/**
 * The callback is cleared before it is called, so one that is set during the call stays for the
 * next opening. Giving up the form clears it too, uncalled.
 */
function tellWhoWaits(): void {
  const forEither = quickCreateCallback;
  quickCreateCallback = null;
  if (created) forEither?.(created.type, created.name, created.id);
  // Requests for both kinds end here, whichever was created, and with null when nothing was.
  for (const { type } of types) endPartyRequest(type, created);
}

/**
 * Null leaves both buttons unselected, and `save` then refuses until one is clicked.
 */
function chooseType(chosen: PartyType | null): void {
  for (const { type } of types) {
    typeButton(type).classList.toggle('selected', type === chosen);
    typeButton(type).classList.toggle('active', type === chosen);
    typeButton(type).setAttribute('aria-pressed', String(type === chosen));
  }
}

/**
 * The `!` holds because the buttons are drawn from the same `types` that callers take their
 * argument from.
 */
function typeButton(type: PartyType): HTMLElement {
  return modal.querySelector<HTMLElement>(`.entity-type-btn[data-type="${type}"]`)!;
}

// The form for a customer or a vendor, for a new one as for one on file. Each kind adds the fields that only it has.
import { type Content, html } from '../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../frame/browser/form.ts';
import type { CreatedParty } from '../../frame/browser/inputs/party-field.ts';
import { latest } from '../../frame/browser/latest.ts';
import { requireCompanySelection } from '../../frame/browser/main-app/company-switch.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { renderCustomFieldsForEntity, saveCustomFieldValues } from '../../ledger/browser/dimensions/custom-fields.ts';
import {
  loadIntercompanyPartners,
  readIntercompanyPartner,
} from '../../ledger/browser/journal/intercompany-partner.ts';
import type { PartyKind } from '../common/party-kinds.ts';
import { ContactRows } from './contact-rows.ts';
import { deleteParty, type Party, togglePartyStatus } from './party-actions.ts';
import { partiesChanged, partyLists } from './party-changes.ts';
import { endPartyRequest, takePrefilledName } from './party-requests.ts';

interface Own {
  /** What the button of a new record says. */
  createText: string;
  /** Fields with the names of their columns, before those of the address. */
  fields: Content;
  /** More of them, at the end. */
  further: Content;
  /** Parts of their own width, below all fields. */
  below?: Content;
  /** Fills what a value by its column's name doesn't. */
  onFill?(party: Party | null): void;
  /** What the record says besides its fields. */
  read?(): Record<string, unknown>;
}

export interface PartyForm {
  openNew(): Promise<boolean>;
  edit(id: number | string): Promise<boolean>;
  toggleStatus(): Promise<void>;
  remove(): Promise<void>;
}

export function mountPartyForm(kind: PartyKind, own: Own): PartyForm {
  const { entityType, table, word, nameColumn } = kind;
  const modalId = `new${word}Modal`;
  const partner = [`${entityType}IntercompanyPartner`, `${entityType}IntercompanySection`] as const;
  const customFieldsId = `${entityType}CustomFields`;
  let edited: Party | null = null;
  let created: CreatedParty | null = null;
  /** Something was typed that only the form's own save stores. */
  let isTouched = false;

  const contacts = new ContactRows(kind, (email) => {
    field(`${entityType}Email`).value = email;
    // With all that was typed saved, closing the form has nothing to ask.
    if (!isTouched && !contacts.hasChanges()) markModalSaved(modalId);
  });
  const modal = mountModal({
    id: modalId,
    formId: `new${word}Form`,
    title: `Add New ${word}`,
    size: 'large',
    body: html`<input type="hidden" name="id" id="${entityType}Id">
      <div class="form-grid">${nameFields(kind)}${own.fields}</div>
      <div class="form-grid">${addressFields(entityType)}</div>
      <div class="form-grid">${own.further}</div>
      ${own.below}
      <div id=${customFieldsId}></div>
      <label class="field hidden" id=${partner[1]}><span>Stands for my company</span>
        <select class="form-select" id=${partner[0]}></select></label>
      ${contacts.template()}`,
    footer: html`<button type="button" class="btn btn-quiet text-danger writes" id="delete${word}Btn" @click=${remove}>Delete</button>
      <button type="button" class="btn btn-quiet writes" id="toggle${word}StatusBtn" @click=${toggleStatus}></button>
      <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
      <button type="submit" class="btn btn-primary"></button>`,
    onOpen: fill,
    save,
    openSaved: edit,
    onClose() {
      endPartyRequest(entityType, created);
    },
  });
  const form = modal.querySelector('form')!;

  for (const type of ['input', 'change'])
    form.addEventListener(type, ({ target }) => {
      isTouched ||= !(target as Element).closest('.contact-rows');
    });

  function fill(party: Party | null = null): void {
    edited = party;
    created = null;
    fillForm(form, party ?? { id: '', [nameColumn]: takePrefilledName() });
    own.onFill?.(party);
    isTouched = false;
    modal.querySelector('.modal-title')!.textContent = party ? `Edit ${word}` : `Add New ${word}`;
    modal.querySelector('[type="submit"]')!.textContent = party ? `Update ${word}` : own.createText;
    const statusButton = document.getElementById(`toggle${word}StatusBtn`)!;
    statusButton.textContent = party?.is_active === false ? 'Mark Active' : 'Mark Inactive';
    for (const button of [statusButton, document.getElementById(`delete${word}Btn`)!])
      button.classList.toggle('hidden', party === null);
    // The form can be typed in while these are on their way.
    void renderCustomFieldsForEntity(customFieldsId, entityType, party?.id ?? null);
    void loadIntercompanyPartners(...partner, party?.intercompany_partner_company_id);
    void contacts.load(party?.id ?? null);
  }

  async function save(requestKey: string): Promise<boolean> {
    if (!(await contacts.saveChanged())) return false;
    const { id: _, ...fields } = readForm(form);
    const body = { ...fields, ...own.read?.(), ...readIntercompanyPartner(...partner), request_key: requestKey };
    const path = `/api/${table}`;
    const { id, message } = edited
      ? await request('PUT', `${path}/${edited.id}`, body)
      : await request('POST', path, body);
    await saveCustomFieldValues(customFieldsId, entityType, id);
    showNotice(message, 'success');
    partiesChanged(kind);
    if (edited) return true;
    created = { type: entityType, id, name: fields[nameColumn] };
    // Whoever waits for the record chooses it from the list.
    await partyLists[entityType].load().catch((error) => console.error('The names could not be read again:', error));
    return true;
  }

  async function edit(id: number | string): Promise<boolean> {
    try {
      const party = await latest(form, request<Party>('GET', `/api/${table}/${Number(id)}`));
      return party !== undefined && (await openModal(modalId, party));
    } catch (error) {
      showFailure(error, '', `${word} not found`);
      return false;
    }
  }

  async function toggleStatus(): Promise<void> {
    if (edited && (await togglePartyStatus(kind, edited))) await closeModal(modalId);
  }

  async function remove(): Promise<void> {
    if (!edited || !(await deleteParty(kind, edited))) return;
    markModalSaved(modalId);
    await closeModal(modalId);
  }

  return {
    openNew: async () => requireCompanySelection(`${entityType} creation`) && openModal(modalId),
    edit,
    toggleStatus,
    remove,
  };
}

function nameFields({ entityType, nameColumn, word }: PartyKind): Content {
  return html`<label class="field"><span>${word} name</span>
      <input class="form-input" id="${entityType}Name" name=${nameColumn} required minlength="2" maxlength="100" autocomplete="off"></label>
    ${textField(`${entityType}Company`, 'company_name', 'Business name', 100)}`;
}

function addressFields(prefix: string): Content {
  return html`${textField(`${prefix}Email`, 'email', 'Email', 254, 'email')}${textField(`${prefix}Phone`, 'phone', 'Phone', 50, 'tel')}
    <label class="field wide"><span>Address</span>
      <input class="form-input" id="${prefix}Address" name="address" maxlength="255" autocomplete="off"></label>
    ${textField(`${prefix}City`, 'city', 'City', 50)}${textField(`${prefix}State`, 'state', 'State', 50)}
    ${textField(`${prefix}Zip`, 'zip', 'ZIP', 10)}${textField(`${prefix}Country`, 'country', 'Country', 50)}`;
}

export function textField(id: string, name: string, label: string, maxLength: number, type = 'text'): Content {
  return html`<label class="field"><span>${label}</span>
    <input class="form-input" type=${type} id=${id} name=${name} maxlength=${maxLength} autocomplete="off"></label>`;
}

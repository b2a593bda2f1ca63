// The people to write to at a customer or vendor, in its form. Each row is saved by itself; what the form's own save finds
// changed it saves too, so that nothing typed here is lost.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { type Content, draw, drawInto, html, nothing } from '../../frame/browser/draw.ts';
import { fillFields, readForm } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { askFor } from '../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../frame/browser/request.ts';
import type { PartyKind } from '../common/party-kinds.ts';

/**
 * Shows the contacts of one customer or vendor as an editable table and saves them row by row. The
 * form draws `template` into the page first and then calls `load`, which sets the party that the
 * request paths are built from. The table itself holds the state: a row's data attributes carry
 * its contact id, its request key and the mark that it was changed. Typing sets that mark,
 * `saveChanged` walks the marked rows, and a saved row is replaced by a fresh one without it.
 * After a save or the deletion of a stored contact, the list is read again to move the primary
 * mark.
 */
interface Contact {
  id: number;
  contact_name: string | null;
  email: string | null;
  phone: string | null;
  role: string | null;
  is_primary: boolean;
  /**
   * Lets columns that aren't named above, such as the delivery flags, reach the row's fields.
   */
  [column: string]: unknown;
}

const roles = ['Billing', 'Owner', 'Technical', 'Legal', 'Accounting', 'Other'];
/**
 * The keys are field names and the values column titles. Header and rows both run through this
 * object, so their cells stay in line.
 */
const deliveries = {
  customer: { receives_invoices: 'Invoices', receives_statements: 'Statements', receives_estimates: 'Estimates' },
  vendor: { receives_invoices: 'Bills', receives_statements: 'Statements' },
};

const saveFirst = {
  customer: 'Save the client first, then add more contacts.',
  vendor: 'Save the vendor first, then add more contacts.',
};

export class ContactRows {
  private readonly kind: PartyKind;
  /** Hears of the e-mail that the party's record has taken over from its primary contact. */
  private readonly onPrimary: (email: string) => void;
  /**
   * Null until a saved party is loaded. Without an id there is no usable path, so adding a row is
   * turned down.
   */
  private partyId: number | null = null;

  constructor(kind: PartyKind, onPrimary: (email: string) => void) {
    this.kind = kind;
    this.onPrimary = onPrimary;
  }

  template(): Content {
    const { entityType } = this.kind;
    const titles = Object.values(deliveries[entityType]);
    return html`<p class="text-muted" id="${entityType}ContactsHint">${saveFirst[entityType]}</p>
      <section class="stack hidden" id="${entityType}ContactsSection">
        <div class="toolbar"><h3>Contacts</h3><span class="spacer"></span>
          <button type="button" class="btn btn-small writes" @click=${() => this.addContactRow()}>${icon('add')}Add Contact</button></div>
        <div class="table-wrap sheet contact-rows"><table class="table">
          <thead><tr><th>Name</th><th>Email</th><th class="col-phone">Phone</th><th class="col-role">Role</th>
            <th class="col-flag" title="Documents are addressed to this contact">Primary (To:)</th>
            ${titles.map((title) => html`<th class="col-flag">${title}</th>`)}<th class="col-actions"></th></tr></thead>
          <tbody id="${entityType}ContactsList" @input=${markChanged} @change=${markChanged}></tbody></table></div>
      </section>`;
  }

  /** Shows the contacts of a party; null for one that isn't saved yet. */
  async load(partyId: number | null): Promise<void> {
    // Has to be set before the read below, whose path contains it.
    this.partyId = partyId;
    const asking = askFor(this);
    this.part('Section').classList.toggle('hidden', partyId === null);
    this.part('Hint').classList.toggle('hidden', partyId !== null);
    // Clears the former party's rows at once, so they don't stand under the new party while the
    // answer is awaited.
    draw(this.list, nothing);
    if (partyId === null) return;
    this.tell('Loading contacts…');
    try {
      const contacts = await asking.answer(this.read());
      // An empty array counts as an answer, so a party without contacts goes on to the hint; only
      // a missing answer ends here.
      if (!contacts) return;
      // Rows that were added meanwhile stay, below the stored ones.
      this.list.querySelector('.contact-hint')?.remove();
      this.list.prepend(...contacts.map((contact) => this.rowOf(contact)));
      this.tellIfEmpty();
    } catch (error) {
      // The loading hint is a table row too and must not count. If the user has added a row
      // meanwhile, the failure message stays away so that it doesn't disturb that row.
      const isEmpty = this.list.querySelector('tr:not(.contact-hint)') === null;
      if (isEmpty) this.tell('Failed to load contacts.');
      console.error('The contacts could not be read:', error);
    }
  }

  addContactRow(): void {
    if (this.partyId === null) {
      showNotice(saveFirst[this.kind.entityType], 'info');
      return;
    }
    this.list.querySelector('.contact-hint')?.remove();
    const row = this.rowOf(null);
    this.list.append(row);
    row.querySelector('input')!.focus();
  }

  /** Saves the rows that were changed. False when one is refused: the user has been told which. */
  async saveChanged(): Promise<boolean> {
    // The query gives a fixed list, so replacing rows on the way doesn't upset the loop. With
    // three changed rows and the second refused, the first stays saved, the third isn't tried, and
    // the next call begins with the second.
    for (const row of this.list.querySelectorAll<HTMLTableRowElement>('tr[data-changed]'))
      if (!(await this.saveContactRow(row))) return false;
    return true;
  }

  hasChanges(): boolean {
    return this.list.querySelector('tr[data-changed]') !== null;
  }

  private async saveContactRow(row: HTMLTableRowElement): Promise<boolean> {
    const body = readContactRow(row);
    if (!body.email) {
      showNotice('Email is required on a contact.', 'error');
      row.querySelector<HTMLElement>('[name="email"]')!.focus();
      return false;
    }
    const button = row.querySelector<HTMLButtonElement>('[data-contact="save"]')!;
    // Keeps a second click from sending the same row again while the request runs.
    button.disabled = true;
    try {
      const { contactId } = row.dataset;
      // A row with a contact id is updated, one without is created. The key was made with the row,
      // so another try after a failure sends the same one.
      const { contact } = contactId
        ? await request<{ contact: Contact }>('PUT', `${this.path}/${contactId}`, body)
        : await request<{ contact: Contact }>('POST', this.path, { ...body, request_key: row.dataset.requestKey });
      // The new row carries the stored values and the contact id, and has no changed mark, so the
      // next save passes it over.
      row.replaceWith(this.rowOf(contact));
      // Saving the form at once must not empty the address that the record has just taken over.
      if (contact.is_primary) this.onPrimary(contact.email ?? '');
      showNotice('Contact saved', 'success');
      await this.followPrimary();
      return true;
    } catch (error) {
      showFailure(error, '', 'Failed to save contact');
      return false;
    } finally {
      button.disabled = false;
    }
  }

  private async deleteContactRow(row: HTMLTableRowElement): Promise<void> {
    const { contactId } = row.dataset;
    // A row that was never saved goes without a question or a request. A stored one stays unless
    // its deletion went through.
    if (contactId && !(await deleteRecord(`${this.path}/${contactId}`, 'contact', 'Delete this contact?'))) return;
    row.remove();
    this.tellIfEmpty();
    if (contactId) await this.followPrimary();
  }

  /** The server decides who is primary. Only the marks follow: other rows may hold what isn't saved yet. */
  private async followPrimary(): Promise<void> {
    const primary = (await this.read()).find((contact) => contact.is_primary);
    // Rows made by `rowOf` have a request key and the hint has none, so this skips the hint, which
    // has no radio button.
    for (const row of this.list.querySelectorAll<HTMLTableRowElement>('tr[data-request-key]')) {
      // Data attributes are text, so id 12 is compared as "12". An unsaved row has no id and never
      // matches; without a primary contact, all rows lose the mark.
      const isPrimary = primary !== undefined && row.dataset.contactId === String(primary.id);
      // Setting this from code fires no change event, so the row isn't marked as changed.
      row.querySelector<HTMLInputElement>('[name="is_primary"]')!.checked = isPrimary;
      row.classList.toggle('primary-contact', isPrimary);
    }
    if (primary) this.onPrimary(primary.email ?? '');
  }

  private async read(): Promise<Contact[]> {
    return (await request<{ contacts: Contact[] }>('GET', this.path)).contacts;
  }

  /** Null for a new one. */
  private rowOf(contact: Contact | null): HTMLTableRowElement {
    const row = drawInto<HTMLTableRowElement>(document.createElement('tbody'), this.rowTemplate());
    // Stored rows get a key as well, because `followPrimary` finds rows by it.
    row.dataset.requestKey = newRequestKey();
    if (!contact) return row;
    row.dataset.contactId = String(contact.id);
    row.classList.toggle('primary-contact', contact.is_primary);
    // A contact stored without a role shows as Billing, the option that a new row begins with.
    fillFields(row, { ...contact, role: contact.role || 'Billing' });
    row.querySelector<HTMLInputElement>('[name="is_primary"]')!.checked = contact.is_primary;
    return row;
  }

  private rowTemplate(): Content {
    const { entityType } = this.kind;
    // The listener sits on the button, so this finds the row even when the click lands on the icon
    // inside it.
    const rowOf = (event: Event) => (event.currentTarget as Element).closest('tr')!;
    const text = (name: string, label: string, placeholder: string, type = 'text') =>
      html`<td data-label=${label}><input class="form-input" name=${name} type=${type} placeholder=${placeholder}
        aria-label=${label} autocomplete="off"></td>`;
    // The radio buttons of all rows share one name, so within a form the browser lets only one be
    // ticked. Delivery boxes begin ticked for a new contact. The hidden field gives the notes a
    // place in the row, though no column shows them.
    return html`<tr>
      ${text('contact_name', 'Name', 'Contact name')}${text('email', 'Email', 'name@example.com', 'email')}
      ${text('phone', 'Phone', 'Phone')}
      <td data-label="Role"><select class="form-select" name="role" aria-label="Role">${roles.map(
        (role) => html`<option>${role}</option>`,
      )}</select></td>
      <td class="col-flag" data-label="Primary (To:)"><input type="radio" name="is_primary" value="true" aria-label="Primary (To:)"></td>
      ${Object.entries(deliveries[entityType]).map(
        ([name, title]) => html`<td class="col-flag" data-label=${title}>
          <input type="checkbox" name=${name} checked aria-label=${title}></td>`,
      )}
      <td class="col-actions"><input type="hidden" name="notes">
        <button type="button" class="btn btn-small writes" data-contact="save"
          @click=${(event: Event) => this.saveContactRow(rowOf(event))}>Save</button>
        <button type="button" class="row-button delete writes" title="Delete" aria-label="Delete contact"
          @click=${(event: Event) => this.deleteContactRow(rowOf(event))}>${icon('delete')}</button></td></tr>`;
  }

  private tellIfEmpty(): void {
    if (!this.list.querySelector('tr'))
      this.tell(html`No contacts yet. Click <strong>+ Add Contact</strong> to add one.`);
  }

  private tell(text: Content): void {
    // Counted from the header because the kinds differ: a customer has nine columns with three
    // deliveries, a vendor eight with two.
    const { length: columns } = this.list.closest('table')!.tHead!.rows[0]!.cells;
    draw(this.list, html`<tr class="contact-hint"><td colspan=${columns} class="text-muted">${text}</td></tr>`);
  }

  private get path(): string {
    return `/api/${this.kind.table}/${this.partyId}/contacts`;
  }

  private get list(): HTMLElement {
    return this.part('List');
  }

  private part(name: 'Hint' | 'Section' | 'List'): HTMLElement {
    // The ids begin with the kind, so a customer form and a vendor form can be in the page
    // together. The template has to be in the document before anything looks up a part.
    return document.getElementById(`${this.kind.entityType}Contacts${name}`)!;
  }
}

/** As the server takes it. */
function readContactRow(row: HTMLTableRowElement): Record<string, unknown> {
  // The ticked radio button reads as the text "true"; anything else, also a missing value, becomes
  // false.
  const { is_primary, ...fields } = readForm(row);
  return { ...fields, is_primary: is_primary === 'true' };
}

/**
 * Listens on the table body, so it also covers rows added later. The empty text is enough, since
 * the queries only ask whether the attribute is there.
 */
function markChanged({ target }: Event): void {
  (target as Element).closest('tr')!.dataset.changed = '';
}

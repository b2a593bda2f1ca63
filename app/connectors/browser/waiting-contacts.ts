// Contacts of a service who look like customers that are on file, for people to say which.
import { confirmDialog } from '../../frame/browser/dialogs.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { customerPicker } from '../../frame/browser/picker.ts';
import { once } from '../../frame/browser/records/table-rows.ts';
import { request } from '../../frame/browser/request.ts';
import { partiesChanged } from '../../parties/browser/party-changes.ts';
import { customerKind } from '../../parties/common/party-kinds.ts';
import type { WaitingContact } from '../common/integrations.ts';
import { integrationsChanged } from './changes.ts';
import { integrationsEmptyState } from './empty-state.ts';
import styles from './waiting-contacts.css' with { type: 'text' };

// Lists the contacts of a service that resemble customers on file, and lets people link each one
// to a customer or add it as a new one. Opening the dialog loads the list and remembers the
// service in `clientMatchState`. A row holds its own choice in the page, as a ticked candidate or
// a picked customer, and the actions read it from there by the id of the contact. Once a contact
// is dealt with, only its row is taken out; the list is loaded again when no row is left.
addStyles(styles);

/**
 * Keyed by the `basis` of a contact. A null basis or a word that is not listed here falls back to
 * a general sentence in `renderClientMatchRow`, so a new word does no harm but says less.
 */
const CLIENT_MATCH_BASIS_TEXT: Readonly<Record<string, string>> = {
  email_only: 'A customer has the same e-mail address, but another name.',
  name_only: 'A customer has the same name. Nothing else tells whether they are the same.',
  name_matched_postcode_differs: 'A customer has the same name, but another postcode.',
  name_matched_email_differs: 'A customer has the same name, but another e-mail address.',
  several_customers: 'This resembles several of your customers.',
};

const clientMatchState = { slug: '', name: '' };

const modal = mountModal({
  id: 'clientMatchesModal',
  title: 'Contacts to confirm',
  size: 'medium',
  body: html`<div id="clientMatches" tabindex="-1" autofocus></div>`,
  onOpen: show,
});

export function viewClientMatches(slug: string, name: string): Promise<boolean> {
  return openModal('clientMatchesModal', slug, name);
}

async function show(slug: string, name: string): Promise<void> {
  // Kept for `settled`, which has no slug or name of its own when it must load the list again.
  Object.assign(clientMatchState, { slug, name });
  modal.querySelector('.modal-title')!.textContent = `${name} — contacts to confirm`;
  const { matches } = await request<{ matches: WaitingContact[] }>('GET', `/api/integrations/${slug}/client-matches`);
  draw(
    document.getElementById('clientMatches')!,
    matches.length === 0
      ? integrationsEmptyState(
          'customer',
          'Nothing to confirm',
          `Every ${name} contact has been matched to a customer or added as a new one.`,
        )
      : html`<p class="text-muted">These look like customers you already have, but we weren't sure enough to decide. Pick the customer each one belongs to, or add it as new. Nothing is missing from your books meanwhile — the entries are recorded either way.</p>
          <ul class="waiting-contacts">${matches.map(renderClientMatchRow)}</ul>`,
  );
  // Lets go of rows observed for an earlier list before the present ones are observed. It has to
  // come after `draw`, because the rows must be in the page to be found.
  inSight.disconnect();
  for (const row of modal.querySelectorAll('[data-match]')) inSight.observe(row);
}

/** A first connection may leave hundreds of contacts: each gets its list of customers when somebody gets there. */
const inSight = new IntersectionObserver(
  (rows) => {
    // An observer also reports a target soon after it is first observed, in sight or not, hence
    // the test. Taking the row off the observer before building its picker makes sure that
    // scrolling back does not build a second one.
    for (const { target, isIntersecting } of rows) {
      if (!isIntersecting) continue;
      inSight.unobserve(target);
      customerPicker(target.querySelector('select')!, { placeholder: 'Any other customer', waits: true });
    }
  },
  { rootMargin: '300px' },
);

/**
 * The radio buttons are named after the id of the contact, which makes each row a group of its
 * own: ticking a candidate in one row leaves the others ticked. An empty name counts as none, and
 * the external id then serves as label.
 */
export function renderClientMatchRow(match: WaitingContact): TemplateResult {
  const { id, external_name, external_id, external_email, external_postcode, basis, candidates } = match;
  const label = external_name || external_id;
  const details = [external_email, external_postcode].filter(Boolean).join(' · ');
  return html`<li data-match=${id} role="group" aria-label=${label}><div><strong>${label}</strong>
      ${details ? html`<span class="text-muted">${details}</span>` : nothing}</div>
    <p>${CLIENT_MATCH_BASIS_TEXT[basis ?? ''] ?? 'This resembles a customer you already have.'}</p>
    ${
      candidates.length > 0
        ? html`<fieldset class="field writes"><legend>Possible matches</legend>${candidates.map(
            (candidate) => html`<label class="checkbox"><input type="radio" name="match-${id}" value=${candidate.id}
              @change=${() => clearPicker(id)}> ${describe(candidate)}</label>`,
          )}</fieldset>`
        : nothing
    }
    <label class="field writes"><span>Or choose any customer</span><select data-customer aria-label="Customer for ${label}"
      @change=${({ target }: Event) => (target as HTMLSelectElement).value && clearCandidates(id)}></select></label>
    <span class="toolbar writes"><button type="button" class="btn btn-small" aria-label="Link ${label} to this customer"
        @click=${once(() => linkClientMatch(id))}>Link to this customer</button>
      <button type="button" class="btn btn-small" aria-label="Add ${label} as a new customer"
        @click=${once(() => createCustomerFromMatch(id, external_name))}>Add as a new customer</button></span></li>`;
}

/**
 * Only the details that exist are joined: with no e-mail and the postcode 1010, "Customer A"
 * becomes "Customer A – 1010", and with neither it stays "Customer A".
 */
function describe({ customer_name, email, zip }: WaitingContact['candidates'][number]): string {
  const details = [email, zip].filter(Boolean).join(' · ');
  return details ? `${customer_name} – ${details}` : customer_name;
}

/**
 * The row must still be in the list. After `settled` has removed it, this finds null, and callers
 * would fail on it.
 */
const rowOf = (id: number) => modal.querySelector<HTMLElement>(`[data-match="${id}"]`)!;

// One choice of two kinds: what was chosen last counts.

function clearPicker(id: number): void {
  // Setting a value from code fires no change event, so this does not call `clearCandidates` in
  // return. The handler of the select also ignores an empty value, for the same end.
  rowOf(id).querySelector<HTMLSelectElement>('select[data-customer]')!.value = '';
}

function clearCandidates(id: number): void {
  for (const radio of rowOf(id).querySelectorAll<HTMLInputElement>('[type=radio]')) radio.checked = false;
}

export async function linkClientMatch(id: number): Promise<void> {
  const row = rowOf(id);
  const candidate = row.querySelector<HTMLInputElement>('[type=radio]:checked')?.value;
  // A ticked candidate goes before the select, though the two clearing functions leave only one of
  // them set. With neither, `Number('')` gives 0, which is taken as no choice and answered with a
  // notice instead of a request.
  const customer_id = Number(candidate || row.querySelector<HTMLSelectElement>('select[data-customer]')!.value);
  if (!customer_id) {
    showNotice('Choose which customer this contact is, or add it as new', 'info');
    return;
  }
  await request('POST', `/api/integrations/client-matches/${id}/link`, { customer_id });
  showNotice('Linked. Future entries for this contact will post to that customer.', 'success');
  await settled(id);
}

export async function createCustomerFromMatch(id: number, label: string | null): Promise<void> {
  const message = `Add ${label ? `"${label}"` : 'this contact'} to your customer list as a new customer?`;
  // Declining ends here, before anything is sent, and the row stays with its choices.
  if (!(await confirmDialog({ title: 'Add customer', message, confirmText: 'Add' }))) return;
  await request('POST', `/api/integrations/client-matches/${id}/create`);
  showNotice('Customer added and linked', 'success');
  // Needed here and not in `linkClientMatch`: only this path makes a customer, so lists of
  // customers elsewhere have to hear of it.
  partiesChanged(customerKind);
  await settled(id);
}

/** The others keep what was chosen for them already. */
async function settled(id: number): Promise<void> {
  // Removing the row also removes the button that was pressed, and the focus with it. While others
  // remain, the focus therefore goes to the container, without scrolling, so that people keep
  // their place. After the last row `show` asks again, which brings either newer contacts or the
  // empty state.
  rowOf(id).remove();
  if (!modal.querySelector('[data-match]')) await show(clientMatchState.slug, clientMatchState.name);
  else document.getElementById('clientMatches')!.focus({ preventScroll: true });
  await integrationsChanged();
}

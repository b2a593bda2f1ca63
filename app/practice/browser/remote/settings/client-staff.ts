// People of the practice who work only for connected clients.
import { askAndSend } from '../../../../frame/browser/asked-changes.ts';
import { draw, html, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../../frame/browser/form.ts';
import { labelled } from '../../../../frame/browser/form-fields.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { latest } from '../../../../frame/browser/latest.ts';
import { closeModal, mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import type { ConnectedClient } from '../../../../frame/browser/places.ts';
import { RequestError, request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import { onClientsChanged } from '../changes.ts';
import { readConnectedClients } from '../connected-clients.ts';
import { row } from './rows.ts';

/**
 * all_client_access outweighs assignments: scopeOf and save look at it first. A connectionId is
 * the id of a ConnectedClient, which is how the dialog finds the boxes to tick.
 */
interface StaffMember {
  id: number;
  username: string;
  email: string;
  is_active: boolean;
  all_client_access: boolean;
  assignments: { connectionId: number; companyName: string | null }[];
}

const modalId = 'clientStaffModal';
/**
 * This list and the next are replaced together by loadClientStaff. The dialog and the buttons read
 * them without asking the server again, so they are as fresh as the last load that succeeded, and
 * empty before the first one.
 */
let staff: readonly StaffMember[] = [];
let clients: readonly ConnectedClient[] = [];
/** Whose clients the dialog is about; null while it adds somebody. */
let member: StaffMember | null = null;

// Runs once, when the module is first imported. If the list isn't on the page at the time of a
// change, loadClientStaff returns before it sends a request.
onClientsChanged(loadClientStaff);

/**
 * One dialog serves two purposes, and the value given to openModal decides: null adds a person, a
 * StaffMember changes which clients that person may open. fill sets up the parts for either, and
 * save chooses its request by the member that fill has stored.
 */
const modal = mountModal({
  id: modalId,
  title: 'Add Client Staff',
  body: html`<div id="clientStaffPerson" class="stack">
      <p>This person works only the practice's connected clients, who run their own installation, and can't open books that are kept here.</p>
      <div class="form-grid">
        ${labelled('Username', html`<input class="form-input" id="clientStaffUsername" name="username" autocomplete="off">`)}
        ${labelled('Email', html`<input class="form-input" type="email" id="clientStaffEmail" name="email" autocomplete="off">`)}
        ${labelled(
          'Temporary password',
          html`<input class="form-input" type="password" id="clientStaffPassword" autocomplete="new-password">`,
          { hint: 'At least 8 characters. They can change it after signing in.', wide: true },
        )}
      </div></div>
    <label class="checkbox" id="clientStaffAll"><input type="checkbox" id="clientStaffAllAccess"
      @change=${({ target }: Event) => toggleClientStaffAllAccess((target as HTMLInputElement).checked)}>
      Every client this practice is connected to, including future ones</label>
    <div class="stack" role="group" aria-label="Which clients may they open?"><span class="field-label">Which clients may they open?</span>
      <div id="clientStaffConnList" class="stack"></div></div>`,
  saveText: 'Save',
  onOpen: fill,
  save,
});

/**
 * Draws the frame first and loads afterwards, because loadClientStaff looks up clientStaffList by
 * its id and gives up without it.
 */
export async function showClientStaff(container: HTMLElement): Promise<void> {
  container.classList.add('stack');
  draw(
    container,
    html`<div class="toolbar"><span class="text-muted">Team members who work only in the books of connected clients.</span><span class="spacer"></span>
        <button type="button" class="btn" @click=${showAddClientStaffModal}>${icon('add')}Add Client Staff</button></div>
      <div id="clientStaffList"></div>`,
  );
  await loadClientStaff();
}

export async function loadClientStaff(): Promise<void> {
  const list = document.getElementById('clientStaffList');
  if (!list) return;
  // Both requests run side by side. If the clients can't be read, an empty list takes their place
  // and the staff still appear. A failure of the staff request rejects the pair and ends in the
  // catch below.
  const reading = Promise.all([
    request<{ staff?: StaffMember[] }>('GET', '/api/accountant/client-staff'),
    readConnectedClients().catch(() => ({ clients: [] })),
  ]);
  try {
    const answers = await latest(list, reading);
    // Without answers from latest, the two lists and what is drawn stay as they are.
    if (!answers) return;
    staff = answers[0].staff ?? [];
    // Staff belong to the open company, and open no clients of another one.
    clients = answers[1].clients.filter((client) => client.is_active && client.own_company_id === state.companyId);
    renderClientStaff(list);
  } catch (error) {
    // Status 403 gets its own sentence, since trying again won't help there. In both cases the
    // sentence replaces the drawn list, while staff and clients keep what the last successful load
    // gave them.
    const isRefused = error instanceof RequestError && error.status === 403;
    const sentence = isRefused
      ? 'Only a practice administrator can manage client staff.'
      : 'Could not load client staff.';
    draw(list, html`<p class="text-muted">${sentence}</p>`);
  }
}

/**
 * Deactivated people stay in the list, marked as such and without buttons: is_active is false for
 * them, and row gets that false in place of the toolbar.
 */
function renderClientStaff(list: HTMLElement): void {
  draw(
    list,
    staff.length === 0
      ? html`<div class="empty-state"><span aria-hidden="true">👥</span><strong>No client staff yet</strong>
          <p>Client staff are team members who work the practice's connected clients, who run their own installation. Click Add Client Staff to pick which clients they may open.</p></div>`
      : staff.map((each) =>
          row(
            `${each.username}${each.is_active ? '' : ' (deactivated)'}`,
            html`${each.email}<br>Can open: ${scopeOf(each)}`,
            each.is_active &&
              html`<span class="toolbar"><button type="button" class="btn btn-small" aria-label=${`Clients of ${each.username}`}
                  @click=${() => openClientStaffAssignments(each.id)}>Clients</button>
                <button type="button" class="btn btn-small" aria-label=${`Remove ${each.username}`}
                  @click=${() => deactivateClientStaff(each.id)}>Remove</button></span>`,
          ),
        ),
  );
}

/**
 * The grant of all clients hides single assignments. Without it, assignments named 'Birch' and
 * null read 'Birch, Client'. No assignments join to an empty string, which is falsy, so the last
 * sentence takes over.
 */
function scopeOf({ all_client_access: all, assignments }: StaffMember): string {
  if (all) return 'All connected clients';
  return assignments.map(({ companyName }) => companyName ?? 'Client').join(', ') || 'No clients assigned yet';
}

export const showAddClientStaffModal = (): Promise<boolean> => openModal(modalId, null);

/**
 * Looks the person up among those loaded last. An unknown id opens nothing.
 */
export async function openClientStaffAssignments(userId: number): Promise<void> {
  const found = staff.find(({ id }) => id === userId);
  if (found) await openModal(modalId, found);
}

export const closeClientStaffModal = (): Promise<boolean> => closeModal(modalId);

/**
 * Has to store member before anything else, since the titles, the hidden parts and later save all
 * go by it. The boxes must be drawn before the last call, which disables the boxes it finds at
 * that moment.
 */
function fill(wanted: StaffMember | null): void {
  member = wanted;
  modal.querySelector('.modal-title')!.textContent = member ? `Clients for ${member.username}` : 'Add Client Staff';
  modal.querySelector('[type="submit"]')!.textContent = member ? 'Save' : 'Add Staff Member';
  document.getElementById('clientStaffPerson')!.classList.toggle('hidden', member !== null);
  // The grant of all clients is offered for existing people only: the request that adds somebody
  // doesn't carry it.
  document.getElementById('clientStaffAll')!.classList.toggle('hidden', member === null);
  fillForm(modal.querySelector('form')!);
  // While somebody is being added, the optional chain gives undefined, and new Set(undefined) is
  // simply an empty set.
  draw(
    document.getElementById('clientStaffConnList')!,
    clientCheckboxList(new Set(member?.assignments.map(({ connectionId }) => connectionId))),
  );
  const isAll = member?.all_client_access ?? false;
  allAccess().checked = isAll;
  // Setting checked from code fires no change event, so the boxes have to be brought in line by
  // hand.
  toggleClientStaffAllAccess(isAll);
}

function clientCheckboxList(ticked: ReadonlySet<number>): TemplateResult | TemplateResult[] {
  if (clients.length === 0)
    return html`<p class="text-muted">No connected clients yet. Connect to a client first, then assign it here.</p>`;
  return clients.map(
    ({
      id,
      company_name: name,
    }) => html`<label class="checkbox"><input type="checkbox" class="clientStaffConn" value=${id}
      ?checked=${ticked.has(id)}> ${name || 'Client'}</label>`,
  );
}

const allAccess = () => document.getElementById('clientStaffAllAccess') as HTMLInputElement;
/**
 * Looks the boxes up anew on each call, because fill and a changed client list can draw different
 * ones.
 */
const boxes = () => [...modal.querySelectorAll<HTMLInputElement>('.clientStaffConn')];
/**
 * An unticked box gives an empty array, which flatMap drops, and Number turns the text of the
 * value back into an id. With 4 and 9 ticked and 7 not, the result is [4, 9].
 */
const selectedConnectionIds = () => boxes().flatMap((box) => (box.checked ? Number(box.value) : []));

/** What is ticked stays so, for when the grant of all clients is taken away again. */
export function toggleClientStaffAllAccess(isAll: boolean): void {
  // Disabling leaves checked alone, so selectedConnectionIds would still return the ticked ids.
  // That is why save has to look at the grant before it sends them.
  for (const box of boxes()) box.disabled = isAll;
}

/**
 * Returns false when a required field is empty, before any request. A request that fails rejects
 * instead, so neither the success notice nor the reload follows it.
 */
async function save(): Promise<boolean> {
  if (member) {
    const allClientAccess = allAccess().checked;
    // With the grant on, connectionIds is left out altogether, as spreading false adds no
    // property. With it off and 4 and 9 ticked, the body is { allClientAccess: false,
    // connectionIds: [4, 9] }.
    await request('PUT', `/api/accountant/client-staff/${member.id}/assignments`, {
      allClientAccess,
      ...(!allClientAccess && { connectionIds: selectedConnectionIds() }),
    });
    showNotice('Client access updated', 'success');
  } else {
    const { username, email } = readForm(modal.querySelector('form')!);
    // The password input has no name, unlike the other two, so it is read by its id.
    const password = (document.getElementById('clientStaffPassword') as HTMLInputElement).value;
    if (!username || !email || !password) {
      showNotice('Username, email and password are all required.', 'error');
      return false;
    }
    // No box has to be ticked: connectionIds then goes out as an empty array.
    const body = { username, email, password, connectionIds: selectedConnectionIds() };
    await request('POST', '/api/accountant/client-staff', body);
    showNotice(`${username} added`, 'success');
  }
  // Needed after both branches: openClientStaffAssignments takes its person from the loaded list
  // and would otherwise open the dialog with the old assignments.
  await loadClientStaff();
  return true;
}

export async function deactivateClientStaff(userId: number): Promise<void> {
  // Read before the question, because the question and the message afterwards both use it. The
  // substitute is for an id that isn't among the loaded staff.
  const name = staff.find(({ id }) => id === userId)?.username ?? 'this staff member';
  const isDone = await askAndSend({
    title: 'Remove client staff',
    message: `Remove ${name}? They will no longer be able to sign in or open any client.`,
    confirmText: 'Remove',
    danger: true,
    method: 'DELETE',
    path: `/api/accountant/client-staff/${userId}`,
    done: `${name} removed`,
  });
  // If the removal wasn't carried out, the list still holds and isn't read again.
  if (isDone) await loadClientStaff();
}

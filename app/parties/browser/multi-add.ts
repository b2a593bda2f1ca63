// Puts several customers or vendors on file at once, typed in like a spreadsheet.
import { type Content, html, nothing } from '../../frame/browser/draw.ts';
import { complainAbout, readForm } from '../../frame/browser/form.ts';
import { friendlyFetchError } from '../../frame/browser/health/service-notices.ts';
import { type Line, LineTable, lineSheet } from '../../frame/browser/line-table.ts';
import { requireCompanySelection } from '../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { isAborted, newRequestKey, request } from '../../frame/browser/request.ts';
import { customerKind, type PartyKind, vendorKind } from '../common/party-kinds.ts';
import { partiesChanged } from './party-changes.ts';

/**
 * Each entry holds the end of the input's class, the name under which the value is sent, and the
 * heading. The party's name is missing because its field depends on the kind.
 */
const columns = [
  ['business', 'companyName', 'Business'],
  ['email', 'email', 'Email'],
  ['phone', 'phone', 'Phone'],
  ['address', 'address', 'Address'],
  ['city', 'city', 'City'],
  ['state', 'state', 'ST'],
  ['zip', 'zipCode', 'ZIP'],
] as const;
const linesAtFirst = 5;

/**
 * These calls run while the module loads and read columns at once, so columns has to stand above
 * them. The function itself may follow, as declarations are hoisted.
 */
export const openMultiAddClients = mountMultiAdd(customerKind, 'Clients', 'client', 'mac');
export const openMultiAddVendors = mountMultiAdd(vendorKind, 'Vendors', 'vendor', 'mav');

/**
 * Mounts one modal for one kind and answers the function that opens it. Each call has its own
 * lines and status, so the two sheets share nothing but the columns. The word goes into the ids:
 * Clients gives multiAddClientsModal, which the area's entry names too.
 */
function mountMultiAdd(kind: PartyKind, word: string, noun: string, prefix: string): () => Promise<boolean> {
  const { entityType, table } = kind;
  const id = `multiAdd${word}`;
  const nameField = `${entityType}Name`;
  const cell = (name: string, field: string, title: string): Content =>
    html`<td><input class="form-input ${prefix}-${name}" name=${field} placeholder=${title} aria-label=${title}
      autocomplete="off">${name === 'name' ? html`<small class="field-error"></small>` : nothing}</td>`;
  mountModal({
    id: `${id}Modal`,
    title: `Add several ${noun}s`,
    size: 'full',
    body: lineSheet(`${id}Body`, html`<th>Name</th>${columns.map(([, , title]) => html`<th>${title}</th>`)}`),
    footer: html`<span id="${id}Status" role="status"></span><span class="spacer"></span>
      <button type="button" class="btn" data-close>Cancel</button>
      <button type="submit" class="btn btn-primary" id="${id}SaveBtn">Save All</button>`,
    // Runs at each opening, so neither the last status nor the lines that were refused then carry
    // over.
    onOpen() {
      say('');
      lines.fill(Array.from({ length: linesAtFirst - 1 }, () => ({})));
    },
    save,
  });
  // Made after the modal, whose body contains the container. The callbacks above use lines only
  // once the modal is opened or saved.
  const lines = new LineTable<Record<string, never>>({
    container: document.getElementById(`${id}Body`)!,
    cells: () => [cell('name', nameField, 'Name'), ...columns.map(([name, field, title]) => cell(name, field, title))],
  });

  function say(text: string, look = ''): void {
    const status = document.getElementById(`${id}Status`)!;
    status.textContent = text;
    status.className = look;
  }

  /** Lines that are on file leave the sheet, refused ones stay with the server's sentence. */
  async function save(): Promise<boolean> {
    const filled = lines.filledLines();
    if (filled.length === 0) {
      showNotice(`No ${noun}s to save — enter at least one name.`, 'warning');
      return false;
    }
    // Checked for all filled lines before the first request, so a missing name stops the saving
    // while nothing is on file yet.
    const nameless = filled.map(nameOf).find((field) => field.value.trim() === '');
    if (nameless) return complainAbout(nameless, 'Enter a name');
    say(`Saving ${filled.length} ${noun}(s)...`);
    let refusedCount = 0;
    for (const line of filled) {
      // The lines are sent one after another. Of three lines with one refused, two leave the
      // sheet, the status reads 'Done: 2 saved, 1 failed', and the answer is false.
      const refusal = await create(line);
      line.querySelector('.field-error')!.textContent = refusal;
      if (refusal === null) lines.remove(line);
      else refusedCount += 1;
    }
    const savedCount = filled.length - refusedCount;
    const failures = refusedCount > 0 ? `, ${refusedCount} failed` : '';
    say(`Done: ${savedCount} saved${failures}`, failures ? 'text-danger' : 'text-success');
    // Told once after the loop rather than per line, so the lists are read again only once for the
    // whole sheet.
    if (savedCount > 0) {
      showNotice(`${savedCount} ${noun}(s) added successfully!`, 'success');
      partiesChanged(kind);
    }
    return refusedCount === 0;
  }

  /** Answers why the server has refused the line, or null. */
  async function create(line: Line): Promise<string | null> {
    // The key stays on the line, so a second attempt after a failure sends the same key as the
    // first and not a new one.
    line.dataset.requestKey ??= newRequestKey();
    try {
      await request('POST', `/api/${table}`, { ...readForm(line), request_key: line.dataset.requestKey });
      return null;
    } catch (error) {
      // An aborted request is no refusal. Thrown on, it ends the whole saving instead of marking
      // this line and going on to the next.
      if (isAborted(error)) throw error;
      return friendlyFetchError(error);
    }
  }

  const nameOf = (line: Line) => line.querySelector<HTMLInputElement>(`[name="${nameField}"]`)!;
  // Without a company the answer is false and the sheet doesn't open.
  return async () => requireCompanySelection(`${noun} creation`) && openModal(`${id}Modal`);
}

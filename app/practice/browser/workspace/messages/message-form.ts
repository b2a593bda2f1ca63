// The form for a message to somebody of a company, or to all of them.
import { draw, html } from '../../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../../frame/browser/form.ts';
import { latest } from '../../../../frame/browser/latest.ts';
import { mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import type { AccountantMessage } from '../../../common/workspace.ts';
import { messagesChanged } from '../../changes.ts';
import { clientOptions, readClients } from '../client-dashboard.ts';

/**
 * Mounts the modal in which a message is written or answered, and sends it. Opening hands the
 * answered message, if there is one, to fill, which draws the companies, sets the fields and then
 * has offerRecipients read the people of the chosen company. fill leaves that message in a module
 * variable, because save is given nothing but the request key.
 */
const modalId = 'messageModal';

const modal = mountModal({
  id: modalId,
  title: 'New message',
  body: html`<div class="form-grid">
      <label class="field"><span>Company</span><select class="form-select" name="company_id" id="messageCompany" required
        @change=${() => offerRecipients()}></select></label>
      <label class="field"><span>To</span><select class="form-select" name="to_user_id" id="messageRecipient"></select></label>
    </div>
    <label class="field"><span>Subject</span><input class="form-input" name="subject" maxlength="200" autocomplete="off"></label>
    <label class="field"><span>Message</span><textarea class="form-textarea" name="message_text" rows="6" required></textarea></label>`,
  saveText: 'Send',
  onOpen: fill,
  save,
});
const form = () => modal.querySelector('form')!;
const selectOf = (id: string) => document.getElementById(id) as HTMLSelectElement;

let answered: AccountantMessage | undefined;

export const openMessageForm = (message?: AccountantMessage): Promise<boolean> => openModal(modalId, message);

async function fill(message?: AccountantMessage): Promise<void> {
  // Set at each opening, also to undefined, so that a new message does not take over the parent of
  // an earlier answer.
  answered = message;
  // The options have to be drawn before fillForm runs, since a select cannot take a value for
  // which it has no option.
  draw(selectOf('messageCompany'), clientOptions(await readClients(), 'Select Company...'));
  // The pattern also matches at the bare start, so the prefix is never doubled: "Tax" becomes "Re:
  // Tax", and "Re: Tax" stays as it is.
  const subject = message?.subject?.replace(/^(Re: )?/, 'Re: ') ?? '';
  fillForm(form(), { company_id: message?.company_id ?? state.companyId, subject });
  // Setting a select from code fires no change event of its own, so the recipients of the first
  // company are asked for here.
  await offerRecipients(message?.from_user_id);
}

async function offerRecipients(chosenId?: number): Promise<void> {
  const companyId = selectOf('messageCompany').value;
  type Member = { user_id: number; username: string };
  const reading = companyId ? request<Member[]>('GET', `/api/companies/${companyId}/users`) : Promise.resolve([]);
  const members = await latest(selectOf('messageRecipient'), reading);
  // An empty list is truthy and still gets drawn. Without an answer the options stay as they were.
  if (!members) return;
  draw(
    selectOf('messageRecipient'),
    html`<option value="">Everybody in the company</option>${members
      .filter((member) => member.user_id !== state.user?.id)
      .map((member) => html`<option value=${member.user_id}>${member.username}</option>`)}`,
  );
  selectOf('messageRecipient').value = String(chosenId ?? '');
}

async function save(request_key: string): Promise<boolean> {
  const { company_id, to_user_id, ...columns } = readForm(form());
  // The answer stays tied to its message only while the company is the same. Answering message 7
  // of company 3 sends 7, but null once company 4 is picked; a new message has no company to
  // compare and sends null too.
  const parent_message_id = answered?.company_id === Number(company_id) ? answered?.id : null;
  // The option for everybody has an empty value, which Number turns into 0 and || into null.
  const body = {
    ...columns,
    company_id: Number(company_id),
    to_user_id: Number(to_user_id) || null,
    parent_message_id,
  };
  // A rejected request leaves save here, before the notice and the announcement of a change.
  await request('POST', '/api/accountant/messages', { ...body, request_key });
  showNotice('Message sent', 'success');
  await messagesChanged();
  return true;
}

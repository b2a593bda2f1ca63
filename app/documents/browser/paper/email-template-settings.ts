// The blocks of the settings with the texts of e-mails to customers, and what stands below all of them.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, lockWhile } from '../../../frame/browser/form.ts';
import { settingRow, switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { EmailTemplates, EmailTemplateType } from '../../common/email-templates.ts';
import { lockUnlessManager } from './company-papers.ts';

/**
 * Edits the texts of e-mails and the signature, in two blocks that share one answer of the server.
 * loadEmailTemplates keeps that answer in emailTemplatesData, and loadEmailTemplateEditor copies
 * the chosen kind into the fields and remembers it in shown, by which chooseEmailTemplate notices
 * unsaved typing. Saving or resetting a text loads everything again; saving the signature does
 * not. The blocks can be drawn in either order, because showSignature waits for both the answer
 * and its own fields.
 */
const typeLabels: Record<EmailTemplateType, string> = {
  invoice: 'Invoice',
  reminder_upcoming: 'Reminder before the due date',
  reminder_overdue: 'Reminder after the due date',
  payment_receipt: 'Receipt for a payment',
  estimate: 'Estimate',
};

/** The last answer of the server. */
let emailTemplatesData: EmailTemplates | null = null;
/** The kind whose text is on screen, and that text as it was before anybody typed. */
let shown = { type: '', text: '' };

/**
 * Subject and text as one string for comparing. A subject field holds no line break, so the first
 * one marks where the text begins.
 */
const textOnScreen = () => `${field('emailTemplateSubject').value}\n${field('emailTemplateBody').value}`;

export async function showEmailTemplates(container: HTMLElement): Promise<void> {
  draw(
    container,
    html`${settingRow(
      'E-mail',
      html`<select class="form-select" id="emailTemplateType" @change=${chooseEmailTemplate}>
        ${Object.entries(typeLabels).map(([type, label]) => html`<option value=${type}>${label}</option>`)}</select>`,
      'Each kind has a text of its own.',
    )}
      <div class="stack email-template">
        <label class="field"><span>Subject</span><input class="form-input" id="emailTemplateSubject" autocomplete="off"></label>
        <label class="field"><span>Text</span><textarea class="form-textarea" id="emailTemplateBody" rows="10"></textarea></label>
        <p class="field-hint">Placeholders: <span id="emailTemplateVarList"></span></p></div>
      <div class="save-bar writes">
        <button type="button" class="btn btn-quiet" @click=${resetEmailTemplate}>Back to the usual text</button>
        <button type="button" class="btn btn-primary" @click=${saveEmailTemplate}>Save</button></div>`,
  );
  // Locks the choice of the e-mail along with the rest, so it has to run before that select is
  // opened again.
  lockUnlessManager(container);
  // Whoever may not change a text can still choose which one to read.
  field('emailTemplateType').disabled = false;
  // Has to be finished before the signature is shown, which needs the loaded answer.
  await lockWhile(container, loadEmailTemplates());
  // Later readings leave it alone: somebody may be writing it.
  showSignature();
}

export async function showEmailSignature(container: HTMLElement): Promise<void> {
  draw(container, [
    html`<label class="setting"><span><strong>Signature</strong><p>Stands below every e-mail to a customer.</p></span>
      <textarea class="form-textarea" id="emailSignature" rows="3"></textarea></label>`,
    switchRow({
      id: 'hidePlatformBranding',
      title: 'Leave out the name of this program',
      hint: 'E-mails then end with your signature.',
      // Nothing happens at the switch itself; its state is read when the signature is saved.
      onChange: () => {},
    }),
    html`<div class="save-bar writes">
      <button type="button" class="btn" @click=${saveEmailSignature}>Save signature</button></div>`,
  ]);
  lockUnlessManager(container);
  // If the answer is not there yet, the fields stay empty here and showEmailTemplates fills them
  // after loading.
  showSignature();
}

export async function loadEmailTemplates(): Promise<void> {
  // If the request fails, the earlier answer and the text on screen stay, and the error goes to
  // the caller.
  emailTemplatesData = await request<EmailTemplates>('GET', '/api/email-templates');
  loadEmailTemplateEditor();
}

async function chooseEmailTemplate(): Promise<void> {
  const question = {
    title: 'Leave this text?',
    message: 'What you have changed in it is not saved yet.',
    confirmText: 'Discard changes',
  };
  // The question comes up only when something was typed. By then the select already stands on the
  // new kind, so after a refusal it goes back to the one whose text is still on screen.
  if (textOnScreen() === shown.text || (await confirmDialog(question))) loadEmailTemplateEditor();
  else field('emailTemplateType').value = shown.type;
}

/** Shows the text of the chosen e-mail. */
export function loadEmailTemplateEditor(): void {
  if (!emailTemplatesData) return;
  const type = field('emailTemplateType').value;
  const template = emailTemplatesData.templates[type];
  // A kind without a template gives empty fields.
  field('emailTemplateSubject').value = template?.subject_template ?? '';
  field('emailTemplateBody').value = template?.body_template ?? '';
  // Read back from the fields, not taken from the template: a textarea turns '\r\n' into '\n', and
  // such a text would otherwise count as changed at once.
  shown = { type, text: textOnScreen() };
  const names = emailTemplatesData.available_variables[type] ?? [];
  // A name such as customer_name appears as {{customer_name}}, the outer braces being plain text.
  document.getElementById('emailTemplateVarList')!.textContent = names.map((name) => `{{${name}}}`).join(', ');
}

export async function saveEmailTemplate(): Promise<void> {
  const type = field('emailTemplateType').value;
  const subject = field('emailTemplateSubject').value.trim();
  const body = field('emailTemplateBody').value.trim();
  // Checked after trimming, so a subject of mere spaces counts as empty and nothing is sent.
  if (!subject || !body) {
    showNotice('Subject and body are required', 'error');
    return;
  }
  const change = { subject_template: subject, body_template: body };
  // The loading that follows sets shown to the saved text, so it no longer counts as unsaved.
  await send('PUT', `/api/email-templates/${type}`, change, 'Email template saved!', 'Failed to save');
}

export async function resetEmailTemplate(): Promise<void> {
  const type = field('emailTemplateType').value;
  const message = `Reset the "${type}" email template to default?`;
  if (!(await confirmDialog({ title: 'Reset template', message, confirmText: 'Reset' }))) return;
  // Loading again replaces what is in the editor, including anything typed and not saved.
  await send('DELETE', `/api/email-templates/${type}`, undefined, 'Template reset to default', 'Failed to reset');
}

export async function saveEmailSignature(): Promise<void> {
  const change = {
    email_signature: field('emailSignature').value.trim(),
    hide_platform_branding: field('hidePlatformBranding').checked,
  };
  // Does without the loading, which would overwrite a text that somebody is still writing in the
  // other block.
  await send('PUT', '/api/email-signature', change, 'Email signature saved!', 'Failed to save', false);
}

async function send(
  method: string,
  path: string,
  body: unknown,
  done: string,
  failed: string,
  thenReload = true,
): Promise<void> {
  // Covers the request alone, so that trouble with the loading afterwards is not reported as a
  // failed save.
  try {
    await request(method, path, body);
  } catch (error) {
    console.error(`${failed}:`, error);
    showNotice(failed, 'error');
    return;
  }
  showNotice(done, 'success');
  if (thenReload) await loadEmailTemplates();
}

/**
 * Overwrites what stands in the two fields, so it belongs right after drawing or first loading,
 * not after each save.
 */
function showSignature(): void {
  if (!emailTemplatesData || !field('emailSignature')) return;
  field('emailSignature').value = emailTemplatesData.email_signature;
  field('hidePlatformBranding').checked = emailTemplatesData.hide_platform_branding;
}

// Ready charts for kinds of business: a list, a look into each, and its accounts with one click.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import type { UseCaseTemplate } from '../../common/plan.ts';
import { createSuggested, tellCreation } from './account-creation.ts';
import styles from './setup.css' with { type: 'text' };

// Both modals are mounted once, when the module loads, and the functions below only redraw their
// contents and open or close them. The list is fetched anew at each opening, and a click on a card
// reads that one template and shows it in the second modal. Its button posts to the apply route
// and hands the accounts of the answer to createSuggested. The two steps share the slug of the
// previewed template, so a preview has to come before applying. Errors end in a notice, except for
// aborted requests, which stay silent.
addStyles(styles);

const path = '/api/accounting-flow-templates';
const usualIcon = '📋';

/**
 * The id is used again to open and close the modal, and displayTemplatesGrid looks for
 * #templatesGrid without a check, so neither can be renamed here alone.
 */
const browser = mountModal({
  id: 'useCaseTemplatesModal',
  title: 'Templates',
  subtitle: 'Accounts as firms of your kind use them',
  size: 'large',
  body: html`<div id="templatesGrid" class="use-cases"></div>`,
});
/**
 * Title and body start empty, because displayTemplatePreview fills both through their ids. The
 * handler passes on the button itself, which whileBusy needs along with the text to show
 * meanwhile.
 */
const preview = mountModal({
  id: 'templatePreviewModal',
  title: html`<span id="templatePreviewTitle"></span>`,
  size: 'medium',
  body: html`<div id="templatePreviewBody" class="stack"></div>`,
  footer: html`<button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="button" class="btn btn-primary" @click=${({ currentTarget }: Event) =>
      whileBusy(currentTarget as Element, 'Adding…', applySelectedTemplate)}>Add these accounts</button>`,
});

/** The template that was looked at last. */
let selectedTemplateSlug = '';

export async function openUseCaseTemplates(): Promise<void> {
  try {
    const { templates } = await request<{ templates: UseCaseTemplate[] }>('GET', path);
    // Drawn before the modal opens, so that nobody sees the list of an earlier opening first.
    displayTemplatesGrid(templates);
    await openModal('useCaseTemplatesModal');
  } catch (error) {
    tell('Error loading templates: ', error, 'Failed to load templates');
  }
}

export function displayTemplatesGrid(templates: readonly UseCaseTemplate[]): void {
  draw(
    browser.querySelector('#templatesGrid')!,
    templates.length === 0
      ? html`<p class="text-muted">No templates available.</p>`
      : templates.map(
          (template) => html`<button type="button" class="use-case" @click=${() => previewTemplate(template.slug)}>
            <span class="use-case-icon" aria-hidden="true">${template.icon || usualIcon}</span>
            <span><strong>${template.name}</strong>${template.description ? html`<span>${template.description}</span>` : nothing}
              <small>${template.accounts.length} accounts · ${template.times_used ?? 0} uses</small></span></button>`,
        ),
  );
}

export async function previewTemplate(slug: string): Promise<void> {
  try {
    // Encoding keeps a slug with a slash or a question mark within one segment of the path.
    const reading = request<{ template: UseCaseTemplate }>('GET', `${path}/${encodeURIComponent(slug)}`);
    const answer = await latest(preview, reading);
    // Without an answer from latest, neither the slug nor the drawn preview changes, so the two
    // still belong to the same template.
    if (!answer) return;
    // Nothing is awaited between this line and the drawing, so the button applies the template
    // that is on view.
    selectedTemplateSlug = slug;
    displayTemplatePreview(answer.template);
    await openModal('templatePreviewModal');
  } catch (error) {
    tell('Error: ', error, 'Failed to load template');
  }
}

export function displayTemplatePreview({ icon: sign, name, workflow, accounts, tips }: UseCaseTemplate): void {
  // A setting that the template leaves out reads as No, just like false.
  const answer = (value?: boolean) => (value ? 'Yes' : 'No');
  draw(preview.querySelector('#templatePreviewTitle')!, `${sign || usualIcon} ${name}`);
  draw(
    preview.querySelector('#templatePreviewBody')!,
    html`<section><h3>Workflow Settings</h3><dl class="facts-row">
        <div><dt>Use Invoices:</dt><dd>${answer(workflow.use_invoices)}</dd></div>
        <div><dt>Use Bills:</dt><dd>${answer(workflow.use_bills)}</dd></div>
        <div><dt>Accounting Method:</dt><dd>${(workflow.accounting_method || 'cash').toUpperCase()}</dd></div></dl></section>
      <section><h3>Accounts Included (${accounts.length})</h3><ul class="plain-list">${accounts.map(
        (account) =>
          html`<li class="suggested-account">${account.name}<small>${account.number || 'Auto'} • ${account.type}</small></li>`,
      )}</ul></section>
      ${tips?.length ? html`<section><h3>Tips</h3><ul class="bullets">${tips.map((tip) => html`<li>${tip}</li>`)}</ul></section>` : nothing}`,
  );
}

export async function applySelectedTemplate(): Promise<void> {
  if (!selectedTemplateSlug) {
    showNotice('No template selected', 'warning');
    return;
  }
  // This text is shown only for errors without a message of their own. It changes once the route
  // has answered, so that it names the step that failed.
  let failure = 'Failed to apply template';
  try {
    const address = `${path}/${encodeURIComponent(selectedTemplateSlug)}/apply`;
    const { template } = await request<{ template: UseCaseTemplate }>('POST', address);
    failure = 'Failed to create accounts';
    if (template.accounts.length > 0) {
      const creation = await createSuggested(template.accounts);
      tellCreation(`Template applied! Created ${creation.summary.created} accounts.`, creation);
    } else showNotice('Template applied (no accounts to create)', 'success');
  } catch (error) {
    tell('Error: ', error, failure);
    // Leaves the modals open after a failure, with the template still selected for another try.
    return;
  }
  // The preview closes first, then the list under it. Each is checked, since a preview can also be
  // opened without the list.
  for (const id of ['templatePreviewModal', 'useCaseTemplatesModal']) if (isModalOpen(id)) await closeModal(id);
}

function tell(before: string, error: unknown, usual: string): void {
  if (!isAborted(error)) showNotice(before + ((error as Error).message || usual), 'error');
}

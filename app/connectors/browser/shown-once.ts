// Dialogs that create something with a secret: they stay open and show it, since nobody can see it later.
import { copyText } from '../../frame/browser/clipboard.ts';
import { addStyles, draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { markModalSaved } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { UnansweredError } from '../../frame/browser/request.ts';
import styles from './api-access.css' with { type: 'text' };

addStyles(styles);

export const resultArea = html`<div class="stack hidden" data-part="result" data-secret></div>`;

export const creatingFooter = (saveText: string): TemplateResult =>
  html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">${saveText}</button>`;

const partsOf = (modal: HTMLElement) => ({
  form: modal.querySelector<HTMLElement>('[data-part=form]')!,
  result: modal.querySelector<HTMLElement>('[data-part=result]')!,
  save: modal.querySelector<HTMLButtonElement>('[type=submit]')!,
  close: modal.querySelector<HTMLButtonElement>('.modal-footer [data-close]')!,
});

/** The dialog as it opens: its form, and no secret of an earlier one. */
export function showCreationForm(modal: HTMLElement): void {
  const { form, result, save, close } = partsOf(modal);
  draw(result, '');
  result.classList.add('hidden');
  for (const element of [form, save]) element.classList.remove('hidden');
  close.textContent = 'Cancel';
}

/** Answers false, so that the dialog's `save` leaves it open. */
export function showSecret(modal: HTMLElement, label: string, secret: string, advice: string, copied: string): false {
  const { form, result, save, close } = partsOf(modal);
  draw(
    result,
    html`<label class="field"><span>${label}</span><input class="form-input" readonly value=${secret}
        @focus=${({ target }: Event) => (target as HTMLInputElement).select()}></label>
      <div><button type="button" class="btn" @click=${() => copyTextIS(secret, copied)}>${icon('copy')}Copy</button></div>
      <p class="text-muted">${advice}</p>`,
  );
  for (const element of [form, save]) element.classList.add('hidden');
  result.classList.remove('hidden');
  close.textContent = 'Done';
  markModalSaved(modal.id);
  result.querySelector('input')!.focus();
  return false;
}

export async function copyTextIS(text: string, copied: string): Promise<void> {
  if (await copyText(text)) showNotice(copied, 'success');
  else showNotice('Copy failed — select the text and copy manually.', 'error');
}

/**
 * Secrets are kept nowhere to be told again. When the answer was lost, what was created may be there, and is of no use: the list
 * shows it, and the sentence says what to do.
 */
export async function tellLostSecret(error: unknown, reload: () => Promise<void>, advice: string): Promise<never> {
  if (!(error instanceof UnansweredError)) throw error;
  await reload();
  throw new Error(`No answer came. ${advice}`);
}

// Ready-made dialogs: questions, messages and prompts. They stand in the page only while they are shown.
import { type Content, drawInto, html, nothing, type TemplateResult } from './draw.ts';
import { icon } from './icons.ts';
import { focusDialog, hideDialog, showDialog } from './modal-stack.ts';
import { readStored, writeStored } from './storage.ts';

export interface ConfirmOptions {
  title: string;
  message: Content;
  confirmText?: string;
  cancelText?: string;
  /** For what can't be undone: the button is red, and Enter doesn't press it. */
  danger?: boolean;
  /** It may appear while somebody types: no answer has the focus, so that no letter can press one. */
  unasked?: boolean;
}

/** Asks a yes/no question. Escape, × and a click beside the box count as no. */
export function confirmDialog(options: ConfirmOptions): Promise<boolean> {
  const { title, message, confirmText = 'OK', cancelText = 'Cancel', danger = false, unasked = false } = options;
  return ask<boolean>({ id: 'confirmModal', title, dismissed: false }, (answer) => ({
    body: html`<p class="dialog-message" tabindex=${unasked ? -1 : nothing} ?autofocus=${unasked}>${message}</p>`,
    footer: html`
      <button type="button" class="btn" ?autofocus=${danger && !unasked} @click=${() => answer(false)}>${cancelText}</button>
      <button
        type="button"
        class="btn ${danger ? 'btn-danger' : 'btn-primary'}"
        ?autofocus=${!danger && !unasked}
        @click=${() => answer(true)}
      >
        ${confirmText}
      </button>`,
  }));
}

/** Shows a message that the user has to close before going on. */
export function messageDialog(title: string, message: Content): Promise<void> {
  return ask<void>({ id: 'messageModal', title, dismissed: undefined }, (answer) => ({
    body: html`<p class="dialog-message">${message}</p>`,
    footer: html`<button type="button" class="btn btn-primary" autofocus @click=${() => answer()}>OK</button>`,
  }));
}

/** A question that the user can answer for good: true at once when the key holds "true". */
export function confirmWithOptOut(message: string, optOutKey?: string): Promise<boolean> {
  if (optOutKey && readStored(optOutKey) === 'true') return Promise.resolve(true);
  return ask<boolean>({ id: 'optOutConfirmModal', dismissed: false }, (answer, dialog) => ({
    body: html`<p class="dialog-message">${message}</p>
      ${
        optOutKey
          ? html`<label class="checkbox"
              ><input type="checkbox" id="optOutConfirmCheckbox" /> Don't ask me again</label
            >`
          : nothing
      }`,
    footer: html`
      <button type="button" class="btn" id="optOutConfirmCancel" @click=${() => answer(false)}>Cancel</button>
      <button
        type="button"
        class="btn btn-primary"
        id="optOutConfirmOk"
        autofocus
        @click=${() => {
          const ticked = dialog().querySelector<HTMLInputElement>('#optOutConfirmCheckbox')?.checked;
          if (optOutKey && ticked) writeStored(optOutKey, 'true');
          answer(true);
        }}
      >
        OK
      </button>`,
  }));
}

export interface PromptOptions {
  title?: string;
  placeholder?: string;
  okLabel?: string;
  /** A text area of several lines, where Enter starts a new one. */
  multiline?: boolean;
  /** What is typed is hidden. */
  password?: boolean;
}

/** Asks for a text; null when the user cancels, the empty text when nothing was entered. */
export function appPrompt(message: string, defaultValue = '', options: PromptOptions = {}): Promise<string | null> {
  return askForText('appPromptDialog', message, defaultValue, options);
}

/** As `appPrompt`; when the session ends meanwhile, `dismissPromptUser` cancels it. */
export function promptUser(message: string, defaultValue = '', options: PromptOptions = {}): Promise<string | null> {
  return askForText('__promptUserModal', message, defaultValue, options);
}

export function dismissPromptUser(): void {
  dismissDialog('__promptUserModal');
}

/** A panel without markup of its own, which the caller may fill further. */
export function showModal(title: Content, body: Content, options: { width?: string } = {}): HTMLElement {
  const dialog = drawDialog('adHocModal', title, { body }, () => close());
  const close = () => {
    hideDialog(dialog);
    dialog.remove();
  };
  dialog.querySelector<HTMLElement>('.modal-content')!.style.maxWidth = options.width ?? '600px';
  showDialog(dialog, close);
  focusDialog(dialog);
  return dialog;
}

function askForText(id: string, message: string, defaultValue: string, options: PromptOptions) {
  const { title = 'Enter a value', placeholder = '', okLabel = 'OK', multiline = false, password = false } = options;
  return ask<string | null>({ id, title, dismissed: null }, (answer, dialog) => {
    const typed = () => dialog().querySelector<HTMLInputElement | HTMLTextAreaElement>('#appPromptInput')!.value;
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      event.preventDefault();
      answer(typed());
    };
    return {
      closeId: 'appPromptX',
      body: html`<label class="field">
        <span class="dialog-message">${message}</span>
        ${
          multiline
            ? html`<textarea
                class="form-input"
                id="appPromptInput"
                rows="4"
                placeholder=${placeholder}
                .value=${defaultValue}
              ></textarea>`
            : html`<input
                class="form-input"
                id="appPromptInput"
                type=${password ? 'password' : 'text'}
                autocomplete=${password ? 'new-password' : 'off'}
                placeholder=${placeholder}
                .value=${defaultValue}
                @keydown=${onKey}
              />`
        }
      </label>`,
      footer: html`
        <button type="button" class="btn" id="appPromptCancel" @click=${() => answer(null)}>Cancel</button>
        <button type="button" class="btn btn-primary" id="appPromptOk" @click=${() => answer(typed())}>
          ${okLabel}
        </button>`,
    };
  });
}

interface DialogParts {
  body: Content;
  footer?: TemplateResult;
  closeId?: string;
}

interface Question<Answer> {
  id: string;
  title?: Content;
  /** The answer of Escape, × and a click beside the box. */
  dismissed: Answer;
  /** Only the buttons below answer. */
  needsAnswer?: true;
}

/** Shows a dialog until one of its controls answers, then removes it and resolves to the answer. */
export function ask<Answer>(
  { id, title, dismissed, needsAnswer }: Question<Answer>,
  describe: (answer: (value: Answer) => void, dialog: () => HTMLElement) => DialogParts,
): Promise<Answer> {
  return new Promise((resolve) => {
    const answer = (value: Answer) => {
      hideDialog(dialog);
      dialog.remove();
      resolve(value);
    };
    const dismiss = () => answer(dismissed);
    const dialog: HTMLElement = drawDialog(
      id,
      title,
      describe(answer, () => dialog),
      dismiss,
    );
    dialog.classList.add('question');
    if (needsAnswer) dialog.querySelector('.modal-close')?.remove();
    showDialog(dialog, needsAnswer ? () => {} : dismiss);
    focusDialog(dialog);
    dialog.querySelector<HTMLInputElement>('#appPromptInput')?.select();
  });
}

const dismissals = new WeakMap<Element, () => void>();

/** Answers an open dialog for the user, as Escape would. */
export function dismissDialog(id: string): void {
  const dialog = document.getElementById(id);
  if (dialog) dismissals.get(dialog)?.();
}

function drawDialog(
  id: string,
  title: Content,
  { body, footer, closeId }: DialogParts,
  dismiss: () => void,
): HTMLElement {
  // One that is still open is dismissed, so that its caller gets an answer.
  dismissDialog(id);
  const dialog = drawInto(
    document.body,
    html`<div class="modal" id=${id} role="dialog" aria-modal="true" aria-label=${typeof title === 'string' ? title : 'Question'}>
      <div class="modal-content modal-small">
        ${
          title
            ? html`<div class="modal-header">
                <h3 class="modal-title">${title}</h3>
                <button type="button" class="modal-close" id=${closeId ?? nothing} aria-label="Close" @click=${dismiss}>${icon('close')}</button>
              </div>`
            : nothing
        }
        <div class="modal-body">${body}</div>
        ${footer ? html`<div class="modal-footer">${footer}</div>` : nothing}
      </div>
    </div>`,
  );
  dismissals.set(dialog, dismiss);
  return dialog;
}

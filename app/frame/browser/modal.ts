// Forms, details and panels of the main page are modals. Each has an element id; whoever opens one by its id gets
// the module that owns it loaded first.
import { confirmDialog, dismissDialog } from './dialogs.ts';
import { type Content, drawInto, html, nothing } from './draw.ts';
import { findModal, loadModule } from './entries.ts';
import { icon } from './icons.ts';
import { checkAmounts } from './inputs/amount-field.ts';
import { offerUsualAccounts, rememberAccounts } from './inputs/last-used-accounts.ts';
import { keepTyped } from './inputs/typed-ahead.ts';
import { askFor } from './latest.ts';
import { focusDialog, hideDialog, openDialogs, showDialog } from './modal-stack.ts';
import { dropRefusals, showFailure } from './notice.ts';
import { assistantTools } from './places.ts';
import { newRequestKey, RequestError, stopWaiting } from './request.ts';
import { unsavedChanges } from './unsaved-changes.ts';

export { confirmDialog, messageDialog, showModal } from './dialogs.ts';

export interface ModalBehaviour {
  /** Fills the modal. It counts as open once this has finished; a failure closes it again. */
  onOpen?(...args: any[]): unknown;
  /** Runs once the modal is closed. */
  onClose?(): void;
  /**
   * Saves the form, and throws when that fails: the frame shows why and leaves the form open. `false` does the
   * same for a save that has told the user already. After a save that worked the frame closes the modal.
   *
   * A form that creates a record or moves money sends the key as `request_key`: when an answer is lost and the user saves
   * again, the server stores nothing twice.
   */
  save?(requestKey: string): unknown;
  /** Opens the record that the form has saved without hearing of it, when the user has changed the form since. */
  openSaved?(id: number): unknown;
  /** False keeps the modal open, whatever asks to close it. */
  mayClose?(): boolean;
}

export interface ModalMarkup extends ModalBehaviour {
  id: string;
  title: Content;
  subtitle?: Content;
  size?: 'small' | 'medium' | 'large' | 'full';
  body: Content;
  /** Absent: "Cancel" and the save button, or "Close" for a modal without `save`. */
  footer?: Content;
  saveText?: string;
  formId?: string;
}

const behaviours = new Map<string, ModalBehaviour>();
const fillings = new Map<string, Promise<void>>();
const saving = new Map<string, Promise<boolean>>();
const requestKeys = new Map<string, string>();
type ModalListener = (modal: HTMLElement) => void;
const closeListeners = new Set<ModalListener>();
const saveListeners = new Set<ModalListener>();

/** Draws a modal into the page, closed, and registers what it does. A module calls it once, at its top level. */
export function mountModal(markup: ModalMarkup): HTMLElement {
  const modal = drawInto(document.body, modalTemplate(markup));
  registerModal(markup.id, markup);
  return modal;
}

/** Registers what a modal does whose markup stands in the page already. */
export function registerModal(id: string, behaviour: ModalBehaviour): void {
  const modal = document.getElementById(id);
  if (!modal) throw new Error(`Modal not found: ${id}`);
  behaviours.set(id, behaviour);
  unsavedChanges.init(id, behaviour.save && (() => saveOnce(id)));
  modal.addEventListener('input', (event) => noteEdit(modal, event));
  modal.addEventListener('change', (event) => noteEdit(modal, event));
  modal.addEventListener('submit', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    void saveModal(id);
  });
  modal.addEventListener('click', (event) => {
    if ((event.target as Element).closest('.modal-close, [data-close]')) void closeModal(id);
  });
  modal.addEventListener('beforeinput', (event) => {
    // What is pasted before the form is filled would be overwritten.
    if (modal.ariaBusy === 'true') event.preventDefault();
  });
}

/** Shows a modal and resolves once it is filled: true, or false when it could not be opened, or was opened anew meanwhile. */
export async function openModal(id: string, ...args: unknown[]): Promise<boolean> {
  let isShown = false;
  // Whoever closes it or is asked something before it is filled types elsewhere.
  const typeOn = keepTyped(() => !isShown || openDialogs().at(-1)?.id === id);
  try {
    const modal = await findElement(id);
    addMaximizeButton(modal);
    showDialog(modal, () => closeModal(id));
    isShown = true;
    if (!(await fill(modal, args))) {
      typeOn(false);
      return false;
    }
    focusDialog(modal);
    typeOn(modal.contains(document.activeElement));
    return true;
  } catch (error) {
    typeOn(false);
    const modal = document.getElementById(id);
    if (modal) close(modal);
    showFailure(error);
    return false;
  }
}

/** Closes a modal, after asking about unsaved changes. False when it stays open. */
export async function closeModal(id: string): Promise<boolean> {
  if (behaviours.get(id)?.mayClose?.() === false) return false;
  // A save under way decides first: asked now, the user might send the same record again.
  const save = saving.get(id);
  if (save && (await isGivenUp(save))) return false;
  if (!(await unsavedChanges.checkBeforeClose(id))) return false;
  const modal = document.getElementById(id);
  if (modal) close(modal);
  else console.warn('Modal not found:', id);
  return true;
}

const patienceMs = 4_000;

/** Nobody has to wait for ever to get out of a form. True when they would rather not: it can be saved again then. */
async function isGivenUp(save: Promise<boolean>): Promise<boolean> {
  const isSlow = await Promise.race([
    save.then(() => false),
    new Promise<boolean>((resolve) => setTimeout(resolve, patienceMs, true)),
  ]);
  if (!isSlow) return false;
  let isAsked = true;
  void save.then(() => isAsked && dismissDialog('confirmModal'));
  const stops = await confirmDialog({
    title: 'Still saving',
    message: 'The server has not answered yet.',
    confirmText: 'Stop waiting',
    cancelText: 'Keep waiting',
    unasked: true,
  });
  isAsked = false;
  if (stops) stopWaiting();
  await save;
  return stops;
}

/** Closes a modal without a question: its session or its books are gone. */
export function dropModal(modal: HTMLElement): void {
  dismissDialog(modal.id);
  if (modal.isConnected) close(modal);
}

/** Closes what is open in the same way, the top one first. */
export function dropModals(modals: readonly HTMLElement[] = openDialogs()): void {
  for (const modal of modals.toReversed()) dropModal(modal);
}

/** Saves the modal's form as its save button does. True when it was saved and, unless it stays open for the next record, closed. */
export async function saveModal(id: string, closes = true): Promise<boolean> {
  if (!(await saveOnce(id))) return false;
  markModalSaved(id);
  return !closes || closeModal(id);
}

/** For a screen that has saved or deleted its record by itself: closing then asks nothing. */
export function markModalSaved(id: string): void {
  unsavedChanges.markClean(id);
  renewRequestKey(id);
}

/** For a save that has stored one record and leaves the form open for the next. */
export function renewRequestKey(id: string): void {
  requestKeys.set(id, newRequestKey());
}

export function isModalOpen(id: string): boolean {
  return openDialogs().some((modal) => modal.id === id);
}

/** For whoever knows the record that an open form is about to create: it is saved once, whoever saves it. */
export function setRequestKey(id: string, requestKey: string): void {
  requestKeys.set(id, requestKey);
}

/** Hears of every modal that was closed. Answers a function that ends the listening. */
export function onModalClosed(listener: ModalListener): () => void {
  closeListeners.add(listener);
  return () => closeListeners.delete(listener);
}

/** Hears of every form that was saved, while it still shows what it has saved. */
export function onModalSaved(listener: ModalListener): () => void {
  saveListeners.add(listener);
  return () => saveListeners.delete(listener);
}

/** Enlarges the modal's box to the window, or brings it back. */
export function toggleModalMaximize(box: Element, button: HTMLElement): void {
  setMaximized(box, button, !box.classList.contains('modal-maximized'));
}

async function findElement(id: string): Promise<HTMLElement> {
  const owner = findModal(id);
  if (owner && !document.getElementById(id)) await loadModule(owner.load);
  const modal = document.getElementById(id);
  if (!modal) throw new Error(`Modal not found: ${id}`);
  return modal;
}

/**
 * Whoever leaves a form that is still being filled and opens it for another record must not find the first one's data in it: that
 * filling comes to its end first. False for the one that was overtaken, whatever became of it.
 */
async function fill(modal: HTMLElement, args: unknown[]): Promise<boolean> {
  const behaviour = behaviours.get(modal.id) ?? {};
  const asking = askFor(behaviour);
  const earlier = fillings.get(modal.id);
  const filling = (async () => {
    await earlier?.catch(() => {});
    if (!asking.isLatest()) return;
    await behaviour.onOpen?.(...args);
    await offerUsualAccounts(modal);
  })();
  fillings.set(modal.id, filling);
  modal.ariaBusy = 'true';
  try {
    await asking.answer(filling);
  } finally {
    if (asking.isLatest()) modal.ariaBusy = null;
  }
  if (asking.isLatest()) markModalSaved(modal.id);
  return asking.isLatest();
}

function close(modal: HTMLElement): void {
  const wasOpen = isModalOpen(modal.id);
  hideDialog(modal);
  if (!wasOpen) return;
  dropRefusals(modal);
  unsavedChanges.reset(modal.id);
  behaviours.get(modal.id)?.onClose?.();
  for (const listener of closeListeners) listener(modal);
}

/** Whoever asks for a save while one is under way gets the result of that one. */
function saveOnce(id: string): Promise<boolean> {
  const running = saving.get(id);
  if (running) return running;
  const modal = document.getElementById(id)!;
  const save = saveAndShowFailure(modal).finally(() => {
    saving.delete(id);
    modal.ariaBusy = null;
  });
  modal.ariaBusy = 'true';
  saving.set(id, save);
  return save;
}

/** Says at the field what is missing or can't be read. */
function isReadyToSave(modal: HTMLElement): boolean {
  const form = modal.querySelector('form');
  // The save complains again about what is still wrong.
  for (const field of form?.elements ?? []) (field as HTMLInputElement).setCustomValidity?.('');
  return form?.reportValidity() !== false && checkAmounts(modal);
}

async function saveAndShowFailure(modal: HTMLElement): Promise<boolean> {
  const { id } = modal;
  const { save, openSaved } = behaviours.get(id) ?? {};
  if (!save) return false;
  dropRefusals(modal);
  try {
    if (!isReadyToSave(modal) || (await save(requestKeys.get(id)!)) === false) return false;
    rememberAccounts(modal);
    for (const listener of saveListeners) listener(modal);
    return true;
  } catch (error) {
    const savedId = error instanceof RequestError && error.body?.savedRecord?.id;
    if (savedId && openSaved) void offerSaved(id, error.message, () => openSaved(savedId));
    else showFailure(error);
    return false;
  }
}

async function offerSaved(id: string, sentence: string, open: () => unknown): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Saved already',
    message: sentence,
    confirmText: 'Open the saved record',
    cancelText: 'Keep editing',
    unasked: true,
  });
  if (!agrees) return;
  markModalSaved(id);
  if (await closeModal(id)) await open();
}

/** Searching and filtering inside a modal changes nothing that could be lost. */
function noteEdit(modal: HTMLElement, event: Event): void {
  // Lists that are read anew with the books still change the fields of a form that was dropped.
  if (!isModalOpen(modal.id)) return;
  const field = event.target as HTMLElement;
  const isForm = behaviours.get(modal.id)?.save !== undefined || field.closest('form') !== null;
  if (!isForm || modal.ariaBusy === 'true' || field.closest('[type="search"], [data-unguarded]')) return;
  unsavedChanges.markDirty(modal.id);
}

function addMaximizeButton(modal: HTMLElement): void {
  const box = modal.querySelector('.modal-content');
  const closeButton = box?.querySelector('.modal-header .modal-close');
  if (!box || !closeButton) return;
  let button = box.querySelector<HTMLButtonElement>('.modal-maximize-btn');
  if (!button) {
    const group = drawInto(closeButton.parentElement!, html`<div class="modal-controls"></div>`);
    closeButton.before(group);
    button = drawInto<HTMLButtonElement>(
      group,
      html`<button type="button" class="modal-maximize-btn">${icon('maximize')}</button>`,
    );
    button.addEventListener('click', () => toggleModalMaximize(box, button!));
    const tool = behaviours.get(modal.id)?.save && assistantTools.content?.inForm;
    if (tool) button.before(drawInto(group, html`<span>${tool}</span>`));
    group.append(closeButton);
  }
  setMaximized(box, button, false);
}

function setMaximized(box: Element, button: HTMLElement, isMaximized: boolean): void {
  box.classList.toggle('modal-maximized', isMaximized);
  button.title = isMaximized ? 'Restore' : 'Expand';
  button.ariaLabel = button.title;
}

function modalTemplate(markup: ModalMarkup) {
  const { id, title, subtitle, size = 'medium', body, save, formId, saveText = 'Save' } = markup;
  const footer =
    markup.footer ??
    html`<button type="button" class="btn" data-close>${save ? 'Cancel' : 'Close'}</button>
      ${save ? html`<button type="submit" class="btn btn-primary">${saveText}</button>` : nothing}`;
  const content = html`<div class="modal-body">${body}</div>
    <div class="modal-refusals"></div>
    <div class="modal-footer">${footer}</div>`;
  return html`<div class="modal" id=${id} style="display: none" role="dialog" aria-modal="true" aria-labelledby="${id}-title">
    <div class="modal-content modal-${size}">
      <div class="modal-header">
        <div>
          <h2 class="modal-title" id="${id}-title">${title}</h2>
          <p class="modal-subtitle">${subtitle ?? nothing}</p>
        </div>
        <button type="button" class="modal-close" aria-label="Close">${icon('close')}</button>
      </div>
      ${save ? html`<form class="modal-form" id=${formId ?? nothing}>${content}</form>` : content}
    </div>
  </div>`;
}

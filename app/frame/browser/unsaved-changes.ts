// Which forms hold edits that nobody saved yet, and the question before such edits are dropped.
import { ask } from './dialogs.ts';
import { html } from './draw.ts';

type Save = () => unknown;

const forms = new Map<string, { save?: Save; isDirty: boolean }>();

/** Published as a whole: forms that other code fills or empties tell it whether that counts as a change. */
export const unsavedChanges = {
  /** Registers a form as clean. The function saves it and fails when that fails. */
  init(modalId: string, save?: Save): void {
    forms.set(modalId, { save, isDirty: false });
  },

  markDirty(modalId: string): void {
    forms.set(modalId, { ...forms.get(modalId), isDirty: true });
  },

  markClean(modalId: string): void {
    const form = forms.get(modalId);
    if (form) form.isDirty = false;
  },

  isDirty(modalId: string): boolean {
    return forms.get(modalId)?.isDirty ?? false;
  },

  /** Forgets the edits, as after the page itself emptied or refilled the form. */
  reset(modalId: string): void {
    unsavedChanges.markClean(modalId);
  },

  hasAny(): boolean {
    return [...forms.values()].some((form) => form.isDirty);
  },

  /** The forms with edits, those in views too. */
  dirtyForms(): string[] {
    return [...forms.keys()].filter((id) => unsavedChanges.isDirty(id));
  },

  /** Asks when there are edits. True when the form may close. */
  async checkBeforeClose(modalId: string): Promise<boolean> {
    if (!unsavedChanges.isDirty(modalId)) return true;
    const choice = await askWhatToDo();
    if (choice === 'cancel') return false;
    if (choice === 'save' && !(await saves(modalId))) return false;
    unsavedChanges.markClean(modalId);
    return true;
  },

  /** Asks about each form with edits, those in views too. True when none of them keeps the user. */
  async checkAll(): Promise<boolean> {
    for (const id of unsavedChanges.dirtyForms()) if (!(await unsavedChanges.checkBeforeClose(id))) return false;
    return true;
  },
};

type Choice = 'save' | 'discard' | 'cancel';

function askWhatToDo(): Promise<Choice> {
  return ask<Choice>({ id: 'unsavedChangesModal', title: 'Save your changes?', dismissed: 'cancel' }, (answer) => ({
    body: html`<p class="dialog-message">What you changed in this form has not been saved yet.</p>`,
    footer: html`
        <button type="button" class="btn btn-quiet" id="unsavedChangesDiscard" @click=${() => answer('discard')}>
          Don't save
        </button>
        <span class="spacer"></span>
        <button type="button" class="btn" id="unsavedChangesCancel" @click=${() => answer('cancel')}>
          Keep editing
        </button>
        <button
          type="button"
          class="btn btn-primary"
          id="unsavedChangesSave"
          autofocus
          @click=${() => answer('save')}
        >
          Save
        </button>`,
  }));
}

async function saves(modalId: string): Promise<boolean> {
  const save = forms.get(modalId)?.save;
  if (!save) return false;
  try {
    return (await save()) !== false;
  } catch (error) {
    console.error('Save failed:', error);
    return false;
  }
}

// A journal entry that repeats, written line by line. Nothing is posted before its first date.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { EntryLines, entrySheet } from './entry-lines.ts';
import { storeTemplate } from './memorize-dialog.ts';
import { fillSchedule, readSchedule, scheduleFields } from './schedule-fields.ts';

/**
 * Puts up the dialog for a repeating journal entry and turns what is typed there into a new
 * template. Each opening runs fill, which empties the texts, resets the schedule and begins new
 * lines. The exported handlers pass on what happens in the lines to the one EntryLines they share.
 * On saving, the lines are read first, and their content goes to storeTemplate together with the
 * name and the schedule.
 */
const modalId = 'recurringJournalEntryModal';
const prefix = 'rje';

mountModal({
  id: modalId,
  title: 'Recurring journal entry',
  size: 'large',
  body: html`<div class="form-grid">
      <label class="field"><span>Name of the template</span>
        <input class="form-input" id="rjeTemplateName" maxlength="255" required autocomplete="off"></label>
      <label class="field"><span>Description</span><input class="form-input" id="rjeDescription" autocomplete="off"></label>
    </div>
    ${scheduleFields(prefix)}
    ${entrySheet(prefix)}`,
  saveText: 'Save template',
  onOpen: fill,
  save,
});

const lines = new EntryLines(prefix);

export const openRecurringJournalEntryModal = (): Promise<boolean> => openModal(modalId);

async function fill(): Promise<void> {
  field('rjeTemplateName').value = '';
  field('rjeDescription').value = '';
  // The box for automatic creation starts ticked, where fillSchedule by itself would leave it
  // empty. The rest falls back to monthly, from today, without an end.
  fillSchedule(prefix, { auto_create: true });
  await accountList.load();
  // Comes after the awaited load, so that the lines begin with the accounts at hand.
  lines.begin();
}

export function addRJELine(): void {
  lines.append();
}

export function handleRJEDebitCredit(input: HTMLInputElement, side: 'debit' | 'credit'): void {
  lines.keepOneSide(input, side);
}

export function updateRJEBalance(): void {
  lines.changed();
}

async function save(requestKey: string): Promise<boolean> {
  const template_data = lines.readEntry(field('rjeDescription').value.trim());
  // Without an entry nothing is sent, and false tells the dialog so.
  if (!template_data) return false;
  // This form has no field for days in advance, so readSchedule gives 0 for them.
  const body = {
    transaction_type: 'journal_entry',
    entity_type: 'none',
    entity_id: 0,
    template_name: field('rjeTemplateName').value.trim(),
    template_data,
    ...readSchedule(prefix),
  } as const;
  return storeTemplate(body, requestKey);
}

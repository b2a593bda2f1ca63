// A chart of accounts that is pasted as text. What was read of it stands there to be ticked before anything is created.
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { isAborted } from '../../../frame/browser/request.ts';
import { ImportProgress } from '../../../imports/browser/import-progress.ts';
import type { SuggestedAccount } from '../../common/plan.ts';
import { createSuggested, tellCreation } from './account-creation.ts';
import styles from './setup.css' with { type: 'text' };

addStyles(styles);

/**
 * The handlers named in this template are function declarations further down, which exist before
 * this line runs. Turning them into constants would break the module while it loads.
 */
const modal = mountModal({
  id: 'importChartModal',
  title: 'Paste a chart of accounts',
  size: 'medium',
  body: html`<div id="importChartInput"><label class="field"><span>Your accounts, one in each line</span>
      <textarea class="form-textarea chart-text" id="importChartText" rows="14" data-unguarded
        placeholder="1000  Checking  Bank&#10;4000  Sales  Income&#10;6100  Rent  Expense"></textarea></label>
      <p class="field-hint">Numbers and types may be missing. Columns copied from a spreadsheet are understood too.</p></div>
    <div id="importChartResults"></div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="importChartBack" @click=${showInput}>Change the text</button>
    <span class="spacer"></span><button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="button" class="btn btn-primary" id="importChartRead" @click=${readText}>Read accounts</button>
    <button type="button" class="btn btn-primary" id="importChartAdd" @click=${addImportedAccounts}>Add chosen accounts</button>`,
  // Opening starts over with an empty text. The list of the last reading may still be in memory,
  // but the button that adds it is hidden until a text has been read.
  onOpen() {
    field('importChartText').value = '';
    showInput();
  },
});

/**
 * The checkboxes refer to this list by position, so it must stay the one from which they were
 * drawn.
 */
let importedAccounts: SuggestedAccount[] = [];
// A getter and a setter are handed over instead of the array, since each reading assigns a new
// array and a reference taken once would go stale.
publishValue(
  '_importedChartAccounts',
  () => importedAccounts,
  (accounts) => {
    importedAccounts = accounts;
  },
);

export const openImportChartModal = (): Promise<boolean> => openModal('importChartModal');

function showInput(): void {
  showPart('input');
}

/**
 * Whatever isn't named in places belongs to the results. For 'results' the text field and "Read
 * accounts" are hidden, while the list, "Add chosen accounts" and "Change the text" appear.
 */
function showPart(part: 'input' | 'results'): void {
  const places = { importChartInput: 'input', importChartRead: 'input' };
  for (const id of ['importChartInput', 'importChartRead', 'importChartResults', 'importChartAdd', 'importChartBack'])
    document.getElementById(id)!.classList.toggle('hidden', (id in places ? 'input' : 'results') !== part);
}

async function readText(): Promise<void> {
  // The reader is loaded when somebody first uses it, not together with the settings page.
  const { readChartText } = await import('../../common/chart-text.ts');
  importedAccounts = readChartText(field('importChartText').value);
  // The text field stays open with its text, so that it can be corrected.
  if (importedAccounts.length === 0) {
    showNotice('No accounts found in this text', 'warning');
    return;
  }
  draw(
    modal.querySelector('#importChartResults')!,
    html`<div class="suggested-accounts">${importedAccounts.map(
      ({ name, number, type }, index) => html`<label class="checkbox">
        <input type="checkbox" class="import-acct-cb" checked data-index=${index}>
        <span>${name}<small>${[number, type].filter(Boolean).join(' · ')}</small></span></label>`,
    )}</div>`,
  );
  showPart('results');
}

export async function addImportedAccounts(): Promise<void> {
  const ticked = modal.querySelectorAll<HTMLInputElement>('.import-acct-cb:checked');
  // A position that has no account in the list yields an empty array, which flatMap drops, so no
  // undefined entry is sent.
  const accounts = [...ticked].flatMap(({ dataset }) => importedAccounts[Number(dataset.index)] ?? []);
  if (accounts.length === 0) {
    showNotice('No accounts selected', 'warning');
    return;
  }
  const label = `Creating ${accounts.length} accounts…`;
  ImportProgress.start({ title: 'Importing accounts…', indeterminate: true, label });
  try {
    const creation = await createSuggested(accounts);
    ImportProgress.finish(`${creation.summary.created} accounts created`);
    tellCreation(`Created ${creation.summary.created} accounts.`, creation);
  } catch (error) {
    // The progress display has to end in any case, also after an aborted request. The notice is
    // left out for an abort.
    const sentence = `Error: ${(error as Error).message || 'Failed to create accounts'}`;
    ImportProgress.fail(sentence);
    if (!isAborted(error)) showNotice(sentence, 'error');
    return;
  }
  // Reached after a success only. After a failure the list stays open with its ticks for another
  // try.
  await closeModal('importChartModal');
}

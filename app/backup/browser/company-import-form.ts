// Brings in a company's file as a new company, or in place of the books of the open one.
import { draw, html } from '../../frame/browser/draw.ts';
import { field, readForm } from '../../frame/browser/form.ts';
import { selectCompany } from '../../frame/browser/main-app/company-switch.ts';
import { mountModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { state } from '../../frame/browser/state.ts';
import { confirmReplacement } from './company-files.ts';
import { importAsNewCompany, importCompany, type Source, tellWhatIsLeft } from './import-company.ts';
import { loadPageAnew } from './refused-work.ts';

/**
 * Runs the import form, which is opened in two ways. With a file from the server's list it offers
 * only a new company; without one, people choose a file of their own and where it goes. Saving
 * does the import and leaves the rest in a variable, which the closing of the form then runs, so
 * that later dialogs and the change of page don't meet an open form. Both variables of the module
 * are set again at each opening.
 */
interface ListedFile {
  path: string;
  name: string;
}

/**
 * Null means that the file comes from the file input, which is drawn only then.
 */
let listed: ListedFile | null = null;
/** What follows once the form is closed. */
let finish: (() => Promise<void>) | null = null;

const modal = mountModal({
  id: 'companyImportModal',
  title: 'Import a company',
  size: 'small',
  saveText: 'Import',
  body: html`<div class="stack" id="companyImportFields"></div>`,
  onOpen(file?: ListedFile) {
    listed = file ?? null;
    // Otherwise, closing the form without an import would repeat what followed an earlier one.
    finish = null;
    // Comes after listed is set, as the fields drawn depend on it.
    drawFields();
  },
  // Also runs when the form is closed without an import. Then finish is null and nothing happens.
  onClose: () => void finish?.(),
  async save(requestKey) {
    const { destination, company_name: name } = readForm(modal);
    const file = field('companyImportFile')?.files?.[0];
    // A listed file goes first. Without one the file input is in the form and required, which is
    // what the assertion relies on.
    const source: Source = listed ?? { file: file! };
    if (destination === 'new') return importAsNew(String(name), source, requestKey);
    // A refusal ends the saving with false, before anything is sent or finish is set.
    if (!(await confirmReplacement(state.company!.name, listed?.name ?? file!.name))) return false;
    const result = await importCompany(state.companyId!, source);
    finish = async () => {
      await tellWhatIsLeft(result);
      loadPageAnew(successOf(result.records_imported));
    };
  },
});

const successOf = (records: number) => `Company imported successfully! (${records} records)`;

function drawFields(): void {
  draw(
    document.getElementById('companyImportFields')!,
    html`${
      listed
        ? html`<p>From the file of ${listed.name}.</p>`
        : html`<label class="field"><span>File of a company</span>
            <input type="file" class="form-input" id="companyImportFile" accept=".json,application/json" required
              @change=${suggestName}></label>`
    }
      ${
        listed
          ? html`<input type="hidden" name="destination" value="new">`
          : html`<fieldset class="stack"><legend class="visually-hidden">Where it goes</legend>
              <label class="checkbox"><input type="radio" name="destination" value="new" checked @change=${followDestination}>
                A new company</label>
              <label class="checkbox"><input type="radio" name="destination" value="replace" @change=${followDestination}>
                In place of the books of ${state.company?.name}</label></fieldset>`
      }
      <label class="field"><span>Name of the new company</span>
        <input class="form-input" id="importedCompanyName" name="company_name" maxlength="255" autocomplete="off" required
          value=${listed?.name ?? ''}></label>`,
  );
}

function followDestination(): void {
  // A disabled field is exempt from the browser's check for required ones, so replacing the books
  // needs no name. Going back to a new company makes the name required again.
  field('importedCompanyName').disabled = readForm(modal).destination !== 'new';
}

/** The file begins with what it says of itself. Its own name lacks what no file may be called. */
async function suggestName({ target }: Event): Promise<void> {
  const file = (target as HTMLInputElement).files?.[0];
  // Reads no more than the first 2000 bytes, so a large file isn't loaded just for its name. The
  // pattern takes the quoted text with its quotes and escapes, and JSON.parse below decodes it: "A
  // \"B\" Ltd" becomes A "B" Ltd. Without a file or a match there is no suggestion.
  const name = /"company_name":("(?:[^"\\]|\\.)*")/.exec((await file?.slice(0, 2000).text()) ?? '')?.[1];
  const field = document.getElementById('importedCompanyName') as HTMLInputElement;
  // Fills only an empty field, so a name typed before is kept, and so is the one suggested by a
  // file chosen earlier.
  if (name) field.value ||= JSON.parse(name);
}

async function importAsNew(name: string, source: Source, requestKey: string): Promise<void> {
  const result = await importAsNewCompany(source, name, requestKey);
  // The dialog comes first and the switch to the new company after it. Success is told only if
  // selectCompany reports that the switch took place.
  finish = async () => {
    await tellWhatIsLeft(result);
    if (await selectCompany(result.company_id, name)) showNotice(successOf(result.records_imported), 'success');
  };
}

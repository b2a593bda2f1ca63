// Adds customers or vendors from a spreadsheet. On the page customers are called clients.

import { saveFile } from '../../../frame/browser/downloads.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { requestFile } from '../../../frame/browser/request.ts';
import { partiesChanged } from '../../../parties/browser/party-changes.ts';
import { customerKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import { ListImportDialog } from './list-import.ts';

type ContactList = 'customers' | 'vendors';

/**
 * The keys are also the part of the API path that tells the lists apart. A `noun` is singular, and
 * the plural is made by adding an "s", so a noun with another plural wouldn't fit here.
 */
const lists = {
  customers: {
    kind: customerKind,
    title: 'Import Clients from a Spreadsheet',
    subtitle: 'Bulk-add your client list from Excel or CSV — no QuickBooks needed',
    noun: 'client',
    name: 'Customer (or Name)',
    optional: 'Company, First Name, Last Name, Email, Phone, Address, City, State, Zip, Country, Notes',
  },
  vendors: {
    kind: vendorKind,
    title: 'Import Vendors from a Spreadsheet',
    subtitle: 'Bulk-add your vendor list from Excel or CSV',
    noun: 'vendor',
    name: 'Vendor (or Name, Supplier, Payee)',
    optional: 'Email, Phone, Address, City, State, Zip, Country, Notes',
  },
};

const modalId = 'contactImportModal';
/**
 * One dialog serves both lists, and this says which one it is opened for. Only `onOpen` sets it;
 * the path, the words and the template read it when they are needed.
 */
let chosen: ContactList = 'customers';

const dialog = new ListImportDialog({
  prefix: 'contactImport',
  // A function, because the dialog is built once, before a list is chosen. For vendors it gives
  // `/api/vendors/import-bulk`, to which the dialog adds `/preview` or `/commit`.
  path: () => `/api/${chosen}/import-bulk`,
  nouns: () => `${lists[chosen].noun}s`,
  words: {
    reading: 'Reading your file…',
    nothingChosen: 'Nothing selected to add',
    adding: 'Adding',
    created: 'added',
    refused: 'Import failed',
    button: 'Add selected',
  },
  details: ({ company_name: company, email, phone, city }) => [company, email, phone, city] as string[],
  done({ created, skipped, errors }) {
    const { noun } = lists[chosen];
    // Names at most three, while the number beside them counts all: five errors read "Errors: 5"
    // and then three names.
    const names = errors.slice(0, 3).map(({ name }) => name);
    return {
      notice: `Imported ${created} ${noun}s${skipped > 0 ? ` (${skipped} already existed)` : ''}`,
      result: html`<strong>Done.</strong> Added ${created} ${created === 1 ? noun : `${noun}s`}.
        ${skipped > 0 ? `${skipped} were skipped because they were already on file. ` : nothing}
        ${errors.length > 0 ? `Errors: ${errors.length} — ${names.join(', ')}` : nothing}`,
    };
  },
  // Tells of the kind that was just imported, so customers don't count as changed when vendors
  // came in.
  changed: () => partiesChanged(lists[chosen].kind),
});

// Mounted once, when the module loads. The spans of title and subtitle are empty until `onOpen`
// fills them for the list at hand.
mountModal({
  id: modalId,
  title: html`<span id="contactImportTitle"></span>`,
  subtitle: html`<span id="contactImportSubtitle"></span>`,
  size: 'medium',
  body: html`<div class="stack" id="contactImportBody"></div>`,
  footer: dialog.footer(),
  onOpen: (list: ContactList) => {
    // Has to come first: the title and `uploadTemplate` below read `chosen`, and would otherwise
    // speak of the list that was open before.
    chosen = list;
    dialog.forget();
    const { title, subtitle } = lists[chosen];
    document.getElementById('contactImportTitle')!.textContent = title;
    document.getElementById('contactImportSubtitle')!.textContent = subtitle;
    draw(document.getElementById('contactImportBody')!, uploadTemplate());
  },
});

/**
 * Anything but 'vendors', even no list at all, opens the one for customers.
 */
export const openContactImport = (list?: string): Promise<boolean> =>
  openModal(modalId, list === 'vendors' ? 'vendors' : 'customers');
export const contactImportPreview = (): Promise<void> => dialog.showPreview();
export const contactImportToggleAll = (ticked: boolean): void => dialog.toggleAll(ticked);
export const contactImportCommit = (): Promise<void> => dialog.commit();

export async function contactImportDownloadTemplate(): Promise<void> {
  // Fixed before the request, so the file is named after the list that was open at the click, as
  // in `vendors-import-template.csv`.
  const name = `${chosen}-import-template.csv`;
  try {
    saveFile(await requestFile('GET', `/api/${chosen}/import-bulk/template`, undefined, name));
  } catch {
    // The failure ends here as a notice; whoever awaits the download sees it resolve either way.
    showNotice('Could not download template', 'error');
  }
}

/**
 * The ids `contactImportFile` and `contactImportResult` are the dialog's prefix with "File" and
 * "Result" added, which is how `ListImportDialog` finds them. Being a constant below `mountModal`,
 * the template can't be used before the module has run to its end.
 */
const uploadTemplate = () => html`<section class="stack"><h4>Step 1 — Get the format right</h4>
    <p>Your spreadsheet needs one column of names. Everything else is optional.</p>
    <p><strong>${lists[chosen].name}</strong><br><span class="text-muted">${lists[chosen].optional}</span></p>
    <div class="toolbar"><button type="button" class="btn" @click=${contactImportDownloadTemplate}>${icon('download')}Download template (.csv)</button>
      <span class="text-muted">Fill it in, save, and upload below.</span></div></section>
  <section class="stack"><h4>Step 2 — Upload your file</h4>
    <div class="toolbar"><input type="file" class="form-input" id="contactImportFile" aria-label="Spreadsheet" accept=".csv,.xlsx,.xls">
      <button type="button" class="btn" @click=${contactImportPreview}>${icon('upload')}Preview Import</button></div>
    <p class="text-muted">Excel (.xlsx, .xls) and CSV are both fine. We read the first sheet. Column headings are matched loosely —
      E-Mail, Phone Number and Postal Code all work.</p></section>
  <div class="stack" id="contactImportResult"></div>`;

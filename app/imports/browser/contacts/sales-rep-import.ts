// Brings the sales reps of QuickBooks Desktop, before the transactions that name them.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { partiesChanged } from '../../../parties/browser/party-changes.ts';
import { loadSalesReps } from '../../../parties/browser/sales-reps.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';
import { travelUtilities } from '../places.ts';
import { ListImportDialog } from './list-import.ts';

const modalId = 'salesRepsImportModal';

/**
 * Unlike the dialog for customers and vendors this one has a single list, so path and nouns are
 * constant. What it adds is a choice sent along with the commit and a count of vendors in the
 * answer.
 */
const dialog = new ListImportDialog({
  prefix: 'srImport',
  path: () => '/api/sales-reps/import-bulk',
  nouns: () => 'sales reps',
  words: {
    reading: 'Parsing…',
    nothingChosen: 'Nothing selected to create',
    adding: 'Creating',
    created: 'created',
    refused: 'Commit failed',
    button: 'Create selected',
  },
  // Read when the commit is sent, so a change after the preview still counts. Without the box on
  // the page the answer is false.
  choices: () => ({ create_matching_vendors: field('srImportMatchVendors')?.checked ?? false }),
  details: ({ initials, rep_type: type, email, phone }) => [initials, type, email, phone] as string[],
  // `vendors_created` may be absent and then counts as 0, which leaves vendors out of both texts.
  // Three reps with two vendors and one skipped give "Imported 3 sales reps + 2 matching vendors
  // (1 skipped)". The hint about the Utilities menu appears only while `travelUtilities` has
  // content.
  done({ created, vendors_created: vendors = 0, skipped, errors }) {
    const vendorsSaid = vendors > 0 ? ` + ${vendors} matching vendors` : '';
    return {
      notice: `Imported ${created} sales reps${vendorsSaid}${skipped > 0 ? ` (${skipped} skipped)` : ''}`,
      result: html`<p><strong>Done.</strong> Created ${created} sales rep(s)${vendors > 0 ? ` and ${vendors} matching vendor(s)` : nothing}.</p>
        ${skipped > 0 ? html`<p>${skipped} were skipped (already existed).</p>` : nothing}
        ${errors.length > 0 ? html`<p>Errors: ${errors.length}</p>` : nothing}
        ${
          travelUtilities.content
            ? html`<p>You can now run <strong>Travel: Backfill Sales Reps &amp; Synthesize Bookings</strong> from the Utilities menu.</p>`
            : nothing
        }`,
    };
  },
  // The import may have made vendors as well as reps, so both are renewed. The promise is returned
  // because the commit awaits it.
  changed: () => {
    partiesChanged(vendorKind);
    return loadSalesReps();
  },
});

mountModal({
  id: modalId,
  title: 'Import sales reps',
  size: 'medium',
  body: html`<div class="stack" id="salesRepsImportBody"></div>`,
  footer: dialog.footer(),
  // `forget` drops the earlier preview and hides the button before the upload step is drawn anew.
  onOpen: () => {
    dialog.forget();
    draw(document.getElementById('salesRepsImportBody')!, uploadTemplate());
  },
});

export const openSalesRepsImport = (): Promise<boolean> => openModal(modalId);
export const srImportPreview = (): Promise<void> => dialog.showPreview();
export const srImportToggleAll = (ticked: boolean): void => dialog.toggleAll(ticked);
export const srImportCommit = (): Promise<void> => dialog.commit();

/**
 * The ids of the file field and of the result have to begin with the dialog's prefix, `srImport`.
 * The box for vendors stands outside the result, so drawing the preview or an error there leaves
 * it, and its tick, in place for the commit.
 */
const uploadTemplate = () => html`<div class="message"><strong>How to export from QuickBooks Desktop:</strong>
    <p>Lists → Customer &amp; Vendor Profile Lists → Sales Rep List, then either Excel → Create New Worksheet (saved as .csv) or
      File → Utilities → Export → Lists to IIF Files → Sales Rep List.</p></div>
  <section class="stack"><h4>Upload Sales Rep List</h4>
    <p class="text-muted">The column "Sales Rep" (or "Name") is required. Initials, Type, Email, Phone, Commission % and Active are optional.</p>
    <input type="file" class="form-input" id="srImportFile" aria-label="Sales Rep List" accept=".csv,.iif">
    <label class="checkbox"><input type="checkbox" id="srImportMatchVendors" checked> Also create matching 1099-NEC vendors for commission payouts</label>
    <div><button type="button" class="btn" @click=${srImportPreview}>${icon('upload')}Preview Import</button></div></section>
  <div class="stack" id="srImportResult"></div>`;

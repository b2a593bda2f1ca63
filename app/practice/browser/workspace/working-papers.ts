// The accountant's folders for papers behind the statements.
import { promptUser } from '../../../frame/browser/dialogs.ts';
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { WorkingPapers } from '../../common/workspace.ts';
import { loadReview } from './section-loading.ts';

/**
 * Also called by `addFolder`, so that a new folder appears with its count from the server.
 */
export const loadWorkingPapers = (): Promise<void> =>
  loadReview<WorkingPapers>({
    id: 'working-papers',
    // Without the fallback a missing company would be written into the address as the word
    // undefined or null. With company 7 the query is `companyId=7`, with none it is `companyId=`.
    path: (companyId) => `/api/accountant/working-papers?companyId=${companyId ?? ''}`,
    failure: 'Error loading working papers',
    // The two lists are drawn independently. Without folders a sentence takes the table's place;
    // without papers nothing is drawn, not even headings.
    draw: ({
      folders,
      papers,
    }) => html`<div class="toolbar"><h2 class="card-title">Working papers</h2><span class="spacer"></span>
        <button type="button" class="btn btn-primary" @click=${addFolder}>${icon('add')}New folder</button></div>
      ${
        folders.length > 0
          ? html`<div class="table-wrap"><table class="table"><thead><tr><th>Folder</th><th class="col-quantity amount">Papers</th></tr></thead>
              <tbody>${folders.map(
                (folder) =>
                  html`<tr><td class="clip">${folder.folder_name}</td><td class="amount">${folder.document_count}</td></tr>`,
              )}</tbody></table></div>`
          : html`<p>No folders yet.</p>`
      }
      ${papers.length > 0 ? paperTable(papers) : nothing}`,
  });

/**
 * Called only with at least one paper, so it has no text for an empty list. Each paper brings its
 * folder's name along, and no lookup among the folders is needed.
 */
function paperTable(papers: WorkingPapers['papers']): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Paper</th><th class="roomy">Folder</th><th class="roomy">Company</th><th class="col-type">Filed</th></tr></thead>
    <tbody>${papers.map(
      (paper) => html`<tr><td class="clip">${paper.paper_name}</td><td class="clip roomy">${paper.folder_name}</td>
        <td class="clip roomy">${paper.company_name}</td><td class="date">${formatMoment(paper.uploaded_at)}</td></tr>`,
    )}</tbody></table></div>`;
}

async function addFolder(): Promise<void> {
  // The answer may be nullish, hence the optional call. '  Leases ' becomes 'Leases', and blanks
  // alone become an empty text.
  const name = (await promptUser('Name of the folder', '', { title: 'New folder', okLabel: 'Create' }))?.trim();
  // Stops for a missing answer and for a blank one alike, before anything is sent.
  if (!name) return;
  // Built after the dialog has closed: the company is the one open at that moment, and each folder
  // asked for gets a new key.
  const body = { folder_name: name, company_id: state.companyId, request_key: newRequestKey() };
  // Awaited before the reload, so that the list is read after the server has answered. If the
  // request rejects, the reload does not run.
  await request('POST', '/api/accountant/working-paper-folders', body);
  await loadWorkingPapers();
}

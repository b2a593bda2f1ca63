// Reads the recipes of many assemblies from one file, shows what would become of them, and imports them.

import Papa from 'papaparse';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { decodeText } from '../../../frame/common/text-file.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { ImportedRecipe, RecipeImport, RecipeRow } from '../../common/assemblies.ts';
import { productsChanged, recipesChanged } from '../changes.ts';
import { guessColumns, type RecipeColumns, recipeRows } from './recipe-columns.ts';

const modalId = 'assemblyBomImportModal';
/**
 * Limits only the rows drawn in the result; every row of the file is still sent. With 230
 * assemblies in the answer, 200 are drawn and the line below says 30 more.
 */
const mostShown = 200;
/**
 * These keys drive both the pickers that `offerColumns` draws, in this order, and the values that
 * `buildRows` reads back, so a column added here appears in both.
 */
const columnTitles: Record<keyof RecipeColumns, string> = {
  assembly: 'Assembly',
  component: 'Component',
  quantity: 'Quantity per unit',
  yield: 'Yield % (optional)',
};

mountModal({
  id: modalId,
  title: 'Import Bills of Materials',
  size: 'large',
  body: html`<p>One row per component line: the assembly, the component, and the quantity used per assembly unit. A QuickBooks
      export through QODBC (the <code>ItemInventoryAssemblyLine</code> table) works as-is. Items are matched by full name, then
      SKU, then name without its parent prefix. <strong>Each assembly in the file has its recipe replaced</strong>; assemblies
      not in the file are untouched. <button type="button" class="btn-link" @click=${downloadAssemblyBomTemplate}>Download a template</button></p>
    <label class="field"><span>File</span><input type="file" class="form-input" id="bomImportFile" accept=".csv,.txt,.tsv,text/csv"
      data-unguarded @change=${({ target }: Event) => handleAssemblyBomFile(target as HTMLInputElement)}></label>
    <div class="stack hidden" id="bomImportColumns" data-unguarded></div>
    <div class="stack" id="bomImportResult" aria-live="polite"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn" id="bomImportPreviewBtn" @click=${once(previewAssemblyBomImport)}>Preview</button>
    <button type="button" class="btn btn-primary" id="bomImportCommitBtn" @click=${once(commitAssemblyBomImport)}>Import</button>`,
  onOpen: reset,
});

/** Below its headings. */
let rows: string[][] = [];

export const openAssemblyBomImportModal = (): Promise<boolean> => openModal(modalId);

/**
 * The headings are ones that `guessColumns` recognises (`Yield %` becomes `yield%`), so a
 * filled-in template has all four columns chosen already. A heading changed here needs its
 * counterpart in the lists there.
 */
export function downloadAssemblyBomTemplate(): void {
  const lines = [
    'Assembly,Component,Quantity,Yield %',
    'Deluxe Gift Basket,Wicker Basket,1,100',
    'Deluxe Gift Basket,Coffee 12oz,2,100',
    'Deluxe Gift Basket,Ribbon (ft),3.5,95',
  ];
  const text = lines.map((line) => `${line}\r\n`).join('');
  saveFile(new File([text], 'bom-import-template.csv', { type: 'text/csv' }));
}

/**
 * Runs each time the dialog opens, so nothing of an earlier file is left. Emptying the file input
 * also matters for choosing the same file again: a browser raises no change event when the value
 * stays the same.
 */
function reset(): void {
  rows = [];
  field('bomImportFile').value = '';
  show({ bomImportColumns: false, bomImportPreviewBtn: false, bomImportCommitBtn: false });
  tell(null);
}

export async function handleAssemblyBomFile(input: HTMLInputElement): Promise<void> {
  const file = input.files?.[0];
  tell(null);
  // Import is hidden until a preview of the new file has shown at least one recipe that is ready.
  show({ bomImportCommitBtn: false });
  if (!file) return;
  let text: string;
  try {
    text = decodeText(await file.arrayBuffer());
  } catch {
    tell(complaint('Could not read the file.'));
    return;
  }
  // `greedy` also drops lines that hold only whitespace, so the first line with content supplies
  // the headings. An empty file gives no headings and no data, and ends in the complaint below. No
  // delimiter is named, so Papa Parse works it out, which lets tab-separated files through as
  // well.
  const [headers = [], ...data] = Papa.parse<string[]>(text, { skipEmptyLines: 'greedy' }).data;
  rows = data;
  show({ bomImportPreviewBtn: data.length > 0, bomImportColumns: data.length > 0 });
  if (data.length === 0) tell(complaint('The file has no data rows.'));
  else offerColumns(headers.map((header) => header.trim()));
}

/**
 * The guess only preselects; the user has the last word. A column that wasn't recognised is -1,
 * which equals no position, so none of the headings is marked as selected.
 */
function offerColumns(headers: readonly string[]): void {
  const guessed = guessColumns(headers);
  // A column without a heading is named by its place counted from 1, while its value counts from
  // 0: the third column reads `Column 3` and has the value 2.
  const columnField = (key: keyof RecipeColumns) => html`<label class="field"><span>${columnTitles[key]}</span>
    <select class="form-select" id=${idOf(key)}><option value="-1">${key === 'yield' ? '(none)' : 'Choose column…'}</option>
      ${headers.map((header, position) => html`<option value=${position} ?selected=${position === guessed[key]}>${header || `Column ${position + 1}`}</option>`)}
    </select></label>`;
  draw(
    document.getElementById('bomImportColumns')!,
    html`<p><strong>${formatNumber(rows.length, 0)}</strong> rows read. Confirm the columns:</p>
      <div class="form-grid">${(Object.keys(columnTitles) as (keyof RecipeColumns)[]).map(columnField)}</div>`,
  );
}

const idOf = (key: keyof RecipeColumns) => `bomImportColumn-${key}`;

/**
 * Reads the pickers anew on each call, so preview and import both follow the choice as it stands
 * then. Answers null once the user has been told what to correct, and callers then send nothing.
 */
function buildRows(): RecipeRow[] | null {
  const chosen = Object.fromEntries(
    Object.keys(columnTitles).map((key) => [key, Number(field(idOf(key as keyof RecipeColumns)).value)]),
  );
  // `Object.fromEntries` loses the names of the keys. The cast holds because `columnTitles` must
  // have exactly the keys of `RecipeColumns`.
  const columns = chosen as unknown as RecipeColumns;
  const required = [columns.assembly, columns.component, columns.quantity];
  // Missing columns are looked for before equal ones, because two missing ones are equal too: 0,
  // -1, -1 should ask for a choice, not for different columns. The yield is optional and takes no
  // part in either check.
  if (required.includes(-1)) showNotice('Choose the Assembly, Component and Quantity columns.', 'warning');
  else if (new Set(required).size < 3)
    showNotice('Assembly, Component and Quantity must be three different columns.', 'warning');
  else return recipeRows(rows, columns);
  return null;
}

/**
 * Preview and import send the same rows to the same address; only `commit` tells them apart.
 */
const send = (sent: RecipeRow[], commit: boolean) =>
  request<RecipeImport>('POST', '/api/assembly-components/import', { rows: sent, commit });

export async function previewAssemblyBomImport(): Promise<void> {
  const sent = buildRows();
  if (sent) renderPreview(await send(sent, false), false);
}

/**
 * Sends the rows again instead of relying on the preview, and goes by what the server answers:
 * `imported` decides how the result is worded. After a refusal the result is drawn as a preview,
 * so Import stays available while any recipe is ready.
 */
export async function commitAssemblyBomImport(): Promise<void> {
  const sent = buildRows();
  if (!sent) return;
  const answer = await send(sent, true);
  renderPreview(answer, answer.imported);
  if (!answer.imported) {
    showNotice(answer.error ?? 'Nothing was imported', 'error');
    return;
  }
  // `renderPreview` has hidden Import already. With Preview gone too, these rows can't be sent a
  // second time; choosing a file with data brings Preview back.
  show({ bomImportPreviewBtn: false });
  const { assemblies_ready: count } = answer.summary;
  showNotice(`Imported ${countOf(count, 'bill')} of materials.`, 'success');
  // Only assemblies that were ready got a new recipe, so only their ids are announced. The `!`
  // relies on the server giving an id to each assembly it calls ready.
  await Promise.all([
    recipesChanged(answer.assemblies.filter(({ ready }) => ready).map(({ assembly_id: id }) => id!)),
    productsChanged(),
  ]);
}

/** What needs somebody comes first. */
function renderPreview({ assemblies, summary }: RecipeImport, isCommitted: boolean): void {
  const { assemblies_ready: ready, assemblies: count } = summary;
  show({ bomImportCommitBtn: !isCommitted && ready > 0 });
  // False counts as 0 and true as 1, so recipes with a problem come before the ready ones. The
  // sort is stable, which keeps the server's order within both groups, and the cut to `mostShown`
  // drops ready ones first.
  const sorted = assemblies.toSorted((a, b) => Number(a.ready) - Number(b.ready));
  const left = sorted.length - mostShown;
  tell(html`<p><strong>${ready}</strong> of ${countOf(count, 'recipe')} ${isCommitted ? 'imported' : 'can be imported'}.
      ${ready < count ? 'The others stay as they are.' : nothing}</p>
    <div class="table-wrap"><table class="table"><thead><tr><th>Assembly</th><th class="amount">Components</th><th>Result</th></tr></thead>
      <tbody>${sorted.slice(0, mostShown).map((recipe) => recipeTemplate(recipe, isCommitted))}</tbody></table></div>
    ${left > 0 ? html`<p class="text-muted">… and ${formatNumber(left, 0)} more</p>` : nothing}`);
}

function recipeTemplate({ label, name, ready, problem, lines }: ImportedRecipe, isCommitted: boolean): TemplateResult {
  // A line's problem is told with its label, so it can be found in the file. The problem of the
  // recipe as a whole goes before those of its lines, and all of them are shown only when the
  // recipe isn't ready.
  const problems = lines.filter((line) => line.problem).map((line) => `${line.label || 'A line'}: ${line.problem}`);
  const told = problem ? [problem, ...problems] : problems;
  return html`<tr><td class="clip" title=${label}>${name ?? (label || '(blank)')}</td><td class="amount">${lines.length}</td>
    <td>${
      ready
        ? html`<span class="status status-paid">${isCommitted ? 'Imported' : 'Ready'}</span>`
        : told.map((text) => html`<div class="text-danger">${text}</div>`)
    }</td></tr>`;
}

const complaint = (text: string) => html`<p class="text-danger">${text}</p>`;

function tell(content: TemplateResult | null): void {
  draw(document.getElementById('bomImportResult')!, content);
}

/**
 * Takes element ids with whether each is to be seen, and leaves the others as they are. Each id
 * must exist in the page, or this throws.
 */
function show(parts: Record<string, boolean>): void {
  for (const [id, isShown] of Object.entries(parts)) document.getElementById(id)!.classList.toggle('hidden', !isShown);
}

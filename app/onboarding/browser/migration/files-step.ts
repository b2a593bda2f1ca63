// The second step: the reports, each in a place of its own, and a walk-through for those who would rather take one at a time.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import type { FileKindName } from '../../common/migration/file-kinds.ts';
import { WG_GROUPS, wgHowTo, wgKindDateHint, wgKindLabel, wgKindsForJob } from './file-guides.ts';
import { wgNav } from './parts.ts';
import { jobChanged, panelChanged, wgState } from './state.ts';
import { wgGoStep } from './steps.ts';

/**
 * Uploads are posted to this address as it stands, and a removal adds the file's id at the end.
 */
const path = '/api/white-glove/job/files';

/**
 * A kind that both the import and the baseline call for counts once: eight kinds for the one and
 * five for the other, with three shared, give 10, not 13.
 */
export const wgRequiredKinds = (): FileKindName[] => [
  ...new Set([...wgState.requiredImport, ...wgState.requiredBaseline]),
];
/**
 * Merged the same way as the required kinds, because the progress and the hand-over summary
 * subtract this count from that one. If only one of them dropped duplicates, the difference would
 * be wrong.
 */
export const wgMissingRequired = (): FileKindName[] => [
  ...new Set([...wgState.missingImport, ...wgState.missingBaseline]),
];

export function wgRenderFilesProgress(): Content {
  const required = wgRequiredKinds().length;
  // Kinds are counted here, not files. With 10 required and 9 missing this gives 1, however many
  // files that one kind holds, and optional uploads don't move it.
  const have = required - wgMissingRequired().length;
  // Where nothing is required, 0 === 0 would hold too, so the first test keeps "All set" away from
  // an empty list.
  const isComplete = required > 0 && have === required;
  // The bar gets a whole percentage, so 1 of 3 becomes 33. The zero case is set apart because 0 /
  // 0 is NaN.
  return html`<div class="wg-progress"><p>${have} of ${required} required files received
      ${isComplete ? html`<span class="status status-paid">All set</span>` : nothing}</p>
    <progress max="100" value=${required === 0 ? 0 : Math.round((have / required) * 100)} aria-label="Required files"></progress></div>`;
}

export function filesStep(): Content {
  // A list in guideList is also the sign that the walk-through is running, and it then takes the
  // place of the whole step. wgStartGuide never stores an empty list and wgGuideMove keeps the
  // index below its length, which is what the exclamation mark relies on.
  if (wgState.guideList) return guideTemplate(wgState.guideList[wgState.guideIndex]!);
  const isMissing = wgMissingRequired().length > 0;
  return html`<header><h3>Your files from QuickBooks</h3><p class="text-muted">Here's everything we need, grouped the same way as our
      import. Each one takes a minute or two. Your files are kept on this computer. Our team reads them from here, with the access
      that you give in the next step.</p></header>
    ${wgRenderFilesProgress()}
    ${
      isMissing
        ? html`<div class="card setting"><div><strong>Prefer to go one at a time?</strong><p>We'll walk you through each report, with the exact menus and dates.</p></div>
          <button type="button" class="btn" @click=${wgStartGuide}>Walk me through it</button></div>`
        : nothing
    }
    ${wgRenderFileGroups()}
    ${isMissing ? html`<p class="text-muted">You can carry on and add the rest later — even after you hand it over.</p>` : nothing}
    ${wgNav({ back: 0, next: 'Next: access', run: () => wgGoStep(2) })}`;
}

/**
 * Groups without a kind for this job drop out, heading and all. Since openHelp holds a single
 * kind, the instructions open under the group that has that kind among its tiles. The follow-up
 * view draws these groups too, so files can still be added after the hand-over.
 */
export function wgRenderFileGroups(): Content {
  const kinds = wgKindsForJob();
  return WG_GROUPS.filter(({ key }) => kinds[key].length > 0).map(
    ({ key, title, blurb }) => html`<section class="wg-group"><h3>${title}</h3><p class="text-muted">${blurb}</p>
      <div class="import-files">${kinds[key].map(wgRenderTile)}</div>
      ${wgState.openHelp && kinds[key].includes(wgState.openHelp) ? wgRenderHelpPanel(wgState.openHelp) : nothing}</section>`,
  );
}

/**
 * A browser lets go of a file over an element only if dragover was cancelled there, and it may
 * open the dropped file itself unless the drop is cancelled too. That is why each of the drag
 * handlers comes through here.
 */
function hover(event: DragEvent, isOver: boolean): void {
  event.preventDefault();
  // currentTarget is the tile that holds the listener, not the child under the pointer. It is set
  // only while the event is being handled, so this can't move behind an await.
  (event.currentTarget as Element).classList.toggle('hovered', isOver);
}

function wgRenderTile(kind: FileKindName): Content {
  // One kind may hold several files. Each gets its own row and remove button, and the first one
  // already turns the tile's icon to done.
  const files = wgState.files.filter((file) => file.file_kind === kind);
  const hasFile = files.length > 0;
  const label = wgKindLabel(kind);
  // A kind without a date hint would otherwise leave an empty entry, and the line would begin with
  // a lone separator.
  const facts = [wgKindDateHint(kind), wgRequiredKinds().includes(kind) ? 'Required' : 'Optional'].filter(Boolean);
  const isOpen = wgState.openHelp === kind;
  return html`<div class="file-field wg-tile" data-kind=${kind} @dragover=${(event: DragEvent) => hover(event, true)}
      @dragleave=${(event: DragEvent) => hover(event, false)} @drop=${(event: DragEvent) => wgDrop(event, kind)}>
    <span class=${hasFile ? 'text-success' : 'text-muted'}>${icon(hasFile ? 'done' : 'report')}</span>
    <div><strong>${label}</strong><small>${facts.join(' · ')}</small>
      ${files.map(
        ({
          id,
          original_name: name,
        }) => html`<div class="wg-file"><span class="clip" title=${name}>${name}</span><button type="button"
          class="row-button writes" title="Remove" aria-label="Remove ${name}" @click=${() => wgDeleteFile(id)}>${icon('close')}</button></div>`,
      )}
      ${
        wgHowTo(kind)
          ? html`<button type="button" class="btn-link" aria-expanded=${isOpen ? 'true' : 'false'} aria-label="${isOpen ? 'Hide instructions' : 'How do I get this?'} ${label}"
            @click=${() => wgToggleHelp(kind)}>${isOpen ? 'Hide instructions' : 'How do I get this?'}</button>`
          : nothing
      }</div>
    <button type="button" class="btn btn-small writes" aria-label="Choose file: ${label}" @click=${() => wgPickFile(kind)}>${hasFile ? 'Add another' : 'Choose file'}</button></div>`;
}

function wgRenderHowToSteps(kind: FileKindName): Content {
  // A kind without instructions gets an empty list and no tip, so the panel and the walk-through
  // can draw it all the same.
  const { steps, tip } = wgHowTo(kind) ?? { steps: [] };
  return html`<ol class="wg-steps">${steps.map((step) => html`<li>${step}</li>`)}</ol>
    ${tip ? html`<p class="text-muted">${icon('info')} ${tip}</p>` : nothing}`;
}

const wgRenderHelpPanel = (kind: FileKindName): Content => html`<div class="card wg-help"><h3>${wgKindLabel(kind)}</h3>
  <p>${wgState.fileKinds[kind]?.why}</p>${wgRenderHowToSteps(kind)}
  <button type="button" class="btn writes" @click=${() => wgPickFile(kind)}>Upload it</button></div>`;

/** The walk-through: one report on each screen. */
function guideTemplate(kind: FileKindName): Content {
  const { guideList, guideIndex, files } = wgState;
  // One file of this kind is enough to move the emphasis from the upload button to "Next report".
  // More can still be added before going on.
  const hasFile = files.some((file) => file.file_kind === kind);
  return html`<section class="card wg-help" aria-label=${wgKindLabel(kind)}>
      <p class="text-muted">Report ${guideIndex + 1} of ${guideList!.length}</p>
      <h3>${wgKindLabel(kind)}</h3><p>${wgState.fileKinds[kind]?.why}</p>${wgRenderHowToSteps(kind)}
      <div class="toolbar"><button type="button" class="btn ${hasFile ? '' : 'btn-primary'} writes" @click=${() => wgPickFile(kind)}>${hasFile ? 'Add another file' : 'Upload it'}</button>
        ${hasFile ? html`<span class="status status-paid">It's here</span>` : nothing}</div></section>
    <footer class="wizard-foot"><button type="button" class="btn btn-quiet" ?disabled=${guideIndex === 0} @click=${() => wgGuideMove(-1)}>${icon('back')}Previous</button>
      <span class="spacer"></span><button type="button" class="btn ${hasFile ? 'btn-primary' : ''}" @click=${() => wgGuideMove(1)}>${hasFile ? 'Next report' : 'Skip for now'}</button></footer>`;
}

/**
 * Takes the missing kinds in the order of the groups on screen, not in that of the missing lists.
 * The list is fixed at the start: a report that arrives meanwhile keeps its place, so "Report 1 of
 * 10" doesn't shrink to 9 under the reader and "Previous" still finds it.
 */
export function wgStartGuide(): void {
  const missing = wgMissingRequired();
  const list = Object.values(wgKindsForJob())
    .flat()
    .filter((kind) => missing.includes(kind));
  if (list.length === 0) {
    showNotice('You already have everything we need', 'success');
    return;
  }
  // List and index are set together before the redraw, so an index left from an earlier round
  // never meets a new list.
  Object.assign(wgState, { guideList: list, guideIndex: 0 });
  void panelChanged();
}

/**
 * Called with 1 or -1. A step before the first report does nothing, and a step past the last one
 * ends the walk-through: with 10 reports, index 9 and 1 make 10, which is no longer below the
 * length.
 */
export function wgGuideMove(by: number): void {
  const next = wgState.guideIndex + by;
  if (!wgState.guideList || next < 0) return;
  if (next < wgState.guideList.length) wgState.guideIndex = next;
  else {
    wgState.guideList = null;
    // Counted anew at the end, because reports that were skipped are still missing although the
    // walk-through has passed them.
    const left = wgMissingRequired().length;
    if (left > 0) showNotice(`Done for now — ${left} still to add whenever you're ready`, 'info');
    else showNotice("That's everything we need", 'success');
  }
  void panelChanged();
}

/** False, so that a link can return it. */
export function wgToggleHelp(kind: FileKindName): false {
  // There is one slot for all kinds, so opening a second set of instructions closes the first.
  wgState.openHelp = wgState.openHelp === kind ? null : kind;
  void panelChanged();
  return false;
}

/**
 * All the upload buttons share one file input, which can't tell whose button opened it. The kind
 * waits here from the click until the input reports its files.
 */
let pickedKind: FileKindName = 'other';

export function wgPickFile(kind: FileKindName): void {
  pickedKind = kind;
  // The input is drawn by renderWhiteGlove beneath the steps, so it is there for the tiles, the
  // help panel, the walk-through and the follow-up view alike.
  const input = field('wgFileInput');
  // The same file comes again once it is mended.
  input.value = '';
  // Browsers open the file dialog only in answer to something the user did, so nothing is awaited
  // between the click and this call.
  input.click();
}

/**
 * The list is copied into an array at once. Without any files the array is empty, and the upload
 * returns without a request or a notice.
 */
export const wgFileChosen = ({ target }: Event): Promise<void> =>
  wgUploadFiles(pickedKind, [...((target as HTMLInputElement).files ?? [])]);

export function wgDrop(event: DragEvent, kind: FileKindName): Promise<void> {
  // A drop brings no dragleave, so the highlight has to be taken off here. The same call keeps the
  // browser from opening the file.
  hover(event, false);
  return wgUploadFiles(kind, [...(event.dataTransfer?.files ?? [])]);
}

/** One after the other. The first that is refused ends it, and what went before stays. */
async function wgUploadFiles(kind: FileKindName, files: readonly File[]): Promise<void> {
  // One batch at a time: while another is under way, or when there are no files, the call does
  // nothing.
  if (wgState.uploading || files.length === 0) return;
  // Set before the first await, so that a second drop already finds it.
  wgState.uploading = true;
  try {
    for (const file of files) {
      const form = new FormData();
      // Each file travels in a form of its own, together with its kind, so the server can take or
      // refuse it alone.
      form.set('fileKind', kind);
      form.set('file', file);
      try {
        await request('POST', path, form);
      } catch (error) {
        if (!isAborted(error)) showNotice(`${file.name}: ${(error as Error).message || 'Upload failed'}`, 'error');
        // Leaves the whole batch, not just this turn of the loop, and still passes through the
        // finally below. Of three files with the second refused, the first stays, the third is
        // never sent, and no success is announced.
        return;
      }
    }
    showNotice(files.length === 1 ? `${files[0]!.name} added` : `${files.length} files added`, 'success');
  } finally {
    wgState.uploading = false;
    // Runs after a failure as well, since files sent before it may have been stored and have to
    // show up in the list and the progress.
    await jobChanged();
  }
}

export async function wgDeleteFile(id: number): Promise<void> {
  try {
    await request('DELETE', `${path}/${id}`);
  } catch (error) {
    if (!isAborted(error)) showNotice('Could not remove that file', 'error');
    return;
  }
  // The file list and the missing kinds come from the server, so the job is read again rather than
  // the row being taken out here. After a failed removal the screen stays as it was.
  await jobChanged();
}

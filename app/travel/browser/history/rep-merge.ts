// The first step: the old program exports its transactions once more, now with the column "Rep".
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { labelled } from '../../../nonprofit/browser/kit/fields.ts';
import type { SalesRep } from '../../../parties/common/sales-rep.ts';
import type { MergeEntry, MergePlan } from '../../common/history.ts';
import { readInto } from './history-kit.ts';

/**
 * Shares the select's values with ids, which are digits, and with the empty text for skipping, so
 * it must stay different from both.
 */
const toBeCreated = '__CREATE__';

/**
 * Set by a successful preview and read by the commit. While it is null, "Apply sales reps" does
 * nothing.
 */
let plan: MergePlan | null = null;
/**
 * Read anew with each preview and extended by `createRep`; `repChoice` offers these as the known
 * people.
 */
let reps: SalesRep[] = [];
/** What to do with a rep of the file whom nobody here is: an id, `toBeCreated`, or the empty text to leave the rows out. */
const overrides = new Map<string, string>();
let whenDone: () => unknown = () => {};

/**
 * Draws the step from its beginning, when the dialog opens and again after each commit. `onDone`
 * is kept for the time after a commit, when the coverage has changed.
 */
export function drawRepMerge(pane: HTMLElement, onDone: () => unknown): void {
  whenDone = onDone;
  forget();
  draw(
    pane,
    html`<div class="message"><div><strong>How to re-export from QuickBooks Desktop:</strong>
        <ol class="bullets"><li>Open the same Custom Transaction Detail Report you used for Phase 3</li>
          <li>Customize Report → Columns → check Rep</li>
          <li>Re-export to CSV (don't re-run Phase 3; this tool merges Rep onto existing transactions)</li></ol></div></div>
      <div class="toolbar report-fields">
        ${labelled('Re-exported CSV', html`<input type="file" class="form-input" id="travelSynthFile" accept=".csv" data-unguarded>`)}
        <button type="button" class="btn" id="travelSynthMergeBtn" @click=${travelSynthMergePreview}>${icon('upload')}Preview Merge</button></div>
      <p class="text-muted">Same format as the Phase 3 file, with one new column: Rep.</p>
      <div id="travelSynthMerge"></div>`,
  );
}

function forget(): void {
  plan = null;
  overrides.clear();
}

/**
 * Sends the chosen file for matching and shows the plan with a choice for each unknown rep. It
 * writes no tags; that is left to `travelSynthMergeCommit`.
 */
export async function travelSynthMergePreview(): Promise<void> {
  const file = field('travelSynthFile').files?.[0];
  if (!file) return void showNotice('Choose a CSV file first', 'error');
  // Choices made for an earlier file must not reach this one. If the reading fails, the plan stays
  // null and no old plan can be applied.
  forget();
  const form = new FormData();
  form.append('file', file);
  const read = async () => {
    const answer = await request<MergePlan>('POST', '/api/qb-import/sales-rep-merge/preview', form);
    // Has to be there before the answer is returned, because `planTemplate` draws the choices from
    // `reps`. If the list can't be read, one can still skip rows or create reps.
    reps = await request<SalesRep[]>('GET', '/api/sales-reps').catch(() => []);
    plan = answer;
    return answer;
  };
  const area = document.getElementById('travelSynthMerge')!;
  await whileBusy(document.getElementById('travelSynthMergeBtn'), 'Reading…', () =>
    readInto(area, 'Parsing and matching… (this can take a minute for large files)', read, planTemplate),
  );
}

function planTemplate({ plan: rows, without_rep: nameless }: MergePlan): TemplateResult {
  // Only a row with exactly one candidate is clear. One without any candidate counts as ambiguous
  // too, just as in `buildEntries`.
  const isClear = ({ candidate_transaction_ids: ids }: MergePlan['plan'][number]) => ids.length === 1;
  const clear = rows.filter(isClear).length;
  // Asks once for each name, however many rows carry it. The name as written in the file is also
  // the key in `overrides`.
  const unknown = Map.groupBy(
    rows.filter((row) => row.sales_rep_id === null),
    (row) => row.rep,
  );
  return html`<div class="stack"><p>${countOf(rows.length, 'transaction')} of the file ${rows.length === 1 ? 'names' : 'name'} a rep:
      ${clear} matched, ${rows.length - clear} ambiguous.${nameless > 0 ? ` ${nameless} others name none.` : ''}</p>
    ${
      unknown.size > 0
        ? html`<p>These reps are not on file here. Say who they are:</p><div class="form-grid">${[...unknown].map(
            ([rep, of]) => labelled(`${rep} (${countOf(of.length, 'row')})`, repChoice(rep)),
          )}</div>`
        : ''
    }
    <div class="toolbar"><span class="spacer"></span><button type="button" class="btn btn-primary writes" id="travelSynthMergeCommit"
      @click=${travelSynthMergeCommit}>Apply sales reps</button></div></div>`;
}

/**
 * An entry in `overrides` arises only when the choice is changed. A select left alone has none,
 * which `buildEntries` treats like "Skip these rows".
 */
const repChoice = (rep: string) => html`<select class="form-select" data-unguarded
  @change=${({ target }: Event) => overrides.set(rep, (target as HTMLSelectElement).value)}>
  <option value="">Skip these rows</option><option value=${toBeCreated}>+ Create new rep</option>
  ${reps.map(({ id, name }) => html`<option value=${id}>${name}</option>`)}</select>`;

export async function travelSynthMergeCommit(): Promise<void> {
  if (plan) await whileBusy(document.getElementById('travelSynthMergeCommit'), 'Applying…', commit);
}

/**
 * Turns plan and choices into entries, asks only if rows would be left out, sends the tags and
 * starts the step over.
 */
async function commit(): Promise<void> {
  const { entries, unresolved, ambiguous } = await buildEntries(plan!);
  if (entries.length === 0) return void showNotice('Nothing to apply — every row was unresolved or ambiguous', 'error');
  // A count of zero yields false and is filtered out: 3 unresolved and 0 ambiguous leave just "3
  // unresolved". With both at zero the list is empty and the question is skipped.
  const left = [unresolved > 0 && `${unresolved} unresolved`, ambiguous > 0 && `${ambiguous} ambiguous`].filter(
    Boolean,
  );
  const message = `Apply ${entries.length} sales-rep tags now? Skipping: ${left.join(', ')}.`;
  if (left.length > 0 && !(await confirmDialog({ title: 'Apply sales reps', message, confirmText: 'Apply' }))) return;
  const done = await request<Record<'updated' | 'unchanged' | 'skipped', number>>(
    'POST',
    '/api/qb-import/sales-rep-merge/commit',
    { entries },
  );
  const rest = `${done.unchanged} unchanged, ${done.skipped} skipped`;
  showNotice(`Tagged ${done.updated} transactions (${rest})`, 'success');
  // Plan and choices are forgotten with this, so the same entries can't be sent twice.
  drawRepMerge(document.getElementById('tvSynthPane_1')!, whenDone);
  // Reads the coverage again, which unlocks the preview of the second step once a commission is
  // tagged.
  await whenDone();
}

/** Creates the reps first that are to be created. One who is refused leaves his rows out. */
async function buildEntries({ plan: rows }: MergePlan) {
  // The new id replaces the marker, so a further "Apply" with the same plan doesn't create the rep
  // again. Setting a key that is already there doesn't disturb the loop over the map.
  for (const [rep, choice] of overrides) if (choice === toBeCreated) overrides.set(rep, await createRep(rep));
  const entries: MergeEntry[] = [];
  let [unresolved, ambiguous] = [0, 0];
  for (const { rep, sales_rep_id: known, candidate_transaction_ids: ids } of rows) {
    // The server's match goes first. Otherwise the choice counts: "12" becomes 12, while an empty
    // or missing one becomes 0 and leaves the row unresolved.
    const sales_rep_id = known ?? Number(overrides.get(rep) || 0);
    // Ambiguity is checked first, so a row that also lacks a rep is counted once. The two counts
    // and the entries add up to the rows of the plan.
    if (ids.length !== 1) ambiguous += 1;
    else if (!sales_rep_id) unresolved += 1;
    else entries.push({ transaction_id: ids[0]!, sales_rep_id });
  }
  return { entries, unresolved, ambiguous };
}

const longestInitials = 6;

async function createRep(name: string): Promise<string> {
  // A short name serves as its own initials: "mo" gives "MO", while "Park, Min" with nine
  // characters gives null.
  const initials = name.length <= longestInitials ? name.toUpperCase() : null;
  try {
    const rep = await request<SalesRep>('POST', '/api/sales-reps', { name, initials, default_commission_percent: 80 });
    reps.push(rep);
    return String(rep.id);
  } catch (error) {
    // Only a refused request is told and passed over; other errors go on to the caller.
    if (!(error instanceof RequestError)) throw error;
    showNotice(`Couldn't create rep "${name}": ${error.message}`, 'error');
    // The same value as for skipping, so the rows of this rep count as unresolved and the others
    // can still be applied.
    return '';
  }
}

// Where a scenario is put together: each edit shows at once what becomes of the cash.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { countOf } from '../../../frame/common/words.ts';
import {
  type Draft,
  type DraftChange,
  draftOf,
  missingDetail,
  newChange,
  titleOf,
  toPayload,
} from '../../common/scenarios/draft.ts';
import {
  type AdjustmentType,
  adjustmentTypes,
  type MissingForecast,
  type ScenarioRun,
  TYPES,
  type WhatIfScenario,
} from '../../common/scenarios/scenarios.ts';
import { changeFields, takeField } from './change-fields.ts';
import { effectTemplate, resultsTemplate } from './results.ts';
import { formName, isChanged, noteChanges, type ScenarioTab, sentForm } from './scenario-tab.ts';

/**
 * Each edit restarts this wait. Five keystrokes 100 ms apart lead to one calculation, 350 ms after
 * the last.
 */
const typingPauseMs = 350;
/**
 * The choices offered, in weeks. A draft with another horizon gets its own added when the form is
 * drawn.
 */
const horizons = [4, 8, 13, 26, 52, 104];
/**
 * The pending calculation of each tab. Weak keys let a tab that is no longer used be collected
 * together with its entry.
 */
const timers = new WeakMap<ScenarioTab, number>();

/** Puts a draft into the builder, as stored or new. */
export function openDraft(tab: ScenarioTab, draft: Draft): void {
  // Remembers the form as it was opened, and takes a new request key, which save sends along. Run
  // and failure are cleared so that the results of the scenario opened before don't appear under
  // this one. Nothing is drawn here; that is up to the caller.
  Object.assign(tab, { draft, openedAs: sentForm(draft), requestKey: newRequestKey(), run: null, failure: null });
  tab.view = 'builder';
  unsavedChanges.markClean(formName);
}

export const openScenario = (tab: ScenarioTab, scenario: WhatIfScenario): void => openDraft(tab, draftOf(scenario));

/**
 * Draws the whole form from the draft. Typing writes into the draft without drawing the form
 * again, so focus and caret stay where they are; adding or removing a change does redraw it.
 */
export function drawBuilder(tab: ScenarioTab, place: HTMLElement): void {
  const draft = tab.draft!;
  // Builds the handler for a field of the scenario itself. The draft is changed first, because
  // noteEdit judges the draft as it then stands.
  const edit = (work: (value: string) => void) => (event: Event) => {
    work((event.target as HTMLInputElement).value);
    noteEdit(tab);
  };
  // A stored horizon of 20 gives 4, 8, 13, 20, 26, 52, 104, while 13 appears once thanks to the
  // set. The comparison is needed because a plain sort goes by text and would put 104 before 13.
  const weeks = [...new Set([...horizons, draft.horizon_weeks])].sort((one, other) => one - other);
  const { forecasts } = tab.list;
  // In the forecast select the default has an empty value, which becomes 0 and then null in the
  // draft. The results and the save state start as empty places, filled below.
  draw(
    place,
    html`<div class="toolbar"><input class="form-input scenario-name" id="cfsName" maxlength="200" aria-label="Name of the scenario"
        placeholder="Name" autocomplete="off" value=${draft.name} @input=${edit((value) => (draft.name = value))}>
        <span class="spacer"></span>
        ${draft.id === null ? nothing : html`<button type="button" class="btn btn-quiet writes" id="cfsDelete" @click=${() => deleteDraft(tab)}>Delete</button>`}
        <button type="button" class="btn btn-quiet writes" id="cfsDuplicate" @click=${() => duplicate(tab)}>Duplicate</button>
        <button type="button" class="btn btn-primary writes" id="cfsSave" @click=${() => save(tab)}>${draft.id === null ? 'Save scenario' : 'Save'}</button></div>
      <p class="text-muted" id="cfsSaveState" role="status"></p>
      <div class="scenario-results stack" id="cfsResults"></div>
      ${draft.adjustments.map((change) => changeTemplate(tab, change))}
      <div class="toolbar scenario-add" role="group" aria-label="Add a change"><span class="text-muted">Add a change</span>${adjustmentTypes.map(
        (type) =>
          html`<button type="button" class="btn btn-small" data-add=${type} @click=${() => addChange(tab, type)}>${icon(TYPES[type].icon)}${titleOf(type)}</button>`,
      )}</div>
      <div class="form-grid">
        <label class="field"><span>Laid over</span><select class="form-select" id="cfsForecast" @change=${edit((value) => (draft.base_forecast_id = Number(value) || null))}>
          <option value="">The default forecast</option>${forecasts.map(
            ({ id, name }) => html`<option value=${id} ?selected=${id === draft.base_forecast_id}>${name}</option>`,
          )}</select></label>
        <label class="field"><span>Looks ahead</span><select class="form-select" id="cfsWeeks" @change=${edit((value) => (draft.horizon_weeks = Number(value)))}>${weeks.map(
          (count) => html`<option value=${count} ?selected=${count === draft.horizon_weeks}>${count} weeks</option>`,
        )}</select></label>
        <label class="field wide"><span>Notes</span><textarea class="form-textarea" id="cfsDescription" rows="2" @input=${edit((value) => (draft.description = value))}>${draft.description}</textarea></label>
      </div>`,
  );
  // Runs after drawing, since the selects must exist. Lists of more than 12 options are given a
  // ComboSelect, with the first option's text as placeholder; one with exactly 12 stays plain.
  for (const select of place.querySelectorAll<HTMLSelectElement>('.scenario-change select'))
    if (select.options.length > 12) ComboSelect.attach(select, { placeholder: select.options[0]!.text || 'Choose…' });
  drawSaveState(tab);
  drawResults(tab);
}

/**
 * One card per change. The id on data-change lets addChange find its first field, and the one on
 * data-effect lets drawEffects fill in the result without redrawing the inputs.
 */
function changeTemplate(tab: ScenarioTab, change: DraftChange): TemplateResult {
  // The section listens for its fields, whose events bubble up to it. Input without a data-key
  // around it belongs to no detail of the change and is ignored.
  const take = ({ target }: Event) => {
    const field = (target as Element).closest<HTMLInputElement>('[data-key]');
    if (!field) return;
    takeField(change, field);
    noteEdit(tab);
  };
  // Finds the change by identity. The form is redrawn before noteEdit, which then writes into the
  // elements of the new form.
  const remove = () => {
    tab.draft!.adjustments = tab.draft!.adjustments.filter((each) => each !== change);
    tab.redraw();
    noteEdit(tab);
  };
  const { title, icon: sign } = TYPES[change.type];
  return html`<section class="card stack scenario-change" data-change=${change.id} @input=${take} @change=${take}>
    <header class="toolbar">${icon(sign)}<h3>${title}</h3><span class="spacer"></span>
      <button type="button" class="btn btn-quiet btn-icon" title="Remove" aria-label="Remove ${title}" @click=${remove}>${icon('close')}</button></header>
    <div class="form-grid">${changeFields(change, tab.lookups)}</div>
    <p class="scenario-effect" data-effect=${change.id}></p></section>`;
}

/** Changes begin with the forecast. */
export function freshChange(tab: ScenarioTab, type: AdjustmentType): DraftChange {
  // Takes the start of the first period of the last run, and today as long as there is no run. The
  // new key serves as the change's id, by which its card is found.
  return newChange(type, newRequestKey(), tab.run?.periods[0]?.period_start ?? todayLocal());
}

/**
 * Focus comes last, because the redraw creates the field that receives it.
 */
function addChange(tab: ScenarioTab, type: AdjustmentType): void {
  const change = freshChange(tab, type);
  tab.draft!.adjustments.push(change);
  tab.redraw();
  noteEdit(tab);
  tab.root.querySelector<HTMLElement>(`[data-change="${change.id}"] :is(input, select)`)?.focus();
}

/**
 * What needs no server is updated at once: the save state and the effects from the last run. The
 * calculation waits for a pause in typing.
 */
function noteEdit(tab: ScenarioTab): void {
  noteChanges(tab);
  drawSaveState(tab);
  drawEffects(tab);
  clearTimeout(timers.get(tab));
  // When the timer fires the tab may have left the page, and then no request is sent.
  timers.set(
    tab,
    window.setTimeout(() => tab.root.isConnected && runDraft(tab), typingPauseMs),
  );
}

/** Only the latest run counts, in whatever order answers come. A failure leaves the last result. */
export async function runDraft(tab: ScenarioTab): Promise<void> {
  // A direct call makes a run still waiting on the timer needless.
  clearTimeout(timers.get(tab));
  // Held in a constant so that the answer can be compared with the draft open by then. Saving and
  // deleting set the draft to null, and a timer left over from before ends here.
  const { draft } = tab;
  if (!draft) return;
  // The old numbers stay readable but marked until drawResults removes the mark.
  results(tab)?.classList.add('is-outdated');
  // An unchanged stored scenario is run by its id with an empty body. Anything else goes to the
  // preview with the draft itself, where changes that still lack details are left out so that
  // calculation can go on while somebody fills them in.
  const isStored = draft.id !== null && !isChanged(tab);
  const path = isStored ? `/api/cfo/scenarios/${draft.id}/run` : '/api/cfo/scenarios/preview';
  const body = isStored ? {} : toPayload(draft, { completeOnly: true });
  try {
    const run = await latest(tab, request<ScenarioRun | MissingForecast>('POST', path, body));
    // Dropped when a newer run has begun, or when the draft was saved, deleted or replaced during
    // the wait.
    if (!run || tab.draft !== draft) return;
    // There is no forecast to lay the scenario over. The list remembers this and the tab is
    // redrawn in place of showing results.
    if (run.needs_forecast) {
      tab.list.needs_forecast = true;
      tab.redraw();
      return;
    }
    tab.run = run;
    tab.failure = null;
  } catch (error) {
    tab.failure = (error as Error).message;
  }
  drawResults(tab);
}

/**
 * May be null, as the builder is not on the page at all times; both users allow for that.
 */
const results = (tab: ScenarioTab) => tab.root.querySelector<HTMLElement>('#cfsResults');

/**
 * After a failure the message stands above the last result, if there is one. "Calculating…"
 * appears as long as there is neither a run nor a failure. Switching between views draws the same
 * run again without a request.
 */
function drawResults(tab: ScenarioTab): void {
  const place = results(tab);
  if (!place) return;
  const switchView = () => {
    tab.showsTable = !tab.showsTable;
    drawResults(tab);
  };
  place.classList.remove('is-outdated');
  draw(
    place,
    html`${tab.failure ? html`<p class="message message-error" role="alert">${tab.failure}</p>` : nothing}
      ${tab.run ? resultsTemplate(tab.run, tab.showsTable, switchView) : tab.failure ? nothing : html`<p class="text-muted" role="status">Calculating…</p>`}`,
  );
  // The effects of the changes come from the same run, so they are renewed with it.
  drawEffects(tab);
}

/**
 * Works on the current draft with the last run, which may be older than the edits. A change whose
 * card is not on the page is skipped.
 */
function drawEffects({ root, draft, run }: ScenarioTab): void {
  for (const change of draft!.adjustments) {
    const place = root.querySelector(`[data-effect="${change.id}"]`);
    if (place) draw(place, effectTemplate(change, draft!.adjustments, run));
  }
}

/**
 * A draft without an id counts as not saved, whether or not it was edited. The note counts the
 * incomplete changes, so that nobody takes the results for the whole scenario.
 */
function drawSaveState(tab: ScenarioTab): void {
  const draft = tab.draft!;
  const missing = draft.adjustments.filter((change) => missingDetail(change) !== null).length;
  const state = draft.id === null ? 'Not saved yet' : isChanged(tab) ? 'Unsaved changes' : 'All changes saved';
  const note =
    missing > 0
      ? ` · ${countOf(missing, 'change')} still need details and ${missing === 1 ? 'is' : 'are'} not counted`
      : '';
  tab.root.querySelector('#cfsSaveState')!.textContent = state + note;
}

/** False when the draft stays open unsaved. */
export async function save(tab: ScenarioTab): Promise<boolean> {
  const draft = tab.draft!;
  // A name of blanks alone is refused too. Both checks come before the request, so a refusal
  // leaves the draft open as it was.
  if (!draft.name.trim()) {
    showNotice('Give the scenario a name', 'error');
    tab.root.querySelector<HTMLElement>('#cfsName')?.focus();
    return false;
  }
  // Stricter than the preview: an incomplete change is not silently dropped but stops the save.
  // The notice names the first one found.
  const missing = draft.adjustments.find((change) => missingDetail(change) !== null);
  if (missing) {
    showNotice(`Fill in ${missingDetail(missing)} for "${titleOf(missing.type)}", or remove that change`, 'error');
    return false;
  }
  // Without an id the scenario is created, with one it is replaced.
  const [method, path] = draft.id === null ? ['POST', '/api/cfo/scenarios'] : ['PUT', `/api/cfo/scenarios/${draft.id}`];
  // The request key stays the same when saving is tried again on the same opened draft. updated_at
  // tells which stored state the edits began from; a new draft has none, and undefined drops out
  // of the JSON.
  const body = { ...toPayload(draft), request_key: tab.requestKey, updated_at: draft.updated_at ?? undefined };
  const send = (sent: object) => request<{ scenario: WhatIfScenario }>(method!, path!, sent);
  const answer = await whileBusy(tab.root.querySelector('#cfsSave'), 'Saving…', () => sendUnlessChanged(body, send));
  // Without an answer nothing was saved, so the draft stays open with its edits.
  if (!answer) return false;
  showNotice(draft.id === null ? 'Scenario created' : 'Scenario saved', 'success');
  // Cleared before the reload, so that a calculation still on its way finds another draft and is
  // ignored. The reload is given the id from the answer, which a new scenario gets just now.
  tab.draft = null;
  unsavedChanges.markClean(formName);
  await tab.reload(answer.scenario.id);
  return true;
}

/**
 * The button is drawn for stored drafts alone, so the id is there to build the path.
 */
async function deleteDraft(tab: ScenarioTab): Promise<void> {
  const { id, name } = tab.draft!;
  const isDone = await askAndSend({
    ...{ method: 'DELETE', path: `/api/cfo/scenarios/${id}`, done: 'Scenario deleted' },
    ...{ title: 'Delete this scenario?', confirmText: 'Delete', danger: true },
    message: `"${name}" will be deleted. Board packs that compare it will leave it out.`,
  });
  // The draft stays open when the deletion did not go through.
  if (!isDone) return;
  tab.draft = null;
  unsavedChanges.markClean(formName);
  await tab.reload();
}

/**
 * Makes a new draft in the browser; nothing is stored until it is saved. The question is asked
 * when there are unsaved changes, since they move to the copy.
 */
async function duplicate(tab: ScenarioTab): Promise<void> {
  const message = 'The copy includes your unsaved changes; the original stays as last saved.';
  const question = { title: 'Duplicate with unsaved changes?', message, confirmText: 'Duplicate' };
  if (isChanged(tab) && !(await confirmDialog(question))) return;
  // Read after the question, so the copy takes the draft as it stands at that moment.
  const { draft } = tab;
  // Without an id, saving creates a new scenario and leaves the original alone. The changes are
  // copied with new ids, so that editing the copy does not reach into the objects of the old
  // draft's list.
  openDraft(tab, {
    ...draft!,
    ...{ id: null, updated_at: null, name: `${draft!.name} (copy)` },
    adjustments: draft!.adjustments.map((change) => ({ ...change, id: newRequestKey() })),
  });
  // The form is drawn before the run, which needs the results place to show its progress.
  tab.redraw();
  await runDraft(tab);
}

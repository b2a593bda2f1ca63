// What a pack holds, for which periods, and when it makes itself.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { confirmDialog, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Frequency, Pack, PackEntry, PackSettings } from '../../common/packs.ts';
import { nameDialog } from './dialog-parts.ts';
import { type OptionLists, optionFields, readOptionLists } from './entry-options.ts';
import { offerFirstGenerate } from './generate-dialogs.ts';
import { known, packsChanged, readCatalog, reportLabel } from './pack-state.ts';
import { ordinal, scheduleText, weekdays } from './pack-text.ts';

/**
 * Edits a pack, new or existing, in a full-size modal with settings on one side and reports on the
 * other. The working copy is `pack`: report changes go into it at once, while settings stay in
 * their fields until `takeSettings` collects them. Whatever redraws the settings therefore has to
 * call `takeSettings` first, or typed text is lost. Saving collects them once more, checks them
 * and sends the fields that `blankPack` lists.
 */
const blankPack = (): PackSettings => ({
  ...{ name: '', template: 'blank', period_type: 'month', custom_start: null, custom_end: null, comparatives: [] },
  ...{ schedule_enabled: false, frequency: 'monthly', run_day: 10, run_time: '08:00', period_offset: 1, reports: [] },
  ...{ ai_enabled: true, ai_review_required: true, commentary_enabled: false },
  branding: { title: '', confidentiality_line: '', show_logo: true },
});

/** The pack keeps its name and branding. */
function applyTemplate(pack: PackSettings, key: string): PackSettings {
  // A key the catalog does not know changes only `template`; period, schedule and reports stay.
  const template = known.catalog?.templates.find((each) => each.key === key);
  if (!template) return { ...pack, template: key };
  const { reports, report_filters, ...defaults } = template.defaults;
  // Later spreads win, so the template's defaults replace the pack's values. Defaults and filters
  // are cloned because the editor changes entries in place and would otherwise alter the catalog
  // for the next use of the template. The template's label becomes the name only while the name is
  // empty.
  return {
    ...pack,
    ...structuredClone(defaults),
    template: key,
    reports: reports.map((each) => ({ key: each, filters: structuredClone(report_filters[each] ?? {}) })),
    name: pack.name || template.label,
  };
}

/**
 * Null while a new pack is made; it decides between creating and updating in `save`.
 */
let editedId: number | null = null;
let pack = blankPack();
let lists: OptionLists = { classes: [], locations: [], budgets: [], scenarios: [] };
/**
 * Index of the row being dragged, -1 when there is none.
 */
let dragged = -1;

const modal = mountModal({
  id: 'packEditorModal',
  title: 'Board pack',
  size: 'full',
  body: html`<div class="pack-editor"><div class="stack" data-settings></div><div class="stack" data-reports></div></div>`,
  async onOpen(edited: Pack | null, template?: string) {
    // Comes before the drawing and before `applyTemplate`, which look up templates and reports in
    // `known.catalog`.
    await readCatalog();
    lists = await readOptionLists();
    editedId = edited?.id ?? null;
    // Cloned so that edits do not reach the caller's pack, even when the dialog is closed without
    // saving.
    pack = edited ? structuredClone(edited) : blankPack();
    // A template counts only for a new pack; an existing one opens as it was saved.
    if (!edited && template) pack = applyTemplate(pack, template);
    nameDialog(modal, edited ? `Edit ${edited.name}` : 'New board pack');
    drawSettings();
    drawReports();
  },
  async save(requestKey) {
    // Name, branding and other plain fields may have changed without a redraw, so `pack` is out of
    // date until this call.
    takeSettings();
    const form = modal.querySelector('form')!;
    if (pack.reports.length === 0)
      return complainAbout(form.querySelector('[data-reports] input')!, 'Add at least one report.');
    // Both dates are year-month-day text and compare correctly as strings. The same day twice is
    // allowed.
    if (pack.period_type === 'custom' && pack.custom_start! > pack.custom_end!)
      return complainAbout(
        form.querySelector('[name="custom_end"]')!,
        'The end date must be on or after the start date.',
      );
    // A new pack is posted to the collection, an existing one put under its id. Only the former
    // carries the request key; for the latter the spread of `false` adds nothing.
    const [method, path] = editedId === null ? ['POST', ''] : ['PUT', `/${editedId}`];
    const body = { ...settingsOf(pack), ...(editedId === null && { request_key: requestKey }) };
    const { pack: saved } = await request<{ pack: Pack }>(method!, `/api/boardroom/packs${path}`, body);
    showNotice(editedId === null ? `Created “${saved.name}”` : `Saved “${saved.name}”`, 'success');
    void packsChanged();
    // Only a new pack leads to the offer of a first edition, and in a later task, so that this
    // save can finish first.
    if (editedId === null) setTimeout(() => offerFirstGenerate(saved));
  },
});

export const openEditor = (edited: Pack | null = null, template?: string) =>
  openModal('packEditorModal', edited, template);

/**
 * Takes its field names from `blankPack`, so the id and other fields of a saved `Pack` are not
 * sent back. A new setting has to be added to `blankPack`, or it never reaches the server.
 */
function settingsOf(source: PackSettings): PackSettings {
  const names = Object.keys(blankPack()) as (keyof PackSettings)[];
  return Object.fromEntries(names.map((name) => [name, source[name]])) as unknown as PackSettings;
}

/**
 * Finds an area by its data attribute: `part('reports')` is the element with `data-reports`. The
 * area `announced` exists only once `drawReports` has run.
 */
const part = (name: string) => modal.querySelector<HTMLElement>(`[data-${name}]`)!;

/** What is in the fields, which stay as they are until something else depends on them. */
function takeSettings(): void {
  const fields = readForm(part('settings'));
  const { title, confidentiality_line, show_logo, prior_period, prior_year, ...rest } = fields;
  // Two checkboxes become one list: with only the second ticked it is `['prior_year']`, with
  // neither it is empty.
  const comparatives = [prior_period && 'prior_period', prior_year && 'prior_year'].filter(Boolean);
  // Starts from the old pack, so settings whose fields are not drawn keep their values. The
  // schedule selects are drawn only when in use, hence the test for `run_day` before converting to
  // numbers. Custom dates are the exception: without their fields they become null, so switching
  // to months clears them.
  pack = {
    ...pack,
    ...rest,
    comparatives: comparatives as PackSettings['comparatives'],
    branding: { title, confidentiality_line, show_logo },
    ...('run_day' in rest && { run_day: Number(rest.run_day), period_offset: Number(rest.period_offset) }),
    custom_start: rest.custom_start || null,
    custom_end: rest.custom_end || null,
  };
}

/**
 * `chosen` is compared strictly, so numeric choices need a number. That is why `takeSettings`
 * converts `run_day` and `period_offset`.
 */
const choice = (
  name: string,
  label: string,
  chosen: string | number,
  choices: readonly (readonly [string | number, string])[],
) =>
  html`<label class="field"><span>${label}</span><select class="form-select" name=${name}>${choices.map(
    ([value, text]) => html`<option value=${value} ?selected=${value === chosen}>${text}</option>`,
  )}</select></label>`;

const box = (name: string, label: string, isChecked: boolean, isDisabled = false) =>
  html`<label class="checkbox"><input type="checkbox" name=${name} ?checked=${isChecked} ?disabled=${isDisabled}>${label}</label>`;

function drawSettings(): void {
  const { name, template, period_type, custom_start, custom_end, comparatives, schedule_enabled, branding } = pack;
  // Custom dates do not repeat, so they show two date fields and shut off the schedule.
  const isCustom = period_type === 'custom';
  const templates = (known.catalog?.templates ?? []).map(({ key, label }) => [key, label] as const);
  // Only the groups with a `change` handler redraw, because other fields depend on them. Name,
  // comparisons and branding are merely collected later.
  draw(
    part('settings'),
    html`<div class="form-grid" @change=${chooseTemplate}><label class="field"><span>Name</span><input class="form-input" name="name"
          maxlength="200" required value=${name}></label>${choice('template', 'Template', template, templates)}</div>
      <div class="form-grid" @change=${redrawSettings}>${choice('period_type', 'Each edition covers', period_type, [
        ['month', 'A month'],
        ['quarter', 'A quarter'],
        ['year', 'A year'],
        ['custom', 'Days of its own'],
      ])}</div>
      ${
        isCustom
          ? html`<div class="form-grid"><label class="field"><span>From</span><input type="date" class="form-input" name="custom_start" required value=${custom_start ?? ''}></label>
            <label class="field"><span>To</span><input type="date" class="form-input" name="custom_end" required value=${custom_end ?? ''}></label></div>`
          : nothing
      }
      <fieldset class="pack-boxes"><legend>Compared with</legend>
        ${box('prior_period', 'The period before', comparatives.includes('prior_period'))}
        ${box('prior_year', 'The year before', comparatives.includes('prior_year'))}</fieldset>
      <div class="stack" @change=${redrawSettings}>
        <label class="checkbox"><input type="checkbox" name="schedule_enabled" ?checked=${schedule_enabled && !isCustom} ?disabled=${isCustom}>
          Generate by itself <span data-help-tip="boardroom-schedule"></span></label>
        <p class="text-muted">${
          isCustom
            ? 'Not available for custom dates, which don’t repeat. Use Generate now, or choose a month, quarter or year.'
            : 'Otherwise the pack runs only when you click Generate now.'
        }</p>
        ${schedule_enabled && !isCustom ? scheduleFields() : nothing}</div>
      <div class="stack" @change=${redrawAll}><label class="checkbox"><input type="checkbox" name="ai_enabled" ?checked=${pack.ai_enabled}>
        Draft AI insights <span data-help-tip="boardroom-ai"></span></label></div>
      ${box('ai_review_required', 'Share it only once every insight was reviewed', pack.ai_review_required, !pack.ai_enabled)}
      ${box('commentary_enabled', 'With a commentary page', pack.commentary_enabled)}
      <label class="field"><span>Title on the cover</span><input class="form-input" name="title" maxlength="200" placeholder="The pack’s name" value=${branding.title}></label>
      <label class="field"><span>At the foot of every page</span><input class="form-input" name="confidentiality_line" maxlength="300"
        placeholder="Confidential" value=${branding.confidentiality_line}></label>
      ${box('show_logo', 'Show the company’s logo', branding.show_logo)}`,
  );
  // The tips attach to elements that the drawing has just produced, so this has to follow `draw`.
  activateHelpTips(part('settings'));
}

function scheduleFields(): TemplateResult {
  const { frequency, run_day, run_time, period_offset, period_type } = pack;
  const isWeekly = frequency === 'weekly';
  // `run_day` has two meanings: a place in `weekdays` counted from 1 when weekly, otherwise a day
  // of the month. The latter ends at 28, the last day that every month has.
  const days = isWeekly
    ? weekdays.map((day, index) => [index + 1, day] as const)
    : Array.from({ length: 28 }, (_, index) => [index + 1, ordinal(index + 1)] as const);
  // The period's own word goes into the choices, so a quarterly pack offers "The quarter just
  // ended" for offset 1. The sentence below is made from `pack`, which `redrawSettings` has
  // brought up to date before drawing.
  return html`<div class="form-grid">${choice('frequency', 'How often', frequency, [
    ['weekly', 'Weekly'],
    ['monthly', 'Monthly'],
    ['quarterly', 'Quarterly'],
    ['yearly', 'Yearly'],
  ])}${choice('run_day', isWeekly ? 'On' : 'On the', run_day, days)}
    <label class="field"><span>At</span><input type="time" class="form-input" name="run_time" required value=${run_time}></label>
    ${choice('period_offset', 'For', period_offset, [
      [1, `The ${period_type} just ended`],
      [0, `The current ${period_type} to date`],
      [2, `The ${period_type} before last`],
    ])}</div>
    <p class="text-muted">In plain words: ${scheduleText(pack)}</p>`;
}

function redrawSettings({ target }: Event): void {
  const { name } = target as HTMLInputElement;
  // Noted before `takeSettings` puts a new object into `pack`; afterwards the old frequency is
  // gone.
  const before: Frequency = pack.frequency;
  takeSettings();
  if (pack.period_type === 'custom') pack.schedule_enabled = false;
  // A weekday is no day of the month.
  if ((before === 'weekly') !== (pack.frequency === 'weekly')) pack.run_day = pack.frequency === 'weekly' ? 1 : 10;
  drawSettings();
  // The redraw may cost the changed field its focus, so it is found again by name and keyboard
  // users can carry on where they were.
  part('settings').querySelector<HTMLElement>(`[name="${name}"]`)?.focus();
}

/**
 * For the AI switch: `pack.ai_enabled` also decides whether the AI box in each report row is
 * disabled, so both sides have to be drawn.
 */
function redrawAll(event: Event): void {
  redrawSettings(event);
  drawReports();
}

async function chooseTemplate({ target }: Event): Promise<void> {
  const field = target as HTMLSelectElement;
  // The name field sits in the same group and its changes arrive here too.
  if (field.name !== 'template') return;
  const before = pack.template;
  const { value } = field;
  const label = known.catalog?.templates.find(({ key }) => key === value)?.label ?? value;
  // A new pack without reports is switched without asking; an existing pack, or one with reports
  // already picked, is not.
  const isAsked = editedId !== null || pack.reports.length > 0;
  const message = `Switching to ${label} replaces this pack’s period, schedule and report list with the template’s defaults. Your name and branding stay as they are.`;
  if (isAsked && !(await confirmDialog({ title: 'Apply this template?', message, confirmText: 'Apply template' }))) {
    // Put back by hand, or the next `takeSettings` would record the declined template.
    field.value = before;
    return;
  }
  // Collects the typed name and branding before the template is laid over the pack and the fields
  // are redrawn from it.
  takeSettings();
  pack = applyTemplate(pack, value);
  drawSettings();
  drawReports();
}

/**
 * Draws the catalog by group and below it the chosen reports in their order. `focus` is a selector
 * for the element to focus afterwards, since an action may have moved or removed the one that was
 * used.
 */
function drawReports(focus?: string): void {
  const chosen = new Set(pack.reports.map(({ key }) => key));
  const groups = Map.groupBy(known.catalog?.reports ?? [], ({ group }) => group);
  draw(
    part('reports'),
    html`<h3>Reports</h3><div class="pack-catalog">${[...groups].map(
      ([group, reports]) =>
        html`<fieldset class="pack-boxes"><legend>${group}</legend>${reports.map(
          ({ key, label }) =>
            html`<label class="checkbox"><input type="checkbox" value=${key} ?checked=${chosen.has(key)} @change=${toggle}>${label}</label>`,
        )}</fieldset>`,
    )}</div>
      <h3>In this order</h3>
      ${pack.reports.length === 0 ? html`<p class="text-muted">Tick reports above to add them.</p>` : html`<ol class="pack-order">${pack.reports.map(entryRow)}</ol>`}
      <p class="visually-hidden" role="status" data-announced></p>`,
  );
  if (focus) part('reports').querySelector<HTMLElement>(focus)?.focus();
}

function toggle({ target }: Event): void {
  const { value, checked } = target as HTMLInputElement;
  // A ticked report goes to the end with no filters. Unticking drops the entry with its options,
  // so ticking it again starts afresh.
  if (checked) pack.reports.push({ key: value, filters: {} });
  else pack.reports = pack.reports.filter(({ key }) => key !== value);
  drawReports(`input[value="${CSS.escape(value)}"]`);
}

function entryRow(entry: PackEntry, index: number): TemplateResult {
  const { key, ai } = entry;
  // A pack may hold a report that the catalog does not list. Its row is kept and marked by its
  // key, so it can still be moved or removed.
  const report = known.catalog?.reports.find((each) => each.key === key);
  const label = report ? reportLabel(key) : `Unavailable report (${key})`;
  const setAi = ({ target }: Event) => {
    // AI is on unless `ai` is exactly false, so ticking deletes the field instead of storing true.
    if ((target as HTMLInputElement).checked) delete entry.ai;
    else entry.ai = false;
  };
  // `data-step` is what `move` and `remove` look for when they set the focus after a redraw.
  const button = (words: string, name: 'up' | 'down' | 'close', run: () => void, isDisabled = false) =>
    html`<button type="button" class="btn btn-quiet" data-step=${name} aria-label="${words.replace('{}', label)}" ?disabled=${isDisabled} @click=${run}>${icon(name)}</button>`;
  // Browsers allow a drop only where `dragover` was cancelled, hence the handler that does nothing
  // else.
  return html`<li draggable="true" data-place=${index} @dragstart=${() => {
    dragged = index;
  }} @dragover=${(event: DragEvent) => event.preventDefault()} @drop=${(event: DragEvent) => drop(event, index)}>
    <div><span class="pack-grip" title="Drag to reorder" aria-hidden="true">${icon('drag')}</span><span class=${report ? '' : 'text-danger'}>${index + 1}. ${label}</span>
      <span class="spacer"></span>
      ${
        report?.supportsAi
          ? html`<label class="checkbox" title="AI insights for this report"><input type="checkbox" aria-label="AI insights for ${label}"
              ?checked=${ai !== false} ?disabled=${!pack.ai_enabled} @change=${setAi}>AI</label>`
          : nothing
      }
      ${button('Move {} up', 'up', () => move(index, index - 1, 'up'), index === 0)}
      ${button('Move {} down', 'down', () => move(index, index + 1, 'down'), index === pack.reports.length - 1)}
      ${button('Remove {}', 'close', () => remove(index))}</div>
    ${optionFields(entry, lists, () => drawReports(`[data-place="${index}"] select, [data-place="${index}"] input`))}</li>`;
}

function move(from: number, to: number, step?: 'up' | 'down'): void {
  // A target outside the list or equal to the start changes nothing, so no redraw and no
  // announcement follow.
  if (to < 0 || to >= pack.reports.length || to === from) return;
  const [entry] = pack.reports.splice(from, 1);
  // `to` is the position in the list after the entry was taken out. In A, B, C, moving from 0 to 2
  // leaves B, C and then puts A at the end.
  pack.reports.splice(to, 0, entry!);
  drawReports(
    `[data-place="${to}"] [data-step="${step ?? 'up'}"]:not(:disabled), [data-place="${to}"] [data-step]:not(:disabled)`,
  );
  const announced = `${reportLabel(entry!.key)} moved to position ${to + 1} of ${pack.reports.length}`;
  // Written after the redraw into the status line, so that screen readers hear the new position.
  part('announced').textContent = announced;
}

function remove(index: number): void {
  pack.reports.splice(index, 1);
  // The focus goes to the row that moved up into the gap, or to the new last one: of three rows,
  // removing index 2 focuses index 1. With none left the index is -1, which matches nothing.
  drawReports(`[data-place="${Math.min(index, pack.reports.length - 1)}"] [data-step="close"]`);
}

/** Onto the lower half of a row means behind it. */
function drop(event: DragEvent, index: number): void {
  event.preventDefault();
  const { top, height } = (event.currentTarget as HTMLElement).getBoundingClientRect();
  const isBehind = event.clientY > top + height / 2;
  // Taking the row out shifts those behind it, so a target further down is lowered by one. Row 0
  // dropped on the lower half of row 2 gives 3 - 1 = 2; row 3 on the upper half of row 1 gives 1.
  // Dropped on itself, a row gets its own index and `move` does nothing.
  if (dragged >= 0) move(dragged, index + (isBehind ? 1 : 0) - (dragged < index + (isBehind ? 1 : 0) ? 1 : 0));
  dragged = -1;
}

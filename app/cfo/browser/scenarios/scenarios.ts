// The scenarios tab of the CFO center: what happens to the cash if something changes. Nothing here touches the books.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import {
  addStyles,
  draw,
  drawInPlace,
  drawInto,
  html,
  nothing,
  type TemplateResult,
} from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { countOf } from '../../../frame/common/words.ts';
import { titleOf } from '../../common/scenarios/draft.ts';
import {
  type AdjustmentType,
  type MissingForecast,
  mostCompared,
  type ScenarioComparison,
  type ScenarioList,
  type ScenarioLookups,
  TYPES,
  type WhatIfScenario,
} from '../../common/scenarios/scenarios.ts';
import { cfoDocsUrl } from '../center/docs-address.ts';
import { fillBody } from '../center/tab-parts.ts';
import { forecastsChanged, onAdjustmentsChanged, onForecastsChanged } from '../changes.ts';
import { drawBuilder, freshChange, openDraft, openScenario, runDraft, save } from './builder.ts';
import { comparisonTemplate } from './results.ts';
import { formName, isChanged, type ScenarioTab } from './scenario-tab.ts';
import styles from './scenarios.css' with { type: 'text' };

/**
 * The tab rendered last. It stays here after it has left the page, so that `render` can take over
 * its unsaved draft and the save handler still has something to save.
 */
let shown: ScenarioTab | undefined;

addStyles(styles);
// `shown` is read when saving happens, not now, so the handler saves the draft of whichever tab is
// current then.
unsavedChanges.init(formName, () => save(shown!));
HELP_TIPS['cfo-scen-what'] = {
  title: 'Scenarios',
  body: 'A scenario is a set of changes laid over your cash forecast: what if you hire, lose a customer, raise prices or take a loan? Nothing here changes your books.',
  link: cfoDocsUrl('scenarios'),
};
/**
 * A tab that is no longer on the page isn't reloaded; the next `render` reads everything anew
 * anyway.
 */
const follow = () => (shown?.root.isConnected ? shown.reload() : undefined);
onForecastsChanged(follow);
onAdjustmentsChanged(follow);

/** Begins afresh, except that a draft with unsaved changes is still there for whoever comes back to it. */
export async function render(pane: HTMLElement): Promise<void> {
  // This must be read before `shown` is replaced below. Only the draft, `openedAs` and
  // `requestKey` are carried over. `openedAs` has to travel with the draft, because `isChanged`
  // compares the two.
  const kept = shown && unsavedChanges.isDirty(formName) ? shown : undefined;
  draw(pane, nothing);
  const tab: ScenarioTab = {
    root: drawInto(pane, html`<div class="stack"></div>`),
    list: { scenarios: [], forecasts: [], needs_forecast: false, max_compare: mostCompared },
    ...{ lookups: null, run: null, failure: null, comparison: null, showsTable: false, view: 'builder' },
    ...{ draft: kept?.draft ?? null, openedAs: kept?.openedAs ?? '', requestKey: kept?.requestKey ?? '' },
    slots: new Map(),
    redraw: () => drawTab(tab),
    reload: (openId) => load(tab, openId),
  };
  // Set before loading starts, so that a change of forecasts announced in the meantime reaches
  // this tab and not the previous one.
  shown = tab;
  await fillBody(tab.root, {
    read: () => tab.reload(),
    show: () => {},
    failure: 'Scenarios could not be loaded',
  });
}

/**
 * Refreshes the data, settles which scenario is open, draws, and only then asks for the figures.
 * The drawing has to come first because `compare` looks for `#cfsMain` on the page.
 */
async function load(tab: ScenarioTab, openId?: number): Promise<void> {
  // The list is fetched each time, the lookups only until they have arrived once. If the lookups
  // fail they stay null and are tried again at the next load, whereas a failed list rejects the
  // whole load.
  const [list, lookups] = await Promise.all([
    request<ScenarioList>('GET', '/api/cfo/scenarios'),
    tab.lookups ?? request<ScenarioLookups>('GET', '/api/cfo/scenarios/lookups').catch(() => null),
  ]);
  Object.assign(tab, { list, lookups });
  // Scenarios that are gone from the list lose their tick, so their ids are not sent for
  // comparison. Deleting from a Map while walking its keys is allowed.
  for (const id of tab.slots.keys()) if (!list.scenarios.some((each) => each.id === id)) tab.slots.delete(id);
  // With nothing left to compare, the comparison view would have no content.
  if (tab.slots.size === 0) tab.view = 'builder';
  // A scenario asked for by id wins. Otherwise an open draft stays untouched, and only without a
  // draft is the first scenario opened.
  const wanted = list.scenarios.find(({ id }) => id === openId) ?? (tab.draft ? undefined : list.scenarios[0]);
  if (wanted && !list.needs_forecast) openScenario(tab, wanted);
  tab.redraw();
  // The forecast card has taken the place of `#cfsMain`, so neither kind of calculation has
  // anywhere to draw.
  if (list.needs_forecast) return;
  await (tab.view === 'compare' ? compare(tab) : runDraft(tab));
}

function drawTab(tab: ScenarioTab): void {
  const { root, list, draft, view } = tab;
  // Only the empty frame is drawn here; the head, list and main area are filled afterwards by
  // their own functions, so the list can later be redrawn alone.
  draw(
    root,
    html`<div class="toolbar" id="cfsHead"></div>
    ${
      list.needs_forecast
        ? forecastCard()
        : html`<div class="scenario-layout"><aside class="stack" id="cfsList" aria-label="Saved scenarios"></aside>
          <div class="stack" id="cfsMain"></div></div>`
    }`,
  );
  drawList(tab);
  // This has to follow `drawList`, which puts the element with the help tip into the head.
  activateHelpTips(root);
  if (list.needs_forecast) return;
  const main = root.querySelector<HTMLElement>('#cfsMain')!;
  if (view === 'compare') drawComparison(tab);
  else if (draft) drawBuilder(tab, main);
  else draw(main, introduction(tab));
}

/** In place, so that whoever ticks with the keyboard stays where they are. */
function drawList(tab: ScenarioTab): void {
  const { root, list, slots, draft, view } = tab;
  drawInPlace(
    root.querySelector<HTMLElement>('#cfsHead')!,
    html`<h2 class="section-title">What if we change something?</h2><span data-help-tip="cfo-scen-what"></span><span class="spacer"></span>
    ${
      list.needs_forecast
        ? nothing
        : html`<button type="button" class="btn" id="cfsCompare" ?disabled=${slots.size === 0} title="Tick up to ${mostCompared} scenarios in the list"
            @click=${() => openCompare(tab)}>Compare${slots.size > 0 ? ` (${slots.size})` : ''}</button>
          <button type="button" class="btn btn-primary" id="cfsNew" @click=${() => startScenario(tab)}>${icon('add')}New scenario</button>`
    }`,
  );
  // The list has no place while the forecast card is shown; by then the head has been drawn,
  // without its buttons.
  const place = root.querySelector<HTMLElement>('#cfsList');
  if (!place) return;
  // A draft that was never saved isn't in the list from the service, so it gets an entry of its
  // own.
  const isNew = draft !== null && draft.id === null;
  drawInPlace(
    place,
    html`<h3 class="section-title">Scenarios</h3>
    ${
      list.scenarios.length === 0 && !isNew
        ? html`<p class="text-muted">None saved yet. Build one on the right and save it to compare it with others.</p>`
        : html`<div class="scenario-list">
          ${isNew ? html`<div class="scenario-item" aria-current=${view === 'builder' ? 'true' : nothing}><span></span><span>${draft.name || 'New scenario'}<small>Not saved yet</small></span></div>` : nothing}
          ${list.scenarios.map((scenario) => itemTemplate(tab, scenario))}</div>
          <p class="text-muted">Tick up to ${mostCompared} to compare them side by side.</p>`
    }`,
  );
}

function itemTemplate(tab: ScenarioTab, scenario: WhatIfScenario): TemplateResult {
  const { id, name, adjustments, updated_at } = scenario;
  const { slots, draft, view } = tab;
  const slot = slots.get(id);
  // Only scenarios without a tick are blocked at the limit; a ticked one can still be unticked to
  // make room.
  const isFull = slot === undefined && slots.size >= mostCompared;
  // While comparing, no scenario counts as open, so a click on the one behind the current draft
  // isn't ignored.
  const isOpen = view === 'builder' && draft?.id === id;
  const open = async () => {
    // The question comes before anything is replaced, so declining leaves the draft and the view
    // as they were.
    if (isOpen || !(await mayDiscard(tab))) return;
    openScenario(tab, scenario);
    tab.redraw();
    await runDraft(tab);
  };
  return html`<div class="scenario-item" aria-current=${isOpen ? 'true' : nothing}>
    <input type="checkbox" .checked=${slot !== undefined} ?disabled=${isFull} aria-label="Compare ${name}"
      title=${isFull ? `Compare up to ${mostCompared}` : 'Include in comparison'} @change=${(event: Event) => tick(tab, id, event)}>
    <button type="button" aria-label="Open ${name}" @click=${open}>${slot === undefined ? nothing : html`<i class="series-${slot}"></i>`}${name}
      <small>${countOf(adjustments.length, 'change')} · updated ${formatDateDisplay(updated_at.slice(0, 10))}</small></button></div>`;
}

function tick(tab: ScenarioTab, id: number, { target }: Event): Promise<void> | undefined {
  const box = target as HTMLInputElement;
  const { slots } = tab;
  if (!box.checked) slots.delete(id);
  else if (slots.size < mostCompared) {
    // The lowest free slot is given out, so the others keep their colours: with 0 and 2 taken, the
    // next one gets 1. Slots are distinct and fewer than the limit are in use, so a free one is
    // found.
    const taken = new Set(slots.values());
    slots.set(id, [...Array(mostCompared).keys()].find((slot) => !taken.has(slot))!);
  } else box.checked = false;
  // While building, only the list is redrawn and the form is left alone. While comparing, a
  // changed tick asks for a new comparison, and removing the last one leads back to the builder.
  if (tab.view === 'builder') drawList(tab);
  else if (slots.size > 0) {
    drawList(tab);
    return compare(tab);
  } else leaveComparison(tab);
}

async function mayDiscard(tab: ScenarioTab): Promise<boolean> {
  // Without a draft `isChanged` is false, so the message below can rely on there being one.
  if (!isChanged(tab)) return true;
  const message = `"${tab.draft!.name || 'This scenario'}" has changes that are not saved.`;
  return confirmDialog({ title: 'Discard your changes?', message, confirmText: 'Discard', danger: true });
}

/**
 * With a type, the draft starts with one change of that type and takes its title as name; without
 * one it starts empty.
 */
async function startScenario(tab: ScenarioTab, type?: AdjustmentType): Promise<void> {
  if (!(await mayDiscard(tab))) return;
  openDraft(tab, {
    ...{ id: null, updated_at: null, description: '', base_forecast_id: null, horizon_weeks: 13 },
    name: type ? titleOf(type) : 'New scenario',
    adjustments: type ? [freshChange(tab, type)] : [],
  });
  tab.redraw();
  // The run is started but not awaited yet, so that the name can be selected at once and typed
  // over while the figures are on their way. `#cfsName` exists only after the redraw above.
  const running = runDraft(tab);
  if (!type) tab.root.querySelector<HTMLInputElement>('#cfsName')!.select();
  await running;
}

/**
 * The first entry of each pair must be a key of `TYPES`, which supplies the icon; `as const` keeps
 * it narrow enough to pass as the type of the first change.
 */
const quickStarts = [
  ['hire', 'Hire someone'],
  ['lose_customer', 'Lose a customer'],
  ['loan', 'Take a loan'],
  ['price_change', 'Raise prices'],
] as const;

function introduction(tab: ScenarioTab): TemplateResult {
  return html`<div class="empty-state">${icon('trend', 'icon-large')}<strong>Test a decision before you make it</strong>
    <p>Start from your 13-week cash forecast and add the changes you are weighing — a hire, a price rise, losing a big customer, a loan. You will see the new cash low point, runway and profit impact straight away. Nothing here changes your books.</p>
    <div class="toolbar">${quickStarts.map(
      ([type, text]) =>
        html`<button type="button" class="btn" @click=${() => startScenario(tab, type)}>${icon(TYPES[type].icon)}${text}</button>`,
    )}</div>
    <button type="button" class="btn btn-primary" @click=${() => startScenario(tab)}>Start a blank scenario</button></div>`;
}

function forecastCard(): TemplateResult {
  // If the request fails, neither the notice nor the announcement follows. The card isn't removed
  // here: it goes when the announcement makes the tab reload.
  const create = ({ currentTarget }: Event) =>
    whileBusy(currentTarget as Element, 'Creating…', async () => {
      await request('POST', '/api/cfo/scenarios/base-forecast', {});
      showNotice('13-week cash forecast created', 'success');
      // The tab follows it too.
      await forecastsChanged();
    });
  return html`<div class="empty-state">${icon('cash', 'icon-large')}<strong>Create a cash forecast first</strong>
    <p>Scenarios are laid over your 13-week cash forecast, which projects your bank balance from open invoices, open bills and recurring transactions.</p>
    <p>Create the standard forecast now — weekly, 13 weeks from today, with each customer's own payment history — and fine-tune it on the Cash Forecast tab whenever you like.</p>
    <div class="toolbar"><button type="button" class="btn btn-primary writes" id="cfsCreateForecast" @click=${create}>Create the 13-week forecast</button>
      <button type="button" class="btn" @click=${() => showContent('cfo-center', 'cash-forecast')}>Open the Cash Forecast tab</button></div></div>`;
}

async function openCompare(tab: ScenarioTab): Promise<void> {
  if (tab.slots.size === 0) return;
  const message = `"${tab.draft?.name || 'This scenario'}" has unsaved changes. Comparisons use saved scenarios.`;
  const question = { title: 'Leave without saving?', message, confirmText: 'Leave', danger: true };
  // Leaving doesn't throw the draft away. It stays in the tab and is shown again on return from
  // the comparison.
  if (tab.view === 'builder' && isChanged(tab) && !(await confirmDialog(question))) return;
  // Clearing the old comparison makes the redraw show that figures are being calculated, not those
  // of an earlier selection.
  Object.assign(tab, { view: 'compare', comparison: null });
  tab.redraw();
  await compare(tab);
}

async function compare(tab: ScenarioTab): Promise<void> {
  const place = tab.root.querySelector<HTMLElement>('#cfsMain')!;
  // Earlier figures stay visible but marked until the new ones are drawn or the request has
  // failed.
  place.classList.add('is-outdated');
  try {
    const body = { ids: [...tab.slots.keys()] };
    const asked = request<ScenarioComparison | MissingForecast>('POST', '/api/cfo/scenarios/compare', body);
    const answer = await latest(tab.slots, asked);
    // The view is checked again after waiting: someone may have gone back meanwhile, and the
    // answer must not be drawn over the builder.
    if (!answer || tab.view !== 'compare') return;
    // The forecast can be missing although the list didn't say so when it was loaded. Marking the
    // list makes the redraw show the forecast card in place of both views.
    if (answer.needs_forecast) {
      tab.list.needs_forecast = true;
      tab.redraw();
      return;
    }
    tab.comparison = answer;
    drawComparison(tab);
  } catch (error) {
    // The message replaces the whole main area including its toolbar, so it needs a Back button of
    // its own.
    draw(place, html`<p class="message message-error" role="alert">${(error as Error).message}</p>${backButton(tab)}`);
  }
  place.classList.remove('is-outdated');
}

const backButton = (tab: ScenarioTab) =>
  html`<div class="toolbar"><button type="button" class="btn" @click=${() => leaveComparison(tab)}>${icon('back')}Back</button></div>`;

/**
 * Draws from what the tab holds and asks for nothing, so switching between chart and table costs
 * no request. The flag lives in the tab and outlasts the redraw.
 */
function drawComparison(tab: ScenarioTab): void {
  const place = tab.root.querySelector<HTMLElement>('#cfsMain')!;
  const switchView = () => {
    tab.showsTable = !tab.showsTable;
    drawComparison(tab);
  };
  const actions = { back: () => leaveComparison(tab), switchView };
  draw(
    place,
    tab.comparison
      ? comparisonTemplate(tab.comparison, tab.slots, tab.showsTable, actions)
      : html`<p class="text-muted" role="status">Calculating…</p>`,
  );
}

function leaveComparison(tab: ScenarioTab): void {
  // The view must change before the redraw, because `drawTab` chooses by it what fills the main
  // area.
  tab.view = 'builder';
  const [first] = tab.list.scenarios;
  if (!tab.draft && first) openScenario(tab, first);
  tab.redraw();
  // A run that is still held is shown by the redraw without asking again; only when there is none
  // is one started, and it isn't awaited.
  if (!tab.run) void runDraft(tab);
}

// The covenants tab of the CFO center: how far each promise to a lender is from being broken.
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { statusWords } from '../../common/covenants/component-rows.ts';
import type { CovenantOverview, CovenantStatus } from '../../common/covenants/covenants.ts';
import { headroomMeter } from '../../common/covenants/headroom.ts';
import { cfoDocsUrl } from '../center/docs-address.ts';
import { dayFields, fillBody } from '../center/tab-parts.ts';
import { type TrendPoint, trendLine } from '../center/trend-line.ts';
import { onCovenantsChanged } from '../changes.ts';
import {
  actualOf,
  covenantAlerts,
  fmt,
  forgetOptions,
  loadOptions,
  requirementOf,
  statusClasses,
} from './covenant-text.ts';
import styles from './covenants.css' with { type: 'text' };

/**
 * The element that render was last given. load looks for its body inside it, and the listener for
 * changes asks whether it is still on the page. It is undefined until the first render, so load
 * may run only after that.
 */
let pane: HTMLElement | undefined;
/** The day stays the chosen one while the page lives. */
let asOf: string | undefined;

// Styles and listener are registered as the module is evaluated, which happens once, so opening
// the tab again doesn't register them twice.
addStyles(styles);
// Both caches are told to forget even when the tab isn't on the page. They come before load
// because load asks for the options again through registerTips. A pane that was never set or has
// been taken off the page isn't loaded.
onCovenantsChanged(() => {
  covenantAlerts.forget();
  forgetOptions();
  return pane?.isConnected && load();
});

/**
 * The frame is drawn once per call, while everything below the toolbar is left to load, which can
 * then redraw it without touching the date fields.
 */
export async function render(element: HTMLElement): Promise<void> {
  pane = element;
  // Only a missing day is filled in, so a day chosen earlier still holds when the tab is opened
  // again.
  asOf ??= todayLocal();
  draw(
    pane,
    html`<div class="toolbar"><h2 class="section-title">Are we safe with our lender?</h2><span class="spacer"></span>
        ${dayFields('cfoCovenantDate', asOf, showDay)}
        <button type="button" class="btn btn-quiet" title="Recalculate" @click=${load}>${icon('repeat')}Refresh</button>
        <button type="button" class="btn btn-primary writes" @click=${() => openModal('cfoCovenantModal')}>${icon('add')}Add covenant</button></div>
      <div class="stack" id="cfoCovenantBody"></div>`,
  );
  // This has to follow the drawing, because load looks up the body element that the template has
  // just put into the pane.
  await load();
}

/**
 * Called by the date fields. The day is stored first since load takes no argument and reads it
 * from asOf.
 */
function showDay(day: string): Promise<void> {
  asOf = day;
  return load();
}

/**
 * Serves the first drawing, a new day, the Refresh button and changed covenants alike. The two
 * assertions hold because render sets pane and asOf before anything here can be clicked.
 */
function load(): Promise<void> {
  const body = pane!.querySelector<HTMLElement>('#cfoCovenantBody')!;
  // Kept apart from asOf, which showDay may change while the request is under way. The request and
  // the comparison with today in show thus speak of the same day.
  const day = asOf!;
  return fillBody(body, {
    async read() {
      const path = `/api/cfo/covenants/status?asOf=${encodeURIComponent(day)}`;
      // Both requests run side by side, and read waits for both, so the tips are in place before
      // show activates them. Missing tips don't keep the covenants from being shown, but a failed
      // status request makes read fail.
      const [overview] = await Promise.all([
        request<CovenantOverview>('GET', path),
        registerTips().catch(() => {
          // The editor asks for the lists again.
        }),
      ]);
      return overview;
    },
    show(overview) {
      draw(body, overview.covenants.length === 0 ? emptyTemplate() : bodyTemplate(overview));
      // The cards bring the elements with data-help-tip, so they must be drawn before the tips are
      // activated.
      activateHelpTips(body);
      // The alert count stands for today. Looking at the figures of 31 March in May draws them but
      // leaves the noted count alone.
      if (day !== todayLocal()) return;
      // The new number is noted before the sidebar is asked to update its count, and nobody waits
      // for that update.
      covenantAlerts.note(overview.alertCount);
      void updateCount('cfo-center');
    },
    failure: 'The covenants could not be measured',
  });
}

/**
 * Writes into the shared HELP_TIPS under the keys that the cards use: cardTemplate asks for
 * 'cfo-cov-' and the metric's key, meterTemplate for the headroom. Running it again just replaces
 * the same entries.
 */
async function registerTips(): Promise<void> {
  const link = cfoDocsUrl('covenants');
  for (const { key, label, help, formula } of (await loadOptions()).metrics)
    HELP_TIPS[`cfo-cov-${key}`] = { title: label, body: `${help} Formula: ${formula}.`, link };
  // This one is the same for all metrics. It follows the loop, so it isn't registered either when
  // the options can't be loaded.
  HELP_TIPS['cfo-cov-headroom'] = {
    title: 'Headroom and early warning',
    body: 'Headroom is how far the actual figure is from the covenant line, on the safe side. A covenant shows "Near limit" when it still passes but its headroom is smaller than its warning margin (10 % of the threshold unless you change it), so you can talk to the lender before a breach rather than after.',
    link,
  };
}

/**
 * Drawn in place of the counts and cards when the list is empty. Its button opens the editor
 * without a covenant, as the one in the toolbar does.
 */
function emptyTemplate(): TemplateResult {
  return html`<div class="empty-state">${icon('bank', 'icon-large')}
    <strong>Know where you stand with your lender before they tell you</strong>
    <p>Most business loans come with <strong>financial covenants</strong>: promises to keep certain ratios above or below agreed levels, tested every quarter or year. A breach, even a small one on a single test date, can let the bank charge default interest, demand a waiver fee, or call the loan.</p>
    <p>Enter each covenant from your loan agreement, such as a debt service coverage of at least 1.25×, minimum cash of $50,000, or debt to EBITDA of no more than 3.0×. It is measured from your books every day, and warns you while there is still time to act.</p>
    <button type="button" class="btn btn-primary writes" @click=${() => openModal('cfoCovenantModal')}>${icon('add')}Add your first covenant</button></div>`;
}

/**
 * The counts come with the overview and aren't worked out from the list here. The day shown is the
 * one in the answer, not the module's asOf.
 */
function bodyTemplate({ covenants, counts, dueCount, asOf: day }: CovenantOverview): TemplateResult {
  // A count of 0 leaves no chip: with 3 passing, 0 near the limit and 1 in breach, only '3
  // passing' and '1 in breach' appear.
  const chip = (count: number, className: string, text: string) =>
    count > 0 ? html`<span class=${className}>${text}</span>` : nothing;
  // Only the lenders are sorted by name. Within each lender the covenants keep the order in which
  // they came.
  const lenders = [...Map.groupBy(covenants, ({ lender }) => lender)].sort(([one], [other]) =>
    one.localeCompare(other),
  );
  return html`<p class="toolbar text-muted">
      ${chip(counts.good, statusClasses.good, `${counts.good} passing`)}
      ${chip(counts.warning, statusClasses.warning, `${counts.warning} near limit`)}
      ${chip(counts.breach, statusClasses.breach, `${counts.breach} in breach`)}
      ${chip(counts.other, statusClasses.no_value, `${counts.other} need input`)}
      ${chip(dueCount, 'status status-soon', `${countOf(dueCount, 'test')} due`)}
      <span>Measured as of ${formatDateDisplay(day)} on the accrual basis.</span></p>
    ${lenders.map(
      ([lender, ofLender]) => html`<section class="stack"><h3 class="section-title">${lender}
        <small class="text-muted">${countOf(ofLender.length, 'covenant')}</small></h3>
        <div class="covenant-grid">${ofLender.map(cardTemplate)}</div></section>`,
    )}`;
}

/**
 * The figure is shown in its compact form, with the full one in its title. The metric's label is
 * added only if the covenant has a name of its own, and the next test only while the covenant is
 * active.
 */
function cardTemplate(covenant: CovenantStatus): TemplateResult {
  // The buttons below hand the whole covenant to their dialogs, so those start from the same
  // figures as the card.
  const { id, name, metric, metric_label: label, status, note, next_test_date: next, test_due, active } = covenant;
  return html`<section class="tile covenant" data-covenant=${id}>
    <header><h3>${name}</h3><span data-help-tip=${`cfo-cov-${metric}`}></span></header>
    <div class="facts-row"><span class="covenant-value" title=${actualOf(covenant)}>${actualOf(covenant, true)}</span>
      <span class=${statusClasses[status]}>${statusWords[status]}</span></div>
    <small>${name === label ? '' : `${label}. `}${requirementOf(covenant)}${
      next && active
        ? html`, ${test_due ? html`<strong class="text-warning">test due ${formatDateDisplay(next)}</strong>` : `next test ${formatDateDisplay(next)}`}`
        : nothing
    }</small>
    ${meterTemplate(covenant)}
    ${note ? html`<small>${note}</small>` : nothing}
    ${sparkTemplate(covenant)}
    <div class="toolbar">
      <button type="button" class="btn btn-quiet btn-small" aria-label="Details of ${name}" @click=${() => openModal('cfoCovenantDetails', covenant)}>${icon('info')}Details</button>
      <button type="button" class="btn btn-quiet btn-small writes" aria-label="Record a test of ${name}" @click=${() => openModal('cfoCovenantTest', covenant)}>${icon('done')}Record test</button>
      <button type="button" class="btn btn-quiet btn-small writes" aria-label="Edit ${name}" @click=${() => openModal('cfoCovenantModal', covenant)}>${icon('edit')}Edit</button></div>
  </section>`;
}

/**
 * A status that isn't listed here falls back to 'is-good' in meterTemplate.
 */
const markers: Partial<Record<string, string>> = { breach: 'is-bad', warning: 'is-warning' };

/**
 * Marker and spoken label follow measured_status, whereas the chip at the top of the card follows
 * status.
 */
function meterTemplate(covenant: CovenantStatus): TemplateResult | typeof nothing {
  const { headroom, headroom_pct: percent, threshold, warn_margin_pct: margin, unit, measured_status } = covenant;
  // Only a missing headroom drops the meter. A headroom of 0, exactly on the line, is still drawn.
  if (headroom === null) return nothing;
  // Both are positions in percent along the meter. The near zone is as wide as warning lies beyond
  // 50: a warning of 62.5 gives a width of 12.50%.
  const { warning, marker } = headroomMeter(headroom, threshold, margin);
  // Beyond that a percentage says nothing, and has no room.
  const part =
    percent === null || Math.abs(percent) > 999 ? '' : ` (${percent < 0 ? '−' : '+'}${Math.abs(percent).toFixed(1)}%)`;
  // The sign is written by hand in front of the absolute value, so that amount and percentage look
  // alike. A percentage of −12 becomes '(−12.0%)', and a headroom of 0 gets a plus. The compact
  // form is for the screen, the full one for the spoken label.
  const text = (compact: boolean) => `${headroom < 0 ? '−' : '+'}${fmt(Math.abs(headroom), unit, compact)}${part}`;
  return html`<div class="headroom" role="img" aria-label="Headroom ${text(false)} against the covenant line; ${statusWords[measured_status]}">
      <i class="is-breach"></i><i class="is-near" style=${`width: ${(warning - 50).toFixed(2)}%`}></i><i class="is-line"></i>
      <b class=${markers[measured_status] ?? 'is-good'} style=${`left: ${marker.toFixed(2)}%`}></b></div>
    <div class="facts-row"><small>Breach</small>
      <small>Headroom <strong>${text(true)}</strong> <span data-help-tip="cfo-cov-headroom"></span></small><small>Safe</small></div>`;
}

/** Recorded tests say more than what is worked out afterwards. */
function sparkTemplate(covenant: CovenantStatus): TemplateResult {
  const { trend, computed_trend, threshold, unit, source, name } = covenant;
  // Tests without a value are dropped before they are counted, so two tests of which one has no
  // value aren't enough for a recorded trend.
  const tests: TrendPoint[] = trend
    .filter(({ value }) => value !== null)
    .map(({ test_date, value }) => ({ date: test_date, value }));
  const isRecorded = tests.length >= 2;
  // The computed points may still hold null, which is why the next check counts values and not
  // points.
  const points = isRecorded ? tests : computed_trend.map(({ date, value }) => ({ date, value }));
  // A line needs two values. Passing this check also means that there is a first and a last point,
  // on which the dates below rely.
  if (points.filter(({ value }) => value !== null).length < 2)
    return html`<small>${source === 'entered' ? 'The trend appears after two recorded tests.' : 'Not enough history for a trend yet.'}</small>`;
  const write = (value: number | null) => (value === null ? '—' : fmt(value, unit));
  return html`<div class="facts-row"><small>${isRecorded ? 'Recorded tests' : 'Trend at past test dates'}</small><small>dashed line = covenant</small></div>
    ${trendLine({ label: name, points, target: threshold, write })}
    <div class="facts-row"><small>${formatDateDisplay(points[0]!.date)}</small><small>${formatDateDisplay(points.at(-1)!.date)}</small></div>`;
}

// The first tab of the CFO center: how healthy the company is, as tiles with a figure, its trend and its target.
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { request } from '../../../frame/browser/request.ts';
import { addDays } from '../../../frame/common/dates.ts';
import type { JudgedOverview, JudgedTile } from '../../common/kpis/kpis.ts';
import { cfoDocsUrl } from '../center/docs-address.ts';
import { dayFields, fillBody } from '../center/tab-parts.ts';
import { trendLine } from '../center/trend-line.ts';
import { alertCount } from './alert-count.ts';
import { fmt, fmtChange, STATUS, stateText, unitSuffix } from './kpi-text.ts';
import styles from './overview.css' with { type: 'text' };
import { openTargetEditor } from './target-editor.ts';

/**
 * The element of the tab. render sets it, and load looks for its body inside it, so render has to
 * come first.
 */
let pane: HTMLElement | undefined;
/** The day stays the chosen one while the page lives. */
let asOf: string | undefined;

addStyles(styles);

export async function render(containerEl: HTMLElement | null): Promise<void> {
  if (!containerEl) return;
  pane = containerEl;
  // Assigned just when unset: the first visit starts with today, and coming back to the tab keeps
  // the day chosen before.
  asOf ??= todayLocal();
  // The toolbar is drawn apart from the body, so a new day or a refresh refills the tiles through
  // load without rebuilding the date field.
  draw(
    pane,
    html`<div class="toolbar">
        <h2 class="section-title">How healthy are we right now?</h2>
        <span class="spacer"></span>
        ${dayFields('cfoOverviewDate', asOf, showDay)}
        <button type="button" class="btn btn-quiet" title="Recalculate" @click=${load}>${icon('repeat')}Refresh</button>
      </div>
      <div class="stack" id="cfoOverviewBody"></div>`,
  );
  await load();
}

function showDay(day: string): Promise<void> {
  asOf = day;
  return load();
}

function load(): Promise<void> {
  const body = pane!.querySelector<HTMLElement>('#cfoOverviewBody')!;
  // Held in a constant because asOf may change while the request runs. The check for today further
  // down must be about the day that was asked for.
  const day = asOf!;
  return fillBody(body, {
    read: () => request<JudgedOverview>('GET', `/api/cfo/overview?asOf=${encodeURIComponent(day)}`),
    show(answer) {
      draw(body, bodyTemplate(answer));
      // Has to follow the draw: building the template fills HELP_TIPS through registerTips, and
      // the elements that carry the tips exist from then on.
      activateHelpTips(body);
      // The number in the sidebar is today's, whichever day somebody looks at.
      if (day !== todayLocal()) return;
      // The count from this answer is noted before the sidebar is told to update. The tiles do not
      // wait for that update.
      alertCount.note(answer.alertCount);
      void updateCount('cfo-center');
    },
    failure: 'The KPIs could not be calculated',
  });
}

function bodyTemplate(overview: JudgedOverview): TemplateResult {
  if (!overview.hasData)
    return html`<div class="empty-state">${icon('trend', 'icon-large')}
      <strong>Your KPI cockpit fills in as soon as there are books to read</strong>
      <p>Record a bank deposit, an invoice or a bill — or import your history from QuickBooks — and cash, runway, liquidity ratios, collection days and margins appear here with a 12-month trend. Then click any tile to set the target you want to manage to.</p></div>`;
  registerTips(overview.tiles);
  return html`<p class="text-muted">${describeBasis(overview)} <span data-help-tip="cfo-kpi-basis"></span></p>
    <div class="kpi-tiles">${overview.tiles.map((tile) => tileTemplate(tile, overview))}</div>`;
}

function describeBasis({ companyAccountingMethod, ttm, priorDate }: JudgedOverview): string {
  // The figures are on accrual basis either way; the longer text is for companies whose reports
  // default to cash and would seem to disagree.
  const basis =
    companyAccountingMethod === 'cash'
      ? 'Accrual basis, so receivables and payables count even though your reports default to cash basis.'
      : 'Accrual basis.';
  // ttm.from is the day before the period, so one day is added: from 30 June of one year to 30
  // June of the next is written as 1 July to 30 June.
  const period = `${formatDateDisplay(addDays(ttm.from, 1))} – ${formatDateDisplay(ttm.to)}`;
  return `${basis} Ratios use ${period}. Change is measured against ${formatDateDisplay(priorDate)}. Click a tile to set its target.`;
}

function registerTips(tiles: readonly JudgedTile[]): void {
  const link = cfoDocsUrl('overview');
  // The keys match the data-help-tip of the tiles. They are written again with each answer, so the
  // notes fit the day shown. The filter drops a missing note, which would otherwise leave a
  // trailing space.
  for (const { key, label, howCalculated, note } of tiles)
    HELP_TIPS[`cfo-kpi-${key}`] = { title: label, body: [howCalculated, note].filter(Boolean).join(' '), link };
  HELP_TIPS['cfo-kpi-basis'] = {
    title: 'How these KPIs are measured',
    body: 'Balances are as of the date you pick; ratios use the trailing 12 months (or since your first transaction if newer). Figures are accrual basis, so receivables and payables always count.',
    link,
  };
}

function tileTemplate(tile: JudgedTile, overview: JudgedOverview): TemplateResult {
  const { key, label, unit, value, state, status, note, notApplicable, target, targetDirection, series } = tile;
  // A missing value is told by its state, such as 'Not burning'. The same text serves the
  // aria-label, so a screen reader hears the full figure where the tile shows a compact one.
  const full = value === null ? stateText(state) : fmt(unit, value);
  const edit = (event: Event) => {
    // The help icon lies inside the tile, so its click bubbles up to here; it must not open the
    // editor as well.
    const isTip = (event.target as Element).closest('.help-tip-icon') !== null;
    // currentTarget is the tile and is set just while the event is being dispatched, so it is read
    // at once. load goes along as the callback, so the tiles are read again after a target is
    // saved.
    if (!isTip) openTargetEditor(event.currentTarget as HTMLElement, tile, overview, load);
  };
  const press = (event: KeyboardEvent) => {
    // Keys pressed on something inside the tile bubble up too and are left alone. On the tile
    // itself, Enter and Space act as on a button.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
    // Space would otherwise scroll the page.
    event.preventDefault();
    edit(event);
  };
  // The button role brings no keyboard behaviour of its own, hence the tabindex and the key
  // handler. The figure and its unit are written apart: 45 days gives '45' and a small 'days',
  // while 130 months gives '10+ yrs' and no unit.
  return html`<section class="tile kpi-tile" tabindex="0" role="button" data-kpi=${key}
      aria-label="${label}: ${full}. ${STATUS[status].label}. Press Enter to set a target." @click=${edit} @keydown=${press}>
    <header><h3>${label}</h3><span data-help-tip=${`cfo-kpi-${key}`}></span></header>
    ${
      value === null
        ? html`<p class="kpi-value text-muted">${full}</p>`
        : html`<p class="kpi-value" title=${full}>${fmt(unit, value, true)} <small>${unitSuffix(unit, value)}</small></p>`
    }
    <p class="kpi-change">${changeTemplate(tile, overview.priorDate)}</p>
    ${value === null && note ? html`<p class="text-muted">${note}</p>` : nothing}
    ${
      notApplicable
        ? nothing
        : html`${trendLine({ label, points: series, target, write: (each) => fmt(unit, each) })}
          <footer><span class=${STATUS[status].className}>${STATUS[status].label}</span>${
            target === null
              ? nothing
              : html`<span class="text-muted">Target ${targetDirection === 'below' ? '≤' : '≥'} ${fmt(unit, target)}</span>`
          }</footer>`
    }</section>`;
}

function changeTemplate({ unit, change, priorValue, direction }: JudgedTile, priorDate: string): TemplateResult {
  const date = formatDateDisplay(priorDate);
  // Without a change to show, the prior value stands alone, or the line stays empty if that is
  // missing too.
  if (change === null) return html`${priorValue === null ? nothing : `vs ${date}: ${fmt(unit, priorValue)}`}`;
  // Subtracting decimals can leave a tiny remainder, which must not show as a rise or fall.
  if (Math.abs(change) < 1e-9) return html`→ No change vs ${date}`;
  const rose = change > 0;
  // A rise is good where higher is better, a fall where lower is. With direction 'below' and a
  // change of -3 in days, rose is false and the comparison on the right is false too, so they are
  // equal: a favourable ▼ with '−3 d'.
  const isGood = rose === (direction === 'above');
  return html`<span class=${isGood ? 'text-success' : 'text-danger'} title="Prior: ${fmt(unit, priorValue)} at ${date}"><span
    aria-hidden="true">${rose ? '▲' : '▼'}</span> ${fmtChange(unit, change)}</span> vs ${date}
    <span class="visually-hidden">${isGood ? '(favourable)' : '(unfavourable)'}</span>`;
}

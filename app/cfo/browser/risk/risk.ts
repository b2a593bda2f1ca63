// The risk tab of the CFO center: where the company is exposed, and which entries somebody should look at.
import { addStyles, draw, drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import {
  checkLabels,
  type DismissedFlag,
  type RiskFlag,
  type RiskView,
  type Severity,
  severities,
  thresholds,
} from '../../common/risk/risk.ts';
import { cfoDocsUrl } from '../center/docs-address.ts';
import { dayFields, detailedFigure, fillBody } from '../center/tab-parts.ts';
import { compactAmount } from '../center/value-axis.ts';
import { riskAlerts } from './alert-count.ts';
import styles from './risk.css' with { type: 'text' };
import { concentrationCard, percent, receivablesCard, vendorCard } from './risk-cards.ts';

/**
 * Set by render and used by the functions below to find their places, so none of them may run
 * before it.
 */
let pane: HTMLElement;
/**
 * The review on screen. Its identity matters: slower answers compare it with the object they
 * started from to see whether they still belong here. That is why a dismissal and the AI order
 * change this object in place, while a new load replaces it.
 */
let view: RiskView | null = null;
/** Choices stay while the page lives. */
let asOf: string | undefined;
/**
 * Sent with each read. The select in the toolbar changes it, and it outlives a new render of the
 * tab.
 */
let windowDays: number = thresholds.windowDaysDefault;
/**
 * Applied in the browser to flags that are already loaded; a reload does not reset it.
 */
let filter: Severity | 'all' = 'all';
/** Null while they aren't shown. */
let dismissed: DismissedFlag[] | null = null;

// Runs when the module is first imported, so opening the tab again does not add the styles again.
addStyles(styles);

/**
 * Draws the toolbar and an empty body, then loads the review into that body. The order matters,
 * because load looks the body up in the pane. The day falls back to today on the first visit
 * alone; later visits keep the day chosen before.
 */
export async function render(element: HTMLElement): Promise<void> {
  pane = element;
  view = null;
  asOf ??= todayLocal();
  // A value that is empty or no number turns into 0 or NaN, and both fall back to the default
  // window.
  const chooseWindow = ({ target }: Event) => {
    windowDays = Number((target as HTMLSelectElement).value) || thresholds.windowDaysDefault;
    return load();
  };
  // Loading redraws the body and leaves this toolbar alone, so the select and the day fields keep
  // their state while a new review is calculated.
  draw(
    pane,
    html`<div class="toolbar"><h2 class="section-title">Where are we exposed?</h2><span class="spacer"></span>
        <label class="toolbar-field"><span>Review the last</span><select class="form-select" id="cfoRiskWindow"
          aria-label="Look-back window for unusual transactions" @change=${chooseWindow}>${[30, 90, 180, 365].map(
            (days) => html`<option value=${days} ?selected=${days === windowDays}>${days} days</option>`,
          )}</select></label>
        ${dayFields('cfoRiskDate', asOf, showDay)}
        <button type="button" class="btn btn-quiet" title="Recalculate" @click=${load}>${icon('repeat')}Refresh</button></div>
      <div class="stack" id="cfoRiskBody"></div>`,
  );
  await load();
}

/**
 * Handed to the day fields as their callback. The window and the filter stay as they are.
 */
function showDay(day: string): Promise<void> {
  asOf = day;
  return load();
}

/**
 * Looked up at each use instead of being kept, because render may have been given another pane
 * since.
 */
const body = () => pane.querySelector<HTMLElement>('#cfoRiskBody')!;

/**
 * The one place where the review's address is built, so the extra questions for the AI order and
 * the dismissed flags concern the same day and window as the review itself. A call with ai set
 * sends asOf, windowDays and ai=1. It relies on render having set the day.
 */
function read(more: Record<string, string> = {}): Promise<RiskView> {
  const query = new URLSearchParams({ asOf: asOf!, windowDays: String(windowDays), ...more });
  return request<RiskView>('GET', `/api/cfo/risk?${query}`);
}

function load(): Promise<void> {
  // The kept alert count is fetched without a day or a window. A review of a past day or of 365
  // days must therefore not overwrite it. This is settled when loading starts, so a choice made
  // during the wait doesn't alter it.
  const isUsual = asOf === todayLocal() && windowDays === thresholds.windowDaysDefault;
  return fillBody(body(), {
    read,
    // The view is set before drawing because drawBody reads it. The dismissed list belonged to the
    // earlier review, so it closes.
    show(answer) {
      view = answer;
      dismissed = null;
      drawBody();
      if (isUsual) {
        // The fresh count is noted before the sidebar is told to update, which saves asking the
        // server for a number that has just arrived.
        riskAlerts.note(answer.alertCount);
        void updateCount('cfo-center');
      }
      // Not awaited: the review is readable at once and is put in a new order later, if at all.
      // Without flags there is nothing to order and no request is made.
      if (answer.flags.length > 0) void orderByAi(answer);
    },
    failure: 'The risk review could not be calculated',
  });
}

/** What was dismissed meanwhile stays away. Nobody has asked for it, so its failures say nothing. */
async function orderByAi(of: RiskView): Promise<void> {
  // A failed request becomes null and ends at the next line, leaving the order as it was.
  const ordered = await read({ ai: '1' }).catch(() => null);
  // Another load or a new render during the wait has replaced the view, and this order would then
  // belong to a review that is gone.
  if (view !== of || ordered?.ai.status !== 'ok') return;
  // Taken after the wait, from the flags still present. If A, B and C were shown, B was dismissed
  // meanwhile and the answer says C, B, A, the list becomes C, A.
  const left = new Set(of.flags.map(({ key }) => key));
  // Summary and dismissed count are not taken over, since they already include dismissals made
  // during the wait. Changing the object in place keeps its identity for other pending answers.
  Object.assign(of, { ai: ordered.ai, flags: ordered.flags.filter(({ key }) => left.has(key)) });
  drawFlags();
}

/**
 * The cards refer to these tips by key alone; the texts come with the review. They have to be
 * registered before activateHelpTips runs.
 */
function registerTips({ methods }: RiskView): void {
  const link = cfoDocsUrl('risk');
  const titles = {
    concentration: 'Revenue concentration',
    aging: 'Receivables aging',
    expected: 'Expected collections',
    vendors: 'Vendor reliance',
    flags: 'Unusual transactions',
  };
  for (const [key, title] of Object.entries(titles))
    HELP_TIPS[`cfo-risk-${key}`] = { title, body: methods[key as keyof typeof titles], link };
}

/**
 * Draws the frame of the review and the three cards, then leaves the figures and the flags to
 * drawFlags, which can repeat its part without touching the cards.
 */
function drawBody(): void {
  const shown = view!;
  // Without data the places for figures and flags are not created, so this ends before anything
  // looks for them.
  if (!shown.hasData) {
    draw(
      body(),
      html`<div class="empty-state">${icon('scales', 'icon-large')}<strong>The risk review fills in once there are books to read</strong>
        <p>Record invoices, bills and bank activity, or import your history, and this tab shows customer and vendor concentration, receivables at risk, expected collections and unusual transactions to review.</p></div>`,
    );
    return;
  }
  registerTips(shown);
  // The review counts on accrual basis whatever the company's reports use. The longer sentence
  // explains to a cash-basis company why the numbers here can differ from its reports.
  const basis =
    shown.companyAccountingMethod === 'cash'
      ? 'Accrual basis, so open invoices and bills count even though your reports default to cash basis.'
      : 'Accrual basis.';
  draw(
    body(),
    html`<p class="text-muted">${basis} As of ${formatDateDisplay(shown.asOf)}.</p>
      <div id="cfoRiskFigures"></div>
      <div class="risk-grid">${concentrationCard(shown)}${vendorCard(shown)}${receivablesCard(shown)}
        <section class="tile tile-wide" id="cfoRiskFlags"></section></div>`,
  );
  // Covers the tips of the cards. The flags are not drawn yet at this point, so drawFlags
  // activates its own.
  activateHelpTips(body());
  drawFlags();
}

/**
 * Kept apart from the cards because the number of flags changes with each dismissal. The review's
 * thresholds are renamed to guides, as the imported thresholds would otherwise be hidden. Zero
 * owed over 90 days leaves the detail empty.
 */
function figuresTemplate({ concentration, receivables, summary, thresholds: guides }: RiskView): TemplateResult {
  const { top1, top5 } = concentration;
  return html`<dl class="figures">
    ${detailedFigure('Largest customer', percent(top1.share), top1.customer?.name ?? 'No customer-linked revenue')}
    ${detailedFigure('Top 5 customers', percent(top5.share), `Guide ${guides.top5Pct}%`)}
    ${detailedFigure('Receivables over 90 days', percent(receivables.pct_over_90), receivables.over_90 ? compactAmount(receivables.over_90) : nothing)}
    ${detailedFigure('Expected in 30 days', compactAmount(receivables.expected.next_30), `of ${compactAmount(receivables.total)} open`)}
    ${detailedFigure('Flags to review', String(summary.total), summary.high > 0 ? html`<span class="status status-refused">${summary.high} high</span>` : 'None high')}
  </dl>`;
}

/** The figures count them too. */
function drawFlags(): void {
  // Draws from the module's view, filter and dismissed list, so whoever changes one of them calls
  // this afterwards. It needs the two places that drawBody made.
  const shown = view!;
  draw(pane.querySelector('#cfoRiskFigures')!, figuresTemplate(shown));
  const card = pane.querySelector<HTMLElement>('#cfoRiskFlags')!;
  draw(card, flagsTemplate(shown));
  // The card's content was just redrawn, so its tip marks are activated again.
  activateHelpTips(card);
}

function flagsTemplate(shown: RiskView): TemplateResult {
  const { window, materiality, ai, checksSkipped, checks, flags, summary, dismissedCount: count } = shown;
  // Returns the click handler for one segment. Choosing a priority redraws what is loaded and
  // sends no request.
  const choose = (key: typeof filter) => () => {
    filter = key;
    drawFlags();
  };
  // Gives the segments their numbers by key: seven flags with two high ones show as "All (7)" and
  // "High (2)". The summary must therefore have a field for each severity.
  const counts = { all: flags.length, ...summary };
  return html`<h3 class="section-title">Unusual transactions <span data-help-tip="cfo-risk-flags"></span></h3>
    <p class="text-muted">Checks over ${formatDateDisplay(window.from)} – ${formatDateDisplay(window.to)} at a materiality of ${formatCurrency(materiality)}.${
      ai.status === 'ok' ? ' Ordered by AI review; deterministic checks decide what is flagged.' : ''
    }${
      checksSkipped.includes('rare_account') ? ' The rarely-used-account check needs more history and was skipped.' : ''
    }<br>${checks.map(({ label, found }) => `${label}: ${found}`).join(' · ')}</p>
    ${
      flags.length === 0
        ? nothing
        : html`<div class="toolbar"><div class="segments" role="group" aria-label="Filter by priority">${(
            ['all', ...severities] as const
          ).map(
            (key) => html`<button type="button" class=${key === filter ? 'active' : ''} aria-pressed=${key === filter}
              @click=${choose(key)}>${capitalizeFirst(key)} (${counts[key]})</button>`,
          )}</div></div>`
    }
    ${listTemplate(shown)}
    ${
      count === 0
        ? nothing
        : html`<div><button type="button" class="btn-link" aria-expanded=${dismissed !== null} @click=${toggleDismissed}>${
            dismissed ? 'Hide' : 'Show'
          } ${count} dismissed flag${count === 1 ? '' : 's'}</button></div>${dismissed?.map((flag) => flagTemplate(flag, flag.dismissed))}`
    }`;
}

/**
 * Two kinds of empty are told apart: no flags at all, which names what was checked, and none of
 * the chosen priority, where the segments above stay so that another can be picked.
 */
function listTemplate({ flags, materiality, window, dismissedCount }: RiskView): unknown {
  if (flags.length === 0)
    return html`<div class="empty-state">${icon('complete', 'icon-large')}<strong>Nothing unusual to review</strong>
      <p>No duplicate bills, journal entries to receivables, payables or cash, vendor outliers, rarely used accounts, weekend postings or round amounts at or above ${formatCurrency(materiality)} in the last ${window.days} days${
        dismissedCount > 0 ? ', apart from the flags already dismissed' : ''
      }.</p></div>`;
  // Filtering keeps the order of the flags, so an AI order also holds within one priority.
  const wanted = flags.filter(({ severity }) => filter === 'all' || severity === filter);
  if (wanted.length === 0) return html`<p class="text-muted">No ${filter}-priority flags.</p>`;
  return wanted.map((flag) => flagTemplate(flag));
}

/**
 * Typed as a full record, so a severity added to the type without a class here fails the type
 * check.
 */
const severityClasses: Record<Severity, string> = {
  high: 'status status-refused',
  medium: 'status status-soon',
  low: 'status status-draft',
};

/**
 * Draws open and dismissed flags alike. Passing a dismissal adds who, when and why, and swaps the
 * dismiss button for one that restores. The day of the dismissal is the first ten characters of
 * its timestamp, with no shift to the local time zone.
 */
function flagTemplate(flag: RiskFlag, dismissal?: DismissedFlag['dismissed']): TemplateResult {
  const { key, severity, title, amount, explanation, ai_note, ai_rank, date, transaction_type, check, related } = flag;
  const others = related?.map(({ document, date: day }) => `bill ${document.number ?? ''} (${formatDateDisplay(day)})`);
  // Missing parts are falsy and are filtered out before joining, so no stray separators appear.
  // That covers an absent date, an empty list of related bills (length 0) and a flag without an AI
  // rank.
  const details = [
    date && formatDateDisplay(date),
    transaction_type,
    checkLabels[check],
    others?.length && `Related: ${others.join(', ')}`,
    ai_rank && `AI priority ${ai_rank}`,
  ];
  return html`<article class="risk-flag" data-flag=${key}><span class=${severityClasses[severity]}>${capitalizeFirst(severity)}</span>
    <strong>${title}</strong><span class="amount">${formatCurrency(amount)}</span>
    <p>${explanation}</p>
    ${ai_note ? html`<p class="risk-note"><strong>AI review</strong> ${ai_note}</p>` : nothing}
    <p class="text-muted">${details.filter(Boolean).join(' · ')}</p>
    ${
      dismissal
        ? html`<p class="text-muted">Dismissed${dismissal.by ? ` by ${dismissal.by}` : ''} on ${formatDateDisplay(dismissal.at.slice(0, 10))}${dismissal.note ? `: “${dismissal.note}”` : ''}</p>`
        : nothing
    }
    <div class="toolbar">
      ${
        flag.transaction_id === null
          ? nothing
          : html`<button type="button" class="btn btn-quiet btn-small" aria-label="Open the transaction of ${title}" @click=${() => editTransaction(flag.transaction_id!)}>${icon('journal')}Open transaction</button>`
      }
      ${
        dismissal
          ? html`<button type="button" class="btn btn-quiet btn-small writes" aria-label="Restore ${title}" @click=${() => restore(flag)}>${icon('undo')}Restore</button>`
          : html`<button type="button" class="btn btn-quiet btn-small writes" aria-label="Dismiss ${title} with a note" @click=${(event: Event) => askForNote(event, flag)}>${icon('done')}Dismiss with note</button>`
      }</div></article>`;
}

/**
 * The key is encoded because it becomes one segment of the path. Dismissing posts to this address
 * and restoring sends a DELETE to it.
 */
const pathOf = ({ key }: RiskFlag) => `/api/cfo/risk/flags/${encodeURIComponent(key)}/dismiss`;

/** Beside the flag, so that what it says stays in sight. */
function askForNote({ currentTarget }: Event, flag: RiskFlag): void {
  // The browser clears currentTarget once the event has been handled, so the toolbar is found
  // right away. It is hidden rather than removed, which lets Cancel bring it back.
  const buttons = (currentTarget as Element).closest<HTMLElement>('.toolbar')!;
  const close = () => {
    form.remove();
    buttons.classList.remove('hidden');
  };
  // Uses the form, the field and the complaint, which are assigned further down. That works
  // because it runs on a submit, after they exist.
  const submit = async (event: Event) => {
    // Keeps the browser from sending the form itself and leaving the page.
    event.preventDefault();
    const note = field.value.trim();
    // The text was trimmed first, so blanks alone do not count as a note.
    if (!note) {
      complaint.textContent = 'Add a short note so the reason is on record.';
      return void field.focus();
    }
    // Blocks a second submit and further typing while the request runs. A failure lifts it with
    // the note still in the field; after a success the flag is taken from the list.
    form.inert = true;
    try {
      await request('POST', pathOf(flag), { note });
    } catch (error) {
      complaint.textContent = (error as Error).message || 'Could not dismiss the flag.';
      form.inert = false;
      return;
    }
    // Outside the try block, so that an error while redrawing is not reported as a failed
    // dismissal.
    takeAway(flag);
  };
  buttons.classList.add('hidden');
  // Put into the flag's own article, next to the hidden buttons. Typing clears an earlier
  // complaint.
  const form = drawInto<HTMLFormElement>(
    buttons.parentElement!,
    html`<form class="stack" @submit=${submit}><label class="field"><span>Why is this not a concern? The note is kept with the dismissal.</span>
        <textarea class="form-textarea" rows="2" maxlength="1000" placeholder="e.g. Confirmed with the vendor: two separate deliveries."
          @input=${() => complaint.replaceChildren()}></textarea></label>
      <p class="text-danger" role="status"></p>
      <div class="toolbar"><button type="submit" class="btn btn-primary">Dismiss flag</button>
        <button type="button" class="btn btn-quiet" @click=${close}>Cancel</button></div></form>`,
  );
  const [field, complaint] = [form.querySelector('textarea')!, form.querySelector('[role="status"]')!];
  field.focus();
}

/**
 * Updates the loaded review instead of calculating it anew, which keeps an AI order already in
 * place. A pending AI answer also sees that the flag is gone and leaves it out.
 */
function takeAway(flag: RiskFlag): void {
  const shown = view!;
  shown.flags = shown.flags.filter(({ key }) => key !== flag.key);
  // Keeps the counts from falling below zero. Severity and total go down together: two high of
  // five become one of four.
  if (shown.summary[flag.severity] > 0) {
    shown.summary[flag.severity] -= 1;
    shown.summary.total -= 1;
  }
  shown.dismissedCount += 1;
  // A dismissed list that was open lacks this flag, so it closes and is read again when next
  // opened.
  dismissed = null;
  // Forgotten before the sidebar updates, so that the old number is not used again.
  riskAlerts.forget();
  void updateCount('cfo-center');
  showNotice('Flag dismissed', 'success');
  drawFlags();
}

/**
 * Loads the whole review again, because the restored flag's place and the counts come from the
 * server. If the DELETE fails, the error goes on to the caller and nothing below runs.
 */
async function restore(flag: RiskFlag): Promise<void> {
  await request('DELETE', pathOf(flag));
  showNotice('Flag restored', 'success');
  // Needed apart from the reload, which notes a new count just for today with the default window.
  riskAlerts.forget();
  await load();
}

/**
 * Dismissed flags are fetched on demand, when somebody opens the list. Closing drops them, so
 * opening again reads them afresh.
 */
async function toggleDismissed(): Promise<void> {
  if (dismissed) dismissed = null;
  else {
    const of = view;
    // The function itself serves as the key for latest, so of several quick clicks the last
    // request counts.
    const answer = await latest(toggleDismissed, read({ includeDismissed: '1' }));
    // As with the AI order, an answer for a review that has been replaced is dropped.
    if (!answer || view !== of) return;
    // An empty list is still truthy and so counts as open; null alone means closed.
    dismissed = answer.dismissedFlags ?? [];
  }
  drawFlags();
}

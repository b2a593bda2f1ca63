// The board packs of a company: each with its latest edition, and whether the books have changed since.
import { cfoDocsUrl } from '../../../cfo/browser/center/docs-address.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { LatestRevision, Notice, Pack, PackTemplate } from '../../common/packs.ts';
import { openGenerate } from './generate-dialogs.ts';
import { openEditor } from './pack-editor.ts';
import { known, onPacksChanged, packById, readCatalog } from './pack-state.ts';
import { dayOfMoment, periodLabel, runInfo, scheduleText } from './pack-text.ts';
import styles from './packs.css' with { type: 'text' };
import { printRevision } from './print.ts';

/**
 * The container of the latest render. It stays set after the tab has left the document, so work
 * started from outside must check isConnected.
 */
let pane: HTMLElement | undefined;
/**
 * Undefined whenever #packList holds something other than the list: before the first answer, after
 * a failure, or with no packs. show() then builds a new one.
 */
let list: RecordList<Pack> | undefined;
/**
 * Only unread notices are kept here; drawNotices() draws whatever this holds.
 */
let notices: Notice[] = [];

addStyles(styles);
registerHelpTips();
// A change announced while the tab is off the page asks for nothing; the next render() reads the
// packs anyway.
onPacksChanged(() => pane?.isConnected && load());

export async function render(container: HTMLElement | null): Promise<void> {
  if (!container) return;
  pane = container;
  // The old list belongs to elements of the earlier drawing, so show() must not load into it
  // again.
  list = undefined;
  // 'New pack' starts hidden: until the answer is there, nobody knows whether the templates will
  // take its place.
  draw(
    pane,
    html`<div class="toolbar"><h2 class="section-title">Board packs</h2><span data-help-tip="boardroom-packs"></span>
        <span class="spacer"></span><button type="button" class="btn btn-primary writes hidden" id="newPack" @click=${() => openEditor()}>${icon('add')}New pack</button></div>
      <div id="packNotices" role="status"></div><div id="packList" aria-busy="true"><p class="text-muted">Reading the packs…</p></div>`,
  );
  activateHelpTips(pane);
  // Both run side by side and handle their own failed requests, so one that fails doesn't keep the
  // other from the screen. The notices may be drawn before known.packs is filled; packById then
  // finds nothing and their buttons are left out, hence the second drawing below.
  await Promise.all([load(), loadNotices()]);
  // What they offer depends on their packs.
  drawNotices();
}

/**
 * Works only once render() has set the pane and drawn its markup; the two assertions hide a miss
 * from the type checker.
 */
const part = (id: string) => pane!.querySelector<HTMLElement>(`#${id}`)!;

/**
 * Fills known.packs and then draws from it. It serves the first drawing, the 'Try again' button, a
 * deletion and announced changes alike, so it must work whatever #packList shows at the time.
 */
async function load(): Promise<void> {
  const asking = askFor(load);
  try {
    // The catalog is awaited too because the empty screen takes its templates from known.catalog.
    // readCatalog() keeps what it got, so later loads normally ask only for the packs.
    const answer = await asking.answer(
      Promise.all([request<{ packs: Pack[] }>('GET', '/api/boardroom/packs'), readCatalog()]),
    );
    // Without an answer the packs and the screen stay as they are.
    if (!answer) return;
    // The sorted copy replaces the shared array, so packById and the list's read() see the same
    // packs from here on.
    known.packs = answer[0].packs.toSorted((one, other) => one.name.localeCompare(other.name));
    show();
  } catch (error) {
    if (isAborted(error)) return;
    // The message below takes the place of the list's elements. Forgetting the list makes the next
    // successful load build a new one.
    list = undefined;
    draw(
      part('packList'),
      html`<div class="empty-state">${icon('warning', 'icon-large')}<strong>Board packs could not be loaded</strong>
        <p>${(error as Error).message || 'Please try again.'}</p><button type="button" class="btn btn-primary" @click=${load}>Try again</button></div>`,
    );
  }
}

/**
 * Chooses between the templates and the list from known.packs, which load() has to fill first.
 */
function show(): void {
  const place = part('packList');
  place.ariaBusy = null;
  const { packs } = known;
  // With no packs the templates are the way to start, so the button is hidden; it returns with the
  // first pack.
  part('newPack').classList.toggle('hidden', packs.length === 0);
  if (packs.length === 0) {
    list = undefined;
    draw(place, emptyTemplate(known.catalog?.templates ?? []));
    return;
  }
  // The frame around the list is drawn once. Later loads keep the same RecordList and only have it
  // read again.
  if (!list) {
    draw(
      place,
      html`<p class="text-muted">Each pack generates a frozen, dated edition you can present, print and refresh. Refreshing keeps the original and adds a numbered revision. <span data-help-tip="boardroom-revisions"></span></p><div></div>`,
    );
    activateHelpTips(place);
    // The list gets the empty div at the end, so the introduction before it stays. Anything added
    // after that div would receive the list instead.
    list = listIn(place.lastElementChild as HTMLElement);
  }
  void list.load();
}

type Made = Pack & { latest: LatestRevision };
/**
 * Narrows the type as well, so that code behind this test may use latest without checking for null
 * again.
 */
const isMade = (pack: Pack): pack is Made => pack.latest !== null;

/** What needs a revision is offered once there is one. */
const ofLatest = (run: (pack: Made) => unknown) => ({
  isOffered: isMade,
  // Tested once more here because the action is handed a plain Pack; the test is what lets run
  // receive a Made one.
  run: (pack: Pack) => isMade(pack) && run(pack),
});

/**
 * Also what opening a row does. A pack with an edition is presented; one without goes to the
 * generate dialog, but only for somebody who may write. For others nothing happens.
 */
const display = (pack: Pack) =>
  isMade(pack) ? openModal('packPresentation', pack.latest.revision_id) : mayWrite() && openGenerate(pack);

const listIn = (place: HTMLElement): RecordList<Pack> =>
  new RecordList<Pack>(place, {
    records: 'packs',
    nameOf: ({ name }) => name,
    columns: [
      { title: 'Pack', show: ({ name }) => name },
      { title: 'Latest edition', show: latestText },
      { title: 'State', show: stateOf },
      { title: 'Schedule', className: 'spare', show: (pack) => runInfo(pack) || scheduleText(pack) },
    ],
    // No request is made here: the rows are those load() has already fetched and sorted. Calling
    // list.load() alone therefore never brings news from the server.
    read: async () => ({ rows: known.packs }),
    open: display,
    rowActions: [
      { text: 'Display', icon: 'eye', reads: true, ...ofLatest(display) },
      { text: 'Print', icon: 'print', reads: true, ...ofLatest(({ latest }) => printRevision(latest.revision_id)) },
      { text: 'Generate now', icon: 'add', run: openGenerate },
      { text: 'Refresh', icon: 'repeat', ...ofLatest(refresh) },
      {
        text: 'Review insights',
        icon: 'assistant',
        ...ofLatest(({ latest }) => openModal('packReviewModal', latest.revision_id)),
      },
      {
        text: 'Commentary',
        icon: 'chat',
        ...ofLatest(({ latest }) => openModal('packCommentaryModal', latest.revision_id)),
      },
      {
        text: 'Share a link',
        icon: 'link',
        ...ofLatest((pack) => openModal('packShareModal', pack, pack.latest.revision_id)),
      },
      { text: 'Shared links', icon: 'people', reads: true, run: (pack) => openModal('packLinksModal', pack) },
      { text: 'Editions', icon: 'clock', reads: true, run: (pack) => openModal('packHistoryModal', pack) },
      { text: 'Edit', icon: 'edit', run: (pack) => openEditor(pack) },
      { text: 'Delete', icon: 'delete', run: deletePack },
    ],
    empty: { icon: 'report', title: 'No packs yet', text: '' },
  });

/**
 * The latest edition is taken out of the pack and passed as separate ids and a worded period, the
 * same four fields the presentation hands to this dialog.
 */
const refresh = ({ latest, ...pack }: Made) =>
  openModal('packRefreshModal', {
    pack,
    editionId: latest.edition_id,
    revisionNo: latest.revision_no,
    period: periodLabel(latest.period_start, latest.period_end),
  });

/**
 * The number is named from the second revision on: a first one reads 'Q2 2026, 07/03/2026', a
 * second 'Q2 2026 · Revision 2, 07/03/2026'.
 */
function latestText({ latest }: Pack): string {
  if (!latest) return 'Never generated';
  const { period_start, period_end, revision_no: number, generated_at } = latest;
  return `${periodLabel(period_start, period_end)}${number > 1 ? ` · Revision ${number}` : ''}, ${dayOfMoment(generated_at)}`;
}

/**
 * The order is a ranking, as only one chip fits. A pack whose closed books changed says so even if
 * it is stale too, and stale data hides insights that wait for review. Waiting insights count only
 * if the pack requires the review.
 */
function stateOf({ latest, ai_review_required }: Pack): TemplateResult {
  const chip = (text: string, className: string) => html`<span class="status ${className}">${text}</span>`;
  if (!latest) return chip('Not generated', 'status-draft');
  if (latest.closed_period_changed) return chip('Closed books changed', 'status-overdue');
  if (latest.stale) return chip('Data has changed', 'status-soon');
  if (latest.ai_review_pending && ai_review_required) return chip('Insights to review', 'status-soon');
  return chip('Up to date', 'status-paid');
}

async function deletePack({ id, name }: Pack): Promise<void> {
  const question = `Delete ${name}? This removes the pack’s settings and every edition and revision generated from it, and ends its shared links. Copies already printed or saved as PDF are not affected.`;
  // The packs are read again only if deleteRecord reports success. If that was the last pack,
  // show() turns to the templates.
  if (await deleteRecord(`/api/boardroom/packs/${id}`, 'pack', question, { done: `Deleted “${name}”` })) await load();
}

const points = [
  ['Present', 'Full screen, one report per page, built for the meeting-room screen.'],
  ['Print or PDF', 'Cover, contents, page numbers and your confidentiality line.'],
  ['Refresh with an audit trail', 'Late entries create Revision 2 with a list of what moved; Revision 1 is kept.'],
  ['AI insights, reviewed by you', 'Drafted from the figures; nothing reaches the pack until you approve it.'],
] as const;

/**
 * Stands in the list's place while the company has no packs. A template button opens the editor
 * with no pack and the template's key. A template without reports says so, and then leaves out its
 * frequency as well.
 */
function emptyTemplate(templates: readonly PackTemplate[]): TemplateResult {
  return html`<div class="pack-start"><h3>Board-ready reporting, produced from your books</h3>
    <p>A board pack is the set of reports your board, lender or partners see every period, in the order you choose, with a cover, contents and your own commentary. Set it up once; each period it produces a dated edition that stays exactly as generated.</p>
    <dl>${points.map(([lead, text]) => html`<div><dt>${lead}</dt><dd>${text}</dd></div>`)}</dl>
    <div class="stack writes"><h3>Create your first pack: start from a template</h3>
      <div class="pack-templates">${templates.map(
        ({
          key,
          label,
          description,
          defaults,
        }) => html`<button type="button" class="pack-template" @click=${() => openEditor(null, key)}>
          <strong>${label}</strong><span>${description}</span>
          <span class="text-muted">${
            defaults.reports.length > 0
              ? `${countOf(defaults.reports.length, 'report')}, ${defaults.frequency}`
              : 'No reports yet'
          }</span><span class="text-accent">Use this template →</span></button>`,
      )}</div></div></div>`;
}

/**
 * The Record type demands an icon for each known kind. noticeRow still falls back to 'info' for a
 * kind the server may send beyond these.
 */
const NOTICE_ICON: Record<Notice['kind'], IconName> = {
  generated: 'complete',
  caught_up: 'clock',
  failed: 'warning',
  review_needed: 'assistant',
};

async function loadNotices(): Promise<void> {
  // A failed request counts as no notices, so the tab shows its packs without an error about them.
  const answer = await request<{ notices: Notice[] }>('GET', '/api/boardroom/notices').catch(() => ({ notices: [] }));
  notices = answer.notices.filter(({ read_at }) => read_at === null);
  drawNotices();
}

/**
 * Run after a change to notices, and once more when the packs are known. Drawing nothing empties
 * the status region; 'Dismiss all' appears from two notices on.
 */
function drawNotices(): void {
  draw(
    part('packNotices'),
    notices.length === 0
      ? nothing
      : html`<ul class="pack-notice-list">${notices.map(noticeRow)}</ul>${
          notices.length > 1
            ? html`<button type="button" class="btn-link" @click=${() => dismiss('all')}>Dismiss all</button>`
            : nothing
        }`,
  );
}

function noticeRow({ id, kind, message, created_at, pack_id }: Notice): TemplateResult {
  // Undefined if the notice names no pack or known.packs lacks it. The row then has its message
  // and the dismiss button only.
  const pack = pack_id === null ? undefined : packById(pack_id);
  // The notice is dismissed before the dialog opens. dismiss() deals with its own failure, so the
  // dialog opens even if the server refused.
  const follow = (open: () => unknown) => async () => {
    await dismiss(id);
    await open();
  };
  // Either a function or something falsy, which leaves the button out. It opens the pack's latest
  // revision, whichever one the notice was about.
  const review =
    pack && isMade(pack) && kind === 'review_needed' && (() => openModal('packReviewModal', pack.latest.revision_id));
  return html`<li>${icon(NOTICE_ICON[kind] ?? 'info')}<span>${message} <small class="text-muted">${formatMoment(created_at)}</small></span>
    ${review ? html`<button type="button" class="btn-link writes" @click=${follow(review)}>Review insights</button>` : nothing}
    ${pack && kind === 'failed' ? html`<button type="button" class="btn-link writes" @click=${follow(() => openGenerate(pack))}>Generate now</button>` : nothing}
    <button type="button" class="btn btn-quiet writes" title="Dismiss" aria-label="Dismiss this notice" @click=${() => dismiss(id)}>${icon('close')}</button></li>`;
}

/** It goes at once, and comes back if the server would not hear of it. */
async function dismiss(id: number | 'all'): Promise<void> {
  const before = notices;
  // A new array is assigned instead of changing the old one, so 'before' still holds the full list
  // if it has to come back.
  notices = id === 'all' ? [] : notices.filter((notice) => notice.id !== id);
  drawNotices();
  try {
    await request('POST', `/api/boardroom/notices/${id}/read`);
  } catch (error) {
    notices = before;
    drawNotices();
    showFailure(error);
  }
  // Reached after a refusal too, so the sidebar's count is brought up to date in both cases.
  void updateCount('cfo-center');
}

function registerHelpTips(): void {
  const link = cfoDocsUrl('board-packs');
  const tips: [key: string, title: string, body: string][] = [
    [
      ...(['packs', 'Board packs'] as const),
      'A pack is a saved set of reports in the order you choose. Each time it runs it produces a dated edition that is frozen: displaying or printing it later shows exactly what was generated, even after the books change.',
    ],
    [
      ...(['revisions', 'Refresh and revisions'] as const),
      'Refresh regenerates an edition for the same dates using the books as they stand now. The result is a new revision; earlier revisions are kept unchanged, so what the board was originally shown can always be reproduced. Each revision lists the headline figures that moved.',
    ],
    [
      ...(['schedule', 'Automatic generation'] as const),
      'Because this is a desktop app, scheduled runs happen while the app is open. A run missed while it was closed is produced the next time the app starts, with a notice saying so.',
    ],
    [
      ...(['ai', 'AI insights'] as const),
      'AI drafts short observations from the figures in each report. They stay drafts until you approve them; only approved insights appear in the pack. With review required, a pack waiting on drafts is flagged until every draft is approved or deleted.',
    ],
  ];
  // The keys must match the data-help-tip names in the markup: 'packs' becomes 'boardroom-packs',
  // the one beside this tab's heading.
  for (const [key, title, body] of tips) HELP_TIPS[`boardroom-${key}`] = { title, body, link };
}

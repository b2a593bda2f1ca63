// A revision on the whole window, one page at a time, as it was generated.
import { addStyles, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { openDialogs } from '../../../frame/browser/modal-stack.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { DocumentPage } from '../../../reports/common/board-packs/boardroom-render.ts';
import type { Revision } from '../../common/packs.ts';
import { nameDialog } from './dialog-parts.ts';
import { onRevisionChanged, packById, readRevision } from './pack-state.ts';
import { dayOfMoment } from './pack-text.ts';
import styles from './presentation.css' with { type: 'text' };
import { printRevision } from './print.ts';

/**
 * Also the name by which the packs tab opens this dialog, so the two must change together.
 */
const id = 'packPresentation';
/**
 * Null while a revision is being fetched and after closing. show() compares against it to notice
 * that its own revision is no longer wanted.
 */
let shown: Revision | null = null;
/**
 * The elements live in the iframe's document, so this list has to be made again for each new
 * frame. Its order is that of the contents buttons too.
 */
let pages: { page: DocumentPage; element: HTMLElement }[] = [];
let current = 0;

addStyles(styles);

const modal = mountModal({
  id,
  title: 'Board pack presentation',
  size: 'full',
  body: html`<div class="pack-notices"></div>
    <div class="pack-stage"><nav class="pack-contents hidden" aria-label="Contents"><ol></ol></nav><div class="pack-frame"></div></div>`,
  footer: html`<button type="button" class="btn" data-contents aria-expanded="false" @click=${() => toggleContents()}>${icon('menu')}Contents</button>
    <span class="pack-actions"></span><span class="spacer"></span>
    <span class="text-muted" data-position aria-live="polite"></span>
    <button type="button" class="btn" data-previous @click=${() => goTo(current - 1)}>‹ Previous</button>
    <button type="button" class="btn" data-next @click=${() => goTo(current + 1)}>Next ›</button>`,
  // Clearing shown first keeps an edit of the previous revision from being drawn while the new one
  // is fetched.
  async onOpen(revisionId: number) {
    shown = null;
    nameDialog(modal, 'Loading…');
    draw(part('.pack-frame'), html`<p class="text-muted" role="status">Opening the pack…</p>`);
    await show(await readRevision(revisionId));
  },
  onClose() {
    // A show() still waiting for its frame finds another value here and stops.
    shown = null;
    pages = [];
    part('.pack-frame').replaceChildren();
  },
});

/**
 * The assertion hides a miss: before the first frame is in place 'iframe' gives null, which is why
 * fitFrame() and goTo() use '?.' on it.
 */
const part = <Kind extends HTMLElement = HTMLElement>(selector: string) => modal.querySelector<Kind>(selector)!;

onRevisionChanged(async (revision) => {
  // Redraws with the edited revision and returns to the page being read. If there are fewer pages
  // now, goTo() settles on the last.
  if (shown?.id === revision.id) await show(revision, current);
});

async function show(revision: Revision, index = 0): Promise<void> {
  // Set before anything is drawn, as nameToggle() counts the warnings of shown and the test after
  // the wait depends on it.
  shown = revision;
  const { pack_name, period_label, revision_no, generated_at, generated_by_name: author, warnings } = revision;
  const by = author ? ` by ${author}` : '';
  nameDialog(
    modal,
    `${pack_name}: ${period_label}`,
    `Revision ${revision_no}, generated ${dayOfMoment(generated_at)}${by}`,
  );
  drawActions(revision);
  draw(
    part('.pack-notices'),
    warnings.length === 0
      ? nothing
      : html`<details class="message ${revision.closed_period_changed ? 'message-error' : 'message-warning'}" ?open=${revision.stale}
          @toggle=${nameToggle}><summary></summary><ul class="bullets">${warnings.map((warning) => html`<li>${warning}</li>`)}</ul></details>`,
  );
  // A details element that starts closed sends no toggle event, so its summary would stay blank
  // without this call.
  nameToggle();
  const frame = document.createElement('iframe');
  frame.title = 'Pages of the pack';
  // Nothing in it runs, and its keys still reach this page.
  frame.setAttribute('sandbox', 'allow-same-origin');
  frame.srcdoc = wrapDoc(revision.html);
  // The listener is attached before the frame enters the document, so the load event can't be
  // missed.
  const isLoaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }));
  part('.pack-frame').replaceChildren(frame);
  await isLoaded;
  // Compares the object, not its id: an edited copy of the same revision also ends the older
  // drawing.
  if (shown !== revision) return;
  const inside = frame.contentDocument!;
  // Sections without an element in the document are dropped, so the contents, the position and the
  // page keys count only pages that can be shown.
  pages = revision.sections.flatMap((page) => {
    const element = inside.getElementById(page.id);
    return element ? [{ page, element }] : [];
  });
  draw(
    part('.pack-contents > ol'),
    pages.map(
      ({ page }, place) =>
        html`<li><button type="button" class="btn-link" @click=${() => choose(place)}>${page.label}</button></li>`,
    ),
  );
  inside.addEventListener('keydown', pressKey);
  fitFrame();
  goTo(index);
}

function drawActions(revision: Revision): void {
  const {
    id: revisionId,
    pack_id,
    pack_name,
    edition_id,
    revision_no,
    period_label,
    ai_insights,
    commentary,
  } = revision;
  // The pack may be absent from known.packs. The dialogs then get a small one built from the
  // revision, with AI taken as enabled if the revision has insights.
  const pack = packById(pack_id) ?? { id: pack_id, name: pack_name, ai_enabled: ai_insights.length > 0 };
  const edition = { pack, editionId: edition_id, revisionNo: revision_no, period: period_label };
  draw(
    part('.pack-actions'),
    html`<button type="button" class="btn" @click=${() => printRevision(revisionId)}>${icon('print')}Print</button>
      ${
        ai_insights.length > 0
          ? html`<button type="button" class="btn writes" @click=${() => openModal('packReviewModal', revisionId)}>Review insights</button>`
          : nothing
      }
      <button type="button" class="btn writes" @click=${() => openModal('packCommentaryModal', revisionId)}>${
        commentary ? 'Edit commentary' : 'Add commentary'
      }</button>
      <button type="button" class="btn writes" @click=${() => openModal('packShareModal', pack, revisionId)}>${icon('link')}Share</button>
      <button type="button" class="btn writes" @click=${() => openModal('packRefreshModal', edition)}>${icon('repeat')}Refresh</button>`,
  );
}

function nameToggle(): void {
  const details = modal.querySelector<HTMLDetailsElement>('.pack-notices details');
  // There is no such element for a revision without warnings.
  if (!details) return;
  const count = countOf(shown?.warnings.length ?? 0, 'notice');
  details.querySelector('summary')!.textContent = details.open ? 'Hide notices' : `Show ${count}`;
}

/**
 * Whatever isn't named falls under 'none', scripts included. Inline styles must stay allowed: the
 * style element in wrapDoc() holds .is-away, without which all pages would show at once.
 */
const policy = "default-src 'none'; img-src 'self' data: blob:; style-src 'unsafe-inline'; font-src 'self' data:";

function wrapDoc(fragment: string): string {
  // The policy comes before the styles and the fragment because a policy in a meta element governs
  // only what follows it.
  return `<!DOCTYPE html><html lang="en"><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">
<base target="_blank"><style>.is-away{display:none!important}.bp-page.bp-cover{min-height:60vh}
.narrow .bp-doc{padding:0}.narrow .bp-page{padding:24px 16px;margin:0}.narrow .bp-cover{min-height:70vh}
.narrow .bp-cover-title{font-size:24pt}.narrow .bp-table{font-size:12px}</style></head>
<body>${fragment || '<p>This revision has no content.</p>'}</body></html>`;
}

/**
 * 8.5 inches at 96 CSS pixels are 816; with the 40 added, 856.
 */
const pageWidth = 8.5 * 96 + 40;

/** Large displays show the page larger, phones show it without its margins. */
function fitFrame(): void {
  const body = part<HTMLIFrameElement>('iframe')?.contentDocument?.body;
  if (!body) return;
  const width = part('.pack-frame').clientWidth;
  body.classList.toggle('narrow', width < 700);
  // A frame 1240 wide gives 1200 / 856, a zoom of 1.402; from about 1410 on it stays at 1.6. At
  // 896 or less the property is removed, so the page returns to its own size.
  body.style.setProperty('zoom', width > pageWidth + 40 ? Math.min(1.6, (width - 40) / pageWidth).toFixed(3) : '');
}
// Follows changes in the frame's size. A new iframe in an unchanged box doesn't trigger it, so
// show() calls fitFrame() itself.
new ResizeObserver(fitFrame).observe(part('.pack-frame'));

function goTo(index: number): void {
  // Callers may pass an index out of range: with 5 pages, 5 becomes 4 and -1 becomes 0. Without
  // pages the result is 0, both buttons are disabled and the position is blank.
  current = Math.max(0, Math.min(index, pages.length - 1));
  for (const [place, { element }] of pages.entries()) element.classList.toggle('is-away', place !== current);
  part<HTMLIFrameElement>('iframe')?.contentWindow?.scrollTo(0, 0);
  part<HTMLButtonElement>('[data-previous]').disabled = current <= 0;
  part<HTMLButtonElement>('[data-next]').disabled = current >= pages.length - 1;
  const label = pages[current]?.page.label;
  part('[data-position]').textContent = label ? `${current + 1} of ${pages.length} · ${label}` : '';
  // Relies on the contents buttons being drawn from pages in the same order.
  for (const [place, entry] of [...modal.querySelectorAll('.pack-contents button')].entries())
    entry.ariaCurrent = place === current ? 'page' : null;
}

function choose(index: number): void {
  goTo(index);
  toggleContents(false);
}

/**
 * Without an argument it flips the contents; choose() and Escape pass false to close them.
 */
function toggleContents(isOpen = part('.pack-contents').classList.contains('hidden')): void {
  part('.pack-contents').classList.toggle('hidden', !isOpen);
  part('[data-contents]').ariaExpanded = String(isOpen);
  // Focus comes after the class is removed, since a hidden button can't take it. goTo() has marked
  // the current one.
  if (isOpen) part('.pack-contents [aria-current]')?.focus();
}

/**
 * Functions, because current and pages have to be read when the key is pressed. goTo() limits the
 * result.
 */
const steps: Record<string, () => number> = {
  ArrowRight: () => current + 1,
  PageDown: () => current + 1,
  ArrowLeft: () => current - 1,
  PageUp: () => current - 1,
  Home: () => 0,
  End: () => pages.length - 1,
};

/** Keys pressed within the pages don't reach the dialog by themselves. */
function pressKey(event: KeyboardEvent): unknown {
  // With another dialog on top the keys belong to that one, and in a field they belong to the
  // text.
  if (
    openDialogs().at(-1) !== modal ||
    (event.target as Element).closest?.('input, textarea, select, [contenteditable]')
  )
    return;
  // An event from the iframe carries that frame's window as its view.
  const isInside = event.view !== window;
  // Escape closes open contents first and the dialog on the next press. Pressed outside the pages
  // with the contents closed, it is left to the dialog's own handling.
  if (event.key === 'Escape' && (isInside || !part('.pack-contents').classList.contains('hidden'))) {
    event.preventDefault();
    event.stopPropagation();
    if (part('.pack-contents').classList.contains('hidden')) return closeModal(id);
    return toggleContents(false);
  }
  const step = steps[event.key];
  // Combinations such as Alt with an arrow stay with the browser.
  if (!step || event.ctrlKey || event.metaKey || event.altKey) return;
  event.preventDefault();
  goTo(step());
}
// Covers presses outside the pages; show() attaches the same handler inside each new frame.
modal.addEventListener('keydown', pressKey);

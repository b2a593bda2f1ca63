// The main page shows one view at a time. Each is a section whose module loads when it is first shown.
import { type Place, viewAddress } from './address.ts';
import { type Content, draw, drawInto, html, nothing } from './draw.ts';
import { allViews, findView, loadModule, type ViewEntry } from './entries.ts';
import { onServiceBack } from './health/service-notices.ts';
import { icon } from './icons.ts';
import { askFor } from './latest.ts';
import { showFailure } from './notice.ts';
import { onCompanyChanged, openBooks, roleIsKnown, state } from './state.ts';

export interface ViewBehaviour {
  /**
   * Reads and draws the view's data. It also runs when another company opens while the view is on screen. After F5 and
   * Back it gets the place that `notePlace` has named in the address.
   */
  onShow?(options?: any, place?: Place): unknown;
  onLeave?(): void;
}

/** The parts of a view from the top down. Each has its place and its look; what the view doesn't have takes no room. */
export interface ViewMarkup {
  /** For a view of one record: the view that lists its kind. `nameRecord` then says which record is shown. */
  parent?: string;
  /** What the link to it does, where showing that view is not enough. */
  openParent?(): unknown;
  /** One sentence below the title, where that doesn't explain the view. */
  purpose?: string;
  /** Buttons beside the title, the filled one last. */
  actions?: Content;
  /** What the screen says first, as `figure` of `figures.ts` draws it. */
  figures?: Content;
  /** One line of fields that narrow down what stands below. */
  filters?: Content;
  /** Buttons of the class `tab`. */
  tabs?: Content;
  body: Content;
  /** Sections with facts beside the tabs and the body. */
  aside?: Content;
}

const behaviours = new Map<string, ViewBehaviour>();
const parents = new Map<string, string>();
const shownListeners = new Set<(view: string) => void>();
/** The books that each section was last drawn for. */
const drawnBooks = new Map<ViewEntry, number>();
let shown: ViewEntry | null = null;
/** A fresh drawing would lose what stands in the fields of the view. */
let isTypedIn = false;

/** Draws a view into its section and answers that. Parts that change with the data are drawn again by their class. */
export function mountView(view: string, markup: ViewMarkup): HTMLElement {
  const entry = findView(view);
  if (!entry) throw new Error(`No area's entry lists the view ${view}`);
  const { parent, openParent, purpose, actions, figures, filters, tabs, body, aside } = markup;
  if (parent) parents.set(view, parent);
  const section = sectionOf(entry);
  const title = html`<h1 class="content-title" tabindex="-1">${entry.title}</h1>`;
  const main = html`${tabs ? html`<div class="tabs" role="tablist">${tabs}</div>` : nothing}${body}`;
  draw(
    section,
    html`<header class="content-header">
        ${
          parent || purpose
            ? html`<div class="record-title">${parent && parentLink(parent, openParent)}${title}<p class="text-muted">${purpose}</p></div>`
            : title
        }
        <div class="toolbar">${actions}</div>
      </header>
      <div class="content-body">
        ${figures ? html`<dl class="figures">${figures}</dl>` : nothing}
        ${filters ? html`<div class="toolbar filters" role="search">${filters}</div>` : nothing}
        ${
          aside
            ? html`<div class="with-aside"><div class="stack">${main}</div><aside class="aside">${aside}</aside></div>`
            : main
        }
      </div>`,
  );
  return section;
}

/** Names the record that a view with a `parent` shows, and below it what else identifies the record. */
export function nameRecord(view: string, name: string, details?: Content): void {
  const section = sectionOf(findView(view)!);
  section.ariaLabel = name;
  draw(section.querySelector('.content-title')!, name);
  draw(section.querySelector('.record-title > p')!, details);
  // A view that lists its records itself has put the link away by which somebody came.
  const active = document.activeElement;
  if (section.contains(active) && !active!.checkVisibility()) focusTitle(section);
}

export function registerView(view: string, behaviour: ViewBehaviour): void {
  behaviours.set(view, behaviour);
}

/** Shows a view, by its name or its section's id, and resolves once its data is there. */
export async function showContent(view: string, options?: unknown, place?: Place): Promise<void> {
  const entry = findView(view);
  if (!entry) {
    // Callers that try several names tell by the empty page that this one is no view.
    console.warn('View not found:', view);
    hideAllBut(null);
    return;
  }
  const area = contentArea();
  const asking = askFor(area);
  area.ariaBusy = 'true';
  try {
    await roleIsKnown();
    await loadModule(entry.load);
    if (asking.isLatest()) await show(entry, options, place);
  } catch (error) {
    showFailure(error);
  } finally {
    if (asking.isLatest()) area.ariaBusy = null;
  }
}

/** Takes the view off the screen, so that it doesn't read its data again in the books that open next. */
export function leaveView(): void {
  if (shown) behaviours.get(shown.view)?.onLeave?.();
  shown = null;
  askFor(contentArea());
  contentArea().ariaBusy = null;
  hideAllBut(null);
}

/** The view on screen, or null. */
export function currentView(): string | null {
  return shown?.view ?? null;
}

/** For whoever follows changes: reads anew while the view is on screen. Otherwise it does so when it is shown next. */
export const whileShown = (view: string, read: () => unknown) => (): unknown => currentView() === view && read();

/** Where the navigation lists the view on screen: a record belongs to the list of its kind. */
export function listedView(): string | null {
  return shown && (parents.get(shown.view) ?? shown.view);
}

/** Hears of every view that is shown. Answers a function that ends the listening. */
export function onViewShown(listener: (view: string) => void): () => void {
  shownListeners.add(listener);
  return () => shownListeners.delete(listener);
}

/** Makes the empty sections of all views; called once, when the page starts. */
export function startViews(): void {
  for (const entry of allViews()) sectionOf(entry);
  onCompanyChanged(() => {
    // Every cache is emptied first; modules that loaded later than this one listen later.
    queueMicrotask(() => void reload());
  });
  contentArea().addEventListener('input', ({ target }) => {
    isTypedIn ||= !(target as Element).closest('[role="search"]');
  });
  onServiceBack(() => {
    if (!isTypedIn) void reload();
  });
}

async function show(entry: ViewEntry, options: unknown, place?: Place): Promise<void> {
  if (shown && shown !== entry) behaviours.get(shown.view)?.onLeave?.();
  const section = sectionOf(entry);
  for (const other of document.querySelectorAll('.content-section'))
    other.classList.toggle('hidden', other !== section);
  shown = entry;
  focusTitle(section);
  for (const listener of shownListeners) listener(entry.view);
  await readData(entry, options, place);
}

/** Until the data of the open books are there, what the section holds of others stays out of sight. */
async function readData(entry: ViewEntry, options?: unknown, place?: Place): Promise<void> {
  const books = openBooks();
  const { classList } = sectionOf(entry);
  if (drawnBooks.has(entry) && drawnBooks.get(entry) !== books) classList.add('of-other-books');
  drawnBooks.set(entry, books);
  isTypedIn = false;
  await behaviours.get(entry.view)?.onShow?.(options, place);
  if (books === openBooks()) classList.remove('of-other-books');
}

function hideAllBut(shownSection: HTMLElement | null): void {
  for (const section of document.querySelectorAll('.content-section'))
    section.classList.toggle('hidden', section !== shownSection);
}

async function reload(): Promise<void> {
  if (state.companyId === null) leaveView();
  if (!shown) return;
  try {
    await readData(shown);
  } catch (error) {
    showFailure(error);
  }
}

/** The keyboard goes on in the view that it opened, unless the user is typing or a dialog is open. */
function focusTitle(section: HTMLElement): void {
  const active = document.activeElement;
  if (active?.checkVisibility() && active.closest('.modal, input, textarea, select, [contenteditable="true"]')) return;
  section.querySelector<HTMLElement>('.content-title')?.focus({ preventScroll: true });
}

function parentLink(parent: string, openParent = (): unknown => showContent(parent)): Content {
  const open = (event: MouseEvent) => {
    if (event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    void openParent();
  };
  return html`<a class="parent-view" href=${viewAddress(parent)} @click=${open}>${findView(parent)?.title}${icon('right')}</a>`;
}

function sectionOf({ contentId, view, title }: ViewEntry): HTMLElement {
  return (
    document.getElementById(contentId) ??
    drawInto(
      contentArea(),
      html`<section class="content-section hidden" id=${contentId} data-view=${view} aria-label=${title}></section>`,
    )
  );
}

function contentArea(): HTMLElement {
  return document.getElementById('content-area')!;
}

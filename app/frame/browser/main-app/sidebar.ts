// The list of all views at the left, by groups that fold. What is folded survives a reload.
import type { Edition } from '../../common/editions.ts';
import { viewAddress } from '../address.ts';
import { type Content, drawInPlace, html, nothing, repeat, type TemplateResult } from '../draw.ts';
import { findView, type ViewEntry } from '../entries.ts';
import { icon } from '../icons.ts';
import { untilIdle } from '../idle.ts';
import { latest } from '../latest.ts';
import { reportingStandard } from '../reporting-standard.ts';
import { request } from '../request.ts';
import { companyIsKnown, onCompanyChanged, openBooks } from '../state.ts';
import { readStored, storage, writeStored } from '../storage.ts';
import { listedViews, markShownView, maySee } from './nav-links.ts';
import { navigateView } from './navigation.ts';

const foldedKey = 'sidebarCollapsed';
const sectionsKey = 'sidebarSectionStates';

/** What the open company was last found to use. */
let usedEditions: Partial<Record<Edition, boolean>> = {};
/** How much waits in each view, for the open company. */
const counts = new Map<string, number>();
onCompanyChanged(() => counts.clear());

/** Draws the sidebar for the signed-in user. What stands there already stays: it may be under a pointer, or have the focus. */
export function showSidebar(): void {
  drawSidebar();
  restoreSidebarState();
  markShownView();
}

function drawSidebar(): void {
  const groups = Map.groupBy(listedViews().filter(maySee), (view) => view.group!);
  drawInPlace(
    sidebar(),
    html`<div class="sidebar-sections">${repeat(
      groups,
      ([title]) => title,
      ([title, entries]) => sectionTemplate(title, entries),
    )}</div>
      <button type="button" class="sidebar-fold" @click=${toggleSidebar}>${icon('first')}Hide the sidebar</button>`,
  );
}

/**
 * Reads the numbers beside all views, one after the other, once the page has nothing else to do: nobody who has just opened
 * a company should wait for them.
 */
export async function readCounts(): Promise<void> {
  await companyIsKnown();
  const books = openBooks();
  for (const entry of listedViews().filter(({ count }) => count)) {
    await untilIdle(5_000);
    if (books !== openBooks()) return;
    await updateCount(entry.view);
  }
}

/** For an area whose view has another `count` now. One that can't be read stays as it was. */
export async function updateCount(view: string): Promise<void> {
  const entry = findView(view);
  if (!entry?.count || !maySee(entry)) return;
  const books = openBooks();
  const count = await latest(entry, entry.count()).catch(() => undefined);
  if (count === undefined || books !== openBooks()) return;
  counts.set(view, count);
  drawSidebar();
}

/** Lists the views of the trades that the open company belongs to. Without an answer the sidebar stays as it is. */
export async function loadVerticalSidebarVisibility(): Promise<void> {
  const reading = request<Record<Edition, boolean>>('GET', '/api/verticals/visibility').catch(() => undefined);
  const answer = await latest(sidebar(), reading);
  if (!answer) return;
  usedEditions = answer;
  const names = Object.entries(answer).filter(([, isUsed]) => isUsed);
  document.documentElement.dataset.editions = names.map(([name]) => name).join(' ');
  showSidebar();
}

export function toggleSidebar(): void {
  fold(!sidebar().classList.contains('collapsed'));
  writeStored(foldedKey, String(sidebar().classList.contains('collapsed')));
}

export function restoreSidebarState(): void {
  fold(readStored(foldedKey) === 'true');
  restoreSidebarSectionStates();
}

export function saveSidebarSectionStates(): void {
  const states = sections().map((section) => [titleOf(section), section.classList.contains('collapsed')]);
  storage.set(sectionsKey, Object.fromEntries(states));
}

export function restoreSidebarSectionStates(): void {
  const states = storage.get(sectionsKey, {});
  for (const section of sections()) {
    if (states?.[titleOf(section)] === true) foldSection(section, true);
  }
}

function sectionTemplate(title: string, views: readonly ViewEntry[]): TemplateResult {
  return html`<section class=${views.some(suitsCompany) ? 'sidebar-section' : 'sidebar-section hidden'}>
    ${title ? html`<button type="button" class="sidebar-header" aria-expanded="true" @click=${toggleSection}>${title}</button>` : nothing}
    <div class="sidebar-items">${repeat(views, ({ view }) => view, itemTemplate)}</div>
  </section>`;
}

function itemTemplate(entry: ViewEntry): TemplateResult {
  const { view, title, icon: name, edition } = entry;
  const classes = ['sidebar-item', edition && 'vertical-sidebar-item', !suitsCompany(entry) && 'hidden'];
  return html`<a class=${classes.filter(Boolean).join(' ')} href=${viewAddress(view)} data-section=${view}
    data-vertical=${edition ?? nothing}
    id=${view === 'systemadmin' ? 'systemAdminNav' : nothing}
    @click=${(event: MouseEvent) => navigateView(event, view)}>${icon(name)}${title}${countTemplate(counts.get(view))}</a>`;
}

function countTemplate(count = 0): Content {
  return count > 0 ? html`<span class="badge">${count > 99 ? '99+' : count}</span>` : null;
}

/** Only the sidebar asks: on the bar and in its menu, a firm finds the way to its first record. */
function suitsCompany({ edition, standard }: ViewEntry): boolean {
  if (!edition && !standard) return true;
  return (edition !== undefined && usedEditions[edition] === true) || standard === reportingStandard();
}

function toggleSection(event: Event): void {
  const section = (event.currentTarget as Element).closest<HTMLElement>('.sidebar-section')!;
  foldSection(section, !section.classList.contains('collapsed'));
  saveSidebarSectionStates();
}

function foldSection(section: HTMLElement, isFolded: boolean): void {
  section.classList.toggle('collapsed', isFolded);
  section.querySelector('.sidebar-header')?.setAttribute('aria-expanded', String(!isFolded));
}

function fold(isFolded: boolean): void {
  sidebar().classList.toggle('collapsed', isFolded);
  document.body.classList.toggle('sidebar-collapsed', isFolded);
  document.getElementById('sidebarExpandBtn')!.style.display = isFolded ? 'flex' : 'none';
}

function titleOf(section: HTMLElement): string {
  return section.querySelector('.sidebar-header')?.textContent?.trim() ?? '';
}

function sections(): HTMLElement[] {
  return [...sidebar().querySelectorAll<HTMLElement>('.sidebar-section')];
}

function sidebar(): HTMLElement {
  return document.getElementById('mainSidebar')!;
}

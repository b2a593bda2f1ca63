// The list of all views at the left, by groups that fold. What is folded survives a reload.
import { viewAddress } from '../address.ts';
import { drawInPlace, html, nothing, repeat, type TemplateResult } from '../draw.ts';
import type { ViewEntry } from '../entries.ts';
import { icon } from '../icons.ts';
import { readStored, storage, writeStored } from '../storage.ts';
import { listedViews, markShownView, maySee } from './nav-links.ts';
import { navigateView } from './navigation.ts';

const foldedKey = 'sidebarCollapsed';
const sectionsKey = 'sidebarSectionStates';

/** Draws the sidebar for the signed-in user. What stands there already stays: it may be under a pointer, or have the focus. */
export function showSidebar(): void {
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
  restoreSidebarState();
  markShownView();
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
  return html`<section class="sidebar-section">
    ${title ? html`<button type="button" class="sidebar-header" aria-expanded="true" @click=${toggleSection}>${title}</button>` : nothing}
    <div class="sidebar-items">${repeat(views, ({ view }) => view, itemTemplate)}</div>
  </section>`;
}

function itemTemplate({ view, title, icon: name }: ViewEntry): TemplateResult {
  return html`<a class="sidebar-item" href=${viewAddress(view)} data-section=${view}
    id=${view === 'systemadmin' ? 'systemAdminNav' : nothing}
    @click=${(event: MouseEvent) => navigateView(event, view)}>${icon(name)}${title}</a>`;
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

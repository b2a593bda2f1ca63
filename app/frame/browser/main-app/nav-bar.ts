// The bar of views below the header. It shows as many as fit, the others in its More menu, in the order that the user
// gives them.
import { viewAddress } from '../address.ts';
import { confirmDialog } from '../dialogs.ts';
import { drawInPlace, drawInto, html, nothing, repeat, type TemplateResult } from '../draw.ts';
import type { ViewEntry } from '../entries.ts';
import { icon } from '../icons.ts';
import { showNotice } from '../notice.ts';
import { storage } from '../storage.ts';
import { listedViews, markShownView, maySee } from './nav-links.ts';
import { navigateView } from './navigation.ts';

const NAV_PREFS_KEY = 'navBarOrder';
const daily = 'dashboard invoices customers bills matching reconciliation accounts reports'.split(' ');

let navItems: ViewEntry[] = [];
let isCustomizing = false;
let draggedItem: ViewEntry | null = null;

/** What a firm opens every day stands on the bar; the others follow by their groups, as in the sidebar. */
function defaultItems(): ViewEntry[] {
  const place = ({ view }: ViewEntry) => (daily.includes(view) ? daily.indexOf(view) : daily.length);
  return listedViews().sort((a, b) => place(a) - place(b));
}

/** Draws the bar below the header; called once. */
export function initNavBar(): void {
  drawInto(document.getElementById('appHeader')!, barTemplate());
  loadNavPreferences();
  renderNavBar();
  // Widths settle late, when the fonts have arrived and the window has its size.
  new ResizeObserver(renderNavBar).observe(element('navContent'));
}

/** The user's order. Views that are new since it was stored come last, those that are gone are left out. */
export function loadNavPreferences(): void {
  const stored: unknown = storage.get(NAV_PREFS_KEY, []);
  const order = Array.isArray(stored) ? stored.map((item) => item?.id) : [];
  const items = defaultItems();
  const position = (item: ViewEntry) => (order.includes(item.view) ? order.indexOf(item.view) : order.length);
  navItems = items.sort((a, b) => position(a) - position(b));
}

export function saveNavPreferences(): void {
  storage.set(
    NAV_PREFS_KEY,
    navItems.map(({ view }) => ({ id: view })),
  );
}

export async function resetNavPreferences(): Promise<void> {
  const isSure = await confirmDialog({
    title: 'Navigation bar',
    message: 'Reset navigation bar to default layout?',
    confirmText: 'Reset',
  });
  if (!isSure) return;
  navItems = defaultItems();
  saveNavPreferences();
  renderNavBar();
  showNotice('Navigation reset to defaults', 'success');
}

/** The fonts may arrive while somebody presses an item: those that stay in sight are not drawn anew. */
export function renderNavBar(): void {
  const limit = calculateVisibleNavCount();
  const items = navItems.filter(maySee);
  const drawItems = (id: string, shown: ViewEntry[], className: string) =>
    drawInPlace(
      element(id),
      repeat(
        shown,
        ({ view }) => view,
        (item) => itemTemplate(item, className),
      ),
    );
  drawItems('navVisibleItems', items.slice(0, limit), 'nav-item');
  drawItems('navMoreItems', items.slice(limit), 'nav-more-item');
  element('navMoreDropdown').style.display = items.length > limit ? '' : 'none';
  element('navBar').classList.toggle('nav-customize-mode', isCustomizing);
  markShownView();
}

export function toggleNavCustomizeMode(): void {
  isCustomizing = !isCustomizing;
  document.querySelector('.nav-customize-btn')?.classList.toggle('active', isCustomizing);
  element('navCustomizeFooter').style.display = isCustomizing ? 'block' : 'none';
  element('navReorderControls').style.display = isCustomizing ? 'flex' : 'none';
  if (isCustomizing) {
    showNotice('Drag items to reorder. Click Done when finished.', 'info');
    // The click that begins it must not end it.
    setTimeout(() => document.addEventListener('click', finishOutside));
  } else {
    document.removeEventListener('click', finishOutside);
    saveNavPreferences();
    showNotice('Navigation preferences saved', 'success');
  }
  renderNavBar();
}

export function toggleNavMoreMenu(): void {
  const isOpen = element('navMoreMenu').classList.toggle('show');
  document.querySelector('.nav-more-button')?.setAttribute('aria-expanded', String(isOpen));
  if (isOpen) setTimeout(() => document.addEventListener('click', closeMoreOutside));
  else document.removeEventListener('click', closeMoreOutside);
}

/** From the widths of the present layout, so it is asked before the bar is drawn again. */
function calculateVisibleNavCount(): number {
  const available = element('navContent').clientWidth - (element('navMoreDropdown').offsetWidth || 80);
  const items = [...element('navVisibleItems').children] as HTMLElement[];
  const total = items.reduce((width, item) => width + item.offsetWidth, 0);
  const average = items.length === 0 ? 140 : Math.max(120, total / items.length);
  return Math.max(3, Math.min(10, Math.floor(available / average)));
}

function barTemplate(): TemplateResult {
  return html`<nav id="navBar" class="nav-bar" aria-label="Views">
    <div id="navContent" class="nav-content">
      <div id="navVisibleItems" class="nav-items"></div>
      <div id="navMoreDropdown" class="nav-more-dropdown" @keydown=${closeMoreByKey}>
        <button type="button" class="nav-more-button" aria-haspopup="menu" aria-expanded="false"
          @click=${toggleNavMoreMenu}>More${icon('down')}</button>
        <div id="navMoreMenu" class="menu nav-more-menu"><div id="navMoreItems"></div></div>
      </div>
    </div>
    <div id="navReorderControls" class="nav-reorder-controls" style="display: none">
      <button type="button" class="btn btn-small" @click=${resetNavPreferences}>Reset</button>
      <button type="button" class="btn btn-small btn-primary" @click=${toggleNavCustomizeMode}>Done</button>
    </div>
    <button type="button" class="nav-customize-btn" title="Customize the navigation bar"
      aria-label="Customize the navigation bar" @click=${toggleNavCustomizeMode}>${icon('settings')}</button>
  </nav>
  <div id="navCustomizeFooter" class="nav-customize-footer" style="display: none">
    Drag an item to its place, or move it with the left and right arrow keys.
  </div>`;
}

function itemTemplate(item: ViewEntry, className: string): TemplateResult {
  return html`<a class=${className} href=${viewAddress(item.view)} data-nav-id=${item.view} data-section=${item.view}
    id=${item.view === 'systemadmin' ? 'systemAdminMoreNav' : nothing}
    draggable=${isCustomizing ? 'true' : 'false'}
    @click=${(event: MouseEvent) => openItem(event, item)}
    @keydown=${(event: KeyboardEvent) => moveByKey(event, item)}
    @dragstart=${(event: DragEvent) => startDrag(event, item)}
    @dragover=${allowDrop} @dragleave=${unmarkTarget}
    @drop=${(event: DragEvent) => dropOn(event, item)}
    @dragend=${endDrag}>${item.title}</a>`;
}

function openItem(event: MouseEvent, { view }: ViewEntry): void {
  event.preventDefault();
  if (isCustomizing) return;
  if (element('navMoreMenu').classList.contains('show')) toggleNavMoreMenu();
  navigateView(event, view);
}

function startDrag(event: DragEvent, item: ViewEntry): void {
  if (!isCustomizing) {
    event.preventDefault();
    return;
  }
  draggedItem = item;
  (event.currentTarget as Element).classList.add('dragging');
  event.dataTransfer!.effectAllowed = 'move';
  event.dataTransfer!.setData('text/plain', item.view);
}

function allowDrop(event: DragEvent): void {
  event.preventDefault();
  (event.currentTarget as Element).classList.add('drag-over');
}

function unmarkTarget(event: DragEvent): void {
  (event.currentTarget as Element).classList.remove('drag-over');
}

function dropOn(event: DragEvent, target: ViewEntry): void {
  event.preventDefault();
  unmarkTarget(event);
  if (draggedItem && draggedItem !== target) moveItem(draggedItem, navItems.indexOf(target));
}

function endDrag(event: DragEvent): void {
  (event.currentTarget as Element).classList.remove('dragging');
  draggedItem = null;
}

function moveByKey(event: KeyboardEvent, item: ViewEntry): void {
  if (!isCustomizing || (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight')) return;
  event.preventDefault();
  const seen = navItems.filter(maySee);
  const neighbour = seen[seen.indexOf(item) + (event.key === 'ArrowLeft' ? -1 : 1)];
  if (!neighbour) return;
  moveItem(item, navItems.indexOf(neighbour));
  document.querySelector<HTMLElement>(`[data-nav-id="${item.view}"]`)?.focus();
}

/** Items that this user doesn't see keep their places around it. Nothing is stored before customising ends. */
function moveItem(item: ViewEntry, position: number): void {
  navItems = navItems.filter((other) => other !== item);
  navItems.splice(position, 0, item);
  renderNavBar();
}

function finishOutside({ target }: MouseEvent): void {
  // An item that was moved into the menu has been drawn anew, and the one that was pressed is gone.
  const pressed = target as Element;
  if (pressed.isConnected && !pressed.closest('.nav-bar, .modal')) toggleNavCustomizeMode();
}

function closeMoreOutside({ target }: MouseEvent): void {
  if (!(target as Element).closest('.nav-more-dropdown')) toggleNavMoreMenu();
}

function closeMoreByKey(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !element('navMoreMenu').classList.contains('show')) return;
  event.preventDefault();
  toggleNavMoreMenu();
  document.querySelector<HTMLElement>('.nav-more-button')?.focus();
}

function element(id: string): HTMLElement {
  return document.getElementById(id)!;
}

// What the navigation bar and the sidebar share: the views that they list, and the mark of the one on screen.
import { allViews, type ViewEntry } from '../entries.ts';
import { state } from '../state.ts';
import { currentView } from '../view.ts';

const contractorViews = new Set(['dashboard', 'time-tracking', 'project-profitability', 'settings']);

/** The others are reached from other screens only. */
export function listedViews(): ViewEntry[] {
  return allViews().filter((view) => view.group !== undefined);
}

/** Whether the signed-in user has any use for the view in the open company. */
export function maySee({ view, adminOnly }: ViewEntry): boolean {
  if (adminOnly && !state.user?.isPrimaryAdmin) return false;
  return state.role !== 'contractor' || contractorViews.has(view);
}

export function markShownView(): void {
  const view = currentView();
  for (const link of document.querySelectorAll<HTMLElement>('.nav-item, .nav-more-item, .sidebar-item')) {
    const isShown = link.dataset.section === view;
    link.classList.toggle('active', isShown);
    if (isShown) link.setAttribute('aria-current', 'page');
    else link.removeAttribute('aria-current');
  }
}

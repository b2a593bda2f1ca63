// What the navigation bar and the sidebar share: the views that they list, and the mark of the one on screen.
import { allViews, type ViewEntry } from '../entries.ts';
import { state } from '../state.ts';
import { listedView } from '../view.ts';

const contractorViews = new Set(['dashboard', 'time-tracking', 'project-profitability', 'settings']);

/** As money goes through a firm. Groups that are not named here stand before the last one. */
const groups = ['', 'Sales', 'Purchases', 'Banking', 'Payroll', 'Accounting'];
const lastGroup = 'Company';

/** Sorts what belongs to groups; within one, the order of the areas stays. */
export function byGroups<T extends { group?: string }>(entries: readonly T[]): T[] {
  const place = ({ group }: T) => {
    if (group === lastGroup) return groups.length + 1;
    return groups.includes(group!) ? groups.indexOf(group!) : groups.length;
  };
  return entries.toSorted((a, b) => place(a) - place(b));
}

/** By groups. Views without one are reached from other screens only. */
export function listedViews(): ViewEntry[] {
  const listed = allViews().filter((view) => view.group !== undefined);
  return byGroups(listed.toSorted((a, b) => Number(b.leads ?? false) - Number(a.leads ?? false)));
}

/** Whether the signed-in user has any use for the view in the open company. */
export function maySee({ view, adminOnly, isOffered }: ViewEntry): boolean {
  if ((adminOnly && !state.user?.isPrimaryAdmin) || isOffered?.() === false) return false;
  return state.role !== 'contractor' || contractorViews.has(view);
}

export function markShownView(): void {
  const view = listedView();
  for (const link of document.querySelectorAll<HTMLElement>('.nav-item, .nav-more-item, .sidebar-item')) {
    const isShown = link.dataset.section === view;
    link.classList.toggle('active', isShown);
    if (isShown) link.setAttribute('aria-current', 'page');
    else link.removeAttribute('aria-current');
    // The sidebar is longer than most windows. Sought at once, its place would cost a layout of the half-drawn view.
    if (isShown && link.matches('.sidebar-item'))
      requestAnimationFrame(() => link.scrollIntoView({ block: 'nearest' }));
  }
}

import { currentView } from './view.ts';

/** Marks the links to the view on screen, in the bar and in the sidebar. */
export function markShownView(): void {
  const view = currentView();
  for (const link of document.querySelectorAll<HTMLElement>('.nav-item, .nav-more-item, .sidebar-item')) {
    const isShown = link.dataset.section === view;
    link.classList.toggle('active', isShown);
    if (isShown) link.setAttribute('aria-current', 'page');
    else link.removeAttribute('aria-current');
  }
}

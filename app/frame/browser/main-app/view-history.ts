// The browser's back and forward buttons lead through the views that were on screen, instead of out of the page.
import { openDialogs } from '../modal-stack.ts';
import { currentView, onViewShown, showContent } from '../view.ts';

/** Called once, when the main application is drawn. */
export function watchHistory(): void {
  onViewShown((view) => {
    const before = history.state?.view;
    if (before === undefined) history.replaceState({ view }, '');
    else if (before !== view) history.pushState({ view }, '');
  });
  window.addEventListener('popstate', ({ state }) => {
    const shown = currentView();
    if (!state?.view || shown === null) return;
    // What stands in a dialog belongs to the view behind it.
    if (openDialogs().length > 0) history.pushState({ view: shown }, '');
    else void showContent(state.view);
  });
}

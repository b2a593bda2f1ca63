// The browser's back and forward buttons lead through the views that were on screen, instead of out of the page.
import { clearAddress, goTo, leavePlace, placeOfAddress, stayInPlace, viewOfAddress } from '../address.ts';
import { openDialogs } from '../modal-stack.ts';
import { booksKey } from '../requests/remote-client.ts';
import { onSignedOut } from '../state.ts';
import { currentView, onViewShown, showContent } from '../view.ts';

/** Called once, when the main application is drawn. */
export function watchHistory(): void {
  onViewShown((view) => {
    // The address may have led here, and then it names the place, too.
    if (viewOfAddress() === view) goTo(view, placeOfAddress(), false);
    else goTo(view, {}, history.state !== null);
  });
  window.addEventListener('popstate', ({ state: step }) => {
    const view = viewOfAddress();
    if (!view || currentView() === null) return;
    // What stands in a dialog belongs to the view behind it.
    if (openDialogs().length > 0) return stayInPlace();
    leavePlace();
    void showContent(view, undefined, step?.books === booksKey() ? placeOfAddress() : undefined);
  });
  onSignedOut(clearAddress);
}

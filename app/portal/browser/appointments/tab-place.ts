/** Where a tab draws over what it has drawn before: the pane itself is emptied when another tab is chosen. */
export function placeIn(pane: HTMLElement): HTMLElement {
  if (pane.firstElementChild) return pane.firstElementChild as HTMLElement;
  const place = pane.appendChild(document.createElement('div'));
  place.className = 'tab-pane';
  return place;
}

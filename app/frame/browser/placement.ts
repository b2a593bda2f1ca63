// Where lists and panels that float over the page may stand. The page's own zoom enlarges them with everything else,
// so what the browser measures in the window is brought back to the pixels in which styles are written.

/** The element's place in the window. */
export function placeOf(element: Element): DOMRect {
  const { left, top, width, height } = element.getBoundingClientRect();
  return new DOMRect(...[left, top, width, height].map(toPagePixels));
}

export function windowSize(): { width: number; height: number } {
  return { width: toPagePixels(window.innerWidth), height: toPagePixels(window.innerHeight) };
}

/** For the place of the mouse. */
export function toPagePixels(windowPixels: number): number {
  // The zoom of the browser or of a desktop window is none of the page's.
  return windowPixels / (Number(document.body.style.zoom) || 1);
}

const edgeGap = 8;

/** Puts what floats at one edge of the element that opened it: below it, or above where there is more room. */
export function placeBelow(floating: HTMLElement, opener: Element, edge: 'left' | 'right'): void {
  const { left, right, top, bottom } = placeOf(opener);
  const { width, height } = placeOf(floating);
  const page = windowSize();
  const start = edge === 'left' ? left : right - width;
  const opensUp = bottom + height + edgeGap > page.height && top > height;
  floating.style.left = `${Math.max(edgeGap, Math.min(start, page.width - width - edgeGap))}px`;
  floating.style.top = `${opensUp ? top - height : bottom}px`;
}

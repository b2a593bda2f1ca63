const share = 0.35;
const slowed = new WeakSet<Element>();

/** Lets the wheel move a long list about as far as a native drop-down list. */
export function applySmoothScroll(elementOrId: HTMLElement | string): void {
  const element = typeof elementOrId === 'string' ? document.getElementById(elementOrId) : elementOrId;
  if (!element || slowed.has(element)) return;
  slowed.add(element);
  element.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault();
      element.scrollTop += event.deltaY * share;
    },
    { passive: false },
  );
}

// Many people double-click everything. Between the two clicks a list may move up or a dialog open, and the second one would
// complete, post or delete what nobody has looked at.

/** Lets the second click of a mouse count only on the button that the first one hit, as long as that says the same. */
export function watchDoubleClicks(): void {
  let first = '';
  let firstButton: Element | null = null;
  const check = (event: PointerEvent) => {
    const button = (event.target as Element).closest('button, a');
    const name = button?.ariaLabel ?? button?.textContent ?? '';
    // Fingers type digits that stand near each other, and browsers count them as one double click.
    const isSecond = event.detail > 1 && event.pointerType === 'mouse';
    if (isSecond && button && (button !== firstButton || name !== first)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else {
      first = name;
      firstButton = button;
    }
  };
  document.addEventListener('click', check, { capture: true });
}

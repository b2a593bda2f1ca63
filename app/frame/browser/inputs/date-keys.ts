// Date fields as one stop for Tab, like the fields around them. Browsers stop at the month, the day, the year and the
// calendar's button one after the other, and coming back they begin at the button, which takes no digits.

const typedClass = 'typed-date';

/** Page-wide listeners; called once, when the page starts. */
export function watchDateKeys(): void {
  let comesBack = false;
  document.addEventListener('keydown', ({ key, shiftKey, target }) => {
    comesBack = key === 'Tab' && shiftKey;
    if (!isDateField(target)) return;
    // Who types a date may go from part to part by Tab. The style sheet takes the button out of the way then.
    if (/^\d$/.test(key)) target.classList.add(typedClass);
    else if (key === 'Tab' && !target.matches(`.${typedClass}`)) leaveWhole(target);
  });
  document.addEventListener('pointerdown', () => {
    comesBack = false;
  });
  document.addEventListener('focusin', ({ target }) => {
    // This leads from the button to the first part.
    if (comesBack && isDateField(target)) target.focus();
  });
  // Whoever comes back has to find the button, or they would go on in the year.
  document.addEventListener('focusout', ({ target }) => {
    if (isDateField(target)) target.classList.remove(typedClass);
  });
}

/**
 * The browser looks for the next stop right after this key event, and passes what is inert. The field is back as soon
 * as the focus has moved: the next key may lead to it. The timer is for a page without another stop.
 */
function leaveWhole(field: HTMLElement): void {
  field.inert = true;
  const comeBack = () => {
    field.inert = false;
  };
  document.addEventListener('focusin', comeBack, { once: true });
  setTimeout(comeBack);
}

function isDateField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === 'date';
}

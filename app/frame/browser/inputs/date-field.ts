// Browsers let years have six digits, so that whoever goes on typing after 2027 is in the year 20271.

const lastDate = '9999-12-31';

/** Years end with their fourth digit, in date fields of any screen. */
export function watchDateFields(): void {
  document.addEventListener('focusin', ({ target }) => {
    const field = target as HTMLInputElement;
    if (field.type === 'date' && !field.max) field.max = lastDate;
  });
}

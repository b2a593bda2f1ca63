/**
 * Says in a button what is being done for as long as it takes, and keeps it from being pressed again. Where the button isn't on
 * screen the work is done all the same.
 */
export async function whileBusy<Result>(
  button: Element | null,
  words: string,
  work: () => Promise<Result>,
): Promise<Result> {
  if (!(button instanceof HTMLButtonElement)) return work();
  const usual = [...button.childNodes];
  const hadFocus = document.activeElement === button;
  button.disabled = true;
  button.replaceChildren(words);
  try {
    return await work();
  } finally {
    button.replaceChildren(...usual);
    button.disabled = false;
    // Browsers take it from what can't be pressed. Whoever has gone on meanwhile stays there.
    if (hadFocus && document.activeElement === document.body) button.focus();
  }
}

// Whoever writes fifty invoices a day types the customer's name without waiting for the form. The first letters must
// not be lost then: "acme" would become "me", and somebody else be billed.

/**
 * Keeps what is typed from now on, as long as the user still waits for it. The answered function ends that, and types it where
 * the focus is by then.
 */
export function keepTyped(isAwaited: () => boolean): (isWanted: boolean) => void {
  let typed = '';
  const keep = (event: KeyboardEvent) => {
    if (!isAwaited()) return;
    const isCommand = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph');
    if (isCommand || event.isComposing) return;
    // Tab would lead on from a field that nobody has seen yet.
    if (event.key.length !== 1 && event.key !== 'Tab') return;
    event.preventDefault();
    event.stopPropagation();
    if (event.key !== 'Tab') typed += event.key;
  };
  document.addEventListener('keydown', keep, { capture: true });
  return (isWanted) => {
    document.removeEventListener('keydown', keep, { capture: true });
    // There is no other way to type into a field as a user does, so that it notices and can take it back.
    if (isWanted && typed !== '') document.execCommand('insertText', false, typed);
  };
}

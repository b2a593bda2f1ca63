// Copying a text for the user.
import { openDialogs } from './modal-stack.ts';

/** Browsers keep the clipboard from pages that came over the network without encryption; there a selected field does it. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    const field = document.createElement('textarea');
    field.value = text;
    // An open dialog lets the focus go nowhere else.
    (openDialogs().at(-1) ?? document.body).append(field);
    field.select();
    const isCopied = document.execCommand('copy');
    field.remove();
    return isCopied;
  }
}

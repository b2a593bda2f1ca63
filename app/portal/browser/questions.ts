// Questions and notices on pages without the main page's frame.
import { draw, html, nothing } from '../../frame/browser/draw.ts';

/** True when the user agrees. */
export function ask(question: string): Promise<boolean> {
  return show(question, true);
}

/**
 * Resolves once the notice is closed, however that happens, so callers can wait for it before they
 * go on.
 */
export async function tell(sentence: string): Promise<void> {
  await show(sentence, false);
}

/**
 * Builds a new dialog for each call and removes it on closing, so none pile up in the page.
 */
function show(text: string, isQuestion: boolean): Promise<boolean> {
  const dialog = document.createElement('dialog');
  dialog.role = 'alertdialog';
  dialog.ariaLabel = text;
  draw(
    dialog,
    html`<form method="dialog" class="stack"><p class="lines">${text}</p><div class="buttons">
      ${isQuestion ? html`<button class="btn btn-quiet" value="">No</button>` : nothing}
      <button class="btn btn-primary" value="yes" autofocus>${isQuestion ? 'Yes' : 'OK'}</button></div></form>`,
  );
  document.body.append(dialog);
  dialog.showModal();
  return new Promise((resolve) => {
    dialog.addEventListener('close', () => {
      dialog.remove();
      // The button's value becomes the dialog's returnValue. Only "yes" counts as agreement; No
      // and the Escape key both resolve to false.
      resolve(dialog.returnValue === 'yes');
    });
  });
}

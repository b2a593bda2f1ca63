// The one question that newcomers are asked by themselves: which screen comes first.
import { getAssistantName } from '../../../assistant/browser/chat/persona.ts';
import { addStyles, drawInto, html } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { HomeScreenPref, openDefaultView } from '../../../frame/browser/main-app/home-screen.ts';
import { onModalClosed } from '../../../frame/browser/modal.ts';
import { focusDialog, hideDialog, showDialog } from '../../../frame/browser/modal-stack.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { writeStored } from '../../../frame/browser/storage.ts';
import styles from './chooser.css' with { type: 'text' };

// Runs once, when this module is first loaded, and not each time the question is shown.
addStyles(styles);

/**
 * Ties the functions here together: the element with this id is the only sign that the question is
 * open, and there is no other flag to keep in step.
 */
const overlayId = 'ezChooserOverlay';

// Another company or a sign-out closes it without an answer.
onModalClosed((modal) => {
  // Only takes the element away. Nothing is saved, so such a closing doesn't count as 'Not now',
  // and showChooser can build the question afresh.
  if (modal.id === overlayId) modal.remove();
});

/**
 * Builds the question, shows it and returns without waiting for an answer; the answer arrives
 * later through choose or finish. A second call while it is open does nothing, which keeps the ids
 * unique.
 */
export function showChooser(): void {
  if (document.getElementById(overlayId)) return;
  const overlay = drawInto<HTMLElement>(
    document.body,
    html`<div class="modal" id=${overlayId} style="display: none">
      <div class="modal-content modal-medium" id="ezChooser" role="dialog" aria-modal="true" aria-labelledby="ezChooserTitle">
        <div class="modal-header"><div><h2 class="modal-title" id="ezChooserTitle">How would you like to work?</h2></div></div>
        <div class="modal-body">
          <p>Pick the screen you see first when you log in. You can switch between EZ and Full any time from the top bar, and
            change this later under Company Settings → My Preferences.</p>
          <div class="ez-choices">
            ${choice(
              'ez-home',
              'assistant',
              'EzMode',
              html`Plain language and ${getAssistantName()} up front. Say what happened — "I got paid", "I spent money" — and it fills in the books for you to check.`,
            )}
            ${choice(
              'dashboard',
              'trend',
              'Business Dashboard',
              'The full application with every menu, report and accounting screen.',
            )}
          </div>
          <label class="toolbar-field"><span>Or start on:</span>
            <select class="form-select" id="ezChooserOther" @change=${(event: Event) => choose((event.target as HTMLSelectElement).value)}>
              <option value="">Choose another screen…</option>${HomeScreenPref.buildOptionsHtml()}</select></label>
        </div>
        <div class="modal-footer"><span class="text-muted">Saved to your login, so it follows you to any computer.</span>
          <span class="spacer"></span><button type="button" class="btn btn-quiet" @click=${() => finish(null)}>Not now</button></div>
      </div>
    </div>`,
  );
  // The overlay is drawn hidden and becomes visible here. The callback makes dismissing the dialog
  // the same as 'Not now'.
  showDialog(overlay, () => finish(null));
  focusDialog(overlay);
}

/**
 * The key is the value that is saved as the home screen, so it must be the name of a view. The
 * plain home gets the autofocus.
 */
const choice = (key: string, sign: IconName, title: string, text: unknown) =>
  html`<button type="button" class="ez-choice" data-home=${key} ?autofocus=${key === 'ez-home'} @click=${() => choose(key)}>
    <span class="attention-sign text-accent">${icon(sign)}</span><span><strong>${title}</strong><span>${text}</span></span></button>`;

/**
 * The empty key belongs to the placeholder of the list, 'Choose another screen…', which is no
 * answer and leaves the question open.
 */
const choose = (key: string) => key !== '' && finish(key);

/**
 * Takes the question away first and saves afterwards. Since the element is gone before the first
 * await, a second click finds no overlay and returns, so one question is saved at most once. Null
 * stands for 'Not now'.
 */
async function finish(key: string | null): Promise<void> {
  const overlay = document.getElementById(overlayId);
  if (!overlay) return;
  hideDialog(overlay);
  overlay.remove();
  try {
    // The time of the answer is saved either way. Spreading false adds no field, so 'Not now'
    // leaves the home screen that is already stored untouched.
    await HomeScreenPref.save({
      home_prompt_dismissed_at: new Date().toISOString(),
      ...(key !== null && { home_screen: key }),
    });
  } catch (error) {
    // After a failed save this browser's own setting and the current screen stay as they were, so
    // they don't claim a choice that the login doesn't have.
    showFailure(error);
    return;
  }
  if (key === null) return;
  // Written before the view is opened, and only for a real choice that has been saved.
  writeStored('defaultOpeningView', key);
  await openDefaultView();
}

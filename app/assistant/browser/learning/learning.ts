// What becomes of a form that the assistant has filled: saved as it was, corrected, or closed. The server passes that on to whoever
// improves the assistant, where the user lets it.
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, onSignedOut } from '../../../frame/browser/state.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { learningIsOn } from '../chat/model-bar.ts';
import { isSecret } from '../driver/controls.ts';

/**
 * Compares a form as the assistant left it with what the user made of it, and sends the outcome to
 * the server. rememberRequest and captureAIStagedFormData fill the shared aiLearning; after that
 * the form ends either in trackAIFormSuccess, which reports at once, or in trackAIFormAbandoned,
 * which may ask in a toast first. The toast carries its corrections itself and is removed through
 * takeToast, whichever way it ends.
 */
type Corrections = Record<string, { original: string; corrected: string }> | null;

interface Answer {
  message: string;
  action: { type: string };
}

const dismissedKey = 'aiFeedbackDismissed';
const closesAfterMs = 20_000;

/**
 * Follows one form at a time: capturing another replaces the id and the values.
 */
const aiLearning = {
  stagedModalId: null as string | null,
  stagedData: new Map<string, string>(),
  stagedRequestText: '',
  stagedResponse: null as Answer | null,
};

for (const follow of [onCompanyChanged, onSignedOut])
  follow(() => {
    clearAIStagedData();
    // Silent, so that no outcome is sent after the company has changed or the user has signed out.
    dismissAIFeedback(true);
  });

/** What the user asked for, and the answer that filled a form. */
export function rememberRequest(text: string, response: Answer): void {
  aiLearning.stagedRequestText = text;
  aiLearning.stagedResponse = response;
}

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/**
 * The id is the key under which values are compared, so fields without one can't take part. Secret
 * fields are left out here, which keeps them from both the captured values and the corrections
 * sent.
 */
const fieldsOf = (modal: Element) =>
  [...modal.querySelectorAll<Field>('input, select, textarea')].filter(
    (field) => field.id && field.type !== 'hidden' && !isSecret(field),
  );

export function captureAIStagedFormData(modalId: string): void {
  const modal = document.getElementById(modalId);
  if (!modal) return;
  modal.dataset.aiStaged = 'true';
  aiLearning.stagedModalId = modalId;
  // These values are the yardstick for corrections, so this has to run after the assistant has
  // filled the form.
  aiLearning.stagedData = new Map(fieldsOf(modal).map(({ id, value }) => [id, value]));
}

export function detectCorrections(modalId: string): Corrections {
  const modal = document.getElementById(modalId);
  const changed = (modal ? fieldsOf(modal) : []).flatMap(({ id, value }) => {
    // A field that wasn't there at capture has no original and is passed over. A field "amount"
    // captured as "100.00" and now "120.00" gives amount with that original and corrected value.
    const original = aiLearning.stagedData.get(id);
    return original === undefined || original === value ? [] : [[id, { original, corrected: value }] as const];
  });
  return changed.length > 0 ? Object.fromEntries(changed) : null;
}

function sendAIInteraction(outcome: string, corrections: Corrections = null): void {
  const { stagedRequestText: request_text, stagedResponse: ai_response } = aiLearning;
  if (!request_text) return;
  const record = { request_text, ai_response, action_type: ai_response?.action.type ?? null, outcome, corrections };
  // Not awaited, and a failure only warns: saving or closing a form doesn't depend on this report.
  request('POST', '/api/ai/interaction-track', record).catch((error) =>
    console.warn('The assistant did not learn from this form:', error),
  );
}

export function trackAIFormSuccess(modalId: string): void {
  if (modalId !== aiLearning.stagedModalId) return;
  const corrections = detectCorrections(modalId);
  sendAIInteraction(corrections ? 'completed_with_corrections' : 'completed', corrections);
  // Comes last, because both the comparison and the report read what it clears.
  clearAIStagedData();
}

/** Asks beside the work whether something was wrong with what the assistant had filled in. */
export function trackAIFormAbandoned(modalId: string): void {
  if (modalId !== aiLearning.stagedModalId) return;
  const corrections = detectCorrections(modalId);
  // Only the id goes. The request and the response stay, as the answer to the toast is sent with
  // them, and a later success under this id is no longer counted.
  aiLearning.stagedModalId = null;
  if (!learningIsOn() || readStored(dismissedKey) === 'true' || !aiLearning.stagedRequestText) return;
  // Takes away an earlier toast without a report, so that only one element has the id takeToast
  // looks for.
  dismissAIFeedback(true);
  const toast = drawInto<HTMLElement>(
    document.body,
    html`<div id="aiFeedbackToast" data-assistant role="status">
      <strong>Was something wrong with what the assistant filled in?</strong>
      <label class="checkbox"><input type="checkbox" id="aiFeedbackDontAsk"> Don't ask again</label>
      <div class="toolbar"><button type="button" class="btn btn-small" @click=${() => submitAIFeedback(true)}>Yes</button>
        <button type="button" class="btn btn-small" @click=${() => submitAIFeedback(false)}>No, I changed my mind</button>
        <button type="button" class="btn btn-small btn-quiet" @click=${() => dismissAIFeedback()}>Close</button></div>
    </div>`,
  );
  // A null becomes the text "null" here, and takeToast parses it back to null.
  Object.assign(toast.dataset, { wasAbandoned: 'true', corrections: JSON.stringify(corrections) });
  // A toast already answered or replaced is no longer connected. Without that check, the old timer
  // would close a newer toast, since it is found by id.
  setTimeout(() => toast.isConnected && dismissAIFeedback(), closesAfterMs);
}

export function submitAIFeedback(wasIssue: boolean): void {
  const toast = takeToast();
  if (toast) sendAIInteraction(wasIssue ? 'confirmed_issue' : 'user_changed_mind', wasIssue ? toast.corrections : null);
}

export function dismissAIFeedback(silent = false): void {
  const toast = takeToast();
  // Closing by hand and running out of time are both reported as abandoned.
  if (toast && !silent) sendAIInteraction('abandoned', toast.corrections);
}

function takeToast(): { corrections: Corrections } | null {
  const toast = document.getElementById('aiFeedbackToast');
  if (!toast) return null;
  // Read before the toast is removed, so the tick counts whichever button is used, and also when
  // time runs out.
  if (toast.querySelector<HTMLInputElement>('#aiFeedbackDontAsk')!.checked) writeStored(dismissedKey, 'true');
  // A second call finds no toast and gets null, so one toast gives at most one report.
  toast.remove();
  return { corrections: JSON.parse(toast.dataset.corrections!) };
}

export function clearAIStagedData(): void {
  aiLearning.stagedModalId = null;
  aiLearning.stagedData = new Map();
  aiLearning.stagedRequestText = '';
  aiLearning.stagedResponse = null;
}

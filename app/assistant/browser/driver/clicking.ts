// Clicks, and the first guard of the books: a button that would save or pay on a financial screen takes no click of the assistant
// unless the user's own words asked for it. The second one stands where writes leave the page (`write-gate.ts`).
import { locate } from './controls.ts';
import { captionOf } from './reading.ts';
import { ignored, mayTouch, textOf, titleOf } from './surroundings.ts';
import { beginDeed } from './write-gate.ts';

const clickable = 'button, a, [role="button"], [onclick], input[type="button"], input[type="submit"]';
const finalWords = /\b(save|post|submit|approve|record|finali[sz]e|pay|send)\b/;
/** Of these, what stores the document on screen and does nothing else. */
const savingWords = /\b(save|post|submit|record|finali[sz]e)\b/;
const otherDeeds = /\b(send|pay|email|delete|void|approve)\b/;
/** Forms that decide what happens from then on, such as where customers' money goes: no document whose save the user means. */
const arrangements = /gateway|settings|terms|template|recurring|memoriz|import|link|set up/i;

const FINANCIAL_CONTEXT =
  /check|invoice|bill|expense|journal|transaction|payment|deposit|transfer|estimate|receipt|refund|credit|order|payroll|paycheck|reconcil|entry|statement|loan|mileage/i;

const blocked =
  'Blocked: this would save/post/approve a financial document, which the user has not asked for. Leave it filled in and tell the user it is ready for them to review and click Save. Do not claim it was recorded.';

let finalizeAllowed = false;

export function setFinalizeAllowed(isAllowed: boolean): void {
  finalizeAllowed = isAllowed;
}

export function clickControl(locator: unknown): { ok: true } | { error: string } {
  const located = locate(locator);
  const control = located && !ignored(located) ? located : findByText(String(locator ?? ''));
  if (!control) return { error: `Control not found: ${locator}` };
  if (!finalizeAllowed && isFinalizeControl(control)) return { error: blocked };
  const caption = captionOf(control);
  const root = control.closest('.modal, .content-section');
  beginDeed({
    // Of many buttons "Approve" in a list, only the label says whose it is, and a yes is for that one.
    name: control.ariaLabel || caption,
    screen: root ? titleOf(root) : '',
    savesDocument: finalizeAllowed && savesDocument(control, caption.toLowerCase()),
  });
  control.click();
  return { ok: true };
}

function savesDocument(control: HTMLElement, caption: string): boolean {
  const modal = control.closest('.modal');
  return (
    modal !== null &&
    isFinalizeControl(control) &&
    savingWords.test(caption) &&
    !otherDeeds.test(caption) &&
    !arrangements.test(`${titleOf(modal)} ${modal.id}`)
  );
}

export function isFinalizeControl(control: HTMLElement): boolean {
  if (!finalWords.test(captionOf(control).toLowerCase())) return false;
  const modal = control.closest('.modal');
  const place = modal ?? control.closest('.content-section');
  const heading = place?.querySelector(modal ? '.modal-title, .modal-header, h2, h3' : '.content-title, h1, h2');
  return FINANCIAL_CONTEXT.test(`${textOf(heading)} ${place?.id ?? ''}`);
}

function findByText(text: string): HTMLElement | null {
  const wanted = text.trim().toLowerCase();
  if (!wanted) return null;
  const captions = [...document.querySelectorAll<HTMLElement>(clickable)]
    .filter(mayTouch)
    .map((element) => [element, captionOf(element).toLowerCase()] as const);
  const found =
    captions.find(([, caption]) => caption === wanted) ?? captions.find(([, caption]) => caption.includes(wanted));
  return found?.[0] ?? null;
}

// The page on which a customer signs or declines an estimate. The token at the end of its address is the only credential.
import './estimate-accept.css';
import { isTextLine, lineTypeOf } from '../../documents/common/line-types.ts';
import { draw, html, nothing } from '../../frame/browser/draw.ts';
import { RequestError } from '../../frame/browser/request-error.ts';
import { api, followTheme } from '../../frame/browser/small-page.ts';
import type { PublicEstimate, SignatureType } from '../../sales/common/acceptance.ts';
import { initCanvas, renderTypedSignatureToDataUrl, signaturePad } from './signature.ts';

/**
 * The last segment of the path: `/x/abc` splits into an empty string, `x` and `abc`, and gives
 * `abc`.
 */
const token = location.pathname.split('/').at(-1) ?? '';
/**
 * Loading uses this address as it is; the answers go to `/accept` and `/decline` below it. The
 * encoding keeps the token within one segment.
 */
const path = `/api/public/estimates/by-token/${encodeURIComponent(token)}`;
/**
 * The wait between opening the acceptance dialog and preparing its canvas.
 */
const canvasDelayMs = 50;
/**
 * Currencies that need something other than the plain `$`, which money falls back to.
 */
const symbols: Record<string, string> = { EUR: '€', GBP: '£', CAD: 'C$', JPY: '¥' };
const amountFormat = new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 });
/**
 * UTC has to match dateOf, which parses a bare date as midnight UTC. In a zone west of Greenwich,
 * local formatting would show the day before.
 */
const dateFormat = new Intl.DateTimeFormat('en-US', {
  month: 'long',
  day: 'numeric',
  year: 'numeric',
  timeZone: 'UTC',
});

/**
 * The cast hides a missing element: a misspelt id shows up when the result is used, not here.
 */
const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
const typedIn = (id: string) => byId<HTMLInputElement>(id).value.trim();

/**
 * Set by loadEstimate. The dialogs exist earlier, but the buttons that open them are drawn by
 * showEstimate, so their handlers find a value here.
 */
let estimate: PublicEstimate;

followTheme();
// This runs before the estimate has arrived, so neither form may read `estimate` while it is being
// drawn; openAcceptModal fills in what depends on it.
draw(
  document.body,
  html`<main><section class="card" id="loadingCard" role="status">Loading estimate…</section><div id="estimateView" class="stack"></div></main>
    <footer class="page-foot" data-brand-powered-by>Powered by Corvanta Pro</footer>
    <dialog id="acceptModal" aria-labelledby="acceptTitle">${acceptForm()}</dialog>
    <dialog id="declineModal" aria-labelledby="declineTitle">${declineForm()}</dialog>`,
);
for (const dialog of document.querySelectorAll('dialog'))
  dialog.addEventListener('click', (event) => {
    // A click on the backdrop has the dialog itself as its target, while a click on a field or a
    // button has that element.
    if (event.target === dialog) closeModal(dialog.id);
  });
void loadEstimate();

async function loadEstimate(): Promise<void> {
  try {
    // Assigned before showEstimate is called, because money takes the currency from this variable
    // and not from the parameter.
    estimate = await api<PublicEstimate>('GET', path);
    showEstimate(estimate);
  } catch (error) {
    const card = byId('loadingCard');
    card.classList.add('text-danger');
    // A refusal shows the server's own sentence, or the one about the link if it has none. Any
    // other error gives an empty text here and so the general sentence below, which invites
    // another try.
    const refusal = error instanceof RequestError ? error.body.error || 'This link is not valid or has expired.' : '';
    card.textContent = refusal || 'Failed to load. Please try again.';
  }
}

/**
 * In EUR, `1234.5` becomes `€1,234.50`. USD is not among the symbols and gets its `$` from the
 * fallback. A missing amount counts as 0.
 */
const money = (amount: string | null | undefined) =>
  `${symbols[estimate.currency ?? ''] ?? '$'}${amountFormat.format(Number(amount ?? 0))}`;
/**
 * Keeps the first ten characters, the calendar date, so a time of day cannot move the day. No date
 * gives an empty string, which the payment schedule relies on to show the condition instead.
 */
const dateOf = (date: string | null | undefined) => (date ? dateFormat.format(Date.parse(date.slice(0, 10))) : '');
/**
 * Drops null and empty parts, so no stray commas remain: `A`, null and `C` give `A, C`.
 */
const joined = (...parts: (string | null)[]) => parts.filter(Boolean).join(', ');

/**
 * Prepares the rows, draws the whole view in one go and then, if the customer has answered before,
 * puts the banner in place of the buttons.
 */
function showEstimate(shown: PublicEstimate): void {
  // The title spans two columns and an empty price cell follows, which puts the amount into the
  // fourth column, under those of the lines.
  const sum = (title: string, amount: string) =>
    html`<tr><th colspan="2">${title}</th><td class="price"></td><td class="amount">${money(amount)}</td></tr>`;
  // Text lines carry no figures and become headings between the others. Number strips the padding
  // of a quantity: `2.00` is shown as 2.
  const lines = shown.items.map((line) =>
    isTextLine(lineTypeOf(line.line_type))
      ? html`<tr><th colspan="3">${line.description}</th></tr>`
      : html`<tr><td>${line.description}</td><td class="amount">${Number(line.quantity)}</td>
          <td class="amount price">${money(line.unit_price)}</td><td class="amount">${money(line.amount)}</td></tr>`,
  );
  // A draw is due on a date or on a condition; dateOf returns an empty string without a date, so
  // the condition takes its place.
  const draws = shown.scheduleItems.map(
    (item) => html`<tr><td>${item.label}</td><td class="amount">${money(item.amount)}</td>
      <td>${dateOf(item.due_date) || item.due_condition}</td><td>${item.status}</td></tr>`,
  );
  // This creates `statusBanner` and `actionBar`, so showBanner can be called only after it.
  draw(
    byId('estimateView'),
    html`<div id="statusBanner"></div>
      <section class="card stack">
        <div class="parties"><div><strong>${shown.company_name}</strong><p>${shown.company_address}</p>
            <p>${joined(shown.company_city, shown.company_state, shown.company_zip)}</p>
            <p class="text-muted">${[shown.company_phone, shown.company_email, shown.company_website].filter(Boolean).join(' · ')}</p></div>
          <div><h1>Estimate ${shown.estimate_number}</h1><p>${dateOf(shown.estimate_date)}</p>
            ${shown.expiration_date ? html`<p class="text-muted">Valid until ${dateOf(shown.expiration_date)}</p>` : nothing}</div></div>
        <div><h2>Prepared For</h2><p>${shown.customer_name}</p><p>${shown.billing_address}</p>
          <p>${joined(shown.billing_city, shown.billing_state, shown.billing_zip)}</p></div>
        <table><thead><tr><th>Description</th><th class="amount">Qty</th><th class="amount price">Unit Price</th>
            <th class="amount">Amount</th></tr></thead><tbody>${lines}</tbody>
          <tfoot>${sum('Subtotal', shown.subtotal)}${sum('Tax', shown.tax_amount)}
            ${Number(shown.discount_amount) ? sum('Discount', shown.discount_amount) : nothing}${sum('Total', shown.total_amount)}</tfoot></table>
        ${shown.notes ? html`<p class="lines">${shown.notes}</p>` : nothing}
        ${
          draws.length > 0
            ? html`<h2>Payment Schedule</h2><table><thead><tr><th>Description</th><th class="amount">Amount</th><th>Due</th><th>Status</th></tr></thead>
                <tbody>${draws}</tbody></table>`
            : nothing
        }</section>
      <section class="card stack" id="actionBar"><h2>Ready to move forward?</h2>
        <div class="answers"><button type="button" class="btn btn-primary" @click=${openAcceptModal}>✓ Accept & Sign Estimate</button>
          <button type="button" class="btn" @click=${openDeclineModal}>✕ Decline</button></div></section>
      <p class="text-muted text-small">This page is a legal record of the estimate above. Your acceptance is recorded with your name, email, IP address, browser, and timestamp, and is considered an electronic signature under the E-SIGN Act and applicable state law.</p>`,
  );
  // Removed after the drawing, since loadEstimate writes its error into this card when something
  // fails before.
  byId('loadingCard').remove();
  if (shown.accepted_at) showBanner('success', `✓ This estimate was accepted on ${dateOf(String(shown.accepted_at))}.`);
  else if (shown.declined_at)
    showBanner('error', `This estimate was declined on ${dateOf(String(shown.declined_at))}.`);
}

/** Whoever has answered has nothing left to press. */
function showBanner(look: 'success' | 'error', ...sentences: string[]): void {
  draw(
    byId('statusBanner'),
    html`<div class="message message-${look}" role="status">${sentences.map((text) => html`<p>${text}</p>`)}</div>`,
  );
  // Hidden and not removed, so a second banner still finds the element.
  byId('actionBar').classList.add('hidden');
  // The buttons stand below the estimate and the banner above it; on a long estimate the answer
  // would otherwise appear out of sight.
  scrollTo({ top: 0, behavior: 'smooth' });
}

/**
 * The radio buttons share one name, so one method is chosen at a time. Their values equal the
 * `data-signature` of the blocks that changeSigMethod shows, and the checked `typed` agrees with
 * the one block that starts without `hidden`.
 */
function acceptForm() {
  const method = (type: SignatureType, text: string) =>
    html`<label class="btn sig-method"><input type="radio" name="signatureMethod" value=${type} ?checked=${type === 'typed'}
      @change=${() => changeSigMethod(type)}>${text}</label>`;
  // With `novalidate` the browser does not stop the form on `required`; submitAcceptance checks
  // the name itself and reports it in `acceptError`.
  return html`<form class="stack" novalidate @submit=${submitAcceptance}>
    <h2 id="acceptTitle">Accept & Sign Estimate</h2>
    <label class="field"><span>Full Name</span><input class="form-input" id="signerName" required autocomplete="name" @input=${updateTypedPreview}></label>
    <label class="field"><span>Email</span><input class="form-input" id="signerEmail" type="email" autocomplete="email"></label>
    <label class="field"><span>Title (optional)</span><input class="form-input" id="signerTitle" autocomplete="organization-title"></label>
    <div class="terms lines" id="termsBox" tabindex="0" role="region" aria-label="Terms"></div>
    <fieldset class="stack"><legend class="field-label">Signature Method</legend>
      <div class="methods">${method('typed', 'Type Signature')}${method('drawn', 'Draw Signature')}${method('checkbox_only', 'Checkbox Only')}</div>
      <div data-signature="typed"><p id="typedPreview">Your Name</p>
        <p class="field-hint">Your typed name above will be rendered as your signature.</p></div>
      <div data-signature="drawn" class="hidden"><canvas id="signatureCanvas" width="500" height="160"></canvas>
        <button type="button" class="btn btn-quiet" @click=${clearCanvas}>Clear</button></div>
      <label data-signature="checkbox_only" class="checkbox hidden"><input type="checkbox" id="agreementBox">
        I have read and agree to the terms above, and I confirm my acceptance of this estimate.</label></fieldset>
    <p class="field-error" id="acceptError" role="alert"></p>
    <div class="buttons"><button type="button" class="btn btn-quiet" @click=${() => closeModal('acceptModal')}>Cancel</button>
      <button class="btn btn-primary" id="acceptButton">Sign & Accept</button></div></form>`;
}

/**
 * No field is mandatory here: submitDecline sends an empty string for whatever was left blank.
 */
function declineForm() {
  return html`<form class="stack" novalidate @submit=${submitDecline}>
    <h2 id="declineTitle">Decline Estimate</h2>
    <p>Optionally let the sender know why you're declining — they'll see your message.</p>
    <label class="field"><span>Your Name</span><input class="form-input" id="declineName" autocomplete="name"></label>
    <label class="field"><span>Your Email</span><input class="form-input" id="declineEmail" type="email" autocomplete="email"></label>
    <label class="field"><span>Reason (optional)</span><textarea class="form-textarea" id="declineReason" rows="4"></textarea></label>
    <p class="field-error" id="declineError" role="alert"></p>
    <div class="buttons"><button type="button" class="btn btn-quiet" @click=${() => closeModal('declineModal')}>Cancel</button>
      <button class="btn btn-danger">Decline Estimate</button></div></form>`;
}

/** What was typed stays for the next time. */
function closeModal(id: string): void {
  byId<HTMLDialogElement>(id).close();
}

function openAcceptModal(): void {
  // Name and e-mail start from the estimate at each opening, over anything typed before. The
  // title, the chosen method and the tick keep what they had.
  byId<HTMLInputElement>('signerName').value = estimate.customer_name ?? '';
  byId<HTMLInputElement>('signerEmail').value = estimate.customer_email ?? '';
  // Set as text, so markup in the terms is shown and not interpreted. submitAcceptance sends the
  // same string back, so the terms on record are those that were on display.
  byId('termsBox').textContent = estimate.acceptance_terms;
  byId('acceptError').textContent = '';
  // Setting a value from code fires no input event, so the preview has to be brought up to date by
  // hand.
  updateTypedPreview();
  byId<HTMLDialogElement>('acceptModal').showModal();
  // The canvas has no size on the page while the dialog is closed, so it is prepared shortly after
  // the opening, and again by changeSigMethod when drawing is chosen.
  setTimeout(initCanvas, canvasDelayMs);
}

/**
 * Clears the last error but leaves the fields as they were.
 */
function openDeclineModal(): void {
  byId('declineError').textContent = '';
  byId<HTMLDialogElement>('declineModal').showModal();
}

/**
 * Falls back to the text that the form starts with, so the preview does not collapse when the name
 * is empty.
 */
function updateTypedPreview(): void {
  byId('typedPreview').textContent = typedIn('signerName') || 'Your Name';
}

/**
 * The assertion holds because `typed` starts checked and a user can switch between radio buttons
 * but not clear them all.
 */
const chosenMethod = () =>
  document.querySelector<HTMLInputElement>('[name="signatureMethod"]:checked')!.value as SignatureType;

function changeSigMethod(method: SignatureType): void {
  // Goes through all three blocks, so exactly the chosen one stays visible.
  for (const block of document.querySelectorAll<HTMLElement>('[data-signature]'))
    block.classList.toggle('hidden', block.dataset.signature !== method);
  // After the loop, so that the canvas is visible when it is prepared.
  if (method === 'drawn') initCanvas();
}

function clearCanvas(): void {
  signaturePad.clear();
}

/** The picture of the signature, null where a tick is enough; throws what is missing. */
function readSignature(name: string, method: SignatureType): string | null {
  // The name is not empty here: submitAcceptance has turned that case away already.
  if (method === 'typed') return renderTypedSignatureToDataUrl(name);
  if (method === 'drawn') {
    // An untouched canvas would export just as well, as a blank picture.
    if (!signaturePad.hasInk) throw new Error('Please draw your signature.');
    return byId<HTMLCanvasElement>('signatureCanvas').toDataURL('image/png');
  }
  // An error and not null, because null is the proper result for this method.
  if (!byId<HTMLInputElement>('agreementBox').checked) throw new Error('Please check the agreement box.');
  return null;
}

async function submitAcceptance(event: Event): Promise<void> {
  // Otherwise the browser would submit the form itself and load the page anew.
  event.preventDefault();
  const complain = (text: string) => {
    byId('acceptError').textContent = text;
  };
  const name = typedIn('signerName');
  if (!name) return complain('Please enter your name.');
  const button = byId<HTMLButtonElement>('acceptButton');
  // The disabled button doubles as the sign that a request is under way, so a second submit ends
  // here.
  if (button.disabled) return;
  const signature_type = chosenMethod();
  let signature_data: string | null;
  try {
    // Read before the button is disabled: a missing signature returns early with nothing to undo.
    signature_data = readSignature(name, signature_type);
  } catch (error) {
    return complain((error as Error).message);
  }
  complain('');
  button.disabled = true;
  button.textContent = 'Submitting...';
  try {
    const signer = { name, email: typedIn('signerEmail'), title: typedIn('signerTitle') };
    // The picture, or null for a tick, travels with its type and with the terms as they were
    // displayed.
    const body = { ...signer, signature_type, signature_data, terms_text: estimate.acceptance_terms };
    const { signature_hash } = await api('POST', `${path}/accept`, { body });
    closeModal('acceptModal');
    showBanner(
      'success',
      `✓ Thank you! This estimate was accepted on ${dateOf(localToday())}.`,
      `A copy is on file with ${estimate.company_name || 'the sender'}.`,
      `Audit hash: ${signature_hash.slice(0, 16)}…`,
    );
  } catch (error) {
    // The dialog stays open with everything typed, so the customer can correct it and send again.
    complain(refusalOf(error) ?? 'Failed to accept');
  } finally {
    // Runs after success too, where it no longer matters to the customer, as the dialog is closed
    // and the button that opens it hidden.
    button.disabled = false;
    button.textContent = 'Sign & Accept';
  }
}

async function submitDecline(event: Event): Promise<void> {
  event.preventDefault();
  const body = { name: typedIn('declineName'), email: typedIn('declineEmail'), reason: typedIn('declineReason') };
  try {
    await api('POST', `${path}/decline`, { body });
  } catch (error) {
    // Returning here keeps the dialog open, so the banner about a recorded decline appears only
    // after the server has taken it.
    byId('declineError').textContent = refusalOf(error) ?? 'Failed to decline';
    return;
  }
  closeModal('declineModal');
  showBanner('error', `Your decline has been recorded. ${estimate.company_name || 'The sender'} will be notified.`);
}

/**
 * Undefined for anything but a refusal with a text, so that callers can supply their own words
 * with `??`.
 */
const refusalOf = (error: unknown) =>
  error instanceof RequestError ? (error.body.error as string | undefined) : undefined;

/**
 * The customer's own calendar day, in a form that dateOf can cut.
 */
function localToday(): string {
  const now = new Date();
  // toISOString writes UTC, so the time is first shifted by the offset. At 20:00 on the 5th, five
  // hours behind UTC, it is 01:00 on the 6th there; the offset is 300 minutes, and taking it off
  // gives 20:00 on the 5th, whose date part is right. The trailing `Z` is then untrue, but dateOf
  // drops it.
  return new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString();
}

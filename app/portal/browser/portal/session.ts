// Who is signed in to the portal, and requests in their name.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { RequestError } from '../../../frame/browser/request-error.ts';
import { api, sentenceOf } from '../../../frame/browser/small-page.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';

export type Screen = 'dashboard' | 'invoices' | 'payments' | 'subscriptions' | 'settings';

/**
 * The browser storage entry that holds the token between visits. With another name, restore would
 * no longer find tokens already stored, and those people would have to sign in again.
 */
const key = 'customerPortalToken';

/**
 * The cast hides that a missing id gives null, so callers must ask only for elements already in
 * the document.
 */
export const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

export const session = {
  token: '',
  /** The server knows the token no more. */
  hasEnded: false,

  /** Whether this browser was signed in. */
  restore(): boolean {
    this.token = readStored(key) ?? '';
    return this.token !== '';
  },

  // Sets the token in memory and in storage together, so that requests carry it at once and
  // restore finds it after a reload.
  begin(token: string): void {
    Object.assign(this, { token, hasEnded: false });
    writeStored(key, token);
  },

  forget(): void {
    Object.assign(this, { token: '', hasEnded: false });
    writeStored(key, null);
  },
};

/**
 * Reads the token at the moment of the call, so a request made right after begin already carries
 * it. The path is relative: 'login' goes to /api/portal/login.
 */
export async function portal<Answer = any>(method: string, path: string, body?: object): Promise<Answer> {
  const headers = session.token ? { Authorization: `Bearer ${session.token}` } : undefined;
  try {
    return await api<Answer>(method, `/api/portal/${path}`, { headers, body });
  } catch (error) {
    // Set on each failure before the error goes on, so whoever catches it can already read it. A
    // 401 makes it true; a 500 or a network failure makes it false.
    session.hasEnded = error instanceof RequestError && error.status === 401;
    throw error;
  }
}

export const messagePlace = (id: string): TemplateResult => html`<p id=${id} class="message hidden" role="status"></p>`;

/** An empty text hides the message. */
export function showMessage(id: string, text: string, isError = true): void {
  const place = byId(id);
  place.textContent = text;
  place.className = `message message-${isError ? 'error' : 'success'}${text ? '' : ' hidden'}`;
}

const shownMs = 3000;

/** Sends a form, keeps it from being sent twice, and says below it how that went. */
export async function submitForm(event: Event, place: string, send: () => Promise<string | null>): Promise<boolean> {
  event.preventDefault();
  // Takes the first button not marked type="button", so links such as "Register" inside a form
  // must carry that type. The form needs one such button.
  const button = (event.target as HTMLFormElement).querySelector<HTMLButtonElement>('button:not([type="button"])')!;
  // A second submit while the first still runs sends nothing and counts as not done.
  if (button.disabled) return false;
  button.disabled = true;
  showMessage(place, '');
  try {
    const message = await send();
    if (message) {
      showMessage(place, message, false);
      // Clears the text only if it is still the same one, so a newer message in that place
      // survives the older timer.
      setTimeout(() => byId(place).textContent === message && showMessage(place, ''), shownMs);
    }
    return true;
  } catch (error) {
    showMessage(place, sentenceOf(error));
    return false;
  } finally {
    button.disabled = false;
  }
}

export const valuesOf = (form: HTMLFormElement) => Object.fromEntries(new FormData(form)) as Record<string, string>;

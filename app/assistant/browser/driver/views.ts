// Opening screens by whatever the model calls them: a function that areas offer, a view, or a text that can be clicked.
import { findView, offeredFunctions } from '../../../frame/browser/entries.ts';
import { navigateView } from '../../../frame/browser/main-app/navigation.ts';
import { publishedFunction } from '../../../frame/browser/publish.ts';
import { currentView, showContent } from '../../../frame/browser/view.ts';
import { clickControl } from './clicking.ts';
import { textOf } from './surroundings.ts';
import { beginDeed } from './write-gate.ts';

/**
 * Finds what the model means by a name and opens it. openView tries the most definite meaning
 * first: an offered function, then a view from the sidebar or by its key, and last a click on
 * visible text. Functions are run only if offeredFunctions lists them. resolveViewKey turns loose
 * wording into a key by way of the sidebar links, which are read from the page at each call.
 */
const mostListed = 60;
const openerVerbs = /^(open|show|navigate|new|create|make|write|edit|generate|view|run|load|go)/i;
/**
 * Wants a capital after the verb: "showInvoice" is listed, "showcase" isn't.
 */
const listedVerbs = /^(open|show|new|create|make|edit|add|write|generate|view|run|load|go)[A-Z]/;

export function listOpeners(query: unknown) {
  const text = String(query ?? '').toLowerCase();
  const openers = offeredFunctions().filter((name) => listedVerbs.test(name) && name.toLowerCase().includes(text));
  return { count: openers.length, openers: openers.slice(0, mostListed) };
}

export async function openView(target: unknown, arg?: unknown): Promise<object> {
  const name = String(target ?? '').trim();
  // The browser has functions of its own, such as `open`, which would carry figures to any address.
  const isOffered = offeredFunctions().includes(name);
  // Must stand before the general case, since openerVerbs matches "generate" too and would call
  // the function directly instead of going through the reports view.
  if (isOffered && /^generate[A-Z]/.test(name)) {
    navigateView(null, 'reports', name);
    return { ok: true, navigated: 'reports', ran: name };
  }
  if (isOffered && openerVerbs.test(name)) return callOpener(name, arg);
  const key = [resolveViewKey(name), name, name.toLowerCase().replace(/\s+/g, '-')].find(
    (each) => each && findView(each),
  );
  if (key) {
    await showContent(key);
    // Success is claimed only if the view is really the current one; otherwise the name is still
    // tried as a text to click.
    if (currentView() === findView(key)!.view) return { ok: true, navigated: key };
  }
  const clicked = clickControl(name);
  if ('ok' in clicked) return clicked;
  return { error: `Unknown view "${name}". Valid sections: ${listViewKeys().join(', ')}` };
}

const patienceMs = 500;

/** Some openers answer only when the user has finished with what they have opened. */
async function callOpener(name: string, arg: unknown): Promise<object> {
  beginDeed({ name, screen: '' });
  const failure = Promise.resolve()
    .then(() => publishedFunction(name)!(arg))
    .then(
      () => null,
      (error: Error) => error.message,
    );
  // Whichever comes first decides. An ok therefore means that no failure came within 500 ms, not
  // that the opener has finished.
  const message = await Promise.race([
    failure,
    new Promise<null>((resolve) => setTimeout(() => resolve(null), patienceMs)),
  ]);
  return message === null ? { ok: true, called: name } : { error: message };
}

const sidebarLinks = () =>
  [...document.querySelectorAll<HTMLAnchorElement>('a.sidebar-item')].flatMap((link) => {
    const key = new URL(link.href, location.href).searchParams.get('view');
    return key ? [{ key, text: textOf(link) }] : [];
  });

const listViewKeys = () => sidebarLinks().map(({ key }) => key);

const plain = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '');

/** "Invoice Center" and "invoice" mean what the sidebar calls so. */
export function resolveViewKey(name: string): string | null {
  const wanted = plain(name);
  // An empty text is contained in every other, so it would pick the first link.
  if (!wanted) return null;
  const links = sidebarLinks().map((link) => ({ key: link.key, plainKey: plain(link.key), text: plain(link.text) }));
  // Whole matches are sought in all links before partial ones. For a key "invoice", the name
  // "Invoice list" becomes "invoicelist", which contains it.
  const found =
    links.find(({ plainKey, text }) => plainKey === wanted || text === wanted) ??
    links.find(({ plainKey, text }) => text.includes(wanted) || wanted.includes(plainKey));
  return found?.key ?? null;
}

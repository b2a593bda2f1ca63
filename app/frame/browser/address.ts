// The page's address names the view on screen and the place in it, so that F5, Back and links lead there again.
import { booksKey, remoteClient } from './requests/remote-client.ts';
import { state } from './state.ts';

/**
 * Where in a view somebody is: the record that it shows as `id`, the page and the filters of its list. Texts that are
 * empty are left out.
 */
export type Place = Record<string, string>;

/** Where a link to a view leads. Another window that opens by it works in the same company. */
export function viewAddress(view: string, place: Place = {}): string {
  // Another window begins in the own books, where the same id is another record.
  if (remoteClient.isOn) return `?${queryOf(view, {})}`;
  return `?${queryOf(view, state.companyId === null ? place : { ...place, company: String(state.companyId) })}`;
}

export function viewOfAddress(): string | null {
  return new URLSearchParams(location.search).get('view');
}

/** The place that the address names in its view; undefined when it names none. */
export function placeOfAddress(): Place | undefined {
  const { view: _, ...place } = Object.fromEntries(new URLSearchParams(location.search));
  return Object.keys(place).length > 0 ? place : undefined;
}

/**
 * To be called by the view on screen when it shows another part of itself. Back leads to the record before, but not
 * through all pages and filters of a list. A view that shows its list itself says when `isStep` leads away from it.
 */
export function notePlace(view: string, place: Place, isStep = isOtherRecord(place)): void {
  if (!isBeingLeft && viewOfAddress() === view) goTo(view, place, isStep);
}

function isOtherRecord({ id }: Place): boolean {
  const recordBefore = placeOfAddress()?.id;
  return recordBefore !== undefined && id !== undefined && recordBefore !== id;
}

let shownAddress = location.search;
/** The address leads elsewhere already, and what is still on screen would name itself there. */
let isBeingLeft = false;

/** After a step back or forward, until the view is shown to which it leads. */
export function leavePlace(): void {
  isBeingLeft = true;
}

/** Names another view, or another place in it, as a step of its own or in place of the step before. */
export function goTo(view: string, place: Place = {}, isStep = true): void {
  isBeingLeft = false;
  shownAddress = `?${queryOf(view, place)}`;
  if (shownAddress === location.search && history.state) return;
  // Places mean nothing in the books of another company.
  history[isStep ? 'pushState' : 'replaceState']({ books: booksKey() }, '', shownAddress);
}

/** After a step back that is not followed: the address names what is still on screen. */
export function stayInPlace(): void {
  history.pushState({ books: booksKey() }, '', shownAddress);
}

/** The next view that is shown begins the address anew. */
export function clearAddress(): void {
  history.replaceState(null, '', location.pathname);
}

/**
 * After F5 in a client's books the own ones are open, where the same id is another record. Answers whether that was so, and
 * leaves the view alone in the address.
 */
export function leaveClientPlace(): boolean {
  const books: unknown = history.state?.books;
  if (remoteClient.isOn || typeof books !== 'string' || !books.startsWith('client-')) return false;
  history.replaceState(null, '', `?${queryOf(viewOfAddress() ?? '', {})}`);
  return true;
}

/** The company that a link to another window asked for. It is said once: the window may go on to other books. */
export function takeCompanyOfAddress(): number | null {
  const query = new URLSearchParams(location.search);
  const companyId = Number(query.get('company')) || null;
  if (query.has('company')) {
    query.delete('company');
    history.replaceState(history.state, '', `?${query}`);
  }
  return companyId;
}

function queryOf(view: string, place: Place): string {
  return new URLSearchParams({
    view,
    ...Object.fromEntries(Object.entries(place).filter(([, text]) => text)),
  }).toString();
}

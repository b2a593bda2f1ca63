// Who is signed in and which company is open in this window. Everything that depends on either listens here.

export interface User {
  id: number;
  username: string;
  displayName?: string | null;
  email?: string | null;
  company_id?: number | null;
  companyName?: string | null;
  isPrimaryAdmin?: boolean;
  /** Nobody administers the installation, and this user may take the role. */
  mayClaimPrimaryAdmin?: boolean;
  passwordResetRequired?: boolean;
}

/** The open company as the server answers it. */
export interface Company {
  id: number;
  name: string;
  reporting_standard?: string | null;
  fiscal_year_end?: string | null;
  is_demo?: boolean;
  [setting: string]: any;
}

interface PageState {
  readonly user: User | null;
  readonly company: Company | null;
  /** Stands alone while the company's record is still being read. */
  readonly companyId: number | null;
  /** The user's role in the open company, such as 'admin' or 'viewer'. */
  readonly role: string | null;
}

const current = {
  user: null as User | null,
  company: null as Company | null,
  companyId: null as number | null,
  role: null as string | null,
};

export const state: PageState = current;

/** Viewers are offered nothing that the server would refuse them. */
export function mayWrite(): boolean {
  return current.role !== 'viewer';
}

/** Managers and administrators decide about the company itself. A membership without a role has all rights. */
export function isManager(): boolean {
  return ['admin', 'manager'].includes(current.role ?? 'admin');
}

const companyListeners = new Set<() => void>();
const signInListeners = new Set<() => unknown>();
const signOutListeners = new Set<() => void>();
const companySeekers = new Set<() => void>();
const awaitsRecord = new Set<() => void>();
let booksOpened = 0;

export function setUser(user: User | null): void {
  current.user = user;
}

export function setRole(role: string | null): void {
  current.role = role;
}

/**
 * Opens a company in this window, or none. Another company than before is announced; a newer record of the
 * same company isn't.
 */
export function setCompany(company: Company | null): void {
  const companyId = company?.id ?? null;
  const isOther = companyId !== current.companyId;
  current.company = company;
  current.companyId = companyId;
  if (isOther) announceCompanyChanged();
  if (!company) return;
  callEach(awaitsRecord);
  awaitsRecord.clear();
}

/**
 * Resolves once the open company's record is there, for screens that need its name or its fiscal year: at the page's start
 * only the id is known. Where no company is open, the user is asked to choose one.
 */
export function companyIsKnown(): Promise<void> {
  if (current.company) return Promise.resolve();
  // No record is on its way then.
  if (current.user && current.companyId === null) askForCompany();
  return new Promise((resolve) => awaitsRecord.add(resolve));
}

/**
 * Resolves once the user's role in the open company is there. Only a window that has never shown these books has to ask for
 * it; others remember the last one.
 */
export function roleIsKnown(): Promise<void> {
  return current.role !== null || current.companyId === null ? Promise.resolve() : companyIsKnown();
}

/** For when only the id is known yet: at the page's start, and from outside. */
export function setCompanyId(companyId: number | null): void {
  if (companyId === current.companyId) return;
  current.companyId = companyId;
  if (current.company?.id !== companyId) current.company = null;
  announceCompanyChanged();
}

/**
 * Empties every cache and reloads what is open. Only for books that change behind the same company id, as when
 * an accountant enters a client's installation.
 */
export function announceCompanyChanged(): void {
  booksOpened += 1;
  callEach(companyListeners);
}

/** Answers a function that ends the listening. */
export function onCompanyChanged(listener: () => void): () => void {
  companyListeners.add(listener);
  return () => companyListeners.delete(listener);
}

/** Has the user choose a company, for whatever needs one. */
export function askForCompany(): void {
  callEach(companySeekers);
}

export function onCompanyWanted(listener: () => void): void {
  companySeekers.add(listener);
}

export function onSignedIn(listener: () => unknown): void {
  signInListeners.add(listener);
}

/** Brings the user to where they may go on. Resolves once they are there. */
export async function announceSignedIn(): Promise<void> {
  await Promise.all([...signInListeners].map((listener) => listener()));
}

/** Answers a function that ends the listening. */
export function onSignedOut(listener: () => void): () => void {
  signOutListeners.add(listener);
  return () => signOutListeners.delete(listener);
}

/** Forgets user and company. `announceSignedOut` then brings the sign-in screen. */
export function clearState(): void {
  current.user = null;
  current.role = null;
  current.company = null;
  current.companyId = null;
  announceCompanyChanged();
}

export function announceSignedOut(): void {
  callEach(signOutListeners);
}

/** Differs after each change of the open books: an answer asked for under another number is out of date. */
export function openBooks(): number {
  return booksOpened;
}

function callEach(listeners: ReadonlySet<() => void>): void {
  for (const listener of [...listeners]) {
    try {
      listener();
    } catch (error) {
      // One screen's fault must not leave the others with the books of the company before.
      reportError(error);
    }
  }
}

// The main application: header, navigation and the view that opens first.

import { branding, onBrandLoaded } from '../branding.ts';
import { addStyles, drawInto, html } from '../draw.ts';
import { tellCompanyOpened } from '../entries.ts';
import { setReportingStandard } from '../reporting-standard.ts';
import { markUsable, showScreen } from '../screens.ts';
import { onSignedOut, setRole, state } from '../state.ts';
import { windowStorage } from '../storage.ts';
import { onViewShown, showContent } from '../view.ts';
import { watchBell } from './bell-ring.ts';
import { showCompanyName, showHeader, showRole } from './header.ts';
import { askForHomeScreen, HomeScreenPref, openDefaultView } from './home-screen.ts';
import styles from './main-app.css' with { type: 'text' };
import { initNavBar, renderNavBar } from './nav-bar.ts';
import { markShownView } from './nav-links.ts';
import { checkUrlViewParameter, closeMobileNav } from './navigation.ts';
import { loadVerticalSidebarVisibility, readCounts, showSidebar } from './sidebar.ts';
import { initVersionUpdateBadge } from './update-badge.ts';
import { watchHistory } from './view-history.ts';
import { watchWayKeys } from './way-keys.ts';

addStyles(styles);

let isDrawn = false;

/** Shows the main application to the signed-in user. */
export function showMainApp(): void {
  // Without a company there is nothing that a role would keep from the user.
  setRole(state.role ?? windowStorage.read('currentCompanyRole') ?? (state.companyId === null ? 'admin' : null));
  showScreen('mainApp');
  showHeader();
  if (!isDrawn) drawOnce();
  showOpenCompany();
}

/** Says whose books are open and shows what the user may do in them. */
export function showOpenCompany(): void {
  if (!isDrawn) return;
  showCompanyName(companyName());
  nameWindow();
  showRole();
  initializeUIFromSession();
}

/** Fits labels, fields and sidebar to the company that was opened, or whose record was changed. */
export function applyStandardSpecificUI(standard?: string | null): void {
  setReportingStandard(standard);
  void loadVerticalSidebarVisibility();
}

function companyName(): string | null {
  // At the page's start only the company's id is known yet.
  return state.company?.name ?? (state.companyId === null ? null : windowStorage.read('currentCompanyName'));
}

/** Windows with the books of several companies are told apart by their titles. */
function nameWindow(): void {
  const { name, tagline } = branding().app;
  const company = companyName();
  document.title = company ? `${company} - ${name}` : `${name} - ${tagline}`;
}

/** Shows the navigation that the signed-in user may see. */
export function initializeUIFromSession(): void {
  renderNavBar();
  showSidebar();
}

/** The view that the address asks for, else the one that the user wants to begin with. */
export async function openFirstView(): Promise<void> {
  // Every start needs the answer, and nobody shall wait for it.
  void HomeScreenPref.load();
  // Whoever loads the page anew instead of answering has an address by then, and is asked again.
  if (await checkUrlViewParameter()) await askForHomeScreen();
  else await openUsualView();
  markUsable();
  void tellCompanyOpened().then(readCounts);
}

function openUsualView(): Promise<void> {
  return state.role === 'contractor' ? showContent('time-tracking') : openDefaultView();
}

function drawOnce(): void {
  isDrawn = true;
  initNavBar();
  watchBell();
  watchHistory();
  watchWayKeys();
  void initVersionUpdateBadge();
  onBrandLoaded(nameWindow);
  onSignedOut(nameWindow);
  drawInto(
    document.querySelector('.main-columns')!,
    html`<div class="mobile-nav-overlay" @click=${closeMobileNav}></div>`,
  );
  onViewShown(() => {
    markShownView();
    closeMobileNav();
  });
}

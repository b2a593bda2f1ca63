// The bar across the top: which company is open, what can be entered at once, and the user's own menu.
import { capitalizeFirst } from '../../common/words.ts';
import { branding } from '../branding.ts';
import { draw, drawInto, html, nothing, type TemplateResult } from '../draw.ts';
import { allQuickActions, findView } from '../entries.ts';
import { icon } from '../icons.ts';
import { assistantTools, helpDesk } from '../places.ts';
import { logout } from '../requests/session.ts';
import { askForCompany, mayWrite, state } from '../state.ts';
import { zoomFactor, zoomIn, zoomOut } from '../zoom.ts';
import { showConnectionInfo } from './connection-status.ts';
import { closeMenu, toggleMenu } from './header-menu.ts';
import { byGroups } from './nav-links.ts';
import { navigateView, openCurrentViewInNewWindow, toggleMobileNav } from './navigation.ts';
import { toggleSidebar } from './sidebar.ts';
import { updateBadge } from './update-badge.ts';

/**
 * toggleMenu does nothing unless both ids exist in the page, so they must match those in the
 * templates below. In each template the menu and its aria-haspopup button are direct children of
 * the same wrapper: closeMenu finds the button by that relation to give it the focus, and a click
 * inside the wrapper does not count as one beside the menu.
 */
export const toggleQuickActions = () => toggleMenu('quickActionMenu', 'quickActionWrap');
export const toggleHelpDeskPopover = () => toggleMenu('helpDeskPopover', 'helpDeskWrap');
export const toggleHeaderOverflow = () => toggleMenu('headerOverflowMenu', 'headerOverflowWrap');

/** Draws the bar once; later calls bring the user and the company in it up to date. */
export function showHeader(): void {
  // The span comes into being with the bar, so its presence tells that the bar is drawn. showUser
  // has to come second, since it expects its elements to exist.
  if (!document.getElementById('currentCompanyName')) drawHeader();
  showUser();
}

/** Says whose books are open. Without a name none are. */
export function showCompanyName(name: string | null | undefined): void {
  // Before the bar is drawn the call has no effect and the name is not kept for later.
  const place = document.getElementById('currentCompanyName');
  if (!place) return;
  // The badge follows the company in the state, not the name passed in, so setCompany has to run
  // before this. handleNoActiveCompany does so: it sets null first, and the badge goes with the
  // old name.
  const isDemo = state.company?.is_demo === true;
  // An empty name is treated like a missing one and shows "Select Business", while the tooltip is
  // then empty.
  draw(
    place,
    html`${isDemo ? html`<span class="badge badge-accent">DEMO</span> ` : nothing}${name || 'Select Business'}`,
  );
  place.title = name ?? '';
}

/** The role that the user has in the open company; administrators need no telling. */
export function showRole(): void {
  const badge = document.getElementById('roleBadgeHeader');
  // No role counts as admin, the same reading that takeCompany gives to a membership without one.
  const role = state.role ?? 'admin';
  // The read-only class below is skipped too, so the role takes effect on the page only once the
  // bar is drawn.
  if (!badge) return;
  badge.hidden = role === 'admin';
  badge.textContent = capitalizeFirst(role);
  badge.dataset.role = role;
  // The forced toggle sets or removes the class on the root element each time. After a switch from
  // a company where the user may only read to one where they may write, the class is gone again.
  document.documentElement.classList.toggle('read-only', !mayWrite());
}

function showUser(): void {
  // An empty display name falls through to the username. For "ada" the avatar shows "A"; with no
  // name at all it shows "U".
  const name = state.user?.displayName || state.user?.username || '';
  document.getElementById('welcomeText')!.textContent = `Welcome back, ${name}!`;
  document.getElementById('userAvatar')!.textContent = name.charAt(0).toUpperCase() || 'U';
  document.getElementById('headerOverflowName')!.textContent = name;
}

/**
 * The ids in this template are what showCompanyName, showRole, showUser and updateConnectionStatus
 * look up afterwards, so renaming one means changing its reader too. The name, role and user
 * fields start empty and are filled by those functions. The connection sign starts as "Local",
 * class and text alike, until updateConnectionStatus says otherwise.
 */
function drawHeader(): void {
  const { app, visuals } = branding();
  drawInto(
    document.getElementById('appHeader')!,
    html`<div class="app-header">
      <button type="button" class="header-button mobile-nav-button" aria-label="Menu" @click=${toggleMobileNav}>${icon('menu')}</button>
      <button type="button" id="sidebarExpandBtn" class="header-button" style="display: none" title="Show the sidebar"
        aria-label="Show the sidebar" @click=${toggleSidebar}>${icon('menu')}</button>
      <span class="header-brand">
        <img id="headerLogoImg" src=${visuals.logoLight} alt=${app.name} width="24" height="24">
        <span id="headerLogoText" hidden>${app.name}</span>
      </span>
      <button type="button" class="header-button company-button" title="Switch company"
        @click=${askForCompany}>
        <span class="visually-hidden">Switch company:</span><span id="currentCompanyName"></span>${icon('down')}
      </button>
      <span class="spacer"></span>
      ${updateBadge('header')}
      <button type="button" id="connectionStatus" class="header-button connection-status local" title="Connection"
        @click=${showConnectionInfo}><span id="connectionText">Local</span></button>
      ${quickActionMenu()} ${assistantTools.content?.inHeader} ${helpMenu()} ${bell()}
      <span id="welcomeText"></span>
      <span id="roleBadgeHeader" class="badge" hidden></span>
      ${userMenu()}
    </div>`,
  );
}

function quickActionMenu(): TemplateResult {
  const actions = allQuickActions();
  // Map.groupBy keeps the groups in the order in which they first appear, so byGroups decides the
  // order of the headings. Entries in the order A, B, A would give two headings, A with two
  // entries and then B with one.
  const groups = [...Map.groupBy(byGroups(actions), ({ group }) => group)];
  return html`<div id="quickActionWrap" class="menu-wrap writes" ?hidden=${actions.length === 0}>
    <button type="button" class="btn btn-primary btn-small" title="Alt+N" aria-haspopup="menu" aria-expanded="false"
      @click=${toggleQuickActions}>${icon('add')}New</button>
    <div id="quickActionMenu" class="menu" style="display: none">
      ${groups.map(
        ([group, entries]) => html`<div class="menu-group" role="group" aria-label=${group}>
          <div class="menu-heading">${group}</div>
          ${entries.map(({ label, run }) => menuItem('quickActionMenu', label, run))}</div>`,
      )}
    </div>
  </div>`;
}

/** The ways to write to support, where there are any. */
function helpMenu(): TemplateResult | typeof nothing {
  // Without a help desk neither the menu nor its wrapper is drawn, and toggleHelpDeskPopover then
  // finds nothing to open. The community button and the community entry start hidden even when
  // there is a desk.
  const desk = helpDesk.content;
  if (!desk) return nothing;
  const item = (label: string, run: () => unknown) => menuItem('helpDeskPopover', label, run);
  return html`<button type="button" id="discordHeaderBtn" class="header-button" hidden
      @click=${desk.joinCommunity}>${icon('people')}<span id="discordHeaderText"></span></button>
    <div id="helpDeskWrap" class="menu-wrap">
    <button type="button" class="header-button" title="Help desk" aria-label="Help desk" aria-haspopup="menu"
      aria-expanded="false" @click=${toggleHelpDeskPopover}>${icon('help')}</button>
    <div id="helpDeskPopover" class="menu" style="display: none">
      <div class="menu-heading">Help desk</div>
      ${item('Report a Problem', desk.reportProblem)}
      ${item('Request a Feature', desk.requestFeature)}
      ${item('Ask a Question', desk.askQuestion)}
      ${item('Give Feedback', desk.giveFeedback)}
      <hr>
      ${item('Your tickets', desk.showTickets)}
      <div id="helpDeskCommunity" hidden>${item('Ask the community', desk.askCommunity)}</div>
    </div>
  </div>`;
}

/** Hidden until something can be told: the support center shows it with its count. */
function bell(): TemplateResult {
  // The help desk is looked up at the click, not when the bar is drawn, so the bell can be in the
  // page without one; a click then does nothing.
  return html`<button type="button" id="supportNotificationBell" class="header-button" aria-label="Notifications" title="Notifications"
    hidden @click=${() => helpDesk.content?.showTickets()}>
    <span class="bell-icon">${icon('bell')}</span><span class="bell-pulse-ring"></span>
    <span id="supportNotificationBadge" class="bell-badge" style="display: none"></span>
  </button>`;
}

/**
 * Entries made by item close the menu when chosen. The zoom buttons are plain buttons inside the
 * wrapper, so the menu stays open and the user can press them several times in a row. The level is
 * rounded because a factor such as 1.1 times 100 gives 110.00000000000001, which would otherwise
 * be shown as it is. Settings is listed only where such a view is registered.
 */
function userMenu(): TemplateResult {
  const item = (label: string, run: () => unknown) => menuItem('headerOverflowMenu', label, run);
  return html`<div id="headerOverflowWrap" class="menu-wrap">
    <button type="button" class="header-button user-button" aria-label="Your account" aria-haspopup="menu"
      aria-expanded="false" @click=${toggleHeaderOverflow}><span id="userAvatar" class="avatar"></span></button>
    <div id="headerOverflowMenu" class="menu" style="display: none">
      <div id="headerOverflowName" class="menu-heading"></div>
      ${findView('settings') ? item('Settings', () => navigateView(null, 'settings')) : nothing}
      ${item('Switch company', askForCompany)}
      ${item('Change password', changePassword)}
      ${item('Open in new window', openCurrentViewInNewWindow)}
      <div class="menu-zoom"><span>Zoom</span>
        <button type="button" class="btn btn-small" aria-label="Zoom out" @click=${zoomOut}>−</button>
        <span id="zoomLevel">${Math.round(zoomFactor() * 100)}%</span>
        <button type="button" class="btn btn-small" aria-label="Zoom in" @click=${zoomIn}>+</button></div>
      <hr>
      ${item('Sign out', logout)}
    </div>
  </div>`;
}

/**
 * The password form's module is loaded at the first use, so the header doesn't pull it in at the
 * start.
 */
async function changePassword(): Promise<void> {
  await (await import('../sign-in/password-change.ts')).showPasswordChangeModal();
}

/**
 * Shared by the three menus. The menu has to close before the action runs: closeMenu moves the
 * focus to the menu's button, and doing that afterwards would take the focus away from a dialog
 * the action had just opened. The result of the action is not awaited, so an action has to report
 * its own failures.
 */
function menuItem(menuId: string, label: string, run: () => unknown): TemplateResult {
  const choose = () => {
    closeMenu(menuId);
    void run();
  };
  return html`<button type="button" class="menu-item" @click=${choose}>${label}</button>`;
}

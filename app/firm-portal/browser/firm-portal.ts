// The portal that a firm opens for its client's people: they read the books, exchange files and messages, and pay invoices.
import './firm-portal.css';
import { draw } from '../../frame/browser/draw.ts';
import { publish } from '../../frame/browser/publish.ts';
import { followTheme } from '../../frame/browser/small-page.ts';
import type { Profile } from '../common/firm-portal.ts';
import { applyBranding } from './portal/branding.ts';
import { renderDashboard, showPortalSection } from './portal/dashboard.ts';
import { showInvitePage, showLoginPage } from './portal/entrance.ts';
import { byId, portal, session } from './portal/session.ts';

followTheme();
// Makes both functions reachable under their names from outside this module. The sign-out button
// doesn't depend on it, because renderDashboard gets handleLogout as an argument.
publish({ showPortalSection, handleLogout });
void initPortal();

/** An invitation goes before whoever is signed in here. */
async function initPortal(): Promise<void> {
  const code = new URLSearchParams(location.search).get('invite');
  if (code) await showInvitePage(code, loadPortalDashboard);
  else if (session.portalToken) await loadPortalDashboard();
  else showLoginPage(loadPortalDashboard);
}

/**
 * Runs at start when the session already has a token, and again as the callback of the invitation
 * and login pages. The profile goes into the session first, because renderDashboard and the
 * sections read it from there.
 */
async function loadPortalDashboard(): Promise<void> {
  draw(byId('app'), 'Loading your portal...');
  try {
    const { user, branding, features } = await portal<Profile>('GET', 'me');
    Object.assign(session, { portalUser: user, portalBranding: branding, portalFeatures: features });
  } catch {
    // Any failure of the read lands here, not only a refused token, and leads back to the login
    // page.
    session.end();
    showLoginPage(loadPortalDashboard);
    return;
  }
  applyBranding(session.portalBranding);
  renderDashboard(handleLogout);
}

async function handleLogout(): Promise<void> {
  // A failed request is swallowed, so the session in this browser ends even when the server
  // doesn't answer.
  await portal('POST', 'logout').catch(() => {});
  session.end();
  showLoginPage(loadPortalDashboard);
}

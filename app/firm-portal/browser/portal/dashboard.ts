// The portal itself: the firm's name, tabs, and the section that is open.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { renderDocumentsSection } from './documents.ts';
import { renderInvoicesSection } from './invoices.ts';
import { renderMessagesSection } from './messages.ts';
import { renderFinancialsSection } from './reports.ts';
import { byId, session } from './session.ts';

/**
 * What a tab needs to appear and to open. The same element is handed to each section's open in
 * turn, so a section draws over what the one before has left.
 */
interface Section {
  title: string;
  /** Draws the section, and begins to read what it shows. */
  open(place: HTMLElement): void;
  /**
   * Without it the section is offered to everybody.
   */
  isOffered?(): boolean;
}

/**
 * The order here is the order of the tabs, and each key is the name that showPortalSection and
 * data-section use. isOffered is a function because the session has no features yet when this
 * module loads.
 */
const sections: Record<string, Section> = {
  overview: { title: 'Overview', open: (place) => draw(place, renderOverviewSection()) },
  financials: {
    title: 'Financial Reports',
    open: renderFinancialsSection,
    // Only a plain false hides the tab. If the features are missing altogether, the comparison is
    // with undefined and the tab stays.
    isOffered: () => session.portalFeatures?.showFinancials !== false,
  },
  invoices: { title: 'Invoices', open: renderInvoicesSection },
  documents: {
    title: 'Documents',
    open: renderDocumentsSection,
    isOffered: () => session.portalFeatures?.showDocuments !== false,
  },
  messages: {
    title: 'Messages',
    open: renderMessagesSection,
    isOffered: () => session.portalFeatures?.showMessages !== false,
  },
};

/**
 * The session has to hold the profile by now. Signing out comes in as an argument, because it
 * lives in the entry module, which imports this one.
 */
export function renderDashboard(handleLogout: () => unknown): void {
  const { portalBranding: branding, portalUser: user } = session;
  // Overview and Invoices have no isOffered, so the call gives undefined and the fallback true
  // keeps them.
  const tabs = Object.entries(sections).filter(([, { isOffered }]) => isOffered?.() ?? true);
  draw(
    byId('app'),
    html`<header class="page-head portal-ground"><div><strong class="firm-name">${branding?.firmName || 'Client Portal'}</strong>
        ${branding?.firmTagline ? html`<p>${branding.firmTagline}</p>` : nothing}</div>
        <div class="signed-in"><span>Welcome, ${user?.clientName || user?.email}</span>
          <button type="button" class="btn" @click=${handleLogout}>Sign Out</button></div></header>
      <main class="portal-page stack">
        <section><h1>Welcome back, ${user?.clientName || 'there'}!</h1>
          <p class="lines text-muted">${branding?.welcomeMessage || 'Access your financial information and documents below.'}</p></section>
        <div class="portal-tabs" role="tablist">${tabs.map(
          ([
            name,
            { title },
          ]) => html`<button type="button" role="tab" data-section=${name} aria-controls="portalContent"
            @click=${() => showPortalSection(name)}>${title}</button>`,
        )}</div>
        <div class="stack" id="portalContent" role="tabpanel"></div></main>`,
  );
  // Has to follow the drawing, since it looks up the tabs and portalContent in the page.
  showPortalSection('overview');
  performance.mark('usable');
}

/**
 * Marks the tab and then lets the section draw itself. With an unknown name no tab is selected and
 * the content stays as it was.
 */
export function showPortalSection(name: string): void {
  for (const tab of document.querySelectorAll<HTMLElement>('.portal-tabs > button')) {
    tab.ariaSelected = String(tab.dataset.section === name);
    // On a narrow screen the row of tabs may be wider than the window; nearest moves it only as
    // far as needed.
    if (tab.dataset.section === name) tab.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }
  // A plain lookup would also find inherited names such as toString, which have no open. hasOwn
  // lets only the entries above through.
  if (Object.hasOwn(sections, name)) sections[name]!.open(byId('portalContent'));
}

/**
 * Shows only what the session already holds, so the first section appears without another request.
 * With || a dash replaces an empty name as well as a missing one.
 */
function renderOverviewSection(): TemplateResult {
  const { portalBranding: branding, portalUser: user } = session;
  return html`<dl class="card tiles names"><div><dt>Your Company</dt><dd>${user?.companyName || '—'}</dd></div>
      <div><dt>Portal Status</dt><dd class="text-success">Active</dd></div>
      <div><dt>Managed By</dt><dd>${branding?.firmName || '—'}</dd></div></dl>
    <section class="card stack"><h2>Quick Links</h2>
      <p>Use the tabs above to navigate to your financial reports, shared documents, or messages with your accountant.</p></section>`;
}

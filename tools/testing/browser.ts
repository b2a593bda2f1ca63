// A real browser on the test server. A test file that imports this is left out where no browser can be had.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { type BrowserOptions, openPage } from './page.ts';
import { type Session, startTestServer } from './server.ts';

const screenshotFolder = join(import.meta.dirname, '..', '..', 'dist', 'screenshots');

export interface TestPage {
  /** The page itself, to be used with all that Playwright offers. */
  page: Page;
  /** Opens the main page as this user, in the session's company: the chart of accounts, or what `address` asks for. */
  signIn(session: Session, address?: string): Promise<void>;
  /** Waits until the page has shown a notice with this text. */
  notice(text: string): Promise<void>;
  /** Writes a picture of the page into dist/screenshots and answers its path. */
  screenshot(name: string): Promise<string>;
}

/** Opens an empty page of its own storage. An error that the page doesn't catch fails the test that caused it. */
export async function openBrowser(options?: BrowserOptions): Promise<TestPage> {
  const { url } = await startTestServer();
  const page = await openPage(url, options);
  await page.addInitScript(keepMissedNotices);
  await page.addInitScript(disableBusyForms);
  return {
    page,
    async signIn({ token, companyId }, address = companyId ? '/?view=accounts' : '/') {
      // The storage belongs to all that the server sends, and the page itself would take a second to load.
      await page.goto('/icons/logo.svg');
      await page.evaluate(
        ([token, companyId]) => {
          localStorage.clear();
          sessionStorage.clear();
          localStorage.setItem('token', token);
          if (companyId) localStorage.setItem('currentCompanyId', String(companyId));
          // What the page asks or tells everybody once would cover what a test is about.
          localStorage.setItem('autoBugReportPromptShown', 'true');
          localStorage.setItem('accountDisplayBannerDismissed', 'true');
        },
        [token, companyId] as const,
      );
      await page.goto(address);
    },
    notice(text) {
      const missed = page.locator(`html[data-missed-notices*=${JSON.stringify(text.replace(/\s+/g, ' '))} i]`);
      const shown = page.locator('.notice-text', { hasText: text });
      return missed.or(shown).first().waitFor();
    },
    async screenshot(name) {
      const path = join(screenshotFolder, `${name}.png`);
      await page.screenshot({ path });
      return path;
    },
  };
}

/**
 * Runs in the page. A notice goes by itself after seconds, or with a page that loads anew, and on a busy machine the test may
 * look for it later than that: what came since the last click or key is kept in mind.
 */
function keepMissedNotices(): void {
  const textOf = (notice: Element) => notice.textContent!.replace(/\s+/g, ' ');
  const forget = () => {
    delete document.documentElement.dataset.missedNotices;
    for (const notice of document.querySelectorAll<HTMLElement>('.notice')) notice.dataset.isFormer = '';
  };
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, forget, true);
  new MutationObserver((changes) => {
    for (const notice of changes.flatMap(({ removedNodes }) => [...removedNodes])) {
      if (!(notice instanceof HTMLElement && notice.matches('.notice:not([data-is-former])'))) continue;
      const { dataset } = document.documentElement;
      dataset.missedNotices = `${dataset.missedNotices ?? ''} ${textOf(notice)}`;
    }
  }).observe(document, { childList: true, subtree: true });

  if (window !== top || !location.protocol.startsWith('http')) return;
  const key = 'missedNotices';
  addEventListener('pagehide', () => {
    const shown = [...document.querySelectorAll('.notice:not([data-is-former])')].map(textOf);
    sessionStorage.setItem(key, [document.documentElement.dataset.missedNotices, ...shown].join(' '));
  });
  addEventListener('DOMContentLoaded', () => {
    const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    if (navigation?.type === 'reload')
      document.documentElement.dataset.missedNotices = sessionStorage.getItem(key) ?? '';
  });
}

/**
 * Runs in the page. Users see by its look that a form is still being filled or saved. Playwright sees only that its fields are
 * enabled, and would write into them what is lost then.
 */
function disableBusyForms(): void {
  new MutationObserver((changes) => {
    for (const { target } of changes) {
      const body = target instanceof HTMLElement && target.matches('.modal') && target.querySelector('.modal-body');
      if (body) body.ariaDisabled = target.ariaBusy;
    }
  }).observe(document, { subtree: true, attributeFilter: ['aria-busy'] });
}

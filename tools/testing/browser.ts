// A real browser on the test server. A test file that imports this is left out where no browser can be had.

import { join } from 'node:path';
import { afterEach } from 'node:test';
import { chromium, type Page } from 'playwright-core';
import { releaseAfterTests } from './release.ts';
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

export interface BrowserOptions {
  width?: number;
  height?: number;
  /** Lets the page keep its copy for when the server doesn't answer, which takes time. */
  keepsCopy?: boolean;
  /** Gives pages a camera, which shows a moving test picture, and a position. */
  hasCamera?: boolean;
}

const cameraArguments = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
const cameraPermissions = {
  permissions: ['camera', 'geolocation'],
  geolocation: { latitude: 40.75, longitude: -73.98 },
};

/** Opens an empty page of its own storage. An error that the page doesn't catch fails the test that caused it. */
export async function openBrowser({
  width = 1440,
  height = 900,
  keepsCopy = false,
  hasCamera = false,
}: BrowserOptions = {}): Promise<TestPage> {
  const { url } = await startTestServer();
  const browser = await chromium.launch({
    executablePath: process.env.TEST_BROWSER,
    // Chromium's own sandbox doesn't work for root, nor in most containers.
    chromiumSandbox: false,
    args: hasCamera ? cameraArguments : [],
  });
  releaseAfterTests(() => browser.close());
  const context = await browser.newContext({
    baseURL: url,
    viewport: { width, height },
    serviceWorkers: keepsCopy ? 'allow' : 'block',
    ...(hasCamera && cameraPermissions),
  });
  const page = await context.newPage();
  failOnPageErrors(page);
  interceptAtOnce(page);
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
    notice: (text) => page.locator('.notice-text', { hasText: text }).waitFor(),
    async screenshot(name) {
      const path = join(screenshotFolder, `${name}.png`);
      await page.screenshot({ path });
      return path;
    },
  };
}

/** Chromium begins to intercept a little after it says so. What a busy page sent until then would go past the route. */
function interceptAtOnce(page: Page): void {
  const route = page.route.bind(page);
  page.route = async (...rule) => {
    const answer = await route(...rule);
    if (!page.url().startsWith('http')) return answer;
    await route('/is-intercepted', (probe) => probe.fulfill(), { times: 1 });
    await page.evaluate(async () => {
      while (!(await fetch('/is-intercepted')).ok);
    });
    return answer;
  };
}

function failOnPageErrors(page: Page): void {
  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
  page.on('console', (message) => {
    if (message.type() === 'error' && message.text().includes('Content Security Policy')) errors.push(message.text());
  });
  afterEach(() => {
    const found = errors.splice(0);
    if (found.length > 0) throw new Error(`The page failed:\n${found.join('\n')}`);
  });
}

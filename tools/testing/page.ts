// An empty page in a browser of its own, for `browser.ts` and `component.ts`.
import { afterEach } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import { releaseAfterTests } from './release.ts';

export interface BrowserOptions {
  width?: number;
  height?: number;
  /** Lets the page keep its copy for when the server doesn't answer, which takes time. */
  keepsCopy?: boolean;
  /** Gives pages a camera, which shows a moving test picture, a microphone, which beeps, and a position. */
  hasCamera?: boolean;
}

const cameraArguments = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
const cameraPermissions = {
  permissions: ['camera', 'microphone', 'geolocation'],
  geolocation: { latitude: 40.75, longitude: -73.98 },
};

/**
 * Playwright's own list, which a second one replaces, and the menus of the address bar: nobody sees them, and each start
 * of Chromium would spend a fifth of its time on them.
 */
const unusedFeatures = [
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'TcpPortRandomizationWin',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
];

/** Opens an empty page of its own storage. An error that the page doesn't catch fails the test that caused it. */
export async function openPage(
  baseURL: string,
  { width = 1440, height = 900, keepsCopy = false, hasCamera = false }: BrowserOptions = {},
): Promise<Page> {
  const browser = await chromium.launch({
    executablePath: process.env.TEST_BROWSER,
    // Chromium's own sandbox doesn't work for root, nor in most containers.
    chromiumSandbox: false,
    args: [`--disable-features=${unusedFeatures.join()}`, ...(hasCamera ? cameraArguments : [])],
  });
  releaseAfterTests(() => browser.close());
  const context = await browser.newContext({
    baseURL,
    viewport: { width, height },
    serviceWorkers: keepsCopy ? 'allow' : 'block',
    ...(hasCamera && cameraPermissions),
  });
  // A machine that is busy with something else may keep a restore or a long list waiting for half a minute.
  context.setDefaultTimeout(90_000);
  // "250": every answer is that late; "0-600": each by another time, so that they also overtake each other.
  const [least = 0, most = least] = (process.env.SLOW_ANSWERS_MS ?? '').split('-').map(Number);
  if (most > 0) {
    await context.route(/\/api\//, async (route) => {
      await delay(least + Math.random() * (most - least));
      await route.continue().catch(() => {});
    });
  }
  const page = await context.newPage();
  failOnPageErrors(page);
  interceptAtOnce(page);
  return page;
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

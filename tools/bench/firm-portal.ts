// How soon the client of an accounting firm sees their portal on a phone, whose line takes 100 ms each way.
import type { Browser } from 'playwright-core';
import { callerWith, register } from '../testing/session.ts';
import { measureInBrowser, measureLoad } from './pages.ts';
import { median, report } from './report.ts';

const runs = 7;
/**
 * The browser's latency setting covers a request and the start of its answer together, so 100 ms
 * each way make 200.
 */
const roundTripMs = 200;
/** 4 megabits a second. */
const bytesPerSecond = 500_000;

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const books = await (await register(url)).createCompany();
    const { companyId } = books;
    const path = '/api/firm-portal';
    await books.put(`${path}/settings/${companyId}`, { is_portal_enabled: true });
    const { invitation } = (await books.post(`${path}/invitations`, { companyId, email: 'ann@example.com' })).body;
    const account = { password: 'long enough' };
    // The client registers with the code of the invitation, not with the firm's session. The token
    // from this answer is used in all the runs.
    const { body } = await callerWith(url).post(`${path}/invite/${invitation.invitation_code}/register`, account);
    const loads = [];
    // One run ends before the next begins, so that no two loads compete for the processor.
    for (let run = 0; run < runs; run++) loads.push(await openOnPhone(browser, `${url}/firm-portal.html`, body.token));
    const usable = median(loads.map(({ usableMs }) => usableMs));
    report({ what: "The client's portal on a phone's line", value: usable, unit: 'ms', atMost: 1000 });
    report({ what: 'Sent for it', value: median(loads.map(({ sentBytes }) => sentBytes)) / 1024, unit: 'KB' });
  });
}

async function openOnPhone(browser: Browser, address: string, token: string) {
  // With a new context the cache is empty, and with service workers blocked none can answer in
  // place of the network. Each run therefore pays for all that a first visit loads.
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, serviceWorkers: 'block' });
  // An init script runs before the page's own scripts, so the token is already stored when they
  // look for it.
  await context.addInitScript((stored) => localStorage.setItem('firmPortalToken', stored), token);
  const page = await context.newPage();
  const network = await context.newCDPSession(page);
  // The slow line has to be in place before the page is opened, or the first requests would go out
  // at full speed.
  await network.send('Network.emulateNetworkConditions', {
    offline: false,
    latency: roundTripMs,
    downloadThroughput: bytesPerSecond,
    uploadThroughput: bytesPerSecond,
  });
  await page.goto(address);
  // The load event, for which goto waits, may come before the portal is usable. The measurements
  // are read only once the page has made its entry of that name.
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  const load = await page.evaluate(measureLoad);
  await context.close();
  return load;
}

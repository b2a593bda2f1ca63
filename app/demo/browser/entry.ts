// The page in the hosted demo. On an ordinary installation it asks the server once, and nothing else happens.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { demoVisit, fill } from '../../frame/browser/places.ts';
import { readStored } from '../../frame/browser/storage.ts';
import { DemoMode } from './demo-mode.ts';
import { demoStatus, isBlockedInDemo } from './demo-status.ts';

/**
 * Loads the visitor's code only on demand, so an ordinary installation never fetches it at start.
 * The entry hooks into the main page through `demoVisit` and waits for `DemoMode.detected` where
 * the server's answer decides.
 */
const visit = () => import('./demo-visit.ts');

export const entry: AreaEntry = {
  publishedAtOnce: { DemoMode },
  published: [offer(visit, 'applyDemoBranding', 'autoSelectDemoCompany', 'showDemoBanner')],
  fills: [
    fill(demoVisit, {
      isOn: () => demoStatus.demoMode,
      // Storage is asked first: without a waiting company the module isn't loaded.
      openCompany: async () => readStored('demoCompanyId') !== null && (await visit()).autoSelectDemoCompany(),
      fillSignIn: async () => (await DemoMode.detected) && (await visit()).fillSignIn(),
      explainRefusal: (answer) => {
        // Must answer at once, so the notice is left to appear later, when its module has loaded.
        if (!isBlockedInDemo(answer)) return false;
        void DemoMode.handleDemoBlocked(answer);
        return true;
      },
    }),
  ],
  onLoad: async () => {
    if (await DemoMode.detected) await (await visit()).greetVisitor();
  },
};

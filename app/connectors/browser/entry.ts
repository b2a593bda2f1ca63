// What connected services offer to the page.

import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';
import { warnOfLinkSales } from '../../receivables/browser/places.ts';

const integrations = () => import('./integrations.ts');
const mapping = () => import('./account-mapping.ts');
const skippedItems = () => import('./skipped-items.ts');

export const entry: AreaEntry = {
  modals: [
    { id: 'integrationMappingModal', load: mapping },
    { id: 'integrationIssuesModal', load: skippedItems },
    { id: 'integrationSyncLogModal', load: () => import('./sync-activity.ts') },
  ],
  published: [
    offer(
      integrations,
      'connectIntegration',
      'disconnectIntegration',
      'finishIntegrationConnections',
      'loadIntegrationCatalog',
      'syncIntegrationNow',
    ),
    offer(mapping, 'openIntegrationMapping'),
    offer(skippedItems, 'viewIntegrationIssues'),
    offer(() => import('./sync-activity.ts'), 'viewIntegrationSyncLog'),
  ],
  fills: [fill(warnOfLinkSales, async () => (await import('./link-sales.ts')).warnOfMissingSales())],
  settings: [
    {
      section: 'integrations',
      title: 'Connected services',
      isOffered: isAtHome,
      show: async (container) => (await integrations()).showIntegrations(container),
    },
  ],
};

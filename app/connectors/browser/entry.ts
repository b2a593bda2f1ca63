// What connected services offer to the page.

import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';
import { warnOfLinkSales } from '../../receivables/browser/places.ts';

/**
 * Each of these loaders wraps a dynamic import, so its module is fetched on first use and later
 * calls get the instance already loaded. A module's state, such as the list kept by the
 * integrations module, is therefore shared by the settings, the modals and the published
 * functions.
 */
const integrations = () => import('./integrations.ts');
const mapping = () => import('./account-mapping.ts');
const apiKeys = () => import('./api-keys.ts');
const webhooks = () => import('./webhooks.ts');
const platform = () => import('./platform.ts');
const contacts = () => import('./waiting-contacts.ts');
const skippedItems = () => import('./skipped-items.ts');

/**
 * The published names are plain strings next to a loader. Those listed for integrations and
 * platform are exports of these modules, so renaming a function there means changing its string
 * here too.
 */
export const entry: AreaEntry = {
  modals: [
    { id: 'apiKeyModal', load: apiKeys },
    { id: 'webhookModal', load: webhooks },
    { id: 'integrationMappingModal', load: mapping },
    { id: 'integrationIssuesModal', load: skippedItems },
    { id: 'clientMatchesModal', load: contacts },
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
    offer(apiKeys, 'loadApiKeys', 'openCreateApiKeyModal', 'revokeApiKey'),
    offer(
      webhooks,
      'deleteWebhookEndpoint',
      'loadWebhookEndpoints',
      'openAddWebhookModal',
      'testWebhookEndpoint',
      'viewWebhookDeliveries',
    ),
    offer(mapping, 'openIntegrationMapping'),
    offer(contacts, 'viewClientMatches'),
    offer(platform, 'disconnectFromPlatform', 'loadPlatformConfig', 'syncWithPlatform'),
    offer(skippedItems, 'viewIntegrationIssues'),
    offer(() => import('./sync-activity.ts'), 'viewIntegrationSyncLog'),
  ],
  fills: [fill(warnOfLinkSales, async () => (await import('./link-sales.ts')).warnOfMissingSales())],
  settings: [
    {
      section: 'integrations',
      title: 'Connected services',
      isOffered: isAtHome,
      // Loading waits until the block is shown. The container is kept by showIntegrations, which
      // draws into it again after later changes.
      show: async (container) => (await integrations()).showIntegrations(container),
    },
    {
      section: 'integrations',
      title: 'Velmora Platform',
      isOffered: isAtHome,
      // Shares the section id with the block above but gets its own call, and draws its whole
      // panel before asking for the configuration.
      show: async (container) => (await platform()).showPlatform(container),
    },
    {
      section: 'api-keys',
      title: 'API keys',
      isOffered: isAtHome,
      show: async (container) => (await apiKeys()).showApiKeys(container),
    },
    {
      section: 'api-keys',
      title: 'Webhooks',
      isOffered: isAtHome,
      // Second block under the api-keys section, loaded separately from the keys themselves.
      show: async (container) => (await webhooks()).showWebhooks(container),
    },
  ],
};

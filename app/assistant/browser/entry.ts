// What the assistant offers to the page. Nothing of it is there before the first screen stands.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { request } from '../../frame/browser/request.ts';
import { state } from '../../frame/browser/state.ts';
import { applyAssistantName, getAssistantName } from './chat/persona.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'staged',
      contentId: 'stagedContent',
      title: 'AI Staged',
      icon: 'assistant',
      group: 'Tools',
      isOffered: () => state.role !== 'contractor',
      count: async () => (await request('GET', '/api/staged-transactions/count')).pending_count,
      load: () => import('./staged/staged-view.ts'),
    },
  ],
  published: [offer(() => import('./chat/panel.ts'), 'sendAIMessage', 'toggleAIChat')],
  publishedAtOnce: { applyAssistantName, getAssistantName },
  settings: [
    {
      section: 'ai-assistant',
      title: 'Model and key',
      show: async (container) => (await import('./settings/settings.ts')).AIAgentSettings.init(container),
    },
  ],
  async onCompanyOpened() {
    if (state.role === 'contractor') return;
    (await import('./chat/launcher.ts')).showLauncher();
    await (await import('./staged/inbox.ts')).StagedInbox.refresh();
  },
};

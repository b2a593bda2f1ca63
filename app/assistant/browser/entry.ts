// What the assistant offers to the page. Nothing of it is there before the first screen stands.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { assistantTools, fill } from '../../frame/browser/places.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged, state } from '../../frame/browser/state.ts';
import { AIAvatar } from './avatar/character.ts';
import { applyAssistantName, getAssistantName } from './chat/persona.ts';
import { inForm, inHeader } from './chat/tools.ts';
import { offerChat } from './chat/visibility.ts';

/**
 * Describes the assistant's area to the page: its view, functions, settings and what happens on
 * loading and on opening a company. Most screens stand behind dynamic imports, so their code is
 * fetched at first use; what is published at once or filled into places is imported with the
 * entry. The role in state decides who gets the staged work.
 */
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
  published: [offer(() => import('./chat/panel.ts'), 'sendAIMessage', 'toggleAIChat', 'toggleVoiceInput')],
  publishedAtOnce: { AIAvatar, applyAssistantName, getAssistantName },
  settings: [
    {
      section: 'ai-assistant',
      title: 'Model and key',
      show: async (container) => (await import('./settings/settings.ts')).AIAgentSettings.init(container),
    },
  ],
  fills: [fill(assistantTools, { inHeader, inForm })],
  onLoad: () => onCompanyChanged(offerChat),
  async onCompanyOpened() {
    (await import('./chat/launcher.ts')).showLauncher();
    // The launcher appears for contractors too; only the inbox is kept from them, in line with
    // isOffered above.
    if (state.role === 'contractor') return;
    await (await import('./staged/inbox.ts')).StagedInbox.refresh();
  },
};

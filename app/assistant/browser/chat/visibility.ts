// Whether the chat is on screen, and who may have it there.
import { remoteClient } from '../../../frame/browser/requests/remote-client.ts';
import { state } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';

let isOpen = false;

export const isChatOpen = (): boolean => isOpen;

/** Contractors only record their time. Staff for clients only have no company here, in whose name the model could be asked. */
export const mayAsk = (): boolean =>
  state.user !== null &&
  state.companyId !== null &&
  state.role !== 'contractor' &&
  (!remoteClient.isOn || remoteClient.ownCompany !== null);

export function offerChat(): void {
  document.documentElement.classList.toggle('without-assistant', !mayAsk());
}

export function showChat(isShown: boolean): void {
  isOpen = isShown;
  document.getElementById('aiChatPanel')?.classList.toggle('open', isShown);
  document.getElementById('aiChatOverlay')?.classList.toggle('visible', isShown);
  document.documentElement.classList.toggle('assistant-open', isShown);
}

export async function openAISettings(): Promise<void> {
  showChat(false);
  await showContent('settings', 'ai-assistant');
}

// The chat beside the screens. It stands outside of them, so that it stays in reach while a form is open.
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { onSignedOut } from '../../../frame/browser/state.ts';
import { mountAvatar } from '../avatar/bar.ts';
import { mountVoice, refreshVoice } from '../voice/controls.ts';
import { clearAIConversation, loadAIUsage, sendAIMessage } from './conversation.ts';
import { refreshAIModelBar } from './model-bar.ts';
import { applyAssistantName } from './persona.ts';
import { isChatOpen, mayAsk, openAISettings, showChat } from './visibility.ts';

export { toggleVoiceInput } from '../voice/controls.ts';
export { sendAIMessage } from './conversation.ts';

// Both pieces are added to the body as soon as this module is loaded. The handlers are wrapped in
// arrow functions so that the click event isn't passed on as an argument.
drawInto<HTMLElement>(
  document.body,
  html`<div id="aiChatOverlay" data-assistant @click=${() => toggleAIChat()}></div>`,
);
const panel = drawInto<HTMLElement>(
  document.body,
  html`<aside id="aiChatPanel" data-assistant aria-labelledby="aiChatName">
    <header class="ai-chat-header">
      <h2 id="aiChatName" data-assistant-name></h2>
      <span id="aiUsageDisplay"></span>
      <span class="ai-chat-actions">
        <button type="button" class="row-button" title="Clear the conversation" aria-label="Clear the conversation"
          @click=${() => clearAIConversation()}>${icon('repeat')}</button>
        <button type="button" class="row-button" title="Settings of the assistant" aria-label="Settings of the assistant"
          @click=${() => openAISettings()}>${icon('more')}</button>
        <span id="aiVoiceHead"></span>
        <button type="button" class="row-button" title="Close" aria-label="Close" @click=${() => toggleAIChat()}>${icon('close')}</button>
      </span>
    </header>
    <div id="aiModelBar" hidden></div>
    <div id="aiVoiceBar" hidden></div>
    <div id="aiVoiceNudge" hidden></div>
    <div id="aiChatMessages" role="log" tabindex="0" aria-label="Conversation"></div>
    <p id="aiTypingIndicator" role="status" hidden><span data-assistant-name></span> is working…</p>
    <form class="ai-chat-entry">
      <textarea id="aiChatInput" rows="1" aria-label="Your question"></textarea>
      <span id="aiVoiceEntry"></span>
      <button type="submit" id="aiChatSend" class="row-button" title="Send" aria-label="Send">${icon('up')}</button>
    </form>
  </aside>`,
);
/**
 * Looked up only after the panel has been drawn, since the field does not exist before. The same
 * holds for the calls below.
 */
const field = document.getElementById('aiChatInput') as HTMLTextAreaElement;

mountAvatar(panel.querySelector('.ai-chat-header')!);
mountVoice();
initAIChat();
clearAIConversation();

/**
 * Connects the ways to send, the growing field and the ways to close. It runs once per page, when
 * the module loads, so no listener is added twice.
 */
function initAIChat(): void {
  panel.querySelector('form')!.addEventListener('submit', (event) => {
    event.preventDefault();
    void sendAIMessage();
  });
  field.addEventListener('keydown', (event) => {
    // Shift+Enter keeps its line break. While an input method is composing, Enter confirms the
    // characters and must not send half a word.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void sendAIMessage();
  });
  // It grows with what is written.
  field.addEventListener('input', () => {
    // The height is cleared first because scrollHeight is never less than the current height, so
    // the field could not shrink again after text is deleted.
    field.style.height = '';
    // A scrollHeight of 38 gives 40px, and one of 200 stops at 160px, after which the text
    // scrolls.
    field.style.height = `${Math.min(field.scrollHeight + 2, 160)}px`;
  });
  document.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape' && isChatOpen()) toggleAIChat();
  });
  onSignedOut(() => showChat(false));
}

/**
 * Only opening asks for permission. Closing must work even when the user has lost the right to ask
 * in the meantime.
 */
export function toggleAIChat(): void {
  const opens = !isChatOpen();
  if (opens && !mayAsk()) return;
  showChat(opens);
  if (!opens) return;
  // The panel is shown before this, as a hidden field cannot take the focus. The requests that
  // follow are not awaited, so typing can start while they run.
  field.focus();
  void loadAIUsage();
  void refreshAIModelBar();
  refreshVoice();
  applyAssistantName();
}

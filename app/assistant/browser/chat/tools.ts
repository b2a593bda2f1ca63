// The buttons that lead to the chat and to what waits for the user.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';

/**
 * The panel is loaded at the first click, which also draws it into the page. Later calls get the
 * same module and only toggle it.
 */
export const toggleChat = async (): Promise<void> => (await import('./panel.ts')).toggleAIChat();
const openInbox = async () => (await import('../staged/inbox.ts')).StagedInbox.open();

/**
 * The badge starts hidden. The title and label of the launcher are first texts, which
 * applyAssistantName replaces with the assistant's name through data-assistant-title.
 */
export const inHeader: Content = html`<button type="button" id="stagedInboxBadge" class="header-button assistant-tool" data-assistant
    title="Staged transactions awaiting your review" hidden @click=${openInbox}><span class="assistant-word">Staged</span> <span id="stagedInboxCount" class="badge"></span></button>
  <button type="button" id="assistantLauncher" class="header-button assistant-tool" data-assistant data-assistant-title
    title="Ask the assistant (Ctrl+K)" aria-label="Ask the assistant (Ctrl+K)" @click=${toggleChat}>${icon('assistant')}</button>`;

/**
 * The same button for a form, marked in the same way so that it is renamed along with the
 * launcher.
 */
export const inForm: Content = html`<button type="button" class="modal-maximize-btn assistant-tool" data-assistant data-assistant-title
  title="Ask the assistant (Ctrl+K)" aria-label="Ask the assistant (Ctrl+K)" @click=${toggleChat}>${icon('assistant')}</button>`;

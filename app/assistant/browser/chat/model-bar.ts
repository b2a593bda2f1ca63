// Which model answers and who pays for it, and the offer to talk about more than the books.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { request } from '../../../frame/browser/request.ts';
import { openAISettings } from './visibility.ts';

/**
 * The server's answer about the assistant. A key of the user's own counts only when byo_enabled
 * and has_key are both true, and a null model then stands for claude-sonnet-5.
 */
export interface AgentConfig {
  byo_enabled: boolean;
  has_key: boolean;
  key_last4: string | null;
  model: string | null;
  general_chat: boolean;
  learning_enabled: boolean;
  unasked_enabled: boolean;
}

/**
 * An id that is missing here is shown as it is, so a new model still gets a readable bar.
 */
export const AI_MODEL_NAMES: Record<string, string> = {
  'claude-opus-5': 'Opus 5',
  'claude-opus-4-8': 'Opus 4.8',
  'claude-sonnet-5': 'Sonnet 5',
  'claude-haiku-4-5-20251001': 'Haiku 4.5',
  'claude-fable-5': 'Fable 5',
};
/**
 * A new Opus model has to be added here as well as to the names above. Otherwise the bar offers a
 * switch to Opus to somebody who already runs it.
 */
const opusModels = ['claude-opus-5', 'claude-opus-4-8'];

type FullChat = 'on' | 'available' | 'needs-key';
/** Null until it is known. */
let aiFullChatState: FullChat | null = null;
/**
 * False until a configuration has arrived. A later request that fails leaves the last known answer
 * in place.
 */
let learns = false;

/** Whether somebody hears of what users answer. Otherwise there is nothing to ask them. */
export const learningIsOn = (): boolean => learns;

export async function refreshAIModelBar(): Promise<void> {
  const bar = document.getElementById('aiModelBar')!;
  // A failure becomes null, which hides the bar and ends the refresh before the remembered state
  // or the hints are touched.
  const config = await request<AgentConfig>('GET', '/api/ai/agent-config').catch(() => null);
  bar.hidden = !config;
  if (!config) return;
  learns = config.learning_enabled;
  const hasOwnKey = config.byo_enabled && config.has_key;
  // The missing key is tested first, so general_chat without a usable key still gives 'needs-key'.
  aiFullChatState = !hasOwnKey ? 'needs-key' : config.general_chat ? 'on' : 'available';
  applyFullChatHint();
  draw(bar, barTemplate(hasOwnKey ? (config.model ?? 'claude-sonnet-5') : null));
}

function barTemplate(ownModel: string | null): Content {
  // Null means that the included model answers. With 'claude-opus-4-8' the bar reads "Opus 4.8
  // (your key)" and its button is a muted "Change →", as there is nothing left to offer.
  const isOpus = ownModel !== null && opusModels.includes(ownModel);
  const [name, source] = ownModel ? [AI_MODEL_NAMES[ownModel] ?? ownModel, 'your key'] : ['Haiku 4.5', 'included'];
  const [text, title] = !ownModel
    ? [
        'Use your own key for Opus →',
        'Bring your own Anthropic API key to run Opus, remove the monthly limit and turn on Full chat',
      ]
    : isOpus
      ? ['Change →', 'Change model or API key']
      : ['Switch to Opus →', 'Switch to Claude Opus — the most capable agent'];
  return html`<span title="The Claude model currently powering this assistant">${icon('assistant')}Running: <strong>${name}</strong> (${source})</span>
    <button type="button" class=${isOpus ? 'btn-link text-muted' : 'btn-link'} title=${title} @click=${openAISettings}>${text}</button>`;
}

const hints: Record<FullChat, { title: string; text: string; link?: string }> = {
  on: {
    title: 'Full chat is on.',
    text: 'Ask me anything, from drafting a letter to explaining a concept, and I still run the app for you.',
  },
  available: {
    title: 'Optional: Full chat.',
    text: 'Your key is connected, so I can also work as a full AI chat: drafting emails and letters, explaining concepts, answering general questions, while still running the app for you.',
    link: 'Turn it on →',
  },
  'needs-key': {
    title: 'Optional: Full chat.',
    text: 'Bring your own Anthropic API key and I can also work as a full AI chat: drafting emails and letters, explaining concepts, answering general questions, while still running the app for you.',
    link: 'Set it up →',
  },
};

export function applyFullChatHint(): void {
  // While the state is null there is no hint, and the places for it in the conversation stay
  // hidden.
  const hint = aiFullChatState && hints[aiFullChatState];
  for (const place of document.querySelectorAll<HTMLElement>('#aiChatMessages .ai-fullchat-hint')) {
    place.hidden = !hint;
    if (!hint) continue;
    const link =
      hint.link && html` <button type="button" class="btn-link" @click=${openAISettings}>${hint.link}</button>`;
    draw(place, html`<strong>${hint.title}</strong> ${hint.text}${link}`);
  }
}

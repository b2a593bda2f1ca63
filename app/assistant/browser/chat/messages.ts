// What stands in the chat: messages as plain text, the steps of the assistant's work, and whether an answer has helped.
import { addStyles, type Content, draw, drawInto, html } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { countOf } from '../../../frame/common/words.ts';
import { AIAvatar, onCharacterChanged } from '../avatar/character.ts';
import styles from './chat.css' with { type: 'text' };
import { handleAIResponseFeedback } from './feedback.ts';
import { getAssistantName } from './persona.ts';

// Builds what appears in the chat's list: messages, steps, the chip for staged items and the
// welcome card. New entries go through append, which does nothing when the list isn't in the page
// and otherwise scrolls to the end. A streamed answer goes through startMessage, growMessage and
// finishMessage in this order, and addMessageToChat does it in one go. The welcome card is drawn
// with gaps that applyPersonaGreeting fills, then and whenever the character changes.
addStyles(styles);
onCharacterChanged(applyPersonaGreeting);

export type Role = 'user' | 'assistant';

const list = () => document.getElementById('aiChatMessages');

/**
 * Returns null when the chat isn't in the page, so callers that go on with the element have to
 * check it.
 */
function append(content: Content): HTMLElement | null {
  const place = list();
  if (!place) return null;
  const element = drawInto<HTMLElement>(place, content as never);
  scrollToEnd();
  return element;
}

export function scrollToEnd(): void {
  const place = list();
  if (place) place.scrollTop = place.scrollHeight;
}

/**
 * Gives each finished answer its own number for the ids of its feedback row and text box. It isn't
 * reset with the conversation, so no id comes twice while the page lives.
 */
let aiFeedbackCounter = 0;

/** With an action, the message says that its form is open. */
export function addMessageToChat(role: Role, content: string, action?: { type?: string } | null): HTMLElement | null {
  const message = startMessage(role, content);
  if (message && action?.type)
    drawInto(message, html`<p class="ai-action-indicator">${icon('done')}Action staged - modal opened</p>`);
  // Only answers can be rated, so the user's own messages get no buttons.
  if (message && role === 'assistant') finishMessage(message);
  return message;
}

/** A message that still grows. */
export function startMessage(role: Role, content: string): HTMLElement | null {
  return append(html`<div class="ai-message ai-message-${role}"><div class="ai-bubble">${content}</div></div>`);
}

export function growMessage(message: HTMLElement, piece: string): void {
  // A string given to append becomes a text node, so any markup in an answer shows as plain
  // characters.
  message.querySelector('.ai-bubble')!.append(piece);
  scrollToEnd();
}

/** Asks whether the answer has helped. */
export function finishMessage(message: HTMLElement): void {
  aiFeedbackCounter += 1;
  const number = aiFeedbackCounter;
  const button = (direction: 'up' | 'down', title: string, mark: Content) =>
    html`<button type="button" class="ai-feedback-btn" title=${title} aria-label=${title}
      @click=${(event: Event) => handleAIResponseFeedback(number, direction, event.currentTarget as HTMLElement)}>${mark}</button>`;
  const row = drawInto<HTMLElement>(
    message,
    html`<div class="ai-feedback-row" id="aiFeedback_${number}">
      ${button('up', 'Helpful', icon('helpful'))}${button('down', 'Not helpful', icon('helpful'))}</div>`,
  );
  // Copies the text as it stands now for the feedback to send, so this has to run after the last
  // piece was added.
  row.dataset.messageContent = message.querySelector('.ai-bubble')!.textContent!;
  scrollToEnd();
}

/**
 * Icon and words for each tool of the agent, by the tool's name.
 */
const steps: Record<string, [icon: IconName, label: string]> = {
  open_view: ['window', 'Opening'],
  read_form: ['eye', 'Reading the form'],
  read_screen: ['eye', 'Reading the screen'],
  set_field: ['edit', 'Filling a field'],
  select_option: ['down', 'Choosing an option'],
  click: ['forward', 'Clicking'],
  get_financial_summary: ['report', 'Checking the numbers'],
  get_account_balance: ['report', 'Looking up a balance'],
  find_party: ['search', 'Looking up a name'],
  query_books: ['search', 'Looking up records'],
  search_help: ['help', 'Checking the help docs'],
  list_openers: ['search', 'Finding the right screen'],
  read_options: ['search', 'Searching options'],
};

/** So that the user can watch the assistant work. */
export function addAgentStepToChat(toolName: string, input: Record<string, unknown> = {}): void {
  // A tool that isn't listed shows under its own name. Where detailOf finds something more exact
  // in the input, that replaces the label.
  const [name, label] = steps[toolName] ?? ['more', toolName];
  append(html`<p class="ai-agent-step">${icon(name)}${detailOf(toolName, input) ?? label}…</p>`);
}

/**
 * Names what a step works on, or returns null so that the general label is used. A target
 * "openInvoiceModal" loses its beginning and its end and becomes "Opening Invoice".
 */
function detailOf(toolName: string, { target, locator, value }: Record<string, unknown>): string | null {
  if (toolName === 'open_view' && target)
    return `Opening ${String(target)
      .replace(/^open/, '')
      .replace(/Modal$/, '')
      .trim()}`;
  // A uid says nothing to anybody.
  if (toolName === 'click' && locator) return `Clicking "${captionAt(String(locator))}"`;
  if (toolName === 'select_option' && value) return `Selecting "${value}"`;
  return null;
}

function captionAt(locator: string): string {
  // The locator comes from the tool's input and may hold quotes or other special characters, which
  // would break the selector without escaping.
  const element = document.querySelector(`[data-uid="${CSS.escape(locator)}"]`);
  // Prefers the visible text, with runs of white space made into one space. A button with only an
  // icon has none, so its aria-label follows, and at last the locator itself.
  return element?.textContent?.replace(/\s+/g, ' ').trim() || element?.getAttribute('aria-label') || locator;
}

export function addStagedChipToChat(count: number, open: () => unknown): void {
  // The item has been put aside already; the click only opens the window where it is reviewed.
  append(html`<div class="ai-message ai-message-assistant"><button type="button" class="ai-bubble ai-staged-chip" @click=${open}
    >${icon('clock')}<span>${countOf(count, 'item')} staged for your review — click to open the Staged window (review & approve or decline).</span></button></div>`);
}

const examples = [
  'Write a check to ABC Corp for $1000',
  'Create an invoice for Customer X',
  'Show me unpaid invoices',
  "What's my accounts receivable balance?",
];
/**
 * For the orb and for no avatar, which have no greeting of their own.
 */
const NEUTRAL_WELCOME_INTRO = 'I can help you create transactions, find information, and navigate the app.';

/** Begins the chat anew. `ask` puts an example into the field. */
export function showWelcome(ask: (example: string) => void): void {
  // Needs the list to be in the page. Icon, heading and introduction stay empty here, and the hint
  // stays hidden until somebody fills it.
  draw(
    list()!,
    html`<div class="ai-welcome">
      <div class="ai-welcome-icon"></div>
      <h4></h4>
      <p class="ai-powered">Powered by Claude from Anthropic</p>
      <p class="ai-welcome-intro"></p>
      <p class="ai-examples">Try saying:</p>
      <ul>${examples.map((example) => html`<li><button type="button" class="btn-link" @click=${() => ask(example)}>${example}</button></li>`)}</ul>
      <p class="ai-fullchat-hint" hidden></p>
    </div>`,
  );
  applyPersonaGreeting();
}

export function applyPersonaGreeting(): void {
  const character = AIAvatar.getCharacter();
  const persona = AIAvatar.persona(character);
  const face = AIAvatar.thumb(character);
  // The character can change before the chat is in the page or after the card has gone. The loop
  // then has nothing to do.
  for (const card of list()?.querySelectorAll('.ai-welcome') ?? []) {
    card.querySelector('.ai-welcome-intro')!.textContent = persona?.greeting ?? NEUTRAL_WELCOME_INTRO;
    // Without a persona the heading names the product instead of a character, and the general icon
    // stands in for the face.
    card.querySelector('h4')!.textContent = persona ? getAssistantName() : 'Velmora Core AI';
    draw(card.querySelector('.ai-welcome-icon')!, face ? html`<img src=${face} alt="">` : icon('assistant'));
  }
}

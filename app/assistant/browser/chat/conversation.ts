// Asking and answering. A question belongs to its company and its session: when either changes it ends, with all that was said.
import { isAborted, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, onSignedOut } from '../../../frame/browser/state.ts';
import { AIAgentRunner, type Reply, type Usage } from '../agent/agent-loop.ts';
import { AIAvatar } from '../avatar/character.ts';
import { captureFromOpenForm } from '../staged/capture.ts';
import { speakAI } from '../voice/reading.ts';
import { cancelSpeech } from '../voice/speaking.ts';
import { aiConversationHistory, forgetConversation } from './history.ts';
import {
  addAgentStepToChat,
  addMessageToChat,
  addStagedChipToChat,
  finishMessage,
  growMessage,
  showWelcome,
  startMessage,
} from './messages.ts';
import { applyFullChatHint } from './model-bar.ts';

/**
 * Takes one question at a time from the input field to the agent and brings the answer back into
 * the chat, the history and the voice. This controller is both the lock against a second question
 * and the means to stop the running one. Whatever resumes after a wait has to check its own
 * signal, because the conversation may have been dropped in the meantime. The history gets the
 * question before the agent runs and the answer after it.
 */
let question: AbortController | null = null;

const inputField = () => document.getElementById('aiChatInput') as HTMLTextAreaElement;

for (const follow of [onCompanyChanged, onSignedOut]) follow(dropConversation);

function dropConversation(): void {
  question?.abort();
  // Lets go of the lock at once, so a new question needn't wait for the old one to wind down.
  question = null;
  cancelSpeech();
  forgetConversation();
  // Without the list of messages the chat isn't in the page, and there is no field to reset.
  if (!document.getElementById('aiChatMessages')) return;
  inputField().value = '';
  clearAIConversation();
  setAITyping(false);
}

/** Sends what stands in the field. */
export async function sendAIMessage(): Promise<void> {
  const text = inputField().value.trim();
  if (!text || question) return;
  inputField().value = '';
  // Setting the value from code fires no event, so listeners to the field's input are told here.
  inputField().dispatchEvent(new Event('input'));
  addMessageToChat('user', text);
  aiConversationHistory.push({ role: 'user', content: text });
  const asked = new AbortController();
  question = asked;
  setAITyping(true);
  try {
    await answer(text, asked.signal);
  } catch (error) {
    // An aborted question ends without a word, since its conversation is already gone.
    if (asked.signal.aborted || isAborted(error)) return;
    // fetch throws a TypeError when the network fails, and its message would tell the user little.
    // Other errors speak for themselves.
    const isUnreachable = error instanceof TypeError || !(error as Error).message;
    const reason = isUnreachable ? "I couldn't reach the AI service. Please try again." : (error as Error).message;
    addMessageToChat('assistant', `Sorry — ${reason}`);
  } finally {
    // After a drop, another question may already be running. The old one must not release its lock
    // or hide its typing indicator.
    if (question === asked) {
      question = null;
      setAITyping(false);
    }
  }
}

async function answer(text: string, signal: AbortSignal): Promise<void> {
  const live = new LiveAnswer();
  const reply = await AIAgentRunner.run(text, aiConversationHistory, {
    signal,
    onPiece: (piece) => live.grow(piece),
    onTool(name, input) {
      live.pause();
      addAgentStepToChat(name, input);
    },
  });
  // The agent may still return after an abort. Throwing here keeps the old answer out of the new
  // conversation; the same check follows the capture below.
  signal.throwIfAborted();
  const words = wordsOf(reply);
  live.finish(words);
  aiConversationHistory.push({ role: 'assistant', content: words });
  speakAI(words);
  const item = await captureFromOpenForm(text, words);
  signal.throwIfAborted();
  if (item) addStagedChipToChat(1, async () => (await import('../staged/inbox.ts')).StagedInbox.open());
  if (reply.usage) updateAIUsageDisplay(reply.usage);
}

const unfinished = "I stopped before this was finished. Ask me to go on, and I'll take it from there.";

/**
 * An unfinished reply keeps its text and gets the note as a second paragraph, or the note alone if
 * there is no text. A finished reply without text becomes 'Done.'
 */
const wordsOf = ({ text, isUnfinished }: Reply): string =>
  isUnfinished ? [text, unfinished].filter(Boolean).join('\n\n') : text || 'Done.';

/** The words as they come, between the steps of the work. */
class LiveAnswer {
  private message: HTMLElement | null = null;

  grow(piece: string): void {
    this.message ??= startMessage('assistant', '');
    if (this.message) growMessage(this.message, piece);
  }

  /** What comes after a step is a message of its own. */
  pause(): void {
    this.message = null;
  }

  /**
   * Adds only what the bubble lacks: after "You have 3", the answer "You have 3 open bills." adds
   * " open bills." If nothing was streamed since the last step, or the bubble isn't the beginning
   * of the answer, the whole answer becomes a message of its own.
   */
  finish(words: string): void {
    const said = this.message?.querySelector('.ai-bubble')?.textContent;
    if (this.message && said && words.startsWith(said)) {
      growMessage(this.message, words.slice(said.length));
      finishMessage(this.message);
    } else addMessageToChat('assistant', words);
  }
}

export function setAITyping(isTyping: boolean): void {
  document.getElementById('aiTypingIndicator')!.hidden = !isTyping;
  (document.getElementById('aiChatSend') as HTMLButtonElement).disabled = isTyping;
  const field = inputField();
  const hadFocus = document.activeElement === field;
  field.readOnly = isTyping;
  if (hadFocus) field.focus();
  AIAvatar.setState(isTyping ? 'thinking' : 'idle');
}

const warningPercent = 90;

export function updateAIUsageDisplay({ chats_used: used, chats_limit: limit }: Usage): void {
  const display = document.getElementById('aiUsageDisplay')!;
  // With a limit of 0 this is no usable number, so both lines below check the limit first. 45 of
  // 50 gives 90 and already warns.
  const percent = Math.round((used / limit) * 100);
  display.textContent = limit > 0 ? `${used}/${limit} chats (${percent}%)` : '';
  display.classList.toggle('usage-warning', limit > 0 && percent >= warningPercent);
}

/** A service that doesn't answer leaves the line as it is. */
export async function loadAIUsage(): Promise<void> {
  const usage = await request<Usage>('GET', '/api/ai/usage').catch(() => null);
  if (usage) updateAIUsageDisplay(usage);
}

export function clearAIConversation(): void {
  forgetConversation();
  // A chosen example is only put into the field; the user still sends it.
  showWelcome((example) => {
    inputField().value = example;
    inputField().focus();
  });
  applyFullChatHint();
}

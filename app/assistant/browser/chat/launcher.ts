// The way into the chat on every screen: buttons, Ctrl+K, and the assistant's name typed outside of fields. The chat itself loads when it
// is first opened.
import { onBrandLoaded } from '../../../frame/browser/branding.ts';
import { onCharacterChanged } from '../avatar/character.ts';
import { applyAssistantName, getAssistantName } from './persona.ts';
import { toggleChat } from './tools.ts';
import { isChatOpen, mayAsk, offerChat } from './visibility.ts';

/**
 * Listens to the keyboard of the whole page and opens or closes the chat, by shortcut or by the
 * assistant's typed name. showLauncher may run many times, but the listeners are added only the
 * first time.
 */
const longestPauseMs = 1500;

let isListening = false;

/** Runs each time that a company has opened. */
export function showLauncher(): void {
  if (!isListening) start();
  offerChat();
  applyAssistantName();
}

function start(): void {
  isListening = true;
  onBrandLoaded(applyAssistantName);
  onCharacterChanged(applyAssistantName);
  document.addEventListener('keydown', (event) => {
    // metaKey is the Command key on a Mac. Where the user may not ask, the browser keeps its own
    // use of the keys.
    if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'k' && mayAsk()) {
      event.preventDefault();
      void toggleChat();
    }
  });
  initTypedSummon();
}

const isTyping = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.matches('input, textarea, select') || target.isContentEditable);

function initTypedSummon(): void {
  let typed = '';
  let lastKeyAt = 0;
  document.addEventListener('keydown', (event) => {
    const { key, target, ctrlKey, metaKey, altKey } = event;
    if (isTyping(target) || ctrlKey || metaKey || altKey) return;
    if (isChatOpen()) {
      typed = '';
      return;
    }
    if (event.timeStamp - lastKeyAt > longestPauseMs) typed = '';
    lastKeyAt = event.timeStamp;
    if (key === 'Backspace') {
      typed = typed.slice(0, -1);
      return;
    }
    // Named keys such as Shift are longer than one character and leave the typed letters alone.
    if (key.length > 1 && key !== 'Enter') return;
    const name = getAssistantName().toLowerCase();
    if ((key === ' ' || key === 'Enter') && typed === name && mayAsk()) {
      event.preventDefault();
      typed = '';
      void toggleChat();
    } else if (key !== 'Enter') {
      const letter = key.toLowerCase();
      // Keeps the longest usable beginning. With the name "velka", "ve" and then "v" gives "vev",
      // which doesn't fit, so it starts again at "v". A letter that can't begin the name clears
      // everything.
      typed = [typed + letter, letter].find((text) => name.startsWith(text)) ?? '';
    }
  });
}

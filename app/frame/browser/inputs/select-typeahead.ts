// Letter search in ordinary selects, in place of the browser's own: 'r' finds '6400 - Rent' although the text begins
// with a number. Every step is announced as a change, since forms work out amounts from it.
import { beginsWord } from './option-ranking.ts';

const idleMs = 1000;
const wordBreak = /[\s\-–—_/(:.]/;

const search = { typed: '', select: null as HTMLSelectElement | null, lastKeyAt: 0 };

/** The page-wide listener; called once, when the page starts. */
export function watchSelectKeys(): void {
  document.addEventListener('keydown', (event) => {
    if (event.target instanceof HTMLSelectElement) handleKey(event.target, event);
  });
}

function handleKey(select: HTMLSelectElement, event: KeyboardEvent): void {
  if (event.ctrlKey || event.altKey || event.metaKey || event.defaultPrevented) return;
  const isErasing = event.key === 'Backspace';
  if (!isErasing && event.key.length !== 1) return;
  if (select !== search.select || event.timeStamp - search.lastKeyAt > idleMs) search.typed = '';
  // A blank opens the list, as everywhere; it only belongs to a search that has begun.
  if (event.key === ' ' && search.typed === '') return;
  event.preventDefault();
  search.select = select;
  search.lastKeyAt = event.timeStamp;
  if (isErasing) {
    search.typed = search.typed.slice(0, -1);
    return;
  }
  search.typed += event.key.toLowerCase();
  const isRepeat = search.typed.length > 1 && new Set(search.typed).size === 1;
  const found = isRepeat
    ? findOption(select, search.typed[0]!, select.selectedIndex)
    : findOption(select, search.typed, -1);
  if (found === null || found === select.selectedIndex) return;
  select.selectedIndex = found;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

/**
 * The first option behind `from`, going around the end, whose text begins with what was typed; else the first in
 * which a word does; else the first that contains it.
 */
function findOption(select: HTMLSelectElement, typed: string, from: number): number | null {
  const { options } = select;
  let inWord: number | null = null;
  let anywhere: number | null = null;
  for (let step = 1; step <= options.length; step += 1) {
    const index = (from + step) % options.length;
    const option = options[index]!;
    if (option.disabled || option.value === '') continue;
    const text = option.text.replace(/^[\s└─]+/, '').toLowerCase();
    const first = text.indexOf(typed);
    if (first === 0) return index;
    if (first < 0) continue;
    anywhere ??= index;
    if (inWord === null && beginsWord(text, typed, first, wordBreak)) inWord = index;
  }
  return inWord ?? anywhere;
}

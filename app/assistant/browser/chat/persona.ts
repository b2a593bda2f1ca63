// The name by which the assistant goes: what the user calls it, else that of the chosen character, else the brand's.
import { branding } from '../../../frame/browser/branding.ts';
import { readStored } from '../../../frame/browser/storage.ts';
import { AIAvatar } from '../avatar/character.ts';

export const nameKey = 'aiAssistantName';

export function getAssistantName(): string {
  const custom = readStored(nameKey)?.trim();
  if (custom) return custom;
  const character = AIAvatar.getCharacter();
  if (AIAvatar.persona(character)) return AIAvatar.label(character);
  return /corvanta/i.test(branding().app.name) ? 'Wrenlo' : 'Velka';
}

/** Brings whatever names the assistant up to date. */
export function applyAssistantName(): void {
  const name = getAssistantName();
  for (const element of document.querySelectorAll('[data-assistant-name]')) element.textContent = name;
  for (const element of document.querySelectorAll<HTMLElement>('[data-assistant-title]')) {
    element.title = `Ask ${name} (Ctrl+K)`;
    element.ariaLabel = element.title;
  }
  document.getElementById('aiChatInput')?.setAttribute('placeholder', `Ask ${name}`);
}

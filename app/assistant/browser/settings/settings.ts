// The assistant's settings: whose model answers, what it may talk about and learn from, and how it is called. The key belongs to the
// installation, so its primary administrator alone changes it; names are this browser's.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { type Character, characters } from '../../common/characters.ts';
import type { Usage } from '../agent/agent-loop.ts';
import { faceOf } from '../avatar/bar.ts';
import { AIAvatar } from '../avatar/character.ts';
import type { AgentConfig } from '../chat/model-bar.ts';
import { applyAssistantName, getAssistantName, nameKey } from '../chat/persona.ts';
import { wakeWordsKey } from '../voice/hands-free.ts';
import styles from './settings.css' with { type: 'text' };

addStyles(styles);

const configPath = '/api/ai/agent-config';

const models: Record<string, string> = {
  'claude-opus-5': 'Claude Opus 5 — most capable (best for complex, multi-step work)',
  'claude-sonnet-5': 'Claude Sonnet 5 — balanced speed and capability',
  'claude-haiku-4-5-20251001': 'Claude Haiku 4.5 — fastest and cheapest',
  'claude-fable-5': 'Claude Fable 5',
};
const usualModel = 'claude-sonnet-5';
const shortLabel = (model: string) => (models[model] ?? model).split(' — ')[0]!;

export const AIAgentSettings = { init };

let container: HTMLElement;
let config: AgentConfig;

async function init(place: HTMLElement): Promise<void> {
  container = place;
  config = await request<AgentConfig>('GET', configPath);
  show();
}

const find = <Element extends HTMLElement>(id: string) => document.getElementById(id) as Element;
const isOn = (id: string) => find<HTMLInputElement>(id).checked;

function show(): void {
  draw(container, [ownTemplate(), state.user?.isPrimaryAdmin ? installationTemplate() : nothing]);
  showCharacter();
  void showStatus();
}

function installationTemplate(): TemplateResult {
  const { byo_enabled, has_key, key_last4, general_chat, learning_enabled, unasked_enabled, model } = config;
  const showFields = () => (find('aiByoFields').hidden = !isOn('aiByoToggle'));
  return html`
    ${switchRow({ id: 'aiByoToggle', title: 'Use my own Anthropic key', hint: 'Billed to your account, without a monthly limit.', isOn: byo_enabled, onChange: showFields })}
    <div id="aiByoFields" ?hidden=${!byo_enabled}>
      <label class="setting"><span><strong>API key</strong><p>It is kept encrypted, and nobody gets to see it again.</p></span>
        <input class="form-input" id="aiApiKey" autocomplete="off" spellcheck="false" placeholder="sk-ant-…"
          .value=${has_key ? `••••••••${key_last4 ?? ''}` : ''} @focus=${(event: Event) => (event.target as HTMLInputElement).select()}></label>
      <label class="setting"><span><strong>Model</strong></span>
        <select class="form-select" id="aiModel">${Object.entries(models).map(
          ([id, label]) => html`<option value=${id} ?selected=${id === (model ?? usualModel)}>${label}</option>`,
        )}</select></label>
      ${switchRow({ id: 'aiGeneralChat', title: 'Full chat', hint: 'It may also help with letters, explanations and general questions.', isOn: general_chat })}
    </div>
    ${switchRow({ id: 'aiLearning', title: 'Let the assistant learn from corrections', hint: 'Your requests, and what you changed in forms that it had filled, go to the maker.', isOn: learning_enabled })}
    ${switchRow({ id: 'aiUnasked', title: 'Let screens ask the AI by themselves', hint: 'The risk review of the CFO center sends names and amounts of what it has found whenever it opens, which may use up an included chat.', isOn: unasked_enabled })}
    <div class="save-bar"><span id="aiTestResult" role="status"></span>
      ${has_key ? html`<button type="button" class="btn btn-quiet text-danger" id="aiClearBtn" @click=${clearKey}>Remove key</button>` : nothing}
      <button type="button" class="btn" id="aiTestBtn" @click=${test}>Test</button>
      <button type="button" class="btn btn-primary" id="aiSaveBtn" @click=${save}>Save</button></div>`;
}

function ownTemplate(): TemplateResult {
  const keep = (key: string) => (event: Event) => {
    writeStored(key, (event.target as HTMLInputElement).value.trim() || null);
    applyAssistantName();
    showName();
  };
  return html`<div class="setting"><p id="aiStatusLine"></p></div>
    <label class="setting"><span><strong>Its name</strong><p>In this browser.</p></span>
      <input class="form-input" id="aiAssistantNameInput" maxlength="40" placeholder=${getAssistantName()}
        .value=${readStored(nameKey) ?? ''} @change=${keep(nameKey)}></label>
    <label class="setting"><span><strong>Further wake words</strong><p>Names to which it also answers when you go hands-free, separated by commas.</p></span>
      <input class="form-input" id="aiWakeWordsInput" maxlength="200" .value=${readStored(wakeWordsKey) ?? ''} @change=${keep(wakeWordsKey)}></label>
    <div class="setting ai-character"><span><strong>Character</strong><p id="aiAvatarBlurb"></p></span><div id="aiAvatarPicker">${characters.map(characterButton)}</div></div>`;
}

function characterButton(id: Character): TemplateResult {
  const persona = AIAvatar.persona(id);
  const choose = () => {
    AIAvatar.setCharacter(id);
    showCharacter();
  };
  return html`<button type="button" class="ai-avatar-choice" data-avatar=${id} title=${persona?.blurb ?? nothing} @click=${choose}>
    ${faceOf(id)}<span>${AIAvatar.label(id)}</span>${persona ? html`<small>${persona.tagline}</small>` : nothing}</button>`;
}

function showCharacter(): void {
  const current = AIAvatar.getCharacter();
  for (const button of find('aiAvatarPicker').querySelectorAll('button'))
    button.ariaPressed = String(button.dataset.avatar === current);
  find('aiAvatarBlurb').textContent = AIAvatar.persona(current)?.blurb ?? '';
  showName();
}

/** What it is called as long as the user has no name for it. */
function showName(): void {
  if (!readStored(nameKey)) find<HTMLInputElement>('aiAssistantNameInput').placeholder = getAssistantName();
}

/** Says who answers, and how much of the month is used. */
async function showStatus(): Promise<void> {
  const place = find('aiStatusLine');
  if (config.byo_enabled && config.has_key) {
    const chat = config.general_chat ? html`<strong>Full chat is on.</strong>` : 'Full chat is off (app help only).';
    draw(
      place,
      html`<strong>Using your own key</strong> — model: <strong>${shortLabel(config.model ?? usualModel)}</strong>. Billed to your Anthropic account (no monthly limit). ${chat}`,
    );
    return;
  }
  const usage = await request<Usage>('GET', '/api/ai/usage').catch(() => null);
  const counts =
    usage?.chats_limit === undefined
      ? ''
      : html` — <strong>${usage.chats_used ?? 0} / ${usage.chats_limit}</strong> chats used this month.`;
  draw(place, html`Using <strong>included AI (Haiku)</strong>${counts}`);
}

/** A key that stands there as dots is the stored one. */
function readKey(): string | undefined {
  const typed = find<HTMLInputElement>('aiApiKey').value.trim();
  return typed && !typed.includes('•') ? typed : undefined;
}

async function save(event: Event): Promise<void> {
  const body = {
    byo_enabled: isOn('aiByoToggle'),
    model: find<HTMLSelectElement>('aiModel').value,
    general_chat: isOn('aiGeneralChat'),
    learning_enabled: isOn('aiLearning'),
    unasked_enabled: isOn('aiUnasked'),
    api_key: readKey(),
  };
  await whileBusy(event.currentTarget as HTMLButtonElement, 'Saving…', async () => {
    config = await request<AgentConfig>('POST', configPath, body);
    showNotice('AI settings saved.', 'success');
  });
  show();
}

async function test(event: Event): Promise<void> {
  const result = find('aiTestResult');
  result.className = 'text-muted';
  result.textContent = 'Testing…';
  await whileBusy(event.currentTarget as HTMLButtonElement, 'Testing…', async () => {
    type Outcome = { ok: boolean; message?: string; error?: string };
    const body = { model: find<HTMLSelectElement>('aiModel').value, api_key: readKey() };
    const outcome = await request<Outcome>('POST', `${configPath}/test`, body).catch(
      (error: Error): Outcome => ({ ok: false, error: error.message }),
    );
    result.className = outcome.ok ? 'text-success' : 'text-danger';
    result.textContent = outcome.ok ? outcome.message || 'Connected.' : outcome.error || 'Connection failed.';
  });
}

async function clearKey(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Remove key',
    message: 'Remove the saved Anthropic API key? The assistant will fall back to included Haiku.',
    confirmText: 'Remove key',
    danger: true,
  });
  if (!agrees) return;
  config = await request<AgentConfig>('POST', configPath, { clear_key: true, byo_enabled: false });
  showNotice('API key removed.', 'success');
  show();
}

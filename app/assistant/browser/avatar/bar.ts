// The face of the assistant under the head of the chat, and the choice of another one.
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { type Character, characters, type PersonaName } from '../../common/characters.ts';
import { hasEngine, isSpeaking } from '../voice/speaking.ts';
import styles from './avatar.css' with { type: 'text' };
import { AIAvatar, getState, onCharacterChanged, onStateChanged, pictureOf } from './character.ts';
import { framings } from './framing.ts';

// Draws the assistant's face with its name and status in one element, and the characters to choose
// from in a strip next to it. AIAvatar holds the choice and the state, and both elements are drawn
// from it: a pick calls setCharacter, and the announcement that follows draws the bar again.
// Elements are looked up by id at each use, so mountAvatar has to put them into the page before
// anything is drawn. Two timers run beside this: one turns speech into the talking state, the
// other makes the eyes blink.
addStyles(styles);

const statusTexts = { idle: '', listening: 'Listening…', thinking: 'Thinking…', talking: 'Talking…' };

const find = (id: string) => document.getElementById(id);

/** Puts the bar behind the head of the chat, and keeps it up to date from then on. */
export function mountAvatar(chatHeader: Element): void {
  const bar = document.createElement('div');
  bar.id = 'aiAvatarBar';
  const strip = document.createElement('div');
  strip.id = 'aiAvatarStrip';
  chatHeader.after(bar, strip);
  drawBar();
  // An open strip is drawn again too, since it marks the current character and shows its tagline.
  // A closed one is drawn when it opens.
  onCharacterChanged(() => {
    drawBar();
    if (strip.classList.contains('open')) drawStrip();
  });
  onStateChanged(showState);
  if (hasEngine()) setInterval(watchSpeech, 200);
  blinkLater();
}

function drawBar(): void {
  const character = AIAvatar.getCharacter();
  const bar = find('aiAvatarBar')!;
  // Without a character the bar is still drawn, only marked as hidden. The orb and 'none' have no
  // persona, hence the optional label.
  bar.classList.toggle('av-hidden', character === 'none');
  const title = 'Choose your assistant';
  draw(
    bar,
    html`<div class="av-who"><span class="av-who-name">${AIAvatar.persona(character)?.label}</span>
      <button type="button" class="btn-link" title=${title} @click=${toggleStrip}>Change${icon('down')}</button></div>
    <button type="button" class="av-stage" title=${title} aria-label=${title} @click=${toggleStrip}>${stageOf(character)}</button>
    <span class="av-status" role="status"></span>`,
  );
  showState();
}

function stageOf(character: Character): Content {
  if (character === 'none') return null;
  return character === 'orb' ? html`<span class="av-orb"></span>` : portraitOf(character);
}

/** Three layers of one picture: of the upper two only the eyes and the mouth ever show. */
function portraitOf(id: PersonaName): Content {
  const { lift, mouth, eyes, ring, zoom } = framings[id];
  // The lift counts pixels of a picture 1024 high, so dividing by 10.24 gives per cent: 30 becomes
  // about 2.93. As the shift stands after the scale in the transform, the zoom enlarges it too, at
  // 1.4 to about 4.1 per cent of the frame.
  const raised = lift / 10.24;
  const [x, y, width, height] = mouth;
  const layer = (kind: 'portrait' | 'blink' | 'talk', mask: string) =>
    html`<img class="avp-${kind}" src=${pictureOf(id, kind)} alt="" draggable="false" style=${mask}>`;
  // Each region becomes an ellipse that is opaque up to 75 per cent of its radius and then fades,
  // so that no edge shows. The mouth [50, 64, 9, 7] gives 9% 7% at 50% 64%. Several gradients, as
  // for the two eyes, are joined by commas and add up to one mask.
  const maskOf = (regions: readonly (readonly [number, number, number, number])[]) =>
    `mask-image: ${regions.map(([x, y, width, height]) => `radial-gradient(${width}% ${height}% at ${x}% ${y}%, #000 75%, transparent)`).join()}`;
  return html`<span class="avp-stage" style="--ring: ${ring}"><span class="avp-face" style="transform: scale(${zoom}) translateY(${-raised}%)">
    ${layer('portrait', '')}${layer('blink', maskOf(eyes))}${layer('talk', maskOf([[x, y, width, height]]))}</span></span>`;
}

function showState(): void {
  const bar = find('aiAvatarBar');
  if (!bar) return;
  const state = getState();
  // All three classes go first, so at most one state shows. Idle has no class and an empty text.
  bar.classList.remove('av-listening', 'av-thinking', 'av-talking');
  if (state !== 'idle') bar.classList.add(`av-${state}`);
  bar.querySelector('.av-status')!.textContent = statusTexts[state];
}

function toggleStrip(): void {
  // toggle returns true when it has added the class, so the strip is drawn on opening and not on
  // closing.
  if (find('aiAvatarStrip')!.classList.toggle('open')) drawStrip();
}

function drawStrip(): void {
  const current = AIAvatar.getCharacter();
  const choose = (id: string) => () => {
    // Closed before the character changes, so that the listener in mountAvatar finds no open strip
    // to draw again.
    find('aiAvatarStrip')!.classList.remove('open');
    AIAvatar.setCharacter(id);
    // The pressed button disappears with the strip, so the focus needs a new place. With 'none'
    // the bar is hidden as well, and the input field takes it.
    const next = id === 'none' ? find('aiChatInput') : find('aiAvatarBar')!.querySelector<HTMLElement>('button');
    next?.focus();
  };
  draw(
    find('aiAvatarStrip')!,
    html`<p>Choose your assistant. Each has its own personality and voice.</p>
    <div class="avs-row">${characters.map(
      (id) => html`<button type="button" class="avs-pick" data-avatar=${id} aria-pressed=${id === current}
        title=${AIAvatar.persona(id)?.tagline ?? (id === 'orb' ? 'Neutral, no personality' : 'No avatar')}
        @click=${choose(id)}>${faceOf(id)}<span>${AIAvatar.label(id)}</span></button>`,
    )}</div>
    ${AIAvatar.persona(current) ? html`<p class="text-muted">${AIAvatar.persona(current)!.tagline}</p>` : nothing}`,
  );
}

/** Small, for buttons that offer a character. */
export function faceOf(id: Character): Content {
  const face = AIAvatar.thumb(id);
  if (face) return html`<span class="av-thumb"><img src=${face} alt=""></span>`;
  return html`<span class="av-thumb">${id === 'orb' ? html`<span class="av-orb"></span>` : icon('void')}</span>`;
}

/** Voices don't always say when they end. */
function watchSpeech(): void {
  // Asked every 200 ms. Silence ends only the talking state, so listening and thinking stay as
  // they are. Setting the same state again announces nothing.
  if (isSpeaking()) AIAvatar.setState('talking');
  else if (getState() === 'talking') AIAvatar.setState('idle');
}

function blinkLater(): void {
  // Between 2.5 and 6 seconds, at random, so that the blinking has no rhythm.
  setTimeout(blink, 2500 + Math.random() * 3500);
}

function blink(): void {
  // The next blink is planned before the checks below, because a return there would otherwise end
  // the blinking for good, for example while the orb is shown.
  blinkLater();
  const eyes = find('aiAvatarBar')?.querySelector('.avp-blink');
  if (!eyes || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const close = (afterMs: number, forMs: number) => {
    setTimeout(() => eyes.classList.add('closed'), afterMs);
    setTimeout(() => eyes.classList.remove('closed'), afterMs + forMs);
  };
  // Closed for 130 ms. About one time in seven a second blink follows, from 290 to 410 ms, which
  // is over long before the next one can start.
  close(0, 130);
  if (Math.random() < 0.15) close(290, 120);
}

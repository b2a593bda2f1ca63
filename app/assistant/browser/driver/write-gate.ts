// The second guard of the books, where every write leaves the page. A write is the assistant's from the start of one of its tools until
// the page is at rest, and from then on until the user's own next click or key: what somebody does during a slow save doesn't
// make that theirs. The assistant's writes wait for the user's yes, whatever the model was talked into.
import { ask } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { guardWrites, requestsUnderWay } from '../../../frame/browser/request.ts';
import { labelFor } from './controls.ts';
import { textOf } from './surroundings.ts';

/** One click of the assistant, or one field that it fills, with all requests that follow from it. */
export interface Deed {
  /** What it clicked, in the screen's own words. */
  name: string;
  screen: string;
  /** The user has asked for this save. Their words are good for one. */
  savesDocument?: boolean;
}

interface JudgedDeed extends Deed {
  answer?: Promise<boolean>;
  outcome?: 'agreed' | 'refused';
}

/** Sent by merely opening views and forms, or by the chat itself. Nothing in the books changes with them. */
const harmless = [
  /^\/api\/user-app-settings$/,
  /^\/api\/estimates\/check-acceptances$/,
  /^\/api\/transaction-matching\/(detect-existing|bulk-bill-preview)$/,
  /^\/api\/reports\//,
  /^\/api\/cfo\/scenarios\/(preview|compare|\d+\/run)$/,
  /^\/api\/ai\/(agent-turn|agent-tool|interaction-track|tts)$/,
  /^\/api\/staged-transactions$/,
  /^\/api\/bug-reports\/auto$/,
  /^\/api\/logout$/,
];

let toolsAtWork = 0;
let isUsersTurn = true;
/** Has clicked or typed since the latest tool began. */
let userWentOn = false;
let deed: JudgedDeed | null = null;
let isSaveSpent = false;
const allowedForQuestion = new Set<string>();

/** Installs the guard, once. */
export function startWriteGate(): void {
  for (const type of ['pointerdown', 'keydown'])
    document.addEventListener(
      type,
      ({ isTrusted }) => {
        userWentOn ||= isTrusted;
        isUsersTurn ||= isTrusted && toolsAtWork === 0;
      },
      true,
    );
  guardWrites(({ path }) => {
    const isOurs = toolsAtWork > 0 || !isUsersTurn;
    return isOurs && !harmless.some((pattern) => pattern.test(path)) ? requireYes() : undefined;
  });
}

/** What was agreed to for one question ends with it. */
export function beginQuestion(): void {
  isSaveSpent = false;
  allowedForQuestion.clear();
}

export function beginDeed(begun: Deed): void {
  deed = { ...begun };
}

const patienceMs = 20_000;

/** Lets a tool work and waits until the page has followed. Answers what it did, and what became of its writes. */
export async function atWork<Answer extends object>(work: () => Answer | Promise<Answer>): Promise<Answer | object> {
  toolsAtWork += 1;
  isUsersTurn = false;
  deed = null;
  userWentOn = false;
  const { activeElement } = document;
  const known = new Set(refusals());
  let answer: Answer;
  try {
    answer = await work();
  } catch (error) {
    toolsAtWork -= 1;
    throw error;
  }
  const atRest = pageAtRest().finally(() => (toolsAtWork -= 1));
  await Promise.race([atRest, new Promise((resolve) => setTimeout(resolve, patienceMs))]);
  const complaint = findComplaint(known, activeElement);
  // Whoever types in the chat goes on there, and no list stays open below a field that a click has chosen.
  if (!userWentOn && activeElement instanceof HTMLElement && !document.querySelector('.question'))
    activeElement.focus({ preventScroll: true });
  return { ...answer, ...outcome(), ...complaint };
}

const refusals = () => document.querySelectorAll('.notice-error .notice-text');

/** What the program objects to. The model reads no notices, and would call refused work done. */
function findComplaint(known: ReadonlySet<Element>, focusedBefore: Element | null): object {
  const said = [...refusals()].filter((refusal) => !known.has(refusal)).map(textOf);
  // A form leads its user to the field that it complains about.
  const { activeElement: field } = document;
  if (field !== focusedBefore && field instanceof HTMLInputElement && !field.validity.valid)
    said.push(`${labelFor(field, field.form ?? document.body)}: ${field.validationMessage}`);
  return said.length > 0 ? { ok: false, error: `The program says: ${said.join(' ')}` } : {};
}

function outcome(): object {
  const question = document.querySelector('.question .modal-title')?.textContent;
  if (question) return { note: `The program asks the user: "${question}" They decide that by themselves.` };
  if (deed?.outcome === 'refused') return { ok: false, error: 'The user did not allow this, so nothing was changed.' };
  return deed?.outcome === 'agreed'
    ? { note: 'The user agreed to this. Read the screen to see what became of it.' }
    : {};
}

const quietMs = 120;
const stepMs = 20;
const busyPlaces = '.modal[aria-busy="true"], #content-area[aria-busy="true"]';

/** No request under way and nothing being filled for a moment, or the user has to answer something first. */
async function pageAtRest(): Promise<void> {
  for (let quiet = 0; quiet < quietMs; quiet += stepMs) {
    await new Promise((resolve) => setTimeout(resolve, stepMs));
    if (requestsUnderWay() > 0 || (document.querySelector(busyPlaces) && !document.querySelector('.question')))
      quiet = 0;
  }
}

async function requireYes(): Promise<void> {
  deed ??= { name: '', screen: '' };
  const judged = deed;
  judged.answer ??= judge(judged);
  const isAllowed = await judged.answer;
  judged.outcome = isAllowed ? 'agreed' : 'refused';
  // Whoever has sent it takes this for a request that was given up on purpose: the form stays as it is.
  if (!isAllowed) throw new DOMException('The user did not allow this change of the assistant', 'AbortError');
}

async function judge({ name, screen, savesDocument }: Deed): Promise<boolean> {
  if (savesDocument && !isSaveSpent) {
    isSaveSpent = true;
    return true;
  }
  const key = `${screen}\n${name}`;
  if (allowedForQuestion.has(key)) return true;
  const answer = await askUser(name, screen);
  if (answer === 'question') allowedForQuestion.add(key);
  return answer !== 'no';
}

type UsersAnswer = 'once' | 'question' | 'no';

function askUser(name: string, screen: string): Promise<UsersAnswer> {
  return ask<UsersAnswer>(
    { id: 'assistantWriteModal', title: 'Let the assistant do this?', dismissed: 'no' },
    (answer) => ({
      body: html`<p class="dialog-message" tabindex="-1" autofocus>It wants to change something with <strong>${name || 'what it has opened'}</strong>${screen ? html` in <strong>${screen}</strong>` : ''}.</p>`,
      footer: html`<button type="button" class="btn" @click=${() => answer('no')}>No</button>
      <button type="button" class="btn" @click=${() => answer('question')}>Allow for this question</button>
      <button type="button" class="btn btn-primary" @click=${() => answer('once')}>Allow</button>`,
    }),
  );
}

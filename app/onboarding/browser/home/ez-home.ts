// The plain-language home: what happened goes to the assistant, or into a form where none is there. Below stands what the firm has,
// and what needs somebody.
import { getAssistantName } from '../../../assistant/browser/chat/persona.ts';
import { canHear } from '../../../assistant/browser/voice/microphone.ts';
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { findView } from '../../../frame/browser/entries.ts';
import { leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { HomeScreenPref } from '../../../frame/browser/main-app/home-screen.ts';
import { maySee } from '../../../frame/browser/main-app/nav-links.ts';
import { navigateView } from '../../../frame/browser/main-app/navigation.ts';
import { onModalClosed } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishedFunction } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import { currentView, mountView, registerView, showContent, whileShown } from '../../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { getDismissedInsights, renderInsightCard } from '../../../reports/browser/insights.ts';
import type { Dashboard, Insight } from '../../../reports/common/dashboard.ts';
import type { HomeFacts } from '../../common/home.ts';
import { hasAcceptedPlan } from '../setup/accepted-plan.ts';
import styles from './ez-home.css' with { type: 'text' };
import { EzMode, homeView, turnOn } from './ez-mode.ts';
import { furtherViews, TILES, type Tile } from './tiles.ts';

addStyles(styles);

/**
 * These two texts are constants because the first drawing and the later `loadSnapshot` both use
 * them.
 */
const cashText = 'What your bank accounts hold';
const owedText = 'What customers have still to pay';
const dayMs = 24 * 60 * 60 * 1000;
const mostInsights = 5;
const emptyFeed = html`<p class="ez-feed-empty text-muted">Nothing needs your attention right now.</p>`;

/**
 * The frame is mounted once. Everything inside `.ez-home` is drawn by `renderHome` and emptied
 * when the company changes.
 */
const view = mountView(homeView, { body: html`<div class="ez-home"></div>` });
const home = view.querySelector<HTMLElement>('.ez-home')!;
/**
 * Taken from the facts in `showHome` before anything is drawn. The templates read it to choose
 * between the question field and plain forms.
 */
let hasAssistant = false;

// The mode is turned on with each showing, not only by the switch, so the page never stands inside
// the full frame, whichever way led to it.
registerView(homeView, {
  onShow() {
    turnOn();
    return showHome();
  },
});
// Whoever has answered the questions isn't asked again.
onModalClosed(({ id }) => id === 'accountingFlowWizardModal' && currentView() === homeView && void showHome());
/**
 * Loads the figures, the count and the feed again but doesn't draw the page anew, so a
 * half-written sentence in the question field survives a change of the journal.
 */
const refresh = whileShown(homeView, () => Promise.all([loadSnapshot(), loadWaiting(), loadFeed()]));
onJournalChanged(refresh);
// The numbers of one company mustn't stay on the page under another. With the page empty,
// `loadWaiting` and `loadFeed` find no place to draw in and return.
onCompanyChanged(() => home.replaceChildren());

/**
 * The facts come first because they decide which parts the page has. Only then can the loaders
 * run, as they look up their places by id in what `renderHome` has drawn. The feed isn't waited
 * for, so slow insights don't hold up the showing of the view.
 */
async function showHome(): Promise<void> {
  const facts = await latest(home, request<HomeFacts>('GET', '/api/ez-home'));
  if (!facts) return;
  hasAssistant = facts.hasAssistant;
  renderHome(facts);
  void loadFeed();
  await Promise.all([loadSnapshot(), loadWaiting()]);
}

const element = (id: string) => document.getElementById(id);

/**
 * Draws the whole page with dashes, a hidden waiting box and an empty feed, which the loaders fill
 * later. Further views that aren't found or that the user may not see are left out.
 */
function renderHome({ isSetUp }: HomeFacts): void {
  draw(
    home,
    html`${hasAssistant ? askTemplate() : nothing}
      <div class="ez-tiles">${TILES.map(tileTemplate)}</div>
      <div id="ezWaiting" class="tile ez-line" hidden></div>
      ${isSetUp || hasAcceptedPlan() ? nothing : setupTemplate()}
      <div class="ez-figures">
        ${snapshotCard('ezCash', 'Cash', cashText, 'bar-in')}
        ${snapshotCard('ezOwedToYou', 'Owed to you', owedText, 'age-1')}
        ${snapshotCard('ezYouOwe', 'You owe', 'Bills that you have still to pay', 'bar-out')}
      </div>
      <section><h2>For you to look at</h2><div id="ezFeed">${emptyFeed}</div></section>
      <section class="ez-more"><h2>More</h2><div class="toolbar">${furtherViews
        .map(findView)
        .map((further) =>
          further && maySee(further)
            ? html`<button type="button" class="btn" data-view=${further.view}>${icon(further.icon)}${further.title}</button>`
            : nothing,
        )}</div></section>
      <p class="toolbar ez-foot">
        <button type="button" class="btn-link" data-ez-action="full">Open the full application</button>
        ${
          HomeScreenPref.get() === homeView
            ? nothing
            : html`<button type="button" class="btn-link" data-ez-action="make-home">Always begin here</button>`
        }
        ${
          !hasAssistant && state.user?.isPrimaryAdmin
            ? html`<button type="button" class="btn-link" @click=${() => showContent('settings', 'ai-assistant')}>Set up
              ${getAssistantName()}, who fills in the forms for you</button>`
            : nothing
        }</p>`,
  );
  // Has to follow the drawing, since it looks up the buttons and tiles that were just made.
  wireHome();
}

/**
 * Drawn only where there is an assistant. The ids tie it to `wireHome`, `activate` and
 * `submitAsk`, and the microphone button appears only if `canHear` agrees.
 */
function askTemplate(): Content {
  return html`<div class="ez-ask"><label class="field"><span>What happened?</span>
      <textarea class="form-textarea" id="ezAskInput" rows="2" placeholder="Say it in your own words"></textarea></label>
    <p id="ezAskHint" class="text-muted" role="status"></p>
    <div class="toolbar">${canHear() ? html`<button type="button" class="btn" id="ezMicBtn">Speak</button>` : nothing}
      <button type="button" class="btn btn-primary" id="ezAskBtn">Ask ${getAssistantName()}</button></div></div>`;
}

/**
 * `data-tile` holds the place in `TILES`, by which the click finds its tile again. `data-form`
 * decides what a click does: with an assistant only the small second button carries it, without
 * one the main button does.
 */
function tileTemplate(tile: Tile, index: number): Content {
  const sign = html`<span class="attention-sign text-accent">${icon(tile.icon)}</span>
    <span><strong>${tile.title}</strong><small>${tile.text}</small></span>`;
  // Without an assistant the whole tile is its form.
  return html`<div class=${tile.writes ? 'ez-tile writes' : 'ez-tile'} data-tile=${index}>
    <button type="button" class="ez-tile-main" data-form=${hasAssistant ? nothing : tile.form}>${sign}</button>
    ${hasAssistant ? html`<button type="button" class="btn-link" data-form=${tile.form}>${tile.formText}</button>` : nothing}</div>`;
}

/**
 * The wizard is looked up at the click, not at the drawing, and if it isn't published nothing
 * happens. When its dialog closes, the handler at the top draws the home again, and this box goes
 * once the questions are answered.
 */
function setupTemplate(): Content {
  return html`<div class="tile ez-line writes"><span class="attention-sign text-accent">${icon('flag')}</span>
    <div><strong>Tell us what you do</strong><p>A few questions, and your books get the accounts that you need.</p></div>
    <button type="button" class="btn" @click=${() => publishedFunction('openAccountingFlowWizard')?.()}>Answer the questions</button></div>`;
}

/**
 * The text has to come directly after the figure, because `explain` replaces whatever element
 * follows the one with the id.
 */
function snapshotCard(id: string, title: string, subtitle: string, edge: string): Content {
  return html`<div class="tile ez-figure"><i class=${edge}></i><h2>${title}</h2>
    <p class="lead-figure" id=${id}>—</p><p class="text-muted">${subtitle}</p></div>`;
}

/**
 * The field and its buttons may not have been drawn, hence the optional calls. Tiles, further
 * views and the links at the foot are wired in any case.
 */
function wireHome(): void {
  const field = element('ezAskInput') as HTMLTextAreaElement | null;
  element('ezAskBtn')?.addEventListener('click', submitAsk);
  field?.addEventListener('keydown', (event) => {
    // Enter sends and Shift+Enter begins a new line. While an input method is composing, Enter
    // only confirms the characters and mustn't send.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void submitAsk();
  });
  element('ezMicBtn')?.addEventListener('click', async () => {
    // The chat is opened before listening starts, so that the voice input has its panel on the
    // screen.
    await openChat();
    await publishedFunction('toggleVoiceInput')?.();
  });
  for (const tile of home.querySelectorAll<HTMLElement>('.ez-tile'))
    tile.addEventListener('click', (event) => activate(TILES[Number(tile.dataset.tile)]!, event.target as Element));
  for (const button of home.querySelectorAll<HTMLElement>('.ez-more [data-view]'))
    button.addEventListener('click', (event) => navigateView(event, button.dataset.view!));
  for (const link of home.querySelectorAll<HTMLElement>('[data-ez-action]'))
    link.addEventListener('click', () => (link.dataset.ezAction === 'full' ? EzMode.exit() : makeHome()));
}

/**
 * The order decides: a form named at or above the clicked element wins, then a ready question is
 * sent at once, and only then is a starter put into the field. "Who owes me?" has both a form and
 * a question, so its small button opens the list while the rest of it asks the assistant.
 */
function activate({ ask: question, starter = '', hint }: Tile, clicked: Element): void {
  const form = clicked.closest<HTMLElement>('[data-form]')?.dataset.form;
  if (form) {
    void publishedFunction(form)?.();
    return;
  }
  if (question) {
    void ask(question);
    return;
  }
  const field = element('ezAskInput') as HTMLTextAreaElement;
  field.value = starter;
  element('ezAskHint')!.textContent = hint ?? '';
  field.focus();
  field.setSelectionRange(starter.length, starter.length);
}

/**
 * The result of `set` chooses between the two notices. The home is then shown again, because
 * `renderHome` leaves out "Always begin here" once this view is the preferred one.
 */
async function makeHome(): Promise<void> {
  if (await HomeScreenPref.set(homeView)) showNotice('EzMode is now your home screen.', 'success');
  else showNotice('Saved on this computer only.', 'warning');
  await showContent(homeView);
}

async function submitAsk(): Promise<void> {
  const field = element('ezAskInput') as HTMLTextAreaElement;
  const text = field.value.trim();
  // Blank text, also mere spaces or line breaks, sends nothing and puts the cursor back into the
  // field.
  if (text === '') {
    field.focus();
    return;
  }
  // Emptied before the wait, so that a second Enter while the chat is still opening finds nothing
  // to send.
  field.value = '';
  element('ezAskHint')!.textContent = '';
  await ask(text);
}

/**
 * Hands the text over through the chat's own field, since `sendAIMessage` is called without
 * arguments. The field is looked up only after the chat has been opened, and if it or the function
 * is missing the user gets a notice.
 */
async function ask(text: string): Promise<void> {
  await openChat();
  const field = element('aiChatInput') as HTMLTextAreaElement | null;
  const send = publishedFunction('sendAIMessage');
  if (!field || !send) {
    showNotice('The assistant is not available right now.', 'error');
    return;
  }
  field.value = text;
  await send();
}

async function openChat(): Promise<void> {
  // The published function is a toggle: called while the chat is open, it would close it. The
  // class on the root element tells which state it is in.
  if (!document.documentElement.classList.contains('assistant-open')) await publishedFunction('toggleAIChat')?.();
}

/** What can't be read stays a dash. */
async function loadSnapshot(): Promise<void> {
  // A failed request ends like an empty answer. On a later refresh that means the figures already
  // shown stay.
  const figures = await latest(loadSnapshot, request<Dashboard>('GET', '/api/dashboard')).catch(() => undefined);
  if (!figures) return;
  const { totalCash, undepositedFunds, accountsReceivable, accountsPayable } = figures;
  for (const [id, amount] of Object.entries({
    ezCash: totalCash,
    ezOwedToYou: accountsReceivable,
    ezYouOwe: accountsPayable,
  }))
    draw(element(id)!, leadingAmount(amount));
  // Drawn with each refresh, so the button gives way to the plain text again as soon as the
  // undeposited funds are back at 0.
  explain(
    'ezCash',
    undepositedFunds === 0
      ? cashText
      : html`<button type="button" class="btn-link" @click=${() => showContent('bank-deposits')}>${formatMoney(toCents(undepositedFunds) ?? 0)}
          waits to be taken to the bank</button>`,
  );
  // Until then it is the customers' money, and no income.
  explain(
    'ezOwedToYou',
    accountsReceivable >= 0
      ? owedText
      : html`You were paid before there was an invoice.
          <button type="button" class="btn-link writes" @click=${() => publishedFunction('openFinalInvoiceModal')?.()}>Write it now</button>`,
  );
}

/**
 * Relies on the order in `snapshotCard`, where the text is the next element after the figure.
 */
const explain = (figure: string, text: unknown) => draw(element(figure)!.nextElementSibling!, text);

/**
 * A missing count is taken as 0, which hides the box. With 1 it reads "1 thing is waiting" and
 * "prepared it", with 3 "3 things are waiting" and "prepared them".
 */
async function loadWaiting(): Promise<void> {
  const box = element('ezWaiting');
  if (!box) return;
  // After a failed request the box stays as it was, hidden on a fresh page.
  const answer = await latest(box, request('GET', '/api/staged-transactions/count')).catch(() => undefined);
  if (!answer) return;
  const count = answer.pending_count ?? 0;
  box.hidden = count === 0;
  draw(
    box,
    html`<span class="attention-sign text-warning">${icon('done')}</span>
      <div><strong>${count} ${count === 1 ? 'thing is' : 'things are'} waiting for your OK</strong>
        <p>${getAssistantName()} prepared ${count === 1 ? 'it' : 'them'} — check and approve, edit, or discard.</p></div>
      <button type="button" class="btn" id="ezWaitingBtn" @click=${() => showContent('staged')}>Review</button>`,
  );
}

/** What the user has put away on the dashboard stays away here for the same day. */
async function loadFeed(): Promise<void> {
  const feed = element('ezFeed');
  if (!feed) return;
  // The failure is caught inside, before `latest`, so it counts as an empty list and draws the
  // empty text. An undefined answer from `latest` itself leaves the feed untouched.
  const reading = request<{ insights?: Insight[] }>('GET', '/api/dashboard/ai-insights').catch(() => ({
    insights: [],
  }));
  const answer = await latest(feed, reading);
  if (!answer) return;
  const dismissed = getDismissedInsights();
  // An insight that was never put away counts from 0 and so is far older than a day. One put away
  // 3 hours ago gives 10,800,000, less than the 86,400,000 of a day, and stays hidden; after 25
  // hours it is back. Filtering comes before cutting, so of 7 insights with 2 put away the other 5
  // are all shown.
  const shown = (answer.insights ?? [])
    .filter(({ id }) => !(Date.now() - (dismissed[id] ?? 0) < dayMs))
    .slice(0, mostInsights);
  draw(feed, shown.length === 0 ? emptyFeed : html`<ul class="attention">${shown.map(renderInsightCard)}</ul>`);
}

// The CFO center: one tab for each question about the company as a whole.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import styles from './center.css' with { type: 'text' };
import { centerTabs } from './tabs.ts';

const view = 'cfo-center';
const tabs = centerTabs();
let shownTab = tabs[0]!.key;
/** Panes that were drawn since the center was last opened. Going back to one of them changes nothing in it. */
const drawn = new Set<string>();

addStyles(styles);
const section = mountView(view, {
  tabs: tabs.map(
    ({ key, title }) => html`<button type="button" class="tab" role="tab" id=${`cfoTab-${key}`}
      aria-controls=${`cfoPane-${key}`} @click=${() => showTab(key)}>${title}</button>`,
  ),
  body: tabs.map(
    ({ key }) => html`<div class="cfo-pane stack hidden" role="tabpanel" id=${`cfoPane-${key}`}
      aria-labelledby=${`cfoTab-${key}`}></div>`,
  ),
});

registerView(view, {
  /** `showContent('cfo-center', 'cash-forecast')` opens that tab. */
  async onShow(wanted?: string, place?: Place) {
    drawn.clear();
    await showTab([wanted, place?.tab].find((key) => tabs.some((tab) => tab.key === key)) ?? shownTab);
  },
});

/** Shows the center with the tab of that key. */
export function activate(tabKey: string): Promise<void> {
  return showContent(view, tabKey);
}

async function showTab(wanted: string): Promise<void> {
  const asking = askFor(section);
  shownTab = wanted;
  for (const { key } of tabs) {
    const button = document.getElementById(`cfoTab-${key}`)!;
    button.ariaSelected = String(key === wanted);
    paneOf(key).classList.toggle('hidden', key !== wanted);
    // Phones show a few of them.
    if (key === wanted) button.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }
  notePlace(view, { tab: wanted });
  if (drawn.has(wanted)) return;
  const pane = paneOf(wanted);
  if (!pane.hasChildNodes()) draw(pane, html`<p class="text-muted" role="status">Loading…</p>`);
  const { render } = await tabs.find(({ key }) => key === wanted)!.load();
  if (!asking.isLatest()) return;
  drawn.add(wanted);
  await render(pane);
}

const paneOf = (key: string) => document.getElementById(`cfoPane-${key}`)!;

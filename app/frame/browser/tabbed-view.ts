// A view of several tabs, each a module of its own that reads its data whenever its tab is chosen.
import { notePlace, type Place } from './address.ts';
import { type Content, draw, html } from './draw.ts';
import { fillForm } from './form.ts';
import { activateHelpTips } from './inputs/help-tips.ts';
import { askFor } from './latest.ts';
import { RecordList, type RecordListOptions } from './record-list.ts';
import type { ListedRecord } from './records/record-rows.ts';
import { mountView, registerView, type ViewMarkup, whileShown } from './view.ts';

export interface ViewTab {
  key: string;
  title: Content;
  /** `show` fills the pane; `place` says which record or which filters it is to show. */
  load(): Promise<{ show(pane: HTMLElement, place: Place): unknown }>;
}

export interface TabbedViewOptions extends Omit<ViewMarkup, 'tabs' | 'body'> {
  /** Begins the element ids: `lfTab_rates` for a tab, `lfPane_rates` for what it shows. */
  prefix: string;
  tabs: readonly ViewTab[];
  /** Changes after which the tab on screen reads its data anew. */
  follows?: readonly ((listener: () => void) => unknown)[];
  /** Runs before a tab shows. */
  onTab?(key: string): void;
}

export type ShowTab = (key: string, place?: Place) => Promise<void>;

/** Answers the function that shows a tab, with the record or the filters that `place` names in it. */
export function mountTabbedView(
  view: string,
  { prefix, tabs, follows = [], onTab, ...markup }: TabbedViewOptions,
): ShowTab {
  const paneOf = (key: string) => document.getElementById(`${prefix}Pane_${key}`)!;
  let shown: { key: string; place: Place } = { key: tabs[0]!.key, place: {} };
  const showTab: ShowTab = async (asked, place = {}) => {
    const { key, load } = tabs.find((tab) => tab.key === asked) ?? tabs[0]!;
    const isSame = shown.key === key;
    shown = { key, place };
    notePlace(view, { tab: key, ...place });
    onTab?.(key);
    for (const tab of tabs) {
      document.getElementById(`${prefix}Tab_${tab.key}`)!.ariaSelected = String(tab.key === key);
      paneOf(tab.key).classList.toggle('hidden', tab.key !== key);
      if (tab.key !== key) draw(paneOf(tab.key), null);
    }
    const pane = paneOf(key);
    const asking = askFor(pane);
    const { show } = await load();
    if (!asking.isLatest()) return;
    if (!isSame) draw(pane, null);
    await show(pane, place);
    activateHelpTips(pane);
  };

  mountView(view, {
    ...markup,
    tabs: tabs.map(
      ({ key, title }) => html`<button type="button" class="tab" role="tab" id="${prefix}Tab_${key}"
        aria-controls="${prefix}Pane_${key}" @click=${() => showTab(key)}>${title}</button>`,
    ),
    body: tabs.map(
      ({ key }) =>
        html`<div class="tab-pane hidden" role="tabpanel" id="${prefix}Pane_${key}" aria-labelledby="${prefix}Tab_${key}"></div>`,
    ),
  });
  registerView(view, {
    onShow: (options: { tab?: string; place?: Place } = {}, place: Place = {}) => {
      const { tab, ...rest } = { ...place, ...options.place, ...(options.tab && { tab: options.tab }) };
      return showTab(tab ?? '', rest);
    },
  });
  for (const follow of follows) follow(whileShown(view, () => showTab(shown.key, shown.place)));
  return showTab;
}

const lists = new WeakMap<Element, RecordList<any>>();

/**
 * A list that fills a tab. It keeps its page and its filters while the tab is shown. Where these leave something out from the
 * start, `hasNone` tells a company without such records from one whose records they don't match.
 */
export async function listInTab<Row extends ListedRecord, Summary>(
  pane: HTMLElement,
  options: RecordListOptions<Row, Summary>,
  hasNone?: () => Promise<boolean>,
): Promise<void> {
  const known = pane.firstElementChild && lists.get(pane.firstElementChild);
  if (known) {
    await known.load();
    return;
  }
  const place = pane.appendChild(document.createElement('div'));
  place.className = 'tab-pane';
  let isWhole = false;
  const list = new RecordList<Row, Summary>(place, {
    ...options,
    get filtersKeepAll() {
      return isWhole || undefined;
    },
    async read(query) {
      const answer = await options.read(query);
      isWhole = answer.rows.length === 0 && (await hasNone?.()) === true;
      return answer;
    },
  });
  lists.set(place, list);
  const filters = place.querySelector('form');
  if (filters) fillForm(filters, {});
  await list.load();
}

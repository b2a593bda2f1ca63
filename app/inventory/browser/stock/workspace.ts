// The goods of the company: what lies where, how it came in, what was counted, and how all of that is kept.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { addStyles, type Content, draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { currentView, mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { showStockReports } from '../places.ts';
import { onLocationsChanged } from './location-list.ts';
import { showStock } from './stock-list.ts';
import styles from './workspace.css' with { type: 'text' };

addStyles(styles);

interface Tab {
  title: string;
  /** Beside the title of the view, the filled button last. */
  actions?: Content;
  /** Reads and draws what stands in the tab. */
  show(container: HTMLElement, onPlace: (place: Place) => void, place?: Place): unknown;
}

const receiveButton = html`<button type="button" class="btn btn-primary writes" @click=${async () =>
  (await import('./receipt-form.ts')).openNewReceiptModal()}>${icon('add')}Receive goods</button>`;
const adjustButton = (look: string) =>
  html`<button type="button" class="btn ${look} writes" @click=${async () =>
    (await import('./adjustment-form.ts')).openNewAdjustmentModal()}>${icon('add')}New adjustment</button>`;

/** By the keys that begin the ids of their buttons and their areas. */
const tabs = {
  inventoryDashboard: {
    title: 'Dashboard',
    actions: [adjustButton('btn-quiet'), receiveButton],
    show: showStock,
  },
  inventoryLocations: {
    title: 'Locations',
    actions: html`<button type="button" class="btn btn-quiet" id="toggleInactiveLocationsBtn" @click=${async () =>
      (await import('./locations.ts')).toggleInactiveLocations()}>Show Inactive</button>
      <button type="button" class="btn btn-primary writes" @click=${async () =>
        (await import('./location-form.ts')).openNewLocationModal()}>${icon('add')}New location</button>`,
    show: async (container) => (await import('./locations.ts')).showLocations(container),
  },
  inventoryReceive: {
    title: 'Receive',
    actions: receiveButton,
    show: async (container, onPlace, place) => (await import('./receipts.ts')).showReceipts(container, onPlace, place),
  },
  inventoryAdjustments: {
    title: 'Adjustments',
    actions: adjustButton('btn-primary'),
    show: async (container, onPlace, place) =>
      (await import('./adjustments.ts')).showAdjustments(container, onPlace, place),
  },
  inventoryReports: {
    title: 'Reports',
    show: (container) => showStockReports.content?.(container),
  },
  inventorySettings: {
    title: 'Settings',
    show: async (container) => (await import('./inventory-settings.ts')).showSettings(container),
  },
} satisfies Record<string, Tab>;

type TabKey = keyof typeof tabs;

const keys = Object.keys(tabs) as TabKey[];
let shownTab: TabKey = 'inventoryDashboard';

const section = mountView('inventory', {
  tabs: keys.map(
    (key) =>
      html`<button type="button" class="tab" role="tab" id="${key}Btn" @click=${() => showTab(key)}>${tabs[key].title}</button>`,
  ),
  body: keys.map((key) => html`<div class="inventory-tab hidden" id="${key}View" role="tabpanel"></div>`),
});

registerView('inventory', {
  onShow(_options, place) {
    const named = keys.find((key) => tabs[key].title.toLowerCase() === place?.tab);
    return showTab(named ?? shownTab, place);
  },
});
for (const follow of [onJournalChanged, onLocationsChanged])
  follow(() => {
    // Those with fields keep what is typed there.
    const isList = shownTab !== 'inventorySettings' && shownTab !== 'inventoryReports';
    if (currentView() === 'inventory' && isList) void showTab(shownTab);
  });

async function showTab(key: TabKey, place?: Place): Promise<void> {
  shownTab = key;
  setActiveInventoryNav(key);
  const tab: Tab = tabs[key];
  draw(section.querySelector('.content-header > .toolbar')!, tab.actions);
  const name = { tab: tab.title.toLowerCase() };
  notePlace('inventory', name);
  const { tab: _tab, ...inTab } = place ?? {};
  await tab.show(
    document.getElementById(`${key}View`)!,
    (listed) => shownTab === key && notePlace('inventory', { ...listed, ...name }),
    place && inTab,
  );
}

/** Marks the button of a tab and shows its area. */
export function setActiveInventoryNav(activeView: string): void {
  for (const key of keys) {
    document.getElementById(`${key}Btn`)!.ariaSelected = String(key === activeView);
    document.getElementById(`${key}View`)!.classList.toggle('hidden', key !== activeView);
  }
}

const opener = (key: TabKey) => async (): Promise<void> => {
  shownTab = key;
  await showContent('inventory');
};
export const showInventoryDashboard = opener('inventoryDashboard');
export const showInventoryLocations = opener('inventoryLocations');
export const showInventoryReceive = opener('inventoryReceive');
export const showInventoryAdjustments = opener('inventoryAdjustments');
export const showInventoryReports = opener('inventoryReports');
export const showInventorySettings = opener('inventorySettings');

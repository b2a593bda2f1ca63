// One customer or one vendor: what is owed, everything that has changed it, and what is known about them. Each kind adds its
// figures, its actions and what only it has.
import { notePlace, type Place } from '../../frame/browser/address.ts';
import { addStyles, type Content, draw, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatDateDisplay, todayLocal } from '../../frame/browser/local-dates.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { customerPicker, vendorPicker } from '../../frame/browser/picker.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import { type Figure, figuresTemplate } from '../../frame/browser/records/list-templates.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { currentView, mountView, nameRecord, registerView, showContent } from '../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { renderCustomFieldValuesReadOnly } from '../../ledger/browser/dimensions/custom-fields.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { PartyKind } from '../common/party-kinds.ts';
import type { Party } from './party-actions.ts';
import { onPartiesChanged } from './party-changes.ts';
import { type HistoryOptions, mountPartyHistory, openRecord } from './party-history.ts';
import styles from './party-view.css' with { type: 'text' };

addStyles(styles);

/** An invoice or a bill that is to be paid next. */
export interface DueDocument {
  id: number;
  number: string;
  due_date: string | null;
  balance: number;
}

interface PartyPanel {
  id: string;
  title: string;
  fill(partyId: number): unknown;
}

export interface PartyViewOptions<Balance> extends Pick<HistoryOptions, 'owedOnly' | 'emptyText' | 'rowActions'> {
  figures: readonly Figure<Balance>[];
  /** Their names in the query and what they say; the first is 'all'. */
  tabs: Record<string, string>;
  /** Buttons beside "Edit", the filled one last. */
  actions: Content;
  /** Sections at the side: what money waits to be used, and further ones at the end. */
  funds?: Content;
  aside?: Content;
  /** Further tabs, by their names. Other areas fill the panel that each has in place of the history. */
  panels?: Record<string, PartyPanel>;
  due: { type: 'invoice' | 'bill'; title: string; of(balance: Balance): DueDocument[] };
  edit(party: Party): unknown;
  /** Runs whenever the figures are read. */
  onSummary?(id: number): unknown;
  /** Reads what else the view shows, once the party stands there. */
  onShown?(party: Party): void;
}

export interface PartyView {
  /** The one on screen. */
  current(): Party | null;
  /** Opens a party, who need not be in any list. One who can't be found leaves the screen as it is. */
  open(id: number | string): Promise<void>;
  edit(): Promise<void>;
  /** Reads the figures of the party on screen again. */
  loadSummary(id?: number): Promise<void>;
  /** Reads the entries of the party on screen again, as they are filtered. */
  loadHistory(): Promise<void>;
  showTab(tab: string): Promise<void>;
  clearFilters(): Promise<void>;
}

export function mountPartyView<Balance>(kind: PartyKind, options: PartyViewOptions<Balance>): PartyView {
  const { entityType: view, table, word, nameColumn } = kind;
  const { figures, tabs, due, panels = {} } = options;
  const panelTabs = Object.entries(panels).map(([tab, { title }]) => [tab, title] as const);
  /** The one on screen, or the last one that was. */
  let party: Party | null = null;
  /** Of several parties opened quickly, the last one is shown. */
  let latestOpening = 0;
  let shownPanel: string | null = null;

  const section = mountView(view, {
    parent: table,
    actions: html`<span class="party-switcher"><select id="${view}Switcher" aria-label="Switch ${view}">
        <option value="">Switch ${view}...</option></select></span>
      <button type="button" class="btn writes" @click=${edit}>${icon('edit')}Edit</button>${options.actions}`,
    figures: figuresTemplate(figures),
    tabs: [...Object.entries(tabs), ...panelTabs].map(
      ([tab, text]) => html`<button type="button" class="tab" role="tab" data-tab=${tab} aria-selected=${tab === 'all'}
        @click=${() => showTab(tab)}>${text}</button>`,
    ),
    body: html`<div class="party-history" id="${view}History"></div>
      ${Object.values(panels).map(({ id }) => html`<div class="stack hidden" id=${id}></div>`)}`,
    aside: html`<section id="${view}Due"></section>${options.funds}<section id="${view}Details"></section>
      <section class="hidden" id="${view}DetailCustomFields"></section>${options.aside}`,
  });
  section.classList.add('party-view');
  section.querySelector('.content-title')!.id = `${view}DetailName`;
  section.querySelector('.record-title > p')!.id = `${view}DetailInfo`;

  const historyPlace = document.getElementById(`${view}History`)!;
  const history = mountPartyHistory(historyPlace, {
    ...options,
    kind,
    tabs: Object.keys(tabs),
    partyId: () => party!.id,
    onPlace: (place) => notePlace(view, { id: String(party!.id), ...place }),
    // The history is also read again below a panel.
    onTab: (tab) => shownPanel === null && markTab(tab),
  });
  publishValue(`current${word}Id`, () => (currentView() === view && party?.id) || null);
  publishValue(`current${word}Tab`, history.tab);

  registerView(view, {
    async onShow(opened?: Party, place?: Place) {
      const shown = opened ?? (await read(Number(place?.id) || party?.id));
      if (shown) await show(shown, place ?? (opened && {}));
      else await showContent(table);
    },
  });
  onCompanyChanged(() => {
    party = null;
    history.list.reset();
  });
  onJournalChanged(() => {
    if (currentView() === view) void Promise.all([loadSummary(), loadHistory()]);
  });
  onPartiesChanged((changed) => {
    if (changed === kind && currentView() === view) void follow();
  });

  async function open(id: number | string): Promise<void> {
    latestOpening += 1;
    const ownOpening = latestOpening;
    const opened = await read(Number(id));
    if (opened && ownOpening === latestOpening) await showContent(view, opened);
  }

  async function edit(): Promise<void> {
    if (party) await options.edit(party);
  }

  async function loadSummary(id = party?.id): Promise<void> {
    if (!id) return;
    void options.onSummary?.(id);
    const balance = await request<Balance>('GET', `/api/${table}/${id}/balance`);
    if (id !== party?.id) return;
    draw(section.querySelector('.figures')!, figuresTemplate(figures, balance));
    const documents = due.of(balance);
    const place = document.getElementById(`${view}Due`)!;
    place.classList.toggle('hidden', documents.length === 0);
    const rows = documents.map((each) => dueTemplate(each, () => openRecord(due.type, each.id)));
    draw(place, html`<h2>${due.title}</h2><ul class="plain-list">${rows}</ul>`);
  }

  async function loadHistory(): Promise<void> {
    if (party) await history.list.load();
  }

  /** Shows the party as it is now. One that was deleted leads back to the others. */
  async function follow(): Promise<void> {
    const changed = await request<Party>('GET', `/api/${table}/${party!.id}`).catch(() => null);
    await (changed ? show(changed) : showContent(table));
  }

  async function read(id: number | undefined): Promise<Party | null> {
    if (!id) return null;
    try {
      return await request<Party>('GET', `/api/${table}/${id}`);
    } catch (error) {
      showFailure(error);
      return null;
    }
  }

  /** Without a place the history stays where it is. */
  async function show(opened: Party, place?: Place): Promise<void> {
    const isOther = opened.id !== party?.id;
    party = opened;
    if (isOther) {
      showPanel(null);
      // Nobody should take the figures of one party for those of another.
      draw(section.querySelector('.figures')!, figuresTemplate(figures));
      document.getElementById(`${view}Due`)!.classList.add('hidden');
      historyPlace.classList.add('unread');
    }
    nameRecord(view, opened[nameColumn], `${opened.email || 'No email'} • ${opened.phone || 'No phone'}`);
    draw(document.getElementById(`${view}Details`)!, detailsTemplate(opened));
    const { id: _, ...filters } = place ?? {};
    await Promise.all([loadSummary(), place ? history.list.goTo({ tab: '', ...filters }) : history.list.load()]);
    if (opened !== party) return;
    options.onShown?.(opened);
    void renderCustomFieldValuesReadOnly(`${view}DetailCustomFields`, view, opened.id);
    offerOthers();
  }

  /** Only now: all names of a large company take longer than what the user has come for. */
  function offerOthers(): void {
    const switcher = document.getElementById(`${view}Switcher`) as HTMLSelectElement;
    if (switcher.dataset.picker !== undefined) return;
    const offerPicker = view === 'customer' ? customerPicker : vendorPicker;
    offerPicker(switcher, {
      placeholder: `Switch ${view}...`,
      where: (other: { id: number; is_active?: boolean }) => other.is_active !== false && other.id !== party?.id,
    });
    switcher.addEventListener('change', () => {
      const id = Number(switcher.value);
      switcher.value = '';
      if (id) void open(id);
    });
  }

  async function showTab(tab: string): Promise<void> {
    const panel = panels[tab];
    showPanel(panel ? tab : null);
    if (!panel) return history.showTab(tab);
    markTab(tab);
    await panel.fill(party!.id);
  }

  function showPanel(shown: string | null): void {
    shownPanel = shown;
    historyPlace.classList.toggle('hidden', shown !== null);
    for (const [tab, { id }] of Object.entries(panels))
      document.getElementById(id)!.classList.toggle('hidden', tab !== shown);
  }

  function markTab(shown: string): void {
    for (const tab of section.querySelectorAll<HTMLElement>('.tab'))
      tab.ariaSelected = String(tab.dataset.tab === shown);
  }

  const { clearFilters } = history;
  return { current: () => party, open, edit, loadSummary, loadHistory, showTab, clearFilters };
}

function dueTemplate({ number, due_date: dueDate, balance }: DueDocument, open: () => unknown): Content {
  const isLate = dueDate !== null && dueDate < todayLocal();
  const due = dueDate ? `${isLate ? 'Was due' : 'Due'} ${formatDateDisplay(dueDate)}` : 'No due date';
  const press = (event: Event) => {
    event.preventDefault();
    void open();
  };
  return html`<li><a href="#" role="button" @click=${press}><span>${number}<small
      class=${isLate ? 'text-danger' : ''}>${due}</small></span>
    <span class="amount">${formatMoney(toCents(balance) ?? 0)}</span></a></li>`;
}

function detailsTemplate(party: Party): Content {
  const region = [party.state, party.zip].filter(Boolean).join(' ');
  const place = [party.city, region].filter(Boolean).join(', ');
  const facts: [string, string][] = [
    ['Business', party.company_name],
    ['Contact', [party.first_name, party.last_name].filter(Boolean).join(' ')],
    ['Address', [party.address, place, party.country].filter(Boolean).join('\n')],
    ['Terms', party.payment_terms],
    ['Notes', party.notes],
    ['Status', party.is_active ? '' : 'Inactive'],
  ];
  const known = facts.filter(([, text]) => text);
  if (known.length === 0) return html`<h2>Details</h2><p class="text-muted text-small">No address yet.</p>`;
  return html`<h2>Details</h2><dl class="facts">${known.map(
    ([title, text]) => html`<div><dt>${title}</dt><dd class="party-fact">${text}</dd></div>`,
  )}</dl>`;
}

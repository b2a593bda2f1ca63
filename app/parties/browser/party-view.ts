// One customer or one vendor: what is owed, everything that has changed it, and what is known about them. Each kind adds its
// figures, its actions and what only it has.
import { notePlace, type Place } from '../../frame/browser/address.ts';
import { addStyles, type Content, draw, html } from '../../frame/browser/draw.ts';
import { type PartyPanel, partyPanelsOf } from '../../frame/browser/entries.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../frame/browser/local-dates.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { customerPicker, vendorPicker } from '../../frame/browser/picker.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import type { Figure } from '../../frame/browser/record-list.ts';
import { figuresTemplate } from '../../frame/browser/records/list-templates.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { currentView, mountView, nameRecord, registerView, showContent } from '../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { capitalizeFirst } from '../../frame/common/words.ts';
import { renderCustomFieldValuesReadOnly } from '../../ledger/browser/dimensions/custom-fields.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { PartyKind } from '../common/party-kinds.ts';
import type { Party } from './party-actions.ts';
import { onPartiesChanged } from './party-changes.ts';
import { type HistoryOptions, mountPartyHistory, openRecord, type PartyHistory } from './party-history.ts';
import styles from './party-view.css' with { type: 'text' };

addStyles(styles);

/** An invoice or a bill that is to be paid next. */
export interface DueDocument {
  id: number;
  number: string;
  due_date: string | null;
  balance: number;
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
  /** Further tabs, with a panel each in place of the history. Areas that come later add theirs in their entries. */
  panels?: readonly Omit<PartyPanel, 'of'>[];
  due: { type: 'invoice' | 'bill'; title: string; of(balance: Balance): DueDocument[] };
  edit(party: Party): unknown;
  /** Runs whenever the figures are read. */
  onSummary?(id: number): unknown;
  /** Reads what else the view shows, once the party stands there. */
  onShown?(party: Party): void;
}

export class PartyView<Balance> {
  /** The one on screen, or the last one that was. */
  private party: Party | null = null;
  private arriving: Promise<Party | null | undefined> | null = null;
  private shownPanel: string | null = null;
  private readonly kind: PartyKind;
  private readonly options: PartyViewOptions<Balance>;
  private readonly panels: readonly Omit<PartyPanel, 'of'>[];
  private readonly section: HTMLElement;
  private readonly historyPlace: HTMLElement;
  private readonly history: PartyHistory;

  constructor(kind: PartyKind, options: PartyViewOptions<Balance>) {
    const { entityType: view, word } = kind;
    this.kind = kind;
    this.options = options;
    this.panels = [...(options.panels ?? []), ...partyPanelsOf(view)];
    this.section = mountSection(this, kind, options, this.panels);
    this.historyPlace = document.getElementById(`${view}History`)!;
    this.history = mountPartyHistory(this.historyPlace, {
      ...options,
      kind,
      tabs: Object.keys(options.tabs),
      partyId: () => this.party!.id,
      onPlace: (place) => notePlace(view, { id: String(this.party!.id), ...place }),
      // The history is also read again below a panel.
      onTab: (tab) => this.shownPanel === null && this.markTab(tab),
    });
    publishValue(`current${word}Id`, () => (this.isOnScreen() && this.party?.id) || null);
    publishValue(`current${word}Tab`, this.history.tab);
    this.followChanges();
  }

  current(): Party | null {
    return this.party;
  }

  /** Whoever presses a button before the party is read means the one that is on its way. */
  async withParty(work: (party: Party) => unknown): Promise<void> {
    const party = this.party ?? (await this.arriving);
    if (party) await work(party);
  }

  /** Opens a party, who need not be in any list. One who can't be found leaves the screen as it is. */
  async open(id: number | string): Promise<void> {
    const opened = await latest(this, this.read(Number(id)));
    if (opened) await showContent(this.kind.entityType, opened);
  }

  edit(): Promise<void> {
    return this.withParty(this.options.edit);
  }

  /** Reads the figures of the party on screen again. */
  async loadSummary(id = this.party?.id): Promise<void> {
    if (!id) return;
    const { due, onSummary } = this.options;
    void onSummary?.(id);
    const reading = request<Balance>('GET', `/api/${this.kind.table}/${id}/balance`);
    const balance = await latest(this.duePlace(), reading);
    if (!balance || id !== this.party?.id) return;
    this.drawFigures(balance);
    const documents = due.of(balance);
    this.duePlace().classList.toggle('hidden', documents.length === 0);
    const rows = documents.map((each) => dueTemplate(each, () => openRecord(due.type, each.id)));
    draw(this.duePlace(), html`<h2>${due.title}</h2><ul class="plain-list">${rows}</ul>`);
  }

  /** Reads the entries of the party on screen again, as they are filtered. */
  async loadHistory(): Promise<void> {
    if (this.party) await this.history.list.load();
  }

  showTab(tab: string): Promise<void> {
    return this.withParty(async (party) => {
      const isPanel = this.panels.some(({ id }) => id === tab);
      this.showPanel(isPanel ? tab : null);
      if (!isPanel) return this.history.showTab(tab);
      this.markTab(tab);
      await this.fillPanel(party);
    });
  }

  clearFilters(): Promise<void> {
    return this.history.clearFilters();
  }

  private async fillPanel(party: Party): Promise<void> {
    const panel = this.panels.find(({ id }) => id === this.shownPanel);
    await panel?.fill(this.panelPlace(panel.id), party.id);
  }

  private followChanges(): void {
    const { entityType: view, table } = this.kind;
    registerView(view, {
      onShow: async (opened?: Party, place?: Place) => {
        const reading = opened ? Promise.resolve(opened) : this.read(Number(place?.id) || this.party?.id);
        // Those who wait for the party come after this: showing it closes the tab that was open.
        this.arriving = latest(this.section, reading);
        const shown = await this.arriving;
        if (shown) await this.show(shown, place ?? (opened && {}));
        else if (shown === null) await showContent(table);
      },
    });
    onCompanyChanged(() => {
      this.party = null;
      this.arriving = null;
      this.history.list.reset();
    });
    onJournalChanged(() => {
      if (this.isOnScreen()) void Promise.all([this.loadSummary(), this.loadHistory()]);
    });
    onPartiesChanged((changed) => {
      if (changed === this.kind && this.isOnScreen()) void this.showChanged();
    });
    for (const { id, follows = [] } of this.panels) {
      const fillAgain = () => this.shownPanel === id && this.isOnScreen() && this.party && this.fillPanel(this.party);
      for (const follow of follows) follow(fillAgain);
    }
  }

  private isOnScreen(): boolean {
    return currentView() === this.kind.entityType;
  }

  /** Shows the party as it is now. One that was deleted leads back to the others. */
  private async showChanged(): Promise<void> {
    const { table } = this.kind;
    const { id } = this.party!;
    const reading = request<Party>('GET', `/api/${table}/${id}`).catch(() => null);
    const changed = await latest(this.detailsPlace(), reading);
    if (changed === undefined || this.party?.id !== id) return;
    await (changed ? this.show(changed) : showContent(table));
  }

  private async read(id: number | undefined): Promise<Party | null> {
    if (!id) return null;
    try {
      return await request<Party>('GET', `/api/${this.kind.table}/${id}`);
    } catch (error) {
      showFailure(error);
      return null;
    }
  }

  /** Without a place the history stays where it is. */
  private async show(opened: Party, place?: Place): Promise<void> {
    const { entityType: view, nameColumn } = this.kind;
    const { list } = this.history;
    const isOther = opened.id !== this.party?.id;
    this.party = opened;
    if (isOther) this.forgetOther();
    nameRecord(view, opened[nameColumn], `${opened.email || 'No email'} • ${opened.phone || 'No phone'}`);
    draw(this.detailsPlace(), detailsTemplate(opened));
    const { id: _, ...filters } = place ?? {};
    const reading = place ? list.goTo({ tab: '', ...filters }) : list.load();
    await Promise.all([this.loadSummary(), reading, this.fillPanel(opened)]);
    if (opened !== this.party) return;
    this.options.onShown?.(opened);
    void renderCustomFieldValuesReadOnly(`${view}DetailCustomFields`, view, opened.id);
    this.offerOthers();
  }

  /** Nobody should take the figures of one party for those of another. */
  private forgetOther(): void {
    this.showPanel(null);
    this.drawFigures();
    this.duePlace().classList.add('hidden');
    this.historyPlace.classList.add('unread');
  }

  private drawFigures(balance?: Balance): void {
    draw(this.section.querySelector('.figures')!, figuresTemplate(this.options.figures, balance));
  }

  private duePlace(): HTMLElement {
    return document.getElementById(`${this.kind.entityType}Due`)!;
  }

  private detailsPlace(): HTMLElement {
    return document.getElementById(`${this.kind.entityType}Details`)!;
  }

  /** Only now: all names of a large company take longer than what the user has come for. */
  private offerOthers(): void {
    const { entityType: view } = this.kind;
    const switcher = document.getElementById(`${view}Switcher`) as HTMLSelectElement;
    if (switcher.dataset.picker !== undefined) return;
    const offerPicker = view === 'customer' ? customerPicker : vendorPicker;
    offerPicker(switcher, {
      placeholder: `Switch ${view}...`,
      where: (other: { id: number; is_active?: boolean }) => other.is_active !== false && other.id !== this.party?.id,
    });
    switcher.addEventListener('change', () => {
      const id = Number(switcher.value);
      switcher.value = '';
      if (id) void this.open(id);
    });
  }

  private showPanel(shown: string | null): void {
    this.shownPanel = shown;
    this.historyPlace.classList.toggle('hidden', shown !== null);
    for (const { id } of this.panels) this.panelPlace(id).classList.toggle('hidden', id !== shown);
  }

  private panelPlace(id: string): HTMLElement {
    return document.getElementById(panelId(this.kind, id))!;
  }

  private markTab(shown: string): void {
    for (const tab of this.section.querySelectorAll<HTMLElement>('.tab'))
      tab.ariaSelected = String(tab.dataset.tab === shown);
  }
}

/** Such as `customerSubscriptionsTab`. */
function panelId({ entityType }: PartyKind, id: string): string {
  return `${entityType}${capitalizeFirst(id)}Tab`;
}

function mountSection<Balance>(
  party: PartyView<Balance>,
  kind: PartyKind,
  { actions, figures, tabs, funds, aside }: PartyViewOptions<Balance>,
  panels: readonly Omit<PartyPanel, 'of'>[],
): HTMLElement {
  const { entityType: view, table } = kind;
  const section = mountView(view, {
    parent: table,
    actions: html`<span class="party-switcher"><select id="${view}Switcher" aria-label="Switch ${view}">
        <option value="">Switch ${view}...</option></select></span>
      <button type="button" class="btn writes" @click=${() => party.edit()}>${icon('edit')}Edit</button>${actions}`,
    figures: figuresTemplate(figures),
    tabs: [...Object.entries(tabs), ...panels.map(({ id, title }) => [id, title])].map(
      ([tab, text]) => html`<button type="button" class="tab" role="tab" data-tab=${tab} aria-selected=${tab === 'all'}
        @click=${() => party.showTab(tab)}>${text}</button>`,
    ),
    body: html`<div class="party-history" id="${view}History"></div>
      ${panels.map(({ id }) => html`<div class="stack hidden" id=${panelId(kind, id)}></div>`)}`,
    aside: html`<section id="${view}Due"></section>${funds}<section id="${view}Details"></section>
      <section class="hidden" id="${view}DetailCustomFields"></section>${aside}`,
  });
  section.classList.add('party-view');
  section.querySelector('.content-title')!.id = `${view}DetailName`;
  section.querySelector('.record-title > p')!.id = `${view}DetailInfo`;
  return section;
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

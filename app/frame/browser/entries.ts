// What the areas offer to the page, known from the start while their screens load when first asked for.
import type { Edition } from '../common/editions.ts';
import { confirmDialog } from './dialogs.ts';
import type { IconName } from './icons.ts';
import { untilIdle } from './idle.ts';
import { publish, publishedFunction } from './publish.ts';
import { request } from './request.ts';
import { openBooks } from './state.ts';

type LoadModule = () => Promise<unknown>;

/** One screen of the main page, and the module that draws it. */
export interface ViewEntry {
  /** The name for `showContent` and for '?view=' in the page's address. */
  view: string;
  /** The element id of the view's section. */
  contentId: string;
  /** The heading, and the label in the navigation. */
  title: string;
  /** Stands before the title in the sidebar. */
  icon: IconName;
  /** Where the sidebar lists it, '' being above all groups; a view without one is reached from other screens only. */
  group?: string;
  /** Stands first in its group, whatever the order of the areas. */
  leads?: boolean;
  /** Offered as the screen to begin with, although the navigation doesn't list it. */
  isHome?: true;
  /** Shown in the navigation to the installation's primary administrator only. */
  adminOnly?: boolean;
  /** Whether the user's role and permissions open the view. It is asked anew when a company opens. */
  isOffered?(): boolean;
  /** How much waits there, beside the title in the sidebar. Read when a company opens, and when the area calls `updateCount`. */
  count?(): Promise<number>;
  /** The trade whose companies use the view: the sidebars of all others leave it out. */
  edition?: Edition;
  /** The same for the companies that report by this standard. Where a view names both, either is enough. */
  standard?: 'fasb_958' | 'gasb';
  load: LoadModule;
}

export interface ModalEntry {
  id: string;
  load: LoadModule;
}

/** Functions of a module that the page offers on `window`; written with `offer`. */
interface PublishedEntry {
  names: string[];
  load: LoadModule;
}

export type FunctionNames<Module> = {
  [Name in keyof Module]: Module[Name] extends (...args: never[]) => unknown ? Name : never;
}[keyof Module] &
  string;

/** Names functions of a module for `published`. The module loads when one of them is first called. */
export function offer<Module>(load: () => Promise<Module>, ...names: FunctionNames<Module>[]): PublishedEntry {
  return { names, load };
}

/** Something to enter, offered in the header on every screen. */
export interface QuickAction {
  label: string;
  /** The group of the sidebar that it belongs to. */
  group: string;
  run(): unknown;
}

/** A block in the settings view. */
export interface SettingsEntry {
  /** The section that the block belongs to; `settings-sections.ts` lists them. */
  section: string;
  title: string;
  /** The block has nothing to read, so viewers don't see it. */
  onlyWrites?: boolean;
  /** Where it isn't always true, whether the block belongs to what is open. It is asked each time the view is shown. */
  isOffered?(): boolean | Promise<boolean>;
  /** Draws the block. It runs each time the settings view is shown. */
  show(container: HTMLElement): unknown;
}

/** A tab at each customer or vendor, beside those of their history. */
export interface PartyPanel {
  of: 'customer' | 'vendor';
  /** Also the name for `switchCustomerTab`. */
  id: string;
  title: string;
  /** Draws what belongs to this customer or vendor. It runs each time that the tab is chosen. */
  fill(panel: HTMLElement, partyId: number): unknown;
  /** After these changes it runs again while the tab is on screen: `[onTripsChanged, onJournalChanged]`. */
  follows?: readonly ((fill: () => unknown) => unknown)[];
}

/** Reports that stand together in the list of the Reports view. Groups with one title, of several areas, are one there. */
export interface ReportGroup {
  title: string;
  reports: ReportEntry[];
  /** Answers how each of them is narrowed down, read and drawn, by its key (`ReportKind` of the reports). */
  load(): Promise<{ reports: Readonly<Record<string, object>> }>;
}

export interface ReportEntry {
  /** Names the report in the page's address. */
  key: string;
  title: string;
  /** What it is for, in a few words. */
  text: string;
  /** Offered while the company tracks these. */
  tracks?: 'class' | 'location';
}

/** A tile of the dashboard. */
export interface TileEntry {
  /** The id of its element. */
  id: string;
  isWide?: boolean;
  /** Draws the tile. It runs each time the dashboard is shown; a tile that stays empty takes no room. */
  fill(tile: HTMLElement): unknown;
}

export interface AreaEntry {
  views?: ViewEntry[];
  modals?: ModalEntry[];
  published?: PublishedEntry[];
  /** Published names that are real from the start, since their results are used at once. Keep their modules small. */
  publishedAtOnce?: Record<string, unknown>;
  quickActions?: QuickAction[];
  settings?: SettingsEntry[];
  partyPanels?: PartyPanel[];
  reports?: ReportGroup[];
  tiles?: TileEntry[];
  /** Runs when the page loads, with the query of its address as it came: other services lead back here with an outcome. */
  onLoad?(search: string): unknown;
  /** Runs once the first view of a company stands, after each sign-in and each change of company. */
  onCompanyOpened?(): unknown;
  /** What this area adds to screens of earlier ones: each is `fill(place, content)`. */
  fills?: (() => void)[];
  /** Opens the record with this id, by its type: what posts is called as in `owner` of its entry. */
  owners?: Record<string, OpenRecord>;
  /** Forms for plain journal entries of one shape, such as checks. All others open in the general form. */
  entryForms?: EntryForm[];
}

type OpenRecord = (id: number) => unknown;

/** Both get the entry as the server answers it for its form. */
interface EntryForm {
  suits(entry: any): boolean;
  open(entry: any): unknown;
}

let areas: readonly AreaEntry[] = [];
const views = new Map<string, ViewEntry>();
const modals = new Map<string, ModalEntry>();
const quickActions: QuickAction[] = [];
const settings: SettingsEntry[] = [];
const partyPanels: PartyPanel[] = [];
const reports: ReportGroup[] = [];
const tiles: TileEntry[] = [];
const owners = new Map<string, OpenRecord>();
const entryForms: EntryForm[] = [];

export function addEntries(entries: readonly AreaEntry[]): void {
  areas = [...areas, ...entries];
  for (const entry of entries) {
    for (const view of entry.views ?? []) views.set(view.view, view);
    for (const modal of entry.modals ?? []) modals.set(modal.id, modal);
    for (const offer of entry.published ?? []) publishStubs(offer);
    publish(entry.publishedAtOnce ?? {});
    quickActions.push(...(entry.quickActions ?? []));
    settings.push(...(entry.settings ?? []));
    partyPanels.push(...(entry.partyPanels ?? []));
    reports.push(...(entry.reports ?? []));
    tiles.push(...(entry.tiles ?? []));
    for (const fill of entry.fills ?? []) fill();
    for (const [type, open] of Object.entries(entry.owners ?? {})) owners.set(type, open);
    entryForms.push(...(entry.entryForms ?? []));
  }
}

export function tellLoaded(search: string): void {
  for (const area of areas) void area.onLoad?.(search);
}

/** One after the other, whenever nothing else is to be done: whoever goes on at once comes first. */
export async function tellCompanyOpened(): Promise<void> {
  const books = openBooks();
  for (const area of areas.filter(({ onCompanyOpened }) => onCompanyOpened)) {
    await untilIdle(1_000);
    if (books !== openBooks()) return;
    void area.onCompanyOpened!();
  }
}

/** Every view that exists, in the order of the areas. */
export function allViews(): ViewEntry[] {
  return [...views.values()];
}

/** The functions that areas offer on `window`, by their names there. */
export function offeredFunctions(): string[] {
  const names = areas.flatMap(({ published = [], publishedAtOnce = {} }) => [
    ...published.flatMap((offer) => offer.names),
    ...Object.keys(publishedAtOnce),
  ]);
  return names.filter(publishedFunction);
}

export function allQuickActions(): readonly QuickAction[] {
  return quickActions;
}

export function allSettings(): readonly SettingsEntry[] {
  return settings;
}

/** The tabs that areas add to each customer, or to each vendor. */
export function partyPanelsOf(type: PartyPanel['of']): readonly PartyPanel[] {
  return partyPanels.filter((panel) => panel.of === type);
}

export function allReports(): readonly ReportGroup[] {
  return reports;
}

export function allTiles(): readonly TileEntry[] {
  return tiles;
}

/** How to open the record that owns a journal entry; undefined where no area has a screen for it. */
export function findOwner(type: string | null): OpenRecord | undefined {
  return type === null ? undefined : owners.get(type);
}

/** The form that an area has for plain entries of this shape. */
export function findEntryForm(entry: unknown): EntryForm | undefined {
  return entryForms.find((form) => form.suits(entry));
}

/** By the view's name or by the id of its section. */
export function findView(name: string): ViewEntry | undefined {
  return views.get(name) ?? allViews().find((view) => view.contentId === name);
}

export function findModal(id: string): ModalEntry | undefined {
  return modals.get(id);
}

/**
 * Loads a screen's module. The build keeps the modules of the version before; when one is gone all the same, the
 * page has been open across several updates, and offers to load again.
 */
export async function loadModule(load: LoadModule): Promise<Record<string, unknown>> {
  try {
    return (await load()) as Record<string, unknown>;
  } catch (error) {
    if (!isMissingModule(error)) throw error;
    // Fails by itself when it is the server that doesn't answer.
    await request('GET', '/api/version');
    void offerToLoadAgain();
    throw new DOMException('The program was updated', 'AbortError');
  }
}

async function offerToLoadAgain(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'The program was updated',
    message: 'This page belongs to an earlier version. Load it again to open this screen.',
    confirmText: 'Load again',
    cancelText: 'Later',
  });
  if (agrees) location.reload();
}

/** Each stub loads the module, hands the call over and answers the real function's promise. */
function publishStubs({ names, load }: PublishedEntry): void {
  for (const name of names) {
    const stub = async (...args: unknown[]) => {
      const offered = (await loadModule(load))[name] as (...args: unknown[]) => unknown;
      publish({ [name]: offered });
      return offered(...args);
    };
    publish({ [name]: stub });
  }
}

function isMissingModule(error: unknown): boolean {
  return error instanceof TypeError && /module/i.test(error.message) && /fetch|import|load/i.test(error.message);
}

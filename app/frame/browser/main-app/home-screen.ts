// The view that a user begins with: after signing in, and whenever a company opens. It is kept with the login; the
// browser remembers it from the sign-in on, so that no start waits for it.
import { type Content, draw, html } from '../draw.ts';
import { allViews, findView, type ViewEntry } from '../entries.ts';
import { showNotice } from '../notice.ts';
import { chooseHomeScreen, type HomeSettings } from '../places.ts';
import { request } from '../request.ts';
import { onSignedOut } from '../state.ts';
import { readStored, writeStored } from '../storage.ts';
import { showContent } from '../view.ts';
import { listedViews, maySee } from './nav-links.ts';

const settingsPath = '/api/user-app-settings';
const storageKey = 'defaultOpeningView';
const usualView = 'dashboard';

let reading: Promise<HomeSettings | null> | null = null;
onSignedOut(() => {
  reading = null;
});

export const HomeScreenPref = {
  /** The user's settings, read once; null when they can't be read. */
  load(): Promise<HomeSettings | null> {
    reading ??= request<HomeSettings>('GET', settingsPath).catch(() => {
      reading = null;
      return null;
    });
    return reading;
  },

  /** The key of the opening view as this browser has it. */
  get: (): string | null => readStored(storageKey),

  /** False when only this browser knows of it. */
  async set(view: string): Promise<boolean> {
    writeStored(storageKey, view);
    return HomeScreenPref.save({ home_screen: view }).then(
      () => true,
      () => false,
    );
  },

  async save(fields: Partial<HomeSettings>): Promise<void> {
    const { settings } = await request<{ settings: HomeSettings }>('PATCH', settingsPath, fields);
    reading = Promise.resolve(settings);
  },

  /** The options of a list of all screens to begin with. */
  buildOptionsHtml(selected: string | null = null): Content {
    const options = (views: ViewEntry[]) =>
      views.map(({ view, title }) => html`<option value=${view} ?selected=${view === selected}>${title}</option>`);
    const offered = [...allViews().filter((view) => view.isHome), ...listedViews()].filter(maySee);
    return [...Map.groupBy(offered, ({ group = '' }) => group)].map(([group, views]) =>
      group ? html`<optgroup label=${group}>${options(views)}</optgroup>` : options(views),
    );
  },
};

/** Opens the view that the user has chosen, else the dashboard. Whoever has never been asked finds the question before it. */
export async function openDefaultView(): Promise<void> {
  const asking = askForHomeScreen();
  await showContent(openingView(HomeScreenPref.get()));
  await asking;
}

/** Puts up the question for whoever has never answered it. */
export async function askForHomeScreen(): Promise<void> {
  const settings = await HomeScreenPref.load();
  if (settings) await chooseHomeScreen.content?.(settings);
}

/** For a user who has just signed in: what the browser remembers may be somebody else's choice. */
export async function learnHomeScreen(): Promise<void> {
  const settings = await HomeScreenPref.load();
  writeStored(storageKey, settings?.home_screen ?? null);
}

export async function showHomeScreenSetting(container: HTMLElement): Promise<void> {
  const settings = await HomeScreenPref.load();
  draw(
    container,
    html`<label class="setting"><span><strong>Begin with</strong>
        <p>This screen opens after you sign in, and when you open another company.</p></span>
      <select class="form-select" id="homeScreen"
        @change=${(event: Event) => changeHomeScreen((event.target as HTMLSelectElement).value)}>
        ${HomeScreenPref.buildOptionsHtml(openingView(settings?.home_screen ?? null))}
      </select></label>`,
  );
}

async function changeHomeScreen(view: string): Promise<void> {
  await HomeScreenPref.save({ home_screen: view });
  writeStored(storageKey, view);
  showNotice(`You begin with ${findView(view)!.title} from now on`, 'success');
}

/**
 * What was chosen may name a part of a view behind a colon. Views come and go, and what was chosen on another day may not be for
 * this user any more.
 */
export function openingView(chosen: string | null): string {
  const entry = chosen === null ? undefined : findView(chosen.split(':')[0]!);
  return entry && maySee(entry) ? entry.view : usualView;
}

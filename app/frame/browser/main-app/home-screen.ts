// The view that a user begins with: after signing in, and whenever a company opens. It is kept with the login; the
// browser remembers it from the sign-in on, so that no start waits for it.
import { draw, html } from '../draw.ts';
import { findView, type ViewEntry } from '../entries.ts';
import { showNotice } from '../notice.ts';
import { request } from '../request.ts';
import { readStored, writeStored } from '../storage.ts';
import { showContent } from '../view.ts';
import { listedViews, maySee } from './nav-links.ts';

interface HomeSettings {
  home_screen: string | null;
}

const storageKey = 'defaultOpeningView';
const usualView = 'dashboard';

/** Opens the view that the user has chosen, else the dashboard. */
export function openDefaultView(): Promise<void> {
  return showContent(openingView(readStored(storageKey)));
}

/** For a user who has just signed in: what the browser remembers may be somebody else's choice. */
export async function learnHomeScreen(): Promise<void> {
  const settings = await request<HomeSettings>('GET', '/api/user-app-settings').catch(() => null);
  writeStored(storageKey, settings?.home_screen ?? null);
}

export async function showHomeScreenSetting(container: HTMLElement): Promise<void> {
  const { home_screen } = await request<HomeSettings>('GET', '/api/user-app-settings');
  const chosen = openingView(home_screen);
  const options = (views: ViewEntry[]) =>
    views.map(({ view, title }) => html`<option value=${view} ?selected=${view === chosen}>${title}</option>`);
  draw(
    container,
    html`<label class="setting"><span><strong>Begin with</strong>
        <p>This screen opens after you sign in, and when you open another company.</p></span>
      <select class="form-select" id="homeScreen"
        @change=${(event: Event) => chooseHomeScreen((event.target as HTMLSelectElement).value)}>
        ${[...Map.groupBy(listedViews().filter(maySee), ({ group }) => group)].map(([group, views]) =>
          group ? html`<optgroup label=${group}>${options(views)}</optgroup>` : options(views),
        )}
      </select></label>`,
  );
}

async function chooseHomeScreen(view: string): Promise<void> {
  await request('PATCH', '/api/user-app-settings', { home_screen: view });
  writeStored(storageKey, view);
  showNotice(`You begin with ${findView(view)!.title} from now on`, 'success');
}

/** Views come and go, and what was chosen on another day may not be for this user any more. */
function openingView(chosen: string | null): string {
  const entry = chosen === null ? undefined : findView(chosen);
  return entry && maySee(entry) ? entry.view : usualView;
}

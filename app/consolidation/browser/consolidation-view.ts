// The consolidation view shows the groups, the runs of one of them, or one run. All three stand in its one container.
import { goTo, viewOfAddress } from '../../frame/browser/address.ts';
import { addStyles, type Content, draw, drawInPlace, html } from '../../frame/browser/draw.ts';
import { latest } from '../../frame/browser/latest.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import { mountView, nameRecord } from '../../frame/browser/view.ts';
import type { ConsolidationGroup } from '../common/groups.ts';
import styles from './consolidation.css' with { type: 'text' };

interface OwnCompany {
  id: number;
  name: string;
}

/** What the server has answered last: every change reads it again. */
export const consolidation = {
  groups: [] as ConsolidationGroup[],
  companies: [] as OwnCompany[],
  groupId: null as number | null,
  runId: null as number | null,
};

addStyles(styles);
const section = mountView('consolidation', {
  parent: 'consolidation',
  openParent: () => goToScreen(),
  body: html`<div class="stack" id="consolidationContainer"></div>`,
});
const container = document.getElementById('consolidationContainer')!;
let openScreen: (place: ScreenPlace) => unknown = () => {};

/** Tells which screen stands at a place. Screens lead to each other without knowing the others. */
export function openScreensWith(open: (place: ScreenPlace) => unknown): void {
  openScreen = open;
}

/** Opens a screen, or reads it anew after a change: the groups, the runs of one of them, or one run. */
export const goToScreen = (place: ScreenPlace = {}): unknown => openScreen(place);

/** Every change of a run reads it again, so that the screen shows nothing that the server hasn't confirmed. */
export const readRunAgain = (runId: number): unknown => goToScreen({ runId, groupId: consolidation.groupId ?? 0 });

export interface Screen {
  title: string;
  details?: Content;
  actions?: Content;
  body: Content;
}

export interface ScreenPlace {
  groupId?: number;
  runId?: number;
}

/**
 * Shows a screen once it is read, which may complete its place. What was asked for meanwhile goes first; a failure says so
 * in its place.
 */
export async function showScreen(
  place: ScreenPlace,
  what: string,
  loading: string,
  read: () => Promise<Screen>,
): Promise<void> {
  const isSame = consolidation.runId === (place.runId ?? null) && consolidation.groupId === (place.groupId ?? null);
  if (!isSame || container.childElementCount === 0)
    drawScreen({ title: usualTitle(place), body: muted(loading) }, place);
  Object.assign(consolidation, { groupId: place.groupId ?? null, runId: place.runId ?? null });
  try {
    const screen = await latest(container, read());
    if (!screen) return;
    consolidation.groupId = place.groupId ?? null;
    drawScreen(screen, place);
  } catch (error) {
    if (isAborted(error)) return;
    const message = `Error loading ${what}: ${(error as Error).message}`;
    drawScreen({ title: usualTitle(place), body: html`<p class="message message-error">${message}</p>` }, place);
  }
}

const usualTitle = ({ groupId }: ScreenPlace) => (groupId === undefined ? 'Consolidation Groups' : 'Runs');
const muted = (text: string) => html`<p class="text-muted">${text}</p>`;

function drawScreen({ title, details, actions, body }: Screen, { groupId, runId }: ScreenPlace): void {
  nameRecord('consolidation', title, details ?? '');
  section.querySelector('.parent-view')!.classList.toggle('hidden', groupId === undefined);
  draw(section.querySelector('.content-header > .toolbar')!, actions ?? '');
  // Who works by keyboard keeps their place when a run is read again.
  drawInPlace(container, body);
  if (viewOfAddress() !== 'consolidation') return;
  // Back leads from a run to the runs of its group, and from there to the groups.
  goTo('consolidation', {
    ...(groupId === undefined ? {} : { group: String(groupId) }),
    ...(runId === undefined ? {} : { run: String(runId) }),
  });
}

/** Both lists stand behind every screen of the view: names come from them. */
export async function readGroupsAndCompanies(): Promise<void> {
  const [groups, { companies }] = await Promise.all([
    request<ConsolidationGroup[]>('GET', '/api/consolidation-groups'),
    request<{ companies: OwnCompany[] }>('GET', '/api/companies'),
  ]);
  Object.assign(consolidation, { groups, companies });
}

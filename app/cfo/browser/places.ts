// What the screens here leave open for later rooms.
import { placeFor } from '../../frame/browser/places.ts';

/** A tab of the CFO center. */
export interface CenterTab {
  /** Names the tab in addresses. */
  key: string;
  title: string;
  load(): Promise<{ render(pane: HTMLElement): unknown }>;
  /** How much there needs somebody, for the sum beside the center in the sidebar: see `keptCount`. */
  count?(): Promise<number>;
}

/** Further ones, behind the center's own. */
export const furtherTabs = placeFor<readonly CenterTab[]>();

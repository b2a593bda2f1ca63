// Brings the page to life: publishes what the frame and the areas offer, then shows the first screen.
import { type AreaEntry, addEntries } from './entries.ts';
import { entry as frameEntry } from './entry.ts';
import { startInputAids } from './input-aids.ts';
import { watchDialogs } from './modal-stack.ts';
import { publishFrame } from './published.ts';
import { startViews } from './view.ts';

export function startPage(areas: readonly AreaEntry[]): void {
  publishFrame();
  addEntries([frameEntry, ...areas]);
  startViews();
  watchDialogs();
  startInputAids();
}

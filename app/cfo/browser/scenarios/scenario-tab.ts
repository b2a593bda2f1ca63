// What the scenarios tab holds while it is shown.
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { type Draft, toPayload } from '../../common/scenarios/draft.ts';
import type {
  ScenarioComparison,
  ScenarioList,
  ScenarioLookups,
  ScenarioRun,
} from '../../common/scenarios/scenarios.ts';

export interface ScenarioTab {
  /** Leaves the page with the next drawing, and what is still under way for it goes unseen. */
  root: HTMLElement;
  list: ScenarioList;
  lookups: ScenarioLookups | null;
  draft: Draft | null;
  /** What the draft would have sent when it was opened. */
  openedAs: string;
  requestKey: string;
  run: ScenarioRun | null;
  /** Why the latest run failed. */
  failure: string | null;
  /** The ticked scenarios in the order of their ticking, each with its colour. */
  slots: Map<number, number>;
  view: 'builder' | 'compare';
  comparison: ScenarioComparison | null;
  showsTable: boolean;
  redraw(): void;
  /** Reads the list anew and opens that scenario, else the first one when none is open. */
  reload(openId?: number): Promise<void>;
}

/** Under this name the page asks before it leaves what isn't saved. */
export const formName = 'cfoScenario';

export const sentForm = (draft: Draft): string => JSON.stringify(toPayload(draft));
export const isChanged = ({ draft, openedAs }: ScenarioTab): boolean => draft !== null && sentForm(draft) !== openedAs;

export function noteChanges(tab: ScenarioTab): void {
  if (isChanged(tab)) unsavedChanges.markDirty(formName);
  else unsavedChanges.markClean(formName);
}

// What the screen of recorded hours knows: shared by its parts.
import type { ActiveTimer, ListedTimeEntry } from '../../common/time-entries.ts';

export type TimeView = 'list' | 'timesheet' | 'unbilled' | 'approvals';

export const timeTrackingData = {
  /** Those on the page of the list. */
  entries: [] as readonly ListedTimeEntry[],
  /** The user's own; of several the one that was started last. */
  activeTimer: null as ActiveTimer | null,
  currentView: 'list' as TimeView,
};

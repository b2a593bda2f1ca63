// What checks and deposits offer to the page: each group of screens says so in its own folder.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { entry as checks } from './checks/entry.ts';

export const entries: AreaEntry[] = [checks];

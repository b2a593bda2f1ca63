// What the practice offers to the page. Each group of screens has an entry of its own.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { entry as remote } from './remote/entry.ts';
import { entry as workspace } from './workspace/entry.ts';

export const entries: AreaEntry[] = [workspace, remote];

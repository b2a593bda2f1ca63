// What repeats, comes due or runs by itself, as the page offers it. Each group of screens has an entry of its own.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { entry as accruals } from './accruals/entry.ts';
import { entry as approvals } from './approvals/entry.ts';
import { entry as assets } from './assets/entry.ts';
import { entry as loans } from './loans/entry.ts';
import { entry as revenue } from './revenue/entry.ts';
import { entry as tasks } from './tasks/entry.ts';
import { entry as templates } from './templates/entry.ts';

export const entries: AreaEntry[] = [approvals, accruals, loans, assets, revenue, tasks, templates];

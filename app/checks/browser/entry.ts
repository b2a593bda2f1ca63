// What checks, deposits and the mileage log offer to the page: each group of screens says so in its own folder.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { entry as checks } from './checks/entry.ts';
import { entry as deposits } from './deposits/entry.ts';
import { entry as mileage } from './mileage/entry.ts';

export const entries: AreaEntry[] = [checks, deposits, mileage];

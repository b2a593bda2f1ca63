// What selling offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { entry as estimates } from './estimates/entry.ts';
import { entry as invoices } from './invoices/entry.ts';

export const entries: AreaEntry[] = [invoices, estimates];

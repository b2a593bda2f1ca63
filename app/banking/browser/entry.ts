// What banking offers to the page.
import { entry as feeds } from './feeds/entry.ts';
import { entry as files } from './files/entry.ts';
import { entry as receipts } from './receipts/entry.ts';

export const entries = [feeds, files, receipts];

// What banking offers to the page.
import { entry as feeds } from './feeds/entry.ts';
import { entry as files } from './files/entry.ts';

export const entries = [feeds, files];

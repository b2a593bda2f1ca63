// What banking offers to the page.
import { entry as files } from './files/entry.ts';

export const entries = [files];

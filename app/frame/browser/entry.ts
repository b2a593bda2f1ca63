// What the frame itself offers besides the areas: its own views, and screens that load when they are first needed.
import type { AreaEntry } from './entries.ts';

export const entry: AreaEntry = {};

// Calendar arithmetic everywhere goes through this module: older browsers and the desktop shell's
// own runtime have no Temporal yet and load the polyfill instead.
import type { Temporal as TemporalTypes } from 'temporal-polyfill';

const builtIn = (globalThis as { Temporal?: typeof TemporalTypes }).Temporal;

export const Temporal: typeof TemporalTypes = builtIn ?? (await import('temporal-polyfill')).Temporal;

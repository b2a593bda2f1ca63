import type { SetupBridge } from '../bridge.ts';

/** This page is shown by the shell alone, so all of it is there. */
export const shell = (window as unknown as { desktopBridge: SetupBridge }).desktopBridge;

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

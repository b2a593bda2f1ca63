// Between the shell and the script that runs before a page's own.

export const callChannel = 'desktop-call';
export const noticeChannel = 'desktop-notice';

/** What the page may call reaches that script as a process argument, since it can't ask before the page starts. */
export const operationsArgument = '--desktop-operations=';
export const subscriptionsArgument = '--desktop-subscriptions=';

/** Errors lose their message on the way, so they travel as values. */
export type CallResult = { value: unknown } | { error: string };

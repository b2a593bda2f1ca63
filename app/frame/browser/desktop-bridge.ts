// The desktop shell around the page, where there is one. Each operation is tested for before it is used, since the
// page also runs in plain browsers and in older shells.

type Operation = (...args: unknown[]) => unknown;

export function hasDesktopOperation(name: string): boolean {
  return typeof bridge()?.[name] === 'function';
}

/** Calls the shell; null when it can't do that or fails, which never concerns the page. */
export async function callDesktop<Answer = unknown>(name: string, ...args: unknown[]): Promise<Answer | null> {
  try {
    return ((await bridge()?.[name]?.(...args)) ?? null) as Answer | null;
  } catch (error) {
    console.warn('Desktop operation failed:', name, error);
    return null;
  }
}

/** For what the user has asked for, who is told why it failed. */
export async function askDesktop<Answer = unknown>(name: string, ...args: unknown[]): Promise<Answer> {
  const operation = bridge()?.[name];
  if (!operation) throw new Error('Not running in desktop app');
  return (await operation(...args)) as Answer;
}

/** Outside the program's own window: in the browser of the system, or in the program that knows the address. */
export async function openExternalLink(address: string): Promise<void> {
  if (hasDesktopOperation('openExternalUrl')) await callDesktop('openExternalUrl', address);
  else window.open(address, '_blank', 'noopener');
}

function bridge(): Record<string, Operation> | undefined {
  return (window as { desktopBridge?: Record<string, Operation> }).desktopBridge;
}

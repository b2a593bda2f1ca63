// Published names are how the assistant, the desktop shell and inline links reach what the page offers.
// Code inside the bundle imports functions instead.

const page = globalThis as unknown as Record<string, unknown>;

/** Publishes functions and objects on `window` under their own names. */
export function publish(offers: Record<string, unknown>): void {
  Object.assign(page, offers);
}

/**
 * Publishes a variable of a module: whoever reads or sets it on `window` reaches that one variable. What was set before
 * the module was there is handed to it.
 */
export function publishValue<Value>(name: string, read: () => Value, write?: (value: Value) => void): void {
  const earlier = Object.getOwnPropertyDescriptor(page, name)?.value as Value | undefined;
  Object.defineProperty(page, name, { get: read, set: write, configurable: true, enumerable: true });
  if (earlier !== undefined) write?.(earlier);
}

/** The published function of that name, for names that come from a link or belong to a script of its own. */
export function publishedFunction(name: string): ((...args: unknown[]) => unknown) | undefined {
  const value = page[name];
  return typeof value === 'function' ? (value as (...args: unknown[]) => unknown) : undefined;
}

// How every allow-list of the server reads the path of a request. A list may only admit what the router will run,
// so a path that could be read in two ways is no path at all.

/** Dots, slashes and ends of text that are written in disguise. */
const disguised = /%(2e|2f|5c|00)/i;
/** Whoever calls an address leaves out its tabs and line breaks, so that dots which they kept apart become steps upwards. */
const dropped = /\p{Cc}/u;

/**
 * The path that a request target names: decoded, without query, fragment and trailing slashes. Null for whatever is
 * not a plain path of this server, such as absolute addresses, steps upwards and encoded dots or slashes.
 */
export function comparablePath(target: unknown): string | null {
  if (typeof target !== 'string' || dropped.test(target)) return null;
  const [encoded = ''] = target.split(/[?#]/, 1);
  const path = decoded(encoded);
  if (!path?.startsWith('/') || disguised.test(encoded) || disguised.test(path)) return null;
  if (/^\/\/|\/\/+[^/]|\\|\/\.{1,2}(\/|$)/.test(path)) return null;
  return path.replace(/\/+$/, '') || '/';
}

/** True for the path itself and for everything below it; '/api/accounts' does not admit '/api/accounts-export'. */
export function isPathWithin(path: string, prefix: string): boolean {
  return path === prefix || path.startsWith(`${prefix}/`);
}

/** True for a request target that is one of these paths or lies below one. */
export function isWithinOneOf(target: unknown, prefixes: readonly string[]): boolean {
  const path = comparablePath(target);
  return path !== null && prefixes.some((prefix) => isPathWithin(path, prefix));
}

function decoded(path: string): string | null {
  try {
    return decodeURIComponent(path);
  } catch {
    return null;
  }
}

import type { AddressRoute } from '../platform/platform.ts';

/**
 * The shell's windows show their own pages, and the blank or `blob:` windows that those open for printing. The user's
 * browser opens everything else on the web.
 */
export function routeAddress(address: string, own: readonly string[]): AddressRoute {
  if (/^(about:blank|blob:|$)/.test(address)) return 'here';
  const url = URL.parse(address);
  if (!url) return 'nowhere';
  const isOwn = own.some((page) => {
    const allowed = new URL(page);
    return allowed.protocol === 'file:' ? samePage(url, allowed) : url.origin === allowed.origin;
  });
  if (isOwn) return 'here';
  return isWebAddress(url) ? 'browser' : 'nowhere';
}

/** Files have no origin of their own: only this very page counts. */
export function samePage(url: URL, page: URL): boolean {
  return url.protocol === page.protocol && url.host === page.host && url.pathname === page.pathname;
}

export const isWebAddress = (url: URL) => ['http:', 'https:', 'mailto:'].includes(url.protocol);

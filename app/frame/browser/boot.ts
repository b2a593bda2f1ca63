// Runs while the page is still being read: the colours of the first paint, the splash, what signed-in users need next, and
// the notice that covers the page while a demo company opens. It imports nothing, so that it needs no second request.
{
  const page = window as unknown as Record<string, unknown>;
  const splashMs = 8_000;
  const demoMs = 15_000;

  const stored = (key: string): string | null => {
    try {
      return localStorage.getItem(key);
    } catch {
      return null;
    }
  };

  const prefersDark = matchMedia('(prefers-color-scheme: dark)');
  const applyTheme = () => {
    document.documentElement.dataset.theme = prefersDark.matches ? 'dark' : 'light';
  };
  applyTheme();
  prefersDark.addEventListener('change', applyTheme);

  // The page would find these one after the other.
  if (stored('token'))
    for (const link of document.querySelectorAll<HTMLLinkElement>('link[data-signed-in]')) link.rel = 'modulepreload';

  const hideBootSplash = () => document.getElementById('bootSplash')?.remove();
  page.__hideBootSplash = hideBootSplash;
  // Whatever keeps the start from showing a screen, the user sees what there is.
  setTimeout(hideBootSplash, splashMs);

  const hideDemoOverlay = () => {
    const overlay = document.getElementById('demoLoadingOverlay');
    if (overlay) overlay.style.display = 'none';
    clearTimeout(page.__demoOverlayTimer as number | undefined);
    page.__demoOverlayTimer = null;
  };
  page.__hideDemoOverlay = hideDemoOverlay;

  const overlay = document.getElementById('demoLoadingOverlay');
  if (overlay && stored('demoCompanyId')) {
    overlay.style.display = 'flex';
    const brand = stored('demoBrand') === 'corvanta' ? 'Corvanta Pro' : 'Velmora';
    const text = document.getElementById('demoLoadingText');
    if (text) text.textContent = `Loading ${brand} demo…`;
    page.__demoOverlayTimer = setTimeout(() => {
      if (overlay.style.display === 'none') return;
      hideDemoOverlay();
      console.warn('[DEMO] Loading overlay timeout — forcing hide after 15s');
    }, demoMs);
  }
}

// Shows the last copy of the page, or the offline page, when the server doesn't answer. Books are only ever read from
// and written to the live server: nothing under /api/ passes here, nor does the event socket.

const cacheName = 'corvanta-pro-v1';
const offlinePage = '/offline.html';
/** A file is the same for whoever asks, whatever the server says its headers depend on. */
const anyHeaders = { ignoreVary: true };
const shell = [
  '/',
  offlinePage,
  '/frame/browser/offline.js',
  '/manifest.json',
  '/icon-192.png',
  '/icon-512.png',
  '/favicon.ico',
  '/icons/logo-light.svg',
];

self.addEventListener('install', (event) => event.waitUntil(install()));
self.addEventListener('activate', (event) => event.waitUntil(activate()));

self.addEventListener('message', (event) => {
  if (event.data === 'skipWaiting') self.skipWaiting();
  if (event.data === 'completeCopy') event.waitUntil(completeCopy());
});

self.addEventListener('fetch', (event) => {
  const { method, url } = event.request;
  const { origin, pathname } = new URL(url);
  const isLive = url.includes('/api/') || pathname.startsWith('/socket.io/');
  if (method !== 'GET' || isLive || origin !== location.origin) return;
  event.respondWith(answer(event));
});

async function install() {
  console.log('[SW] Installing service worker...');
  try {
    const cache = await caches.open(cacheName);
    console.log('[SW] Caching static assets');
    await cache.addAll(shell);
    await self.skipWaiting();
    console.log('[SW] Service worker installed');
  } catch (error) {
    console.error('[SW] Cache failed:', error);
  }
}

async function activate() {
  console.log('[SW] Activating service worker...');
  for (const name of await caches.keys()) {
    if (name === cacheName) continue;
    console.log('[SW] Deleting old cache:', name);
    await caches.delete(name);
  }
  await self.clients.claim();
  console.log('[SW] Service worker activated');
}

/** What the page loaded before this worker watched over it, and the screens that nobody has opened yet. */
async function completeCopy() {
  try {
    const cache = await caches.open(cacheName);
    const missing = await missingParts(cache, await cache.match('/', anyHeaders));
    // Browsers open six connections at most, and whoever works in the page needs some of them.
    while (missing.length > 0) await cache.addAll(missing.splice(0, 3));
  } catch (error) {
    console.error('[SW] Cache failed:', error);
  }
}

/** The page names all that it consists of: styles, scripts, and in its import map their chunks. */
async function missingParts(cache, page) {
  const markup = await page.clone().text();
  const named = [...markup.matchAll(/\b(?:src|href)="(\/[^"]+)"/g)].map(([, path]) => path);
  const [, map] = markup.match(/<script type="importmap">(.*?)<\/script>/) ?? [];
  const chunks = map ? JSON.parse(map).imports : {};
  const copied = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname));
  return [...new Set([...named, ...Object.values(chunks)])].filter((path) => !copied.has(path));
}

async function answer(event) {
  // The page is the same at every place that its address names.
  const isPage = event.request.mode === 'navigate' && new URL(event.request.url).pathname === '/';
  const request = isPage ? new Request('/') : event.request;
  try {
    const response = await fetch(event.request);
    if (response.status === 200) event.waitUntil(keep(request, response.clone()));
    return response;
  } catch {
    const cache = await caches.open(cacheName);
    const copy = await cache.match(request, anyHeaders);
    // A page without its scripts stays white.
    const isUsable = copy && !(isPage && (await missingParts(cache, copy)).length > 0);
    if (isUsable) return copy;
    const notice = event.request.mode === 'navigate' ? await caches.match(offlinePage) : undefined;
    return notice ?? new Response('Offline', { status: 503 });
  }
}

async function keep(request, response) {
  const cache = await caches.open(cacheName);
  await cache.put(request, response);
}

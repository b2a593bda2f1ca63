// Shows the last copy of the page, or the offline page, when the server doesn't answer. Books are only ever read from
// and written to the live server: nothing under /api/ passes here, nor does the event socket.

const cacheName = 'corvanta-pro-v1';
const offlinePage = '/offline.html';
const copiedFiles = '/offline-files.json';
const shell = [
  '/',
  offlinePage,
  '/frame/browser/offline.js',
  '/manifest.json',
  '/icon-192.png',
  '/icon-512.png',
  '/favicon.ico',
];

self.addEventListener('install', (event) => event.waitUntil(install()));
self.addEventListener('activate', (event) => event.waitUntil(activate()));

self.addEventListener('message', (event) => {
  if (event.data === 'skipWaiting') self.skipWaiting();
  if (event.data === 'completeCopy') event.waitUntil(completeCopy());
});

self.addEventListener('fetch', (event) => {
  const { method, url } = event.request;
  const isLive = url.includes('/api/') || new URL(url).pathname.startsWith('/socket.io/');
  if (method !== 'GET' || isLive) return;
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
    const paths = await (await fetch(copiedFiles)).json();
    const copied = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname));
    const missing = paths.filter((path) => !copied.has(path));
    // Browsers open six connections at most, and whoever works in the page needs some of them.
    while (missing.length > 0) await cache.addAll(missing.splice(0, 3));
  } catch (error) {
    console.error('[SW] Cache failed:', error);
  }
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
    // A file is the same for whoever asks, whatever the server says its headers depend on.
    const copy = await caches.match(request, { ignoreVary: true });
    if (copy) return copy;
    const notice = event.request.mode === 'navigate' ? await caches.match(offlinePage) : undefined;
    return notice ?? new Response('Offline', { status: 503 });
  }
}

async function keep(request, response) {
  const cache = await caches.open(cacheName);
  await cache.put(request, response);
}

// Shows the last copy of the page, or the offline page, when the server doesn't answer. Books are only ever read from
// and written to the live server: nothing under /api/ passes here, nor does the event socket.

const cacheName = 'corvanta-pro-v1';
const offlinePage = '/offline.html';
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

async function answer(event) {
  const { request } = event;
  try {
    const response = await fetch(request);
    if (response.status === 200) event.waitUntil(keep(request, response.clone()));
    return response;
  } catch {
    // A file is the same for whoever asks, whatever the server says its headers depend on.
    const copy = await caches.match(request, { ignoreVary: true });
    if (copy) return copy;
    const notice = request.mode === 'navigate' ? await caches.match(offlinePage) : undefined;
    return notice ?? new Response('Offline', { status: 503 });
  }
}

async function keep(request, response) {
  const cache = await caches.open(cacheName);
  await cache.put(request, response);
}

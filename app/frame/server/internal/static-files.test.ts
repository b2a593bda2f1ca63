/*
 * Builds a small folder of pages in the temporary directory, serves it with `serveStaticFiles` and
 * checks the headers and the limits of what is sent. Requests go in through `inject`, so no port
 * is opened. All tests read the same folder and app, and none changes them.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { gzipSync } from 'node:zlib';
import fastify from 'fastify';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { serveStaticFiles } from './static-files.ts';

const folder = mkdtempSync(join(tmpdir(), 'pages-'));
releaseAfterTests(() => rmSync(folder, { recursive: true }));
mkdirSync(join(folder, 'icons'));
writeFileSync(join(folder, 'index.html'), '<title>Books</title>');
const map = '{"imports":{"/chunks/list-1.js":"/chunks/list-5XQ.js"}}';
// The second script stands for one that got into the page: its digest must not appear in the
// policy.
writeFileSync(join(folder, 'kiosk.html'), `<script type="importmap">${map}</script><script>steal()</script>`);
writeFileSync(join(folder, 'page.js'), 'start();');
// Lies beside the plain file as the build would leave it; `preCompressed` picks it for browsers
// that accept gzip.
writeFileSync(join(folder, 'page.js.gz'), gzipSync('start();'));
writeFileSync(join(folder, 'icons', 'logo.png'), 'png');
mkdirSync(join(folder, 'chunks'));
writeFileSync(join(folder, 'chunks', 'list-5XQ.js'), 'list();');

process.env.ADMIN_PANEL_URL = 'https://support.example/panel';
const app = fastify();
releaseAfterTests(() => app.close());
await serveStaticFiles(app, folder);

const get = (url: string, headers = {}) => app.inject({ url, headers: { 'accept-encoding': 'gzip', ...headers } });

test('pages come with their policy and are asked for again each time', async () => {
  const page = await get('/');
  assert.equal(page.body, '<title>Books</title>');
  assert.equal(page.headers['cache-control'], 'no-cache, must-revalidate');
  const policy = String(page.headers['content-security-policy']);
  assert.match(
    policy,
    /^default-src 'self'; script-src 'self' https:\/\/js\.\S+ https:\/\/www\.\S+ https:\/\/cdn\.\S+; connect-src 'self' /,
  );
  // Only the origin of the panel's address is left, without `/panel`, as the last entry of
  // `connect-src`.
  assert.match(policy, / https:\/\/support\.example; style-src/);
  // This page has no import map, so not even a digest may stand there. `[^;]*` stays within the
  // one directive, since styles are allowed `'unsafe-inline'`.
  assert.doesNotMatch(policy, /script-src[^;]*(unsafe|sha256)|unsafe-eval/);
  // The page's own map of its chunks is the one thing within a page that browsers run.
  const digest = createHash('sha256').update(map).digest('base64');
  // Collects every digest in the policy, so the comparison also fails when a second script is
  // allowed.
  const allowed = String((await get('/kiosk.html')).headers['content-security-policy']).match(/'sha256-[^']+'/g);
  assert.deepEqual(allowed, [`'sha256-${digest}'`]);
});

test('scripts travel compressed and only when they changed; pictures are kept', async () => {
  const script = await get('/page.js');
  // The file sent is `page.js.gz`. Its ending has to be cut off before the rule is chosen, or it
  // would count as a picture and be kept for a week.
  assert.deepEqual(
    [script.headers['content-encoding'], script.headers['cache-control']],
    ['gzip', 'no-cache, must-revalidate'],
  );
  assert.match(String(script.headers['content-type']), /javascript/);
  assert.equal((await get('/page.js', { 'if-none-match': script.headers.etag })).statusCode, 304);
  assert.equal((await get('/icons/logo.png')).headers['cache-control'], 'public, max-age=604800');
  // The folder decides before the ending does: as a plain `.js` this file would be asked for each
  // time, but a chunk is kept for a year.
  assert.equal((await get('/chunks/list-5XQ.js')).headers['cache-control'], 'public, max-age=31536000, immutable');
});

test('nothing else is sent', async () => {
  // In the third path the slash is escaped, so the step upwards appears only once the route has
  // decoded it.
  for (const path of ['/../package.json', '/%2e%2e/package.json', '/..%2fpackage.json', '/icons', '/missing.js'])
    assert.ok([403, 404].includes((await get(path)).statusCode), path);
});

// Sends the pages with their scripts, styles and pictures, as the build left them.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { extname, relative } from 'node:path';
import fastifyStatic from '@fastify/static';
import type { FastifyInstance, FastifyReply } from 'fastify';
import { supportServiceUrl } from '../branding.ts';
import { paymentOrigins } from '../payment-services.ts';
import { badRequest } from '../refusal.ts';
import { speechModelOrigins } from '../speech-model.ts';

/** Most addresses carry no version, so browsers ask each time whether theirs is still the newest. */
const revalidated = new Set(['.html', '.js', '.css']);

export async function serveStaticFiles(app: FastifyInstance, folder: string): Promise<void> {
  await app.register(fastifyStatic, {
    root: folder,
    // Its own route lists the whole folder for each file, to catch other spellings that go past a guard. None of these
    // files has one, and a page asks for a hundred of them.
    serve: false,
    preCompressed: true,
    cacheControl: false,
    setHeaders: (reply, path) => setFileHeaders(reply, path, folder),
  });
  app.get<{ Params: { '*': string } }>('/*', (request, reply) => {
    const path = `/${request.params['*']}`;
    if (path.includes('\0')) throw badRequest('The request could not be read.');
    return reply.sendFile(path);
  });
}

function setFileHeaders(reply: FastifyReply, path: string, folder: string): void {
  const original = path.replace(/\.(br|gz)$/, '');
  const kind = extname(original);
  reply.header('Cache-Control', cacheRule(relative(folder, path), kind));
  reply.header('X-Content-Type-Options', 'nosniff');
  if (kind === '.html') reply.header('Content-Security-Policy', pagePolicy(original));
  if (original.endsWith('-worker.js')) reply.header('Content-Security-Policy', workerPolicy());
}

/** A chunk's name changes with its content. */
function cacheRule(path: string, kind: string): string {
  if (/^chunks[\\/]/.test(path)) return 'public, max-age=31536000, immutable';
  return revalidated.has(kind) ? 'no-cache, must-revalidate' : 'public, max-age=604800';
}

/**
 * Pages run their own scripts and those with which the payment services read cards. They send data to this server, to these
 * services and to the maker's support service only.
 */
function pagePolicy(path: string): string {
  const support = URL.parse(supportServiceUrl() ?? '')?.origin ?? '';
  const { scripts, frames, calls } = paymentOrigins();
  return [
    "default-src 'self'",
    `script-src 'self' ${scripts.join(' ')} ${addressesIn(path)}`.trimEnd(),
    `connect-src 'self' ${calls.join(' ')} ${support}`.trimEnd(),
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "media-src 'self' blob:",
    "font-src 'self' data:",
    `frame-src 'self' blob: ${frames.join(' ')}`,
    "worker-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "frame-ancestors 'self'",
  ].join('; ');
}

/** Workers compute what pages mustn't: they run compiled models, which they fetch by themselves, and reach neither page nor session. */
const workerPolicy = () =>
  `default-src 'none'; script-src 'self' 'wasm-unsafe-eval'; connect-src 'self' ${speechModelOrigins().join(' ')}`;

/** Browsers take a page's map of its chunks for a script within the page, of which no other may run. */
function addressesIn(path: string): string {
  const map = readFileSync(path, 'utf8').match(/<script type="importmap">(.*?)<\/script>/)?.[1];
  return map ? `'sha256-${createHash('sha256').update(map).digest('base64')}'` : '';
}

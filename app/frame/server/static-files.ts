// Sends the pages with their scripts, styles and pictures, as the build left them.
import { extname } from 'node:path';
import fastifyStatic from '@fastify/static';
import type { FastifyInstance, FastifyReply } from 'fastify';
import { supportServiceUrl } from './branding.ts';
import { paymentOrigins } from './payment-services.ts';

/** The addresses of scripts and styles carry no version, so browsers ask each time whether theirs is still the newest. */
const revalidated = new Set(['.html', '.js', '.css']);

export async function serveStaticFiles(app: FastifyInstance, folder: string): Promise<void> {
  await app.register(fastifyStatic, {
    root: folder,
    preCompressed: true,
    cacheControl: false,
    setHeaders: (reply, path) => setFileHeaders(reply, path),
  });
}

function setFileHeaders(reply: FastifyReply, path: string): void {
  const kind = extname(path.replace(/\.(br|gz)$/, ''));
  reply.header('Cache-Control', revalidated.has(kind) ? 'no-cache, must-revalidate' : 'public, max-age=604800');
  reply.header('X-Content-Type-Options', 'nosniff');
  if (kind === '.html') reply.header('Content-Security-Policy', pagePolicy());
}

/**
 * Pages run their own scripts and those with which the payment services read cards. They send data to this server, to these
 * services and to the maker's support service only.
 */
function pagePolicy(): string {
  const support = URL.parse(supportServiceUrl() ?? '')?.origin ?? '';
  const { scripts, frames, calls } = paymentOrigins();
  return [
    "default-src 'self'",
    `script-src 'self' ${scripts.join(' ')}`,
    `connect-src 'self' ${calls.join(' ')} ${support}`.trimEnd(),
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    `frame-src 'self' blob: ${frames.join(' ')}`,
    "worker-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "frame-ancestors 'self'",
  ].join('; ');
}

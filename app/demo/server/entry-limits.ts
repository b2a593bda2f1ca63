// Who gets no sandbox: crawlers, and whoever asks for one again and again.
import { numberSetting } from '../../frame/server/settings.ts';

export const DEMO_BOT_UA_RE =
  /bot|crawl|spider|scrape|facebookexternalhit|whatsapp|telegram|yandex|ahrefs|semrush|headless|phantom|python-requests|curl|wget|httpclient|go-http-client|okhttp|java\/|axios/i;

const windowMs = 3_600_000;

interface Bucket {
  count: number;
  resetAt: number;
}

/** By address, in the memory of this server. */
export const _demoRateLimiter = new Map<string, Bucket>();

type Entrance = { allowed: true } | { allowed: false; retryAfterMs: number };

export function _checkDemoRateLimit(ip: string): Entrance {
  const now = Date.now();
  const bucket = _demoRateLimiter.get(ip);
  if (!bucket || now > bucket.resetAt) {
    _demoRateLimiter.set(ip, { count: 1, resetAt: now + windowMs });
    return { allowed: true };
  }
  if (bucket.count >= numberSetting('DEMO_RATE_LIMIT_MAX', 30))
    return { allowed: false, retryAfterMs: bucket.resetAt - now };
  bucket.count += 1;
  return { allowed: true };
}

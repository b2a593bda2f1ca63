// Who is signed in to the portal in this browser, and requests in their name.
import { api } from '../../../frame/browser/small-page.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import type { Profile } from '../../common/firm-portal.ts';

const key = 'firmPortalToken';

export const session = {
  portalToken: readStored(key),
  portalUser: null as Profile['user'] | null,
  /** Stays after signing out: the sign-in screen is still the firm's. */
  portalBranding: null as Partial<Profile['branding']> | null,
  portalFeatures: null as Profile['features'] | null,

  begin(token: string): void {
    this.portalToken = token;
    writeStored(key, token);
  },

  end(): void {
    Object.assign(this, { portalToken: null, portalUser: null });
    writeStored(key, null);
  },
};

export function portal<Answer = any>(
  method: string,
  path: string,
  body?: object,
  patienceMs?: number,
): Promise<Answer> {
  const headers = session.portalToken ? { Authorization: `Bearer ${session.portalToken}` } : undefined;
  return api<Answer>(method, `/api/firm-portal/${path}`, { headers, body, patienceMs });
}

export const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

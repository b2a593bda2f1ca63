// The brand of this installation and its version. Pages ask for both before anybody has signed in.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { makerBranding, type PublicBranding, productBranding } from '../common/branding.ts';
import type { Route } from './routes.ts';

/** What the server knows of a brand; only its public part ever leaves it. */
export interface Branding extends PublicBranding {
  /** The domain in the footers of e-mails. */
  email: { domain: string };
  /** The folder for backups below the user's documents. */
  paths: { backupsFolder: string };
}

const brands: Record<string, Branding> = {
  corvanta: {
    ...productBranding,
    email: { domain: 'corvanta.example' },
    paths: { backupsFolder: 'Corvanta Pro Backups' },
  },
  velmora: { ...makerBranding, email: { domain: 'velmora.example' }, paths: { backupsFolder: 'Velmora Backups' } },
};

/** The brand that this installation was delivered under. */
export const branding: Branding = brands[process.env.APP_BRAND ?? ''] ?? brands.corvanta!;

/** The record that pages may see. A hosted demo names the brand it shows; an unknown name gives the own brand. */
export function getPublicBranding(brand?: string): PublicBranding {
  const shown = brand && Object.hasOwn(brands, brand) ? brands[brand]! : branding;
  const { app, company, visuals, features, legal, social, whiteLabel } = shown;
  return { app, company, visuals, features, legal, social, whiteLabel };
}

/** The version of the program, as its package says. */
export const appVersion: string = JSON.parse(
  readFileSync(join(import.meta.dirname, '../../../package.json'), 'utf8'),
).version;

/** Where the maker takes problem reports, or null. The page sends them there itself, if the user agreed. */
export function supportServiceUrl(): string | null {
  return process.env.ADMIN_PANEL_URL || null;
}

export const brandingRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/branding',
    access: 'public',
    handle: ({ query }) => getPublicBranding(query.brand),
  },
  {
    method: 'GET',
    path: '/api/version',
    access: 'public',
    handle: () => ({ version: appVersion, supportService: supportServiceUrl() }),
  },
];

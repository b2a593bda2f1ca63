// The cloud service's relay for tax packages: it shows an accountant the documents behind a link, until that expires or is
// withdrawn.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { callCloud } from '../../../frame/server/cloud.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { PackageFile, PackageSend } from '../../common/package/package-reports.ts';

const base = '/api/tax-package-relay';

export interface PublishedPackage {
  /** Withdraws the documents and tells what became of them; the link holds another secret. */
  token: string;
  url: string;
}

export interface PackageToPublish {
  company_name: string;
  tax_year: number;
  expires_at: string;
  files: PackageFile[];
}

/** The same key publishes once, however often it is sent. */
export async function publishPackage(content: PackageToPublish, requestKey?: string): Promise<PublishedPackage> {
  const failed = (reason: string) =>
    new Refusal(502, `The documents could not be published: ${reason}. Nothing was sent. Please try again.`);
  const { ok, status, body } = await callCloud(base, {
    method: 'POST',
    body: content,
    requestKey,
    timeoutMs: 120_000,
    retries: 1,
  }).catch((error: Error) => {
    throw failed(error.message);
  });
  const { access_token: token, url, error } = fieldsOf(body);
  if (!ok) throw failed(typeof error === 'string' ? error : `the cloud service answered ${status}`);
  if (typeof token !== 'string' || token.length < 16) throw failed('the cloud service gave no key to withdraw them');
  if (typeof url === 'string' && /^https?:\/\//.test(url) && !url.includes(token)) return { token, url };
  // Everybody in the company sees the link, and whoever has the key could withdraw the documents.
  await withdrawPackage(token);
  throw badRequest('The cloud service gave no link that can be shown. Nothing was sent.');
}

/** Whether the relay has confirmed that nobody reaches the documents any more. */
export async function withdrawPackage(token: string): Promise<boolean> {
  try {
    const path = `${base}/${encodeURIComponent(token)}/revoke`;
    const { ok, status } = await callCloud(path, { method: 'POST', timeoutMs: 10_000, retries: 1 });
    return ok || status === 404;
  } catch (error) {
    console.warn('A tax package could not be withdrawn:', (error as Error).message);
    return false;
  }
}

export type OpenCounts = Pick<
  PackageSend,
  'first_opened_at' | 'last_opened_at' | 'open_count' | 'first_downloaded_at' | 'download_count'
>;

/** By their tokens. Empty when the relay doesn't answer, which holds up nobody. */
export async function readOpenCounts(tokens: readonly string[]): Promise<Map<string, OpenCounts>> {
  try {
    const { ok, status, body } = await callCloud(`${base}/status`, {
      method: 'POST',
      body: { tokens },
      timeoutMs: 6000,
      retries: 0,
    });
    if (!ok) throw new Error(`the cloud service answered ${status}`);
    const { statuses } = fieldsOf(body);
    return new Map(Object.entries(fieldsOf(statuses)).map(([token, counts]) => [token, readCounts(counts)]));
  } catch (error) {
    console.warn('Whether tax packages were opened is not known:', (error as Error).message);
    return new Map();
  }
}

function readCounts(answer: unknown): OpenCounts {
  const counts = fieldsOf(answer);
  const count = (value: unknown) => Math.min(Math.max(Math.trunc(Number(value)) || 0, 0), 2_147_483_647);
  const moment = (value: unknown) => {
    const date = typeof value === 'string' ? new Date(value) : null;
    return date && !Number.isNaN(date.getTime()) ? date.toISOString() : null;
  };
  return {
    first_opened_at: moment(counts.first_opened_at),
    last_opened_at: moment(counts.last_opened_at),
    open_count: count(counts.open_count),
    first_downloaded_at: moment(counts.first_downloaded_at),
    download_count: count(counts.download_count),
  };
}

// The maker's support service, which the page asks directly and without its session. Its answers never concern the books.
import { supportServiceUrl } from '../../frame/browser/branding.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { originalFetch, untilGivenUp } from '../../frame/browser/request.ts';
import { state } from '../../frame/browser/state.ts';

/** At its start, the page tells of backups that fail only after an answer from here. */
const patienceMs = 20_000;

interface ServiceAnswer {
  ok: boolean;
  body: any;
}

/** Null when no answer came, or none that can be read. */
export async function askSupportService(path: string, body?: object): Promise<ServiceAnswer | null> {
  const address = supportServiceUrl()?.replace(/\/+$/, '');
  if (!address) return null;
  const exchange = async (options: RequestInit): Promise<ServiceAnswer> => {
    const answer = await originalFetch(`${address}/api/bug-reports${path}`, options);
    return { ok: answer.ok, body: (await answer.json()) ?? {} };
  };
  const sent = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
  try {
    // A picture takes as long as it needs, unless its sender would rather not wait.
    return await (body
      ? untilGivenUp((signal) => exchange({ ...sent, signal }))
      : exchange({ signal: AbortSignal.timeout(patienceMs) }));
  } catch {
    return null;
  }
}

/** What is wrong with what somebody is about to send. It offers no report of itself, which would empty the form. */
export function refuse(sentence: string): void {
  showNotice(sentence, 'error', null, 0, { autoReported: true });
}

/** Whose tickets these are. Somebody else may have worked at this computer before. */
export function supportEmail(): string {
  return state.user?.email?.trim() ?? '';
}

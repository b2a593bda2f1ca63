// Stands in for the hosted portal of payees, and for the relay that sends their mail.
import { setTimeout as delay } from 'node:timers/promises';
import type { BankCloud, CloudRequest } from './bank-cloud.ts';

type Fields = Record<string, any>;

export class PayeePortal {
  /** Whom the portal lets in, as the installations have told it last: people by address, profiles by their id. */
  readonly users = new Map<string, Fields>();
  readonly profiles = new Map<string, Fields>();
  /** Shared links that open the portal, by their tokens. */
  readonly links = new Map<string, Fields>();
  readonly mails: { to: string; subject: string; html: string }[] = [];
  /** What waits, by the company's identifier. */
  readonly waiting = new Map<string, Fields[]>();
  readonly files = new Map<string, Buffer>();
  private readonly sentKeys = new Set<string>();
  private submitted = 0;

  constructor(cloud: BankCloud) {
    cloud.services.set('tamrix', (call) => this.answer(call));
    cloud.services.set('email-relay', ({ body, key }) => {
      if (!this.sentKeys.has(key)) this.mails.push(body as PayeePortal['mails'][number]);
      this.sentKeys.add(key);
      return { status: 200, body: { success: true } };
    });
  }

  /** A payee sends a request. Answers its id. */
  submit(company: string, submission: Fields, files: Record<string, Buffer> = {}): string {
    this.submitted += 1;
    const id = `submission-${this.submitted}`;
    const stored = Object.entries(files).map(([name, content], place) => {
      this.files.set(`${id}-${place}`, content);
      return { id: `${id}-${place}`, name, type: 'image/png' };
    });
    const list = this.waiting.get(company) ?? [];
    this.waiting.set(company, [...list, { id, submitted_at: new Date().toISOString(), files: stored, ...submission }]);
    return id;
  }

  /** The addresses that got mail with this in its subject, once there are so many. They leave behind the answers' backs. */
  async mailedTo(subject: string, count: number): Promise<string[]> {
    const found = () => this.mails.filter((mail) => mail.subject.includes(subject)).map((mail) => mail.to);
    for (let tries = 0; found().length < count && tries < 200; tries += 1) await delay(10);
    return found().sort();
  }

  private answer({ path, query, body }: CloudRequest): { status: number; body?: unknown } {
    const waiting = this.waiting.get(String(query.company_identifier)) ?? [];
    if (path === 'sync/check') return { status: 200, body: { pending_count: waiting.length } };
    if (path === 'sync/submissions') return { status: 200, body: { submissions: waiting.slice(0, 50) } };
    if (path.startsWith('sync/files/')) {
      const file = this.files.get(decodeURIComponent(path.slice('sync/files/'.length)));
      return file ? { status: 200, body: { data: file.toString('base64') } } : { status: 404 };
    }
    if (path === 'sync/acknowledge') {
      for (const [company, list] of this.waiting)
        this.waiting.set(
          company,
          list.filter(({ id }) => !body.ids.includes(id)),
        );
    }
    for (const user of body.users ?? []) this.users.set(`${user.company_identifier}: ${user.email}`, user);
    for (const profile of body.profiles ?? []) {
      this.profiles.set(`${profile.company_identifier}: ${profile.desktop_profile_id}`, profile);
      if (!profile.share_token) continue;
      if (profile.is_active) this.links.set(profile.share_token, profile);
      else this.links.delete(profile.share_token);
    }
    return { status: 200, body: { success: true } };
  }
}

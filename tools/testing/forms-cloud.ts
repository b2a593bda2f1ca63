// The online service's sign-up forms and booking pages, as strangers use them. It stands beside the banks of `startBankCloud()`.
import { type BankCloud, startBankCloud } from './bank-cloud.ts';

type Fields = Record<string, any>;

export class FormsCloud {
  readonly cloud: BankCloud;
  /** What the forms show, by their tokens. */
  readonly forms = new Map<string, Fields>();
  /** Of forms whose companies have not heard of them yet. */
  registrations: Fields[] = [];
  /** What the booking pages offer, by their tokens. */
  readonly pages = new Map<string, Fields>();
  bookings: Fields[] = [];
  /** When nobody can come, as the service was last told. */
  busy: Fields[] = [];
  private count = 0;

  constructor(cloud: BankCloud) {
    this.cloud = cloud;
    cloud.services.set('registration', ({ path, body }) => ({ status: 200, body: this.answerForms(path, body) }));
    cloud.services.set('dovari', ({ path, body }) => ({ status: 200, body: this.answerBookings(path, body) }));
  }

  private answerBookings(path: string, body: Fields): object {
    if (path === 'sync') this.pages.set(body.booking_token, body);
    if (path === 'sync/bookings/acknowledge') this.bookings = this.bookings.filter(({ id }) => !body.ids.includes(id));
    if (path !== 'sync/bookings') return {};
    this.busy = body.busy;
    return { bookings: this.bookings.filter(({ token }) => token === body.booking_token) };
  }

  private answerForms(path: string, body: Fields): object {
    if (path === 'sync/acknowledge') {
      this.registrations = this.registrations.filter(({ id }) => !body.ids.includes(id));
      return {};
    }
    if (path === 'sync/submissions')
      return {
        submissions: this.registrations.filter(({ desktop_portal_id: id }) => body.portal_ids.includes(id)),
      };
    for (const token of body.retire_tokens ?? []) this.forms.delete(token);
    for (const form of body.portals) this.forms.set(form.share_token, form);
    return { success: true };
  }

  /** Somebody fills in the form behind that address. */
  register(address: string, answers: Fields): void {
    const form = this.forms.get(address.split('/').at(-1)!);
    if (!form?.is_active) throw new Error('Registration is closed');
    this.count += 1;
    const submitted_at = new Date(Date.now() + this.count).toISOString();
    const desktop_portal_id = form.desktop_portal_id;
    this.registrations.push({ id: `reg_${this.count}`, desktop_portal_id, answers, submitted_at });
  }

  /** Somebody books a time on the hosted page. */
  book(token: string, booking: Fields): void {
    this.count += 1;
    this.bookings.push({ id: `booking_${this.count}`, token, ...booking });
  }
}

export const startFormsCloud = async (): Promise<FormsCloud> => new FormsCloud(await startBankCloud());

// Which customer an outside client is. Two customers for one client cost a merge, a wrong one puts somebody's money on another's
// record: so strong evidence decides, and weak or conflicting evidence is left to people.
import { givingWay } from '../../../frame/server/giving-way.ts';
import { normalizeEmail, normalizeName, normalizePostcode } from './comparable.ts';

/** A client as its service knows it, the same for all services. */
export interface Contact {
  id: string;
  name: string | null;
  company_name: string | null;
  first_name: string | null;
  last_name: string | null;
  emails: readonly string[];
  phones: readonly string[];
  address: ContactAddress | null;
}

export interface ContactAddress {
  street: string | null;
  city: string | null;
  state: string | null;
  postcode: string | null;
  country: string | null;
}

/** A customer as it is compared. */
export interface Candidate {
  id: number;
  customer_name: string;
  company_name: string | null;
  email: string | null;
  zip: string | null;
  contact_emails: readonly string[];
}

export type Decision =
  | { kind: 'link'; customerId: number; basis: string }
  | { kind: 'ask'; basis: string; candidates: readonly Candidate[] }
  | { kind: 'create' };

/** Customers by what is compared, so that each client meets only those that it resembles. */
export class CustomerIndex {
  private readonly byName = new Map<string, Candidate[]>();
  private readonly byEmail = new Map<string, Candidate[]>();

  /** Tens of thousands of names take a moment, in which others are answered too. */
  static async of(candidates: readonly Candidate[]): Promise<CustomerIndex> {
    const index = new CustomerIndex();
    const giveWay = givingWay();
    for (const candidate of candidates) {
      await giveWay();
      index.add(candidate);
    }
    return index;
  }

  add(candidate: Candidate): void {
    for (const name of namesOf(candidate.customer_name, candidate.company_name)) put(this.byName, name, candidate);
    for (const email of emailsOf([candidate.email, ...candidate.contact_emails])) put(this.byEmail, email, candidate);
  }

  /** Those with one of these names or addresses. */
  alike(names: ReadonlySet<string>, emails: ReadonlySet<string>): Candidate[] {
    const found = [...names].flatMap((name) => this.byName.get(name) ?? []);
    return [...new Set([...found, ...[...emails].flatMap((email) => this.byEmail.get(email) ?? [])])];
  }
}

function put(index: Map<string, Candidate[]>, key: string, candidate: Candidate): void {
  const known = index.get(key);
  if (known) known.push(candidate);
  else index.set(key, [candidate]);
}

const present = (values: readonly (string | null)[]) => new Set(values.filter((value) => value !== null));
const namesOf = (...names: readonly unknown[]) => present(names.map(normalizeName));
const emailsOf = (emails: readonly unknown[]) => present(emails.map(normalizeEmail));

/** What people call the client; null when nobody has said. */
export function displayNameOf({ name, company_name, first_name, last_name }: Contact): string | null {
  const person = [first_name, last_name].filter((part) => part?.trim()).join(' ');
  return [name, company_name, person].map((each) => each?.trim() ?? '').find((each) => each !== '') ?? null;
}

export function decide(contact: Contact, customers: CustomerIndex): Decision {
  const names = namesOf(displayNameOf(contact), contact.company_name);
  const emails = emailsOf(contact.emails);
  const postcode = normalizePostcode(contact.address?.postcode);
  const alike = customers.alike(names, emails).map((candidate) => compare(candidate, names, emails, postcode));
  if (alike.length === 0) return { kind: 'create' };
  const strong = alike.filter((each) => each.isNamed && (each.hasEmail || each.postcode === 'same'));
  const [only] = strong;
  if (only && strong.length === 1 && only.postcode !== 'differs' && !only.hasOtherEmail)
    return {
      kind: 'link',
      customerId: only.candidate.id,
      basis: only.hasEmail ? 'email_and_name' : 'name_and_postcode',
    };
  return { kind: 'ask', basis: doubtOf(alike), candidates: alike.map(({ candidate }) => candidate) };
}

interface Likeness {
  candidate: Candidate;
  isNamed: boolean;
  hasEmail: boolean;
  /** Both have addresses, and none in common. */
  hasOtherEmail: boolean;
  postcode: 'same' | 'differs' | 'unknown';
}

function compare(
  candidate: Candidate,
  names: ReadonlySet<string>,
  emails: ReadonlySet<string>,
  postcode: string | null,
): Likeness {
  const theirs = emailsOf([candidate.email, ...candidate.contact_emails]);
  const hasEmail = !theirs.isDisjointFrom(emails);
  const zip = normalizePostcode(candidate.zip);
  return {
    candidate,
    isNamed: !namesOf(candidate.customer_name, candidate.company_name).isDisjointFrom(names),
    hasEmail,
    hasOtherEmail: !hasEmail && theirs.size > 0 && emails.size > 0,
    postcode: !zip || !postcode ? 'unknown' : zip === postcode ? 'same' : 'differs',
  };
}

/** A word for why nobody but people can tell; the page has a sentence for each. */
function doubtOf(alike: readonly Likeness[]): string {
  if (alike.length > 1) return 'several_customers';
  const { isNamed, hasOtherEmail, postcode } = alike[0]!;
  if (!isNamed) return 'email_only';
  if (postcode === 'differs') return 'name_matched_postcode_differs';
  return hasOtherEmail ? 'name_matched_email_differs' : 'name_only';
}

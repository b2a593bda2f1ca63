// Matches accounts, customers and vendors of another product with those that the company has.
import { distanceFrom } from './edit-distance.ts';

type Fields = Readonly<Record<string, any>>;

export type MatchType = 'exact_name' | 'account_number' | 'email' | 'phone' | 'fuzzy_name' | 'no_match';
export type MatchAction = 'map' | 'review' | 'create';

export interface Match {
  targetAccount?: Fields | null;
  targetCustomer?: Fields | null;
  targetVendor?: Fields | null;
  confidence: number;
  matchType: MatchType;
  action: MatchAction;
  suggestedAccountNumber?: string;
  suggestedParent?: Fields | null;
}

export interface MappedItem {
  qbData: Fields;
  mapping: Match;
  confidence: number;
  action: MatchAction;
  needsReview: boolean;
}

export interface MappingSummary {
  totalItems: number;
  autoMapped: number;
  needsReview: number;
  confidence: number;
}

export interface MappingResults {
  accounts: MappedItem[];
  customers: MappedItem[];
  vendors: MappedItem[];
  summary: MappingSummary;
}

interface Lists {
  accounts?: readonly Fields[];
  customers?: readonly Fields[];
  vendors?: readonly Fields[];
}

const suggestions: Readonly<Record<string, readonly [number: string, parentType: string]>> = {
  Bank: ['1050', 'Current Assets'],
  'Accounts Receivable': ['1200', 'Current Assets'],
  'Other Current Asset': ['1300', 'Current Assets'],
  'Fixed Asset': ['1500', 'Fixed Assets'],
  'Accounts Payable': ['2000', 'Current Liabilities'],
  'Other Current Liability': ['2100', 'Current Liabilities'],
  Equity: ['3000', 'Equity'],
  Income: ['4000', 'Income'],
  'Cost of Goods Sold': ['5000', 'Cost of Goods Sold'],
  Expense: ['6000', 'Expenses'],
};

const phoneConfidence = 0.95;
/** A name has to be closer than this to be thought of. */
const fuzzyFloor = 0.6;

const normalized = (text: unknown): string =>
  String(text ?? '')
    .toLowerCase()
    .trim();

export class AutoMapper {
  readonly matchThreshold = 0.8;
  readonly exactMatchBonus = 1.0;
  private readonly names = new WeakMap<readonly Fields[], string[]>();

  autoMap(given: Lists, existing: Lists): MappingResults {
    const results: MappingResults = {
      accounts: this.mapAccounts(given.accounts ?? [], existing.accounts ?? []),
      customers: this.mapCustomers(given.customers ?? [], existing.customers ?? []),
      vendors: this.mapVendors(given.vendors ?? [], existing.vendors ?? []),
      summary: { totalItems: 0, autoMapped: 0, needsReview: 0, confidence: 0 },
    };
    this.calculateSummary(results);
    return results;
  }

  mapAccounts(given: readonly Fields[], existing: readonly Fields[]): MappedItem[] {
    return given.map((record) => this.itemOf(record, this.findBestAccountMatch(record, existing)));
  }

  mapCustomers(given: readonly Fields[], existing: readonly Fields[]): MappedItem[] {
    return given.map((record) => this.itemOf(record, this.findBestCustomerMatch(record, existing)));
  }

  mapVendors(given: readonly Fields[], existing: readonly Fields[]): MappedItem[] {
    return given.map((record) => this.itemOf(record, this.findBestVendorMatch(record, existing)));
  }

  findBestAccountMatch(account: Fields, existing: readonly Fields[]): Match {
    const found = this.findMatch(account, existing, 'account_name', (other) =>
      account.account_number && other.account_number && account.account_number === other.account_number
        ? ['account_number', this.exactMatchBonus]
        : null,
    );
    const { target: targetAccount, ...match } = found;
    if (targetAccount) return { targetAccount, ...match };
    const suggestedParent = this.suggestParentAccount(account, existing);
    return { targetAccount, ...match, suggestedAccountNumber: this.suggestAccountNumber(account), suggestedParent };
  }

  findBestCustomerMatch(customer: Fields, existing: readonly Fields[]): Match {
    const { target: targetCustomer, ...match } = this.findParty(customer, existing, 'customer_name');
    return { targetCustomer, ...match };
  }

  findBestVendorMatch(vendor: Fields, existing: readonly Fields[]): Match {
    const { target: targetVendor, ...match } = this.findParty(vendor, existing, 'vendor_name');
    return { targetVendor, ...match };
  }

  /** 1 for equal texts, 0 for those that share nothing. */
  calculateStringSimilarity(one: string, other: string): number {
    const longest = Math.max(one.length, other.length);
    return longest === 0 ? 1 : 1 - distanceFrom(one)(other) / longest;
  }

  normalizePhone(phone: unknown): string {
    return String(phone ?? '').replace(/\D/g, '');
  }

  suggestAccountNumber(account: Fields): string {
    return (Object.hasOwn(suggestions, account.type) && suggestions[account.type]?.[0]) || '9000';
  }

  suggestParentAccount(account: Fields, existing: readonly Fields[]): Fields | null {
    const type = Object.hasOwn(suggestions, account.type) ? suggestions[account.type]![1] : null;
    return (type !== null && existing.find((other) => other.account_type === type)) || null;
  }

  calculateSummary(results: Omit<MappingResults, 'summary'> & { summary?: MappingSummary }): void {
    const items = [...results.accounts, ...results.customers, ...results.vendors];
    const autoMapped = items.filter((item) => item.confidence >= this.matchThreshold).length;
    results.summary = {
      totalItems: items.length,
      autoMapped,
      needsReview: items.length - autoMapped,
      confidence: items.length === 0 ? 0 : autoMapped / items.length,
    };
  }

  applyMappings(results: Omit<MappingResults, 'summary'>) {
    const applied = (items: readonly MappedItem[], target: 'targetAccount' | 'targetCustomer' | 'targetVendor') =>
      items.filter(({ action, mapping }) => action === 'map' && mapping[target]);
    const told = ({ mapping: { confidence, matchType } }: MappedItem) => ({ confidence, matchType });
    return {
      accounts: applied(results.accounts, 'targetAccount').map((item) => ({
        ...{ qbAccount: item.qbData, systemAccount: item.mapping.targetAccount, ...told(item) },
      })),
      customers: applied(results.customers, 'targetCustomer').map((item) => ({
        ...{ qbCustomer: item.qbData, systemCustomer: item.mapping.targetCustomer, ...told(item) },
      })),
      vendors: applied(results.vendors, 'targetVendor').map((item) => ({
        ...{ qbVendor: item.qbData, systemVendor: item.mapping.targetVendor, ...told(item) },
      })),
    };
  }

  private itemOf(qbData: Fields, mapping: Match): MappedItem {
    const { confidence, action } = mapping;
    return { qbData, mapping, confidence, action, needsReview: confidence < this.matchThreshold };
  }

  private findParty(party: Fields, existing: readonly Fields[], nameField: string) {
    const [email, phone] = [normalized(party.email), this.normalizePhone(party.phone)];
    return this.findMatch(party, existing, nameField, (other) => {
      if (email && email === normalized(other.email)) return ['email', this.exactMatchBonus];
      return phone.length >= 10 && phone === this.normalizePhone(other.phone) ? ['phone', phoneConfidence] : null;
    });
  }

  /** The first record that matches exactly in any way ends the search; else the first of the closest names. */
  private findMatch(
    record: Fields,
    existing: readonly Fields[],
    nameField: string,
    matchOtherwise: (other: Fields) => [MatchType, number] | null,
  ): { target: Fields | null; confidence: number; matchType: MatchType; action: MatchAction } {
    const name = normalized(record[nameField] || record.name);
    const names = this.namesOf(existing, nameField);
    const distanceTo = distanceFrom(name);
    let best: Fields | null = null;
    let bestScore = fuzzyFloor;
    for (const [place, other] of existing.entries()) {
      const otherName = names[place]!;
      const isNamed = name !== '' && otherName !== '';
      if (isNamed && name === otherName)
        return { target: other, confidence: this.exactMatchBonus, matchType: 'exact_name', action: 'map' };
      const found = matchOtherwise(other);
      if (found) return { target: other, matchType: found[0], confidence: found[1], action: 'map' };
      if (!isNamed) continue;
      // Whatever is no closer than the best so far needn't be worked out to the end.
      const longest = Math.max(name.length, otherName.length);
      const score = 1 - distanceTo(otherName, Math.ceil((1 - bestScore) * longest)) / longest;
      if (score > bestScore) [best, bestScore] = [other, score];
    }
    if (!best) return { target: null, confidence: 0, matchType: 'no_match', action: 'create' };
    const action = bestScore > this.matchThreshold ? 'map' : 'review';
    return { target: best, confidence: bestScore, matchType: 'fuzzy_name', action };
  }

  /** All that is given is compared with the same records. */
  private namesOf(existing: readonly Fields[], nameField: string): string[] {
    const known = this.names.get(existing);
    if (known) return known;
    const names = existing.map((record) => normalized(record[nameField]));
    this.names.set(existing, names);
    return names;
  }
}

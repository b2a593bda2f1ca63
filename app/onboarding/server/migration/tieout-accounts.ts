// Which account a line of an old report means. One that may mean several means none.
import type { ReportAccount } from '../../../reports/server/engine/report-accounts.ts';

/** Letter case, blanks, and numbers as in "1000 · Checking" tell no accounts apart. */
export const tieoutKey = (name: string): string =>
  name
    .split(':')
    .map((part) =>
      part
        .trim()
        .replace(/^\d[\d.-]*\s*·\s*/, '')
        .replace(/\s+/g, ' ')
        .toLowerCase(),
    )
    .join(':');

interface Found {
  id?: number;
  /** Why none was found. */
  note: string | null;
}

export class AccountNames {
  private readonly paths = new Map<number, string>();
  private readonly byPath: Map<string, ReportAccount[]>;
  private readonly byName: Map<string, ReportAccount[]>;

  constructor(accounts: readonly ReportAccount[]) {
    const byId = new Map(accounts.map((account) => [account.id, account]));
    for (const account of accounts) {
      const path: string[] = [];
      const seen = new Set<ReportAccount>();
      for (let at: ReportAccount | undefined = account; at && !seen.has(at); at = byId.get(at.parentAccountId ?? 0)) {
        seen.add(at);
        path.unshift(at.accountName);
      }
      this.paths.set(account.id, path.join(':'));
    }
    this.byPath = Map.groupBy(accounts, (account) => tieoutKey(this.pathOf(account.id)));
    this.byName = Map.groupBy(accounts, (account) => tieoutKey(account.accountName));
  }

  pathOf(id: number): string {
    return this.paths.get(id) ?? '';
  }

  find(lineKey: string): Found {
    const key = tieoutKey(lineKey);
    const ofPath = this.byPath.get(key) ?? [];
    // "Checking" and "1010 · Checking" may stand side by side, and each is meant where it is written like that.
    const asWritten = ofPath.filter(({ id }) => this.pathOf(id) === lineKey.trim());
    const meant = [asWritten, ofPath, this.byName.get(key) ?? []].find((accounts) => accounts.length > 0) ?? [];
    if (meant.length === 1) return { id: meant[0]!.id, note: null };
    const segment = lineKey.split(':').at(-1)!.trim();
    const count = this.byName.get(tieoutKey(segment))?.length ?? 0;
    if (count > 1)
      return {
        note: `"${segment}" exists ${count} times in Corvanta under different parents — matched on none of them`,
      };
    return { note: 'No account with this name or path exists in Corvanta' };
  }
}

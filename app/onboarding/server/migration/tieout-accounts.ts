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
  private readonly byPath = new Map<string, number>();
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
      this.byPath.set(tieoutKey(path.join(':')), account.id);
    }
    this.byName = Map.groupBy(accounts, (account) => tieoutKey(account.accountName));
  }

  pathOf(id: number): string {
    return this.paths.get(id) ?? '';
  }

  find(lineKey: string): Found {
    const key = tieoutKey(lineKey);
    const id = this.byPath.get(key);
    if (id !== undefined) return { id, note: null };
    const whole = this.byName.get(key) ?? [];
    if (whole.length === 1) return { id: whole[0]!.id, note: null };
    const segment = lineKey.split(':').at(-1)!.trim();
    const count = this.byName.get(tieoutKey(segment))?.length ?? 0;
    if (count > 1)
      return {
        note: `"${segment}" exists ${count} times in Corvanta under different parents — matched on none of them`,
      };
    return { note: 'No account with this name or path exists in Corvanta' };
  }
}

// Knows transactions again that an earlier file has brought: files of the next month often begin in January.
import { hash } from 'node:crypto';
import type { SourceTransaction } from '../../common/transaction-rows.ts';

export interface Identity {
  /** Of date, type, number, name and total. */
  identity: string;
  /** Of the accounts and amounts of the lines. */
  lines: string;
}

const digest = (value: unknown): string => hash('sha256', JSON.stringify(value), 'base64url').slice(0, 22);

export function identityOf({ date, type, num, name, lines }: SourceTransaction): Identity {
  const total = lines.reduce((sum, line) => sum + Math.max(line.cents, 0), 0);
  const told = lines.map((line) => `${line.cents} ${line.account.trim().toLowerCase()}`).sort();
  return {
    identity: digest([date, type.toLowerCase(), num, name.trim().toLowerCase(), total]),
    lines: digest(told),
  };
}

export type Knowledge = 'new' | 'known' | 'changed';

/**
 * Says of each transaction whether it is there already. Of equal ones as many are new as are not there yet. One whose lines
 * alone are others was changed over there.
 */
export function recognize(given: readonly Identity[], known: readonly Identity[]): Knowledge[] {
  const stored = Map.groupBy(known, (each) => each.identity);
  const results = new Array<Knowledge>(given.length).fill('new');
  const open = new Map<string, number[]>();
  for (const [place, { identity, lines }] of given.entries()) {
    const same = stored.get(identity);
    if (!same) continue;
    const match = same.findIndex((each) => each.lines === lines);
    if (match >= 0) {
      same.splice(match, 1);
      results[place] = 'known';
    } else open.set(identity, [...(open.get(identity) ?? []), place]);
  }
  for (const [identity, places] of open)
    for (const place of places.slice(0, stored.get(identity)!.length)) results[place] = 'changed';
  return results;
}

// Exports that call accounts by the last part of their path alone: which lines that leaves open, and where each belongs.
import { centsToNumber } from '../../frame/common/money.ts';
import { findHierarchyConflicts } from './account-names.ts';
import {
  customPrefix,
  type DuplicateChildren,
  type ReviewItem,
  skipDecision,
  type TypeStats,
} from './duplicate-children.ts';
import { leafOf } from './master-lists.ts';
import type { FileRow } from './transaction-tables.ts';

export interface OpenLine {
  row: FileRow;
  /** In the file. */
  line: number;
  item: ReviewItem;
}

export type Analysis = Pick<DuplicateChildren, 'typeStats' | 'reviewItems' | 'analysisStats'> & { open: OpenLine[] };

const parentOf = (path: string): string => path.slice(0, Math.max(path.lastIndexOf(':'), 0));

/** Collects what nobody could tell apart. */
export const reviewAccount = (name: string): string => `${name}-NEEDS REVIEW`;

/** Words of an address in a text, by which accounts that are named after houses are found. */
export function extractStreetWords(text: string | null | undefined): string[] {
  if (!text) return [];
  const [, street] = /\d+\s+([a-z]+)/.exec(text.toLowerCase()) ?? [];
  if (street) return [street];
  return (text.match(/\b[A-Z][a-z]{2,}\w*/g) ?? []).map((word) => word.toLowerCase());
}

/** An account and its split account may both be open. Lines that point to the same account are settled as one item. */
export function analyzeLines(
  paths: readonly string[],
  lines: readonly FileRow[],
  lineOf: (row: FileRow) => number,
): Analysis {
  const names = new Set(lines.flatMap(({ account, split }) => [account, split]));
  const conflicts = new Map(
    findHierarchyConflicts([...names], paths).map((conflict) => [
      conflict.transactionAccountName,
      conflict.possibleMatches,
    ]),
  );
  const habits = findHabits(paths, lines);
  const items = new Map<string, ReviewItem>();
  const open: OpenLine[] = [];
  for (const row of lines)
    for (const name of new Set([row.account, row.split])) {
      const candidates = conflicts.get(name);
      if (!candidates) continue;
      const found = findBest(candidates, row, habits);
      const suggestedPath = found ?? reviewAccount(name);
      const key = `${name} → ${suggestedPath}`;
      const suggestions = found ? candidates : [suggestedPath, ...candidates];
      const item = items.get(key) ?? { key, name, suggestions, suggestedPath, lines: [] };
      items.set(key, item);
      const { date, type, memo, cents } = row;
      const amount = cents === null ? null : centsToNumber(cents);
      const line = lineOf(row);
      item.lines.push({ line, transaction: { date: date ?? '', type, name: row.name, amount, memo } });
      open.push({ row, line, item });
    }
  return {
    typeStats: countTypes(open),
    reviewItems: [...items.values()],
    analysisStats: { transactions: new Set(lines.map(entryOf)).size, ambiguousLines: open.length },
    open,
  };
}

/** Reports write date, type and number once for each entry. */
export function withTheirEntries(rows: readonly (FileRow | null)[]): FileRow[] {
  let base: FileRow | null = null;
  return rows.flatMap((row) => {
    if (!row) return [];
    if (!row.continues) base = row;
    if (!base || row === base) return [row];
    const { date, type, num, trans } = base;
    return [{ ...row, date, type: row.type || type, num: row.num || num, trans, name: row.name || base.name }];
  });
}

const entryOf = ({ date, type, num, trans }: FileRow): string => JSON.stringify([date, type, num, trans]);

function countTypes(open: readonly OpenLine[]): Record<string, TypeStats> {
  const types = Map.groupBy(open, ({ row }) => row.type);
  return Object.fromEntries(
    [...types].map(([type, lines]) => [
      type,
      { count: new Set(lines.map(({ row }) => entryOf(row))).size, items: new Set(lines.map(({ item }) => item)).size },
    ]),
  );
}

type Habits = ReadonlyMap<string, ReadonlyMap<string, number>>;

/** Under which parents the clear lines of each customer or vendor stand. */
function findHabits(paths: readonly string[], lines: readonly FileRow[]): Habits {
  const known = new Set(paths);
  const byLeaf = Map.groupBy(paths, leafOf);
  const habits = new Map<string, Map<string, number>>();
  for (const { account, name } of lines) {
    const same = byLeaf.get(account);
    const path = known.has(account) ? account : same?.length === 1 ? same[0]! : '';
    if (name === '' || parentOf(path) === '') continue;
    const parents = habits.get(name) ?? new Map<string, number>();
    parents.set(parentOf(path), (parents.get(parentOf(path)) ?? 0) + 1);
    habits.set(name, parents);
  }
  return habits;
}

/** Null where nothing speaks for one account more than for another. */
function findBest(candidates: readonly string[], { name, memo }: FileRow, habits: Habits): string | null {
  const words = new Set([...extractStreetWords(name), ...extractStreetWords(memo)]);
  const ranked = candidates
    .map((path) => {
      const parent = parentOf(path);
      const named = new Set(parent.toLowerCase().split(/[^\p{L}\d]+/u));
      const matches = [...words].filter((word) => named.has(word)).length;
      return { path, matches, habit: habits.get(name)?.get(parent) ?? 0 };
    })
    .sort((one, other) => other.matches - one.matches || other.habit - one.habit);
  const [best, next] = ranked as [(typeof ranked)[0], (typeof ranked)[0]];
  return best.matches > next.matches || best.habit > next.habit ? best.path : null;
}

/** What people have decided: types that go to collective accounts, and accounts by the key of their item. */
export interface Decisions {
  autoDumpTypes: readonly string[];
  confirmedMappings: Readonly<Record<string, unknown>>;
}

/** The account that a line gets, or its name as it stands. */
export function settle({ row, item }: Pick<OpenLine, 'row' | 'item'>, decisions: Decisions): string {
  if (decisions.autoDumpTypes.includes(row.type)) return reviewAccount(item.name);
  const { confirmedMappings: mappings } = decisions;
  const decided = Object.hasOwn(mappings, item.key) ? String(mappings[item.key]) : item.suggestedPath;
  if (decided === skipDecision) return item.name;
  return decided.startsWith(customPrefix) ? decided.slice(customPrefix.length) : decided;
}

// Finds the customers or vendors whose names stand in a bank's description. Comparing each name with each description would
// take minutes: names are looked up by their words first.
import { fuzzyVendorMatch, hasAliases, initialsScore, searchWords } from '../../../banking/common/bank-descriptions.ts';

export interface Party {
  id: number;
  name: string;
}

/** Answers how well the parties' names are found in a description, by id; those of whom only initials are there are left out. */
export type PartyFinder = (description: string) => ReadonlyMap<number, number>;

export function partyFinder(parties: Iterable<Party>): PartyFinder {
  const byWord = new Map<string, Party[]>();
  const aliased: Party[] = [];
  for (const party of new Map([...parties].map((each) => [each.id, each])).values()) {
    for (const word of searchWords(party.name)) byWord.set(word, [...(byWord.get(word) ?? []), party]);
    if (hasAliases(party.name)) aliased.push(party);
  }
  const known = new Map<string, ReadonlyMap<number, number>>();
  return (description) => {
    const found = known.get(description) ?? findParties(description, byWord, aliased);
    known.set(description, found);
    return found;
  };
}

function findParties(
  description: string,
  byWord: ReadonlyMap<string, Party[]>,
  aliased: readonly Party[],
): ReadonlyMap<number, number> {
  const candidates = new Set([...searchWords(description).flatMap((word) => byWord.get(word) ?? []), ...aliased]);
  const scores = [...candidates].map(({ id, name }) => [id, fuzzyVendorMatch(description, name)] as const);
  return new Map(scores.filter(([, score]) => score > initialsScore));
}

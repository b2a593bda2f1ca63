// Finds the customers or vendors whose names stand in a bank's description. Comparing each name with each description would
// take minutes: names are looked up by their words first.
import {
  findName,
  initialsScore,
  readDescription,
  readVendorName,
  type VendorName,
} from '../../../banking/common/bank-descriptions.ts';

export interface Party {
  id: number;
  name: string;
}

/** Answers how well the parties' names are found in a description, by id; those of whom only initials are there are left out. */
export type PartyFinder = (description: string) => ReadonlyMap<number, number>;

export function partyFinder(parties: Iterable<Party>): PartyFinder {
  const byWord = new Map<string, SoughtParty[]>();
  const aliased: SoughtParty[] = [];
  for (const { id, name } of new Map([...parties].map((each) => [each.id, each])).values()) {
    const party = { id, name: readVendorName(name) };
    for (const word of party.name.words) {
      const others = byWord.get(word);
      if (others) others.push(party);
      else byWord.set(word, [party]);
    }
    if (party.name.knownAs.length > 0) aliased.push(party);
  }
  // A line is compared with many documents, one after the other. To keep all answers would take too much memory.
  let last: { description: string; found: ReadonlyMap<number, number> } | undefined;
  return (description) => {
    if (last?.description !== description) last = { description, found: findParties(description, byWord, aliased) };
    return last.found;
  };
}

interface SoughtParty {
  id: number;
  name: VendorName;
}

function findParties(
  description: string,
  byWord: ReadonlyMap<string, SoughtParty[]>,
  aliased: readonly SoughtParty[],
): ReadonlyMap<number, number> {
  const read = readDescription(description);
  const found = new Map<number, number>();
  for (const candidates of [...[...new Set(read.textWords)].map((word) => byWord.get(word) ?? []), aliased])
    for (const { id, name } of candidates) {
      const score = found.has(id) ? 0 : findName(read, name);
      if (score > initialsScore) found.set(id, score);
    }
  return found;
}

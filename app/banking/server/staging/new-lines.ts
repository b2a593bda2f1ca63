// What happens to lines that a feed or a statement has just brought: the rules look at them first. Matching builds on this
// area, so it says itself how that is done.

/** Tries the rules on these lines and answers how many of them one of the rules assigned. */
export type LineMatcher = (companyId: number, userId: number | null, lineIds: number[]) => Promise<MatchStats>;

export interface MatchStats {
  rule_matches: number;
}

let matcher: LineMatcher | undefined;

export function matchNewLinesWith(match: LineMatcher): void {
  matcher = match;
}

/** Runs once the lines are committed. They are safe then, whatever goes wrong here. */
export async function matchNewLines(companyId: number, userId: number | null, lineIds: number[]): Promise<MatchStats> {
  if (!matcher || lineIds.length === 0) return { rule_matches: 0 };
  return matcher(companyId, userId, lineIds).catch((error) => {
    console.error('New bank lines could not be matched:', error);
    return { rule_matches: 0 };
  });
}

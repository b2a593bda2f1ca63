// How money and credits are spread over the bills of a vendor, in whole cents. Bills and credits come in the order in which
// they are used up: what is due first, and what was credited first.

export interface DueBill {
  id: number;
  dueCents: number;
  /** What credits pay of it. */
  creditCents: number;
}

export interface OpenCredit {
  id: number;
  remainingCents: number;
}

export interface CreditUse {
  credit_id: number;
  bill_id: number;
  cents: number;
}

/** What each bill gets of a payment, the first ones whole. Answers by bill, and what is left over. */
export function allocateCash(
  bills: readonly DueBill[],
  paidCents: number,
): { cash: Map<number, number>; rest: number } {
  let rest = paidCents;
  const cash = new Map<number, number>();
  for (const { id, dueCents, creditCents } of bills) {
    const cents = Math.min(rest, dueCents - creditCents);
    if (cents <= 0) continue;
    cash.set(id, cents);
    rest -= cents;
  }
  return { cash, rest };
}

/** What each bill gets of the vendor's credits. */
export function allocateCredits(bills: readonly Pick<DueBill, 'id' | 'dueCents'>[], creditCents: number) {
  return allocateCash(
    bills.map((bill) => ({ ...bill, creditCents: 0 })),
    creditCents,
  ).cash;
}

/** Which credit pays which bill: the oldest credit goes first. */
export function creditUses(bills: readonly DueBill[], credits: readonly OpenCredit[]): CreditUse[] {
  const left = credits.map(({ id, remainingCents }) => ({ id, cents: remainingCents }));
  return bills.flatMap(({ id: bill_id, creditCents }) => {
    let need = creditCents;
    return left.flatMap((credit): CreditUse[] => {
      const cents = Math.min(need, credit.cents);
      if (cents <= 0) return [];
      need -= cents;
      credit.cents -= cents;
      return [{ credit_id: credit.id, bill_id, cents }];
    });
  });
}

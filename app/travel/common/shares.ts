// How a commission is shared, in whole cents: for the form, the server and the stub that an agent gets.
import { sumPercentages } from '../../frame/common/money.ts';

/** An agent's share where nothing else was agreed. */
export const usualAgentPercent = 80;

export type Percent = number | string | null | undefined;

/** What a supplier pays on an amount. */
export const commissionOn = (cents: number, percent: number | string): number => sumPercentages([{ cents, percent }]);

export const agentShare = (commissionCents: number, percent: Percent): number =>
  sumPercentages([{ cents: commissionCents, percent: percent ?? usualAgentPercent }]);

// How covenants are written on screen, and what the tab and its dialogs share.
import { shortAmount } from '../../../frame/browser/figures.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { actualText, covenantFigure } from '../../common/covenants/component-rows.ts';
import type {
  CovenantOptions,
  CovenantOverview,
  CovenantStatus,
  CovenantUnit,
} from '../../common/covenants/covenants.ts';
import { keptCount } from '../center/kept-count.ts';

/**
 * Only the number of alerts is taken from the overview.
 */
export const covenantAlerts = keptCount(
  async () => (await request<CovenantOverview>('GET', '/api/cfo/covenants/status?trend=0')).alertCount,
);
export const getAlertCount = (): Promise<number> => covenantAlerts.get();

/**
 * From large to small: 250,000 belongs to K without decimals, and 12,500 to K with one. Amounts
 * under 10,000 reach none of the steps.
 */
const steps = [
  { from: 100_000_000, unit: 'M', decimals: 0 },
  { from: 1_000_000, unit: 'M', decimals: 2 },
  { from: 100_000, unit: 'K', decimals: 0 },
  { from: 10_000, unit: 'K', decimals: 1 },
] as const;

/** Compact amounts are for cards. */
export const fmt = (value: number, unit: CovenantUnit, compact = false): string =>
  compact && unit === 'currency' ? shortAmount(value, steps) : covenantFigure(value, unit);

export const actualOf = (covenant: CovenantStatus, compact = false): string =>
  actualText(covenant, (value, unit) => fmt(value, unit, compact), '—');

/**
 * The threshold is always written compact, which shortens amounts of money only; other units keep
 * their full form.
 */
export const requirementOf = ({ operator, threshold, unit }: CovenantStatus): string =>
  `${{ '>=': 'At least', '<=': 'At most', '>': 'More than', '<': 'Less than' }[operator]} ${fmt(threshold, unit, true)}`;

export const statusClasses: Record<CovenantStatus['status'], string> = {
  good: 'status status-paid',
  warning: 'status status-soon',
  breach: 'status status-refused',
  needs_mapping: 'status status-soon',
  no_value: 'status status-draft',
  inactive: 'status status-draft',
};

/**
 * Holds the promise, not its result, so that callers who ask while the request is still running
 * share it.
 */
let options: Promise<CovenantOptions> | null = null;

/** Asked for once; a failure is forgotten. */
export function loadOptions(): Promise<CovenantOptions> {
  // The error is thrown on after the promise is dropped: the present caller learns of it, and the
  // next call asks again.
  options ??= request<CovenantOptions>('GET', '/api/cfo/covenants/accounts').catch((error) => {
    options = null;
    throw error;
  });
  return options;
}

export function forgetOptions(): void {
  options = null;
}

// The accounts in the options belong to one company, so they must not outlive a switch to another.
onCompanyChanged(forgetOptions);

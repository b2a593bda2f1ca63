// What the states of months and checks are called, and how they look.
import type { IconName } from '../../../frame/browser/icons.ts';
import type { CheckStatus, HistoryMonth, MonthStatus } from '../../common/month-end.ts';

interface Look {
  label: string;
  className: string;
}

const months: Record<MonthStatus | HistoryMonth['status'], Look> = {
  not_started: { label: 'Not started', className: 'status-draft' },
  locked: { label: 'Locked', className: 'status-paid' },
  open: { label: 'Open', className: 'status-draft' },
  in_progress: { label: 'In progress', className: 'status-pending' },
  ready: { label: 'Ready to lock', className: 'status-pending' },
  closed: { label: 'Closed', className: 'status-paid' },
  reopened: { label: 'Reopened', className: 'status-soon' },
};

export const monthLook = (status: MonthStatus | HistoryMonth['status']): Look => months[status] ?? months.not_started;

const checks: Record<CheckStatus, Look & { icon: IconName }> = {
  pass: { label: 'Passed', className: 'text-success', icon: 'complete' },
  fail: { label: 'Failed', className: 'text-danger', icon: 'warning' },
  warn: { label: 'Look at this', className: 'close-warning', icon: 'warning' },
  info: { label: 'For review', className: 'text-muted', icon: 'info' },
  na: { label: 'Not needed', className: 'text-muted', icon: 'info' },
  error: { label: 'Could not run', className: 'text-danger', icon: 'warning' },
  pending: { label: 'Pending', className: 'text-muted', icon: 'clock' },
};

export const checkLook = (status: CheckStatus): Look & { icon: IconName } => checks[status] ?? checks.pending;

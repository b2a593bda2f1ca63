/** How a journal line's way through a reconciliation is shown, by the number that the server keeps. */
export const reconciliationMarks = [
  { sign: '○', title: 'Not reconciled' },
  { sign: '◐', title: 'Pending' },
  { sign: '✓', title: 'Reconciled' },
] as const;

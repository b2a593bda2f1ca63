// The sections of the workspace. Each reads its data when it is shown.

export interface Section {
  /** Also the id of its element. */
  id: string;
  title: string;
  /**
   * Entries that give the very same text here end up under one heading in sectionGroups. A
   * different capital or a trailing blank would open a second group.
   */
  group: string;
  /** Shown in a client's books on another computer, too: all else belongs to the accountant's own firm. */
  isAboutBooks?: true;
  /**
   * Resolves once the section's loader has finished, and rejects if its module can't be imported.
   * The type is unknown because the loaders needn't agree on a result, so a caller may wait for it
   * but not use what it yields.
   */
  load(): Promise<unknown>;
}

/**
 * Three sections below share this module: reconciliations, trial balance and sign-ins. It is
 * imported when one of them is first loaded; later calls get the same module instance, so state
 * kept in that module is common to all three.
 */
const review = () => import('./review.ts');

/**
 * The order here is the order of display data: sectionGroups keeps it both for the groups and
 * within them. An id must be unique and match the one that the section's loader passes on, as
 * 'tasks' does in loadAccountantTasks.
 */
export const sections: readonly Section[] = [
  {
    id: 'client-dashboard',
    title: 'Clients',
    group: 'Clients',
    // The import stands inside the function, so listing the sections doesn't pull in their code. A
    // static import at the top would load it along with this list.
    load: async () => (await import('./client-dashboard.ts')).loadClientDashboard(),
  },
  {
    id: 'adjusting-templates',
    title: 'Entry templates',
    group: 'Clients',
    load: async () => (await import('./templates/templates.ts')).loadAdjustingTemplates(),
  },
  {
    id: 'client-notes',
    title: 'Notes',
    group: 'Clients',
    load: async () => (await import('./notes/notes.ts')).loadClientNotes(),
  },
  {
    id: 'tasks',
    title: 'Tasks',
    group: 'Clients',
    load: async () => (await import('./tasks/tasks.ts')).loadAccountantTasks(),
  },
  {
    id: 'je-review-queue',
    title: 'Journal entries',
    group: 'Review',
    isAboutBooks: true,
    load: async () => (await import('./review-queue.ts')).loadJEReviewQueue(),
  },
  {
    id: 'at-je-approvals',
    title: 'Approvals',
    group: 'Review',
    isAboutBooks: true,
    load: async () => (await import('./approvals.ts')).loadATJEApprovals(),
  },
  {
    id: 'bank-rec-review',
    title: 'Reconciliations',
    group: 'Review',
    isAboutBooks: true,
    load: async () => (await review()).loadBankRecReview(),
  },
  {
    id: 'trial-balance',
    title: 'Trial balance',
    group: 'Review',
    isAboutBooks: true,
    load: async () => (await review()).loadTrialBalance(),
  },
  {
    id: 'statement-review',
    title: 'Income and ratios',
    group: 'Review',
    isAboutBooks: true,
    load: async () => (await import('./statement-review.ts')).loadStatementReview(),
  },
  {
    id: 'audit-trail',
    title: 'Sign-ins',
    group: 'Review',
    isAboutBooks: true,
    load: async () => (await review()).loadAuditTrail(),
  },
  {
    id: 'fixed-assets',
    title: 'Fixed assets',
    group: 'Planning',
    isAboutBooks: true,
    load: async () => (await import('./planning.ts')).loadFixedAssets(),
  },
  {
    id: 'tax-planning',
    title: 'Tax planning',
    group: 'Planning',
    isAboutBooks: true,
    load: async () => (await import('./planning.ts')).loadTaxPlanning(),
  },
  {
    id: 'working-papers',
    title: 'Working papers',
    group: 'Firm',
    load: async () => (await import('./working-papers.ts')).loadWorkingPapers(),
  },
  {
    id: 'communication-hub',
    title: 'Messages',
    group: 'Firm',
    load: async () => (await import('./messages/messages.ts')).loadCommunicationHub(),
  },
  {
    id: 'time-billing',
    title: 'Time and billing',
    group: 'Firm',
    load: async () => (await import('./time/time.ts')).loadTimeBilling(),
  },
  {
    id: 'vpn-connect',
    title: 'Remote access',
    group: 'Firm',
    load: async () => (await import('./remote-access-hint.ts')).loadVPNConnect(),
  },
];

/**
 * Worked out once, when this module is first evaluated. Groups come in the order in which their
 * names first appear: Clients with four sections, Review with six, Planning with two, Firm with
 * four. An entry put at the far end with the group 'Review' would still join the others of Review,
 * as their last.
 */
export const sectionGroups: [string, Section[]][] = [...Map.groupBy(sections, ({ group }) => group)];

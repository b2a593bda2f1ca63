// What is new in the program, told under the bell. A new entry comes first and takes the next id; what users have seen is
// remembered by id, so an id never changes.
export interface ProductUpdate {
  /**
   * Unique in the list. To use the number of a removed entry again would make the new one look
   * seen to those who saw the old one.
   */
  id: number;
  /** ISO 8601, UTC. */
  published_at: string;
  /**
   * Names the feature in a few words, without a full stop.
   */
  title: string;
  /**
   * Plain text of one or two sentences: no entry holds markup or a link, so a page can show it as
   * it is.
   */
  text: string;
}

/**
 * The ids fall from 9 to 1 without a gap and the moments fall with them, so the next entry gets id
 * 10 and stands above the one with 9. All moments have the same length and end in Z, which lets
 * them be compared as text. The type forbids adding or replacing entries at run time, but not
 * changing a field of one.
 */
export const productUpdates: readonly ProductUpdate[] = [
  {
    id: 9,
    published_at: '2027-01-02T04:30:00Z',
    title: 'Payment requests',
    text: 'Whoever spent money for the firm, or wants a vendor paid, asks for it here or through a link on the phone. You approve, pay, and it is in the books.',
  },
  {
    id: 8,
    published_at: '2027-01-01T15:45:00Z',
    title: 'Contract revenue',
    text: 'Enter what customers have agreed to pay for. It becomes revenue by itself as you deliver, and the notes to your statements are ready.',
  },
  {
    id: 7,
    published_at: '2027-01-01T15:30:00Z',
    title: 'Inventory',
    text: 'Receive and count goods at each location, see what they are worth and what runs short, and build assemblies from their parts.',
  },
  {
    id: 6,
    published_at: '2027-01-01T15:00:00Z',
    title: 'Tax center',
    text: 'Connect your accounts to the tax return, read off what to enter on each line, and send your accountant a package that you can take back.',
  },
  {
    id: 5,
    published_at: '2027-01-01T13:00:00Z',
    title: 'Support without leaving the program',
    text: 'Report a problem with a picture, ask a question or wish for something: the question mark at the top leads there. Our answers wait under the bell.',
  },
  {
    id: 4,
    published_at: '2027-01-01T11:00:00Z',
    title: 'Paychecks and payroll registers',
    text: 'Keep employees on file, write paychecks with a stub, and bring in the register of your payroll provider.',
  },
  {
    id: 3,
    published_at: '2027-01-01T10:00:00Z',
    title: 'Time clock',
    text: 'People clock in at a shared tablet, on their own phone or in the program. Approved hours become invoices.',
  },
  {
    id: 2,
    published_at: '2027-01-01T09:00:00Z',
    title: 'Backups of everything',
    text: 'All companies are saved every night. Restore them as a whole, or take one company along as a file.',
  },
  {
    id: 1,
    published_at: '2027-01-01T08:00:00Z',
    title: 'Bank feeds',
    text: 'Link your bank accounts and review new lines by keyboard. Rules remember what you decide.',
  },
];

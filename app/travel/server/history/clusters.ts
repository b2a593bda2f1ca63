// Finds the trips behind the commission entries of an imported history: which entry earned a commission, with which one the
// supplier paid, and with which one the agent was paid.
import { agentShare } from '../../common/shares.ts';

/** What an entry moves on the accounts of the commissions, in cents. */
export interface CommissionEntry {
  id: number;
  day: string;
  repId: number | null;
  supplierId: number | null;
  customerId: number | null;
  /** Credits of income. */
  income: number;
  /** Debits of Commissions Receivable. */
  receivable: number;
  /** Debits of Agent Commissions Expense. */
  expense: number;
  /** Credits of Commissions Payable. */
  payable: number;
  /** The money was there at once, or the entry's invoice is paid. */
  hasArrived: boolean;
  /** The booking that was made of it before. */
  bookingId: number | null;
}

/** A booking of an earlier synthesis. Old payments settled it too, unless its money was recorded here. */
export interface KnownBooking {
  id: number;
  commission: number;
  percent: string | null;
  isReceivedHere: boolean;
  isPaidHere: boolean;
}

export interface Cluster {
  repId: number;
  supplierId: number | null;
  customerId: number | null;
  firstDay: string;
  lastDay: string;
  commission: number;
  /** What the entries say of the agent's share; null where they say nothing. */
  share: number | null;
  earnedIds: number[];
  receivedIds: number[];
  paidIds: number[];
  paidDay: string | null;
}

interface OpenCluster extends Cluster {
  known: KnownBooking | null;
  /** What the old payments have left open of the commission, and of the agent's share. */
  due: number;
  owed: number;
}

interface Queue {
  /** The oldest first. */
  clusters: readonly OpenCluster[];
  /** All before this one are settled. */
  next: number;
}

/** Rounding over there may leave a cent. */
const toleratedCents = 1;

/**
 * Entries of one agent, supplier and customer that earn within the window are one trip. Payments that name it settle it; all
 * others, such as one check for a month, settle the oldest open commissions of their supplier or agent, whatever the window.
 */
export function findClusters(
  entries: readonly CommissionEntry[],
  known: readonly KnownBooking[],
  windowDays: number,
  usualPercent: (repId: number) => string | null,
): Cluster[] {
  const { clusters, payments, latest } = gather(entries, known, windowDays);
  for (const cluster of clusters) {
    const { known, repId, receivedIds, paidIds } = cluster;
    const commission = known?.commission ?? cluster.commission;
    const percent = known ? known.percent : usualPercent(repId);
    cluster.due = receivedIds.length > 0 || known?.isReceivedHere ? 0 : commission;
    cluster.owed = paidIds.length > 0 || known?.isPaidHere ? 0 : (cluster.share ?? agentShare(commission, percent));
  }
  const queuesOf = <Key>(keyOf: (cluster: OpenCluster) => Key): Map<Key, Queue> =>
    new Map(
      Map.groupBy(clusters, keyOf)
        .entries()
        .map(([key, of]) => [key, { clusters: of, next: 0 }]),
    );
  const [bySupplier, byRep] = [queuesOf(({ supplierId }) => supplierId), queuesOf(({ repId }) => repId)];
  const general = payments.filter((payment) => {
    const trip = latest.get(keyOf(payment));
    if (payment.customerId === null || !trip || !isWithin(trip, payment, windowDays)) return true;
    if (payment.receivable < 0) receive(trip, payment);
    if (paidBy(payment) > 0) payAgent(trip, payment);
    return false;
  });
  for (const payment of general) {
    const { supplierId, repId, receivable } = payment;
    if (supplierId !== null && receivable < 0) settleOldest(bySupplier.get(supplierId), payment, -receivable, 'due');
    if (repId !== null) settleOldest(byRep.get(repId), payment, paidBy(payment), 'owed');
  }
  return clusters.filter((cluster) => cluster.known === null);
}

/** What an agent got by the entry. An accrual credits as much as it debits. */
const paidBy = ({ expense, payable }: CommissionEntry): number => Math.max(expense - payable, 0);

interface Gathered {
  clusters: OpenCluster[];
  payments: CommissionEntry[];
  /** The last trip of an agent, a supplier and a customer. */
  latest: Map<string, OpenCluster>;
}

function gather(entries: readonly CommissionEntry[], known: readonly KnownBooking[], windowDays: number): Gathered {
  const bookings = new Map(known.map((booking) => [booking.id, booking]));
  const ofBooking = new Map<number, OpenCluster>();
  const gathered: Gathered = { clusters: [], payments: [], latest: new Map() };
  const inOrder = entries.toSorted((one, other) =>
    one.day === other.day ? one.id - other.id : one.day < other.day ? -1 : 1,
  );
  for (const entry of inOrder) {
    const { bookingId, repId, income, expense, payable } = entry;
    if (bookingId !== null) {
      const cluster = ofBooking.get(bookingId) ?? begin(gathered, entry, bookings.get(bookingId)!);
      ofBooking.set(bookingId, cluster);
      addEarned(cluster, entry);
      continue;
    }
    const before = gathered.latest.get(keyOf(entry));
    const isNear = before !== undefined && isWithin(before, entry, windowDays);
    const isAccrual = expense > 0 && payable > 0 && isNear;
    if (repId === null || (income === 0 && !isAccrual)) gathered.payments.push(entry);
    else addEarned(isNear ? before : begin(gathered, entry, null), entry);
  }
  return gathered;
}

const keyOf = ({ repId, supplierId, customerId }: Pick<CommissionEntry, 'repId' | 'supplierId' | 'customerId'>) =>
  `${repId} ${supplierId} ${customerId}`;

const dayMs = 86_400_000;
const isWithin = ({ firstDay }: Cluster, { day }: CommissionEntry, windowDays: number): boolean =>
  Date.parse(day) - Date.parse(firstDay) <= windowDays * dayMs;

function begin({ clusters, latest }: Gathered, entry: CommissionEntry, known: KnownBooking | null): OpenCluster {
  const { repId, supplierId, customerId, day } = entry;
  const cluster: OpenCluster = {
    ...{ repId: repId ?? 0, supplierId, customerId, firstDay: day, lastDay: day, commission: 0, share: null },
    ...{ earnedIds: [], receivedIds: [], paidIds: [], paidDay: null, known, due: 0, owed: 0 },
  };
  clusters.push(cluster);
  if (!known) latest.set(keyOf(entry), cluster);
  return cluster;
}

function addEarned(cluster: OpenCluster, entry: CommissionEntry): void {
  const { id, day, income, expense } = entry;
  cluster.earnedIds.push(id);
  cluster.lastDay = day;
  cluster.commission += income;
  if (expense !== 0) cluster.share = (cluster.share ?? 0) + expense;
  if (income > 0 && entry.hasArrived) receive(cluster, entry);
  if (paidBy(entry) > 0) payAgent(cluster, entry);
}

function receive(cluster: OpenCluster, { id }: CommissionEntry): void {
  cluster.receivedIds.push(id);
  cluster.due = 0;
}

function payAgent(cluster: OpenCluster, { id, day }: CommissionEntry): void {
  cluster.paidIds.push(id);
  cluster.paidDay = day;
  cluster.owed = 0;
}

/** Goes on where the payment before has ended. */
function settleOldest(queue: Queue | undefined, payment: CommissionEntry, cents: number, what: 'due' | 'owed'): void {
  for (let left = cents; queue && left > 0 && queue.next < queue.clusters.length; queue.next += 1) {
    const cluster = queue.clusters[queue.next]!;
    if (cluster.firstDay > payment.day) return;
    const part = Math.min(Math.max(cluster[what], 0), left);
    if (part === 0) continue;
    left -= part;
    cluster[what] -= part;
    if (cluster[what] > toleratedCents) return;
    if (what === 'due') receive(cluster, payment);
    else payAgent(cluster, payment);
  }
}

// The maker's side of assisted migrations: a support service that keeps their tickets, and an operator who works from an
// installation of their own, over the relay.
import { setTimeout as delay } from 'node:timers/promises';
import { startBankCloud } from './bank-cloud.ts';
import { type ConnectionRelay, startConnectionRelay } from './connection-relay.ts';
import { startOtherInstallation } from './other-installation.ts';
import type { Answer, CompanySession } from './session.ts';

/**
 * Sets up a relay and a ticket service, and at the first `knock` a second installation whose
 * operator reaches the customer through that relay. What customers report or write is kept in
 * `tickets`, where `pass` looks for an invitation. `knock` redeems it and remembers the company
 * that it leads to, and `ask` sends its calls there. So a ticket with `operator_access` has to
 * come before `knock`, and a successful `knock` before `ask`.
 */
export interface Ticket {
  id: number;
  key: string;
  report: Record<string, any>;
  messages: Record<string, any>[];
}

export interface MigrationDesk {
  relay: ConnectionRelay;
  tickets: Ticket[];
  /** Refuses all calls while it is set. */
  isClosed: boolean;
  /** The latest way in that customers have sent. */
  pass(): { invitation_code: string; relay_connection_id: string };
  /** Takes that way, or is refused. */
  knock(): Promise<Answer>;
  /** Calls the customer's server from there. */
  ask(method: string, endpoint: string, body?: unknown): Promise<Answer>;
}

export async function startMigrationDesk(): Promise<MigrationDesk> {
  const relay = await startConnectionRelay();
  const cloud = await startBankCloud();
  const tickets: Ticket[] = [];
  // The promise is kept rather than the session, so that knocks that overlap share one
  // installation.
  let operator: Promise<CompanySession> | undefined;
  let place = {};
  const startOperator = async () =>
    (await (await startOtherInstallation({ INSTALLATION_CREDENTIAL: 'desk' })).register('operator')).createCompany(
      'Desk',
    );
  const desk: MigrationDesk = {
    relay,
    tickets,
    isClosed: false,
    pass() {
      const sent = tickets.flatMap(({ report, messages }) => [report, ...messages]);
      // A report stands before its messages, so an invitation in a message wins over the one in
      // its report. Throws when there is none.
      return sent.findLast((each) => each.operator_access)!.operator_access;
    },
    async knock() {
      operator ??= startOperator();
      const { invitation_code: invitationCode, relay_connection_id: relayConnectionId } = desk.pass();
      // Waits without a limit of its own until the relay lists the customer's connection.
      while (!relay.clients.has(relayConnectionId)) await delay(20);
      const code = { grantKind: 'white-glove', invitationCode, relayConnectionId };
      const paired = await (await operator).post('/api/accountant-access/accept-remote', code);
      const targetCompanyId = paired.body.connection?.company_id;
      // A refusal names no company and leaves the former place as it was.
      if (targetCompanyId) place = { transport: 'relay', relayConnectionId, targetCompanyId };
      return paired;
    },
    ask: async (method, endpoint, body) =>
      (await operator!).post('/api/accountant-access/proxy', { ...place, method, endpoint, body }),
  };
  cloud.services.set('bug-reports', ({ path, body, key }) => {
    if (desk.isClosed) return { status: 503, body: {} };
    const [id] = path.split('/');
    // A path such as '2/messages' finds ticket 2. Without an id the key decides, so a report sent
    // again under the same key gets its first ticket back.
    const known = tickets.find((ticket) => (id ? ticket.id === Number(id) : ticket.key === key));
    if (!id) {
      const ticket = known ?? { id: tickets.length + 1, key, report: body, messages: [] };
      if (!known) tickets.push(ticket);
      return { status: 200, body: { success: true, report_id: ticket.id } };
    }
    if (!known) return { status: 404, body: {} };
    // A call without a message only reads. A message whose key the ticket already holds isn't
    // added twice.
    const isNew = body.message && !known.messages.some((message) => message.key === key);
    if (isNew) known.messages.push({ ...body, key, sender_type: 'user', created_at: new Date().toISOString() });
    return { status: 200, body: { messages: known.messages } };
  });
  return desk;
}

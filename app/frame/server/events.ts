// The event socket: what the server tells pages without being asked. A sign-in elsewhere, the progress of a long
// import, and the server's own log lines, which reach administrators only.
import type { Server as HttpServer, IncomingMessage } from 'node:http';
import { type Socket, Server as SocketServer } from 'socket.io';
import { fieldsOf } from '../common/field-rules.ts';
import { isAllowedOrigin } from './access/origins.ts';
import { sessionDigest } from './access/sessions.ts';
import { query } from './database.ts';
import { onServerLog, plainConsole, serverLogBuffer } from './health/console-capture.ts';
import { isDemoMode } from './settings.ts';

interface LiveSession {
  digest: string;
  userId: number;
  isAdministrator: boolean;
}

const sessionCheckMs = 10_000;

/** The main window of each connected user, by user id. A later window takes the place of an earlier one. */
export const connectedClients = new Map<number, Socket>();

/** Log viewers with the session that admitted each of them. */
const logAudience = new Map<Socket, LiveSession>();

/** Serves the event socket on the API's own port. Answers the function that closes it. */
export function attachEvents(httpServer: HttpServer): () => Promise<void> {
  const events = new SocketServer(httpServer, {
    maxHttpBufferSize: 10_000,
    allowRequest: (request, decide) => decide(null, isAllowedOrigin(request.headers.origin, request)),
    cors: (request: Pick<IncomingMessage, 'headers'>, answer: (error: null, options: { origin: boolean }) => void) =>
      answer(null, { origin: isAllowedOrigin(request.headers.origin, request) }),
  });
  events.on('connection', welcome);
  const stopLog = onServerLog((entry) => {
    for (const socket of logAudience.keys()) socket.emit('serverLog', entry);
  });
  const sessionCheck = setInterval(dismissEndedSessions, sessionCheckMs).unref();
  return async () => {
    clearInterval(sessionCheck);
    stopLog();
    await events.close();
  };
}

/** Signs the user's older window out at once. Without a connected one, its next session check does. */
export function notifySessionTakeover(userId: number, message: string): void {
  for (const [socket, session] of logAudience) if (session.userId === userId) logAudience.delete(socket);
  const socket = connectedClients.get(userId);
  if (!socket) {
    console.warn('No WebSocket connection found for user', userId, ' - they will be kicked out via polling');
    return;
  }
  console.log(`📢 Sending session_invalidated to user ${userId} on socket ${socket.id}`);
  socket.emit('session_invalidated', { reason: 'session_taken_over', message });
}

/** Moves the progress bar of the user's import screen. Never fails the import. */
export function emitImportProgress(userId: unknown, payload: unknown): void {
  try {
    connectedClients.get(Number(userId))?.emit('import-progress', payload);
  } catch (error) {
    console.warn('emitImportProgress: socket emit failed', (error as Error).message);
  }
}

/**
 * Ends the log of everybody whose session has ended or who administers nothing any more. While the database is away
 * everybody stays: that is when the log is needed.
 */
export async function dismissEndedSessions(): Promise<void> {
  if (logAudience.size === 0) return;
  try {
    const live = await findSessions([...logAudience.values()].map((session) => session.digest));
    const readers = new Set(live.filter(mayReadLog).map((session) => session.digest));
    for (const [socket, { digest }] of logAudience) if (!readers.has(digest)) logAudience.delete(socket);
  } catch (error) {
    plainConsole.error('The sessions of the log viewers could not be checked:', (error as Error).message);
  }
}

function welcome(socket: Socket): void {
  plainConsole.log('🔌 WebSocket client connected:', socket.id);
  const answer = (event: string, handle: (socket: Socket, fields: Record<string, unknown>) => Promise<void>) =>
    socket.on(event, (payload) =>
      handle(socket, fieldsOf(payload)).catch((error) => console.error(`Event ${event} failed:`, error)),
    );
  answer('identify', identify);
  answer('requestLogHistory', admitToLog);
  socket.on('disconnect', () => {
    console.log('🔌 WebSocket client disconnected:', socket.id);
    logAudience.delete(socket);
    const { userId } = socket.data;
    if (connectedClients.get(userId) === socket) connectedClients.delete(userId);
  });
}

async function identify(socket: Socket, { userId, sessionToken }: Record<string, unknown>): Promise<void> {
  const session = await findSession(sessionToken);
  if (!session || session.userId !== Number(userId) || socket.disconnected) return;
  console.log(`👤 Client identified: userId=${session.userId}, socketId=${socket.id}`);
  Object.assign(socket.data, { userId: session.userId, sessionToken });
  connectedClients.set(session.userId, socket);
}

/** A log viewer proves its session by itself and leaves the registry alone: notices go on to the main window. */
async function admitToLog(socket: Socket, { userId, sessionToken }: Record<string, unknown>): Promise<void> {
  const session = await findSession(sessionToken ?? socket.data.sessionToken);
  const isOwn = userId === undefined || session?.userId === Number(userId);
  if (!session || !isOwn || !mayReadLog(session) || socket.disconnected) return;
  logAudience.set(socket, session);
  socket.emit('logHistory', serverLogBuffer);
}

/** The lines speak of every company and user, which visitors of the hosted demo have no business with. */
function mayReadLog(session: LiveSession): boolean {
  return session.isAdministrator && !isDemoMode();
}

async function findSession(token: unknown): Promise<LiveSession | undefined> {
  return typeof token === 'string' ? (await findSessions([sessionDigest(token)]))[0] : undefined;
}

async function findSessions(digests: string[]): Promise<LiveSession[]> {
  const { rows } = await query<LiveSession>(
    `SELECT session.session_token AS digest, users.id AS "userId",
            users.is_primary_admin OR EXISTS (
              SELECT 1 FROM company_users membership JOIN user_roles role ON role.id = membership.role_id
              WHERE membership.user_id = users.id AND role.role_name = 'admin'
            ) AS "isAdministrator"
     FROM active_sessions session JOIN users ON users.id = session.user_id AND users.is_active
     WHERE session.session_token = ANY($1) AND session.is_active AND session.expires_at > now()`,
    [digests],
  );
  return rows;
}

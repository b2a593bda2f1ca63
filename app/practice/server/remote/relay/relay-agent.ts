// Keeps the line to the connection relay open while the relay is switched on. Of the servers of one database, one does.
import type { Socket } from 'socket.io-client';
import { openConnection, query } from '../../../../frame/server/database.ts';
import { decrypt } from '../../../../frame/server/encryption.ts';
import { getRelayConfig, relayUrlOf } from './relay-config.ts';
import { executeLocally, replayAt } from './replay.ts';

interface Line {
  connectionId: string;
  address: string;
  socket: Socket;
  /** Ends the lock that keeps other servers from dialling in under the same id. */
  release(): void;
}

const lineLock = 7_301_050;
/** How soon the other servers of the database follow the switch. */
const lookEveryMs = 5000;
const refusedPauseMs = 30_000;

let line: Line | null = null;
let isStarting = false;

/** For as long as the server runs. Answers what ends it. */
export function runRelayAgent(port: number): () => void {
  replayAt(port);
  void startRelayAgent();
  const timer = setInterval(startRelayAgent, lookEveryMs).unref();
  return () => {
    clearInterval(timer);
    stopRelayAgent();
  };
}

/** Brings the line in agreement with the switch. Never rejects, and doesn't wait until the relay answers. */
export async function startRelayAgent(): Promise<void> {
  if (isStarting) return;
  isStarting = true;
  try {
    await followSwitch();
  } catch (error) {
    console.error('[Relay Agent] Failed to start:', (error as Error).message);
  } finally {
    isStarting = false;
  }
}

export function stopRelayAgent(): void {
  if (!line) return;
  const { socket, release } = line;
  line = null;
  socket.off();
  socket.disconnect();
  release();
  console.log('[Relay Agent] Relay connection closed');
}

/** After access has ended. Answers whether nobody is left who could use the line, which is closed then. */
export async function closeUnusedLine(): Promise<boolean> {
  const config = await getRelayConfig();
  if (!config?.enabled || !config.rests) return false;
  stopRelayAgent();
  return true;
}

export function getRelayStatus(): { connected: boolean; connectionId: string | null } {
  return { connected: line?.socket.connected ?? false, connectionId: line?.connectionId ?? null };
}

async function followSwitch(): Promise<void> {
  const config = await getRelayConfig();
  const address = relayUrlOf(config);
  if (!config?.enabled || config.rests || !config.is_home || !address) return stopRelayAgent();
  if (line?.connectionId === config.connection_id && line.address === address) return;
  stopRelayAgent();
  // Few servers have a relay.
  const { io } = await import('socket.io-client');
  const release = await takeLock();
  if (!release) return;
  const socket = io(address, {
    auth: { connectionId: config.connection_id, pairingSecret: decrypt(config.pairing_secret) },
    // Some networks let no web sockets through.
    transports: ['websocket', 'polling'],
    tryAllTransports: true,
    reconnectionDelay: 2000,
    reconnectionDelayMax: 60_000,
    randomizationFactor: 0.5,
    timeout: 20_000,
    forceNew: true,
  });
  line = { connectionId: config.connection_id, address, socket, release };
  listen(line);
}

function listen({ socket, connectionId }: Line): void {
  /** Where the relay itself has ended it, the line isn't dialled again by itself. */
  const dialAgain = () => {
    if (!socket.active) setTimeout(() => line?.socket === socket && socket.connect(), refusedPauseMs).unref();
  };
  socket.on('connect', () => {
    console.log(`[Relay Agent] Connected to relay as ${connectionId.slice(0, 8)}…`);
    note('last_connected_at = now(), last_error = NULL');
  });
  socket.on('connect_error', ({ message }) => {
    console.warn('[Relay Agent] Connection to the relay failed:', message);
    note('last_error = left($1, 500)', message);
    dialAgain();
  });
  socket.on('disconnect', (reason) => {
    console.log('[Relay Agent] Disconnected from relay:', reason);
    note('last_disconnected_at = now()');
    dialAgain();
  });
  socket.on('relay:request', async (relayed: unknown, answer?: unknown) => {
    const result = await executeLocally(relayed);
    if (typeof answer === 'function') answer(result);
  });
}

/** For the settings, which do without it when it can't be written. */
function note(change: string, ...values: string[]): void {
  query(`UPDATE relay_config SET ${change}, updated_at = now() WHERE id = 1`, values).catch(() => {});
}

/** Answers what gives the lock back, or null while another server has it. */
async function takeLock(): Promise<(() => void) | null> {
  if (await isLineHeld()) return null;
  const client = await openConnection();
  const release = () => void client.end().catch(() => {});
  const locking = client.query<{ is_free: boolean }>('SELECT pg_try_advisory_lock($1) AS is_free', [lineLock]);
  const { rows } = await locking.catch((error) => {
    release();
    throw error;
  });
  if (!rows[0]?.is_free) {
    release();
    return null;
  }
  // The lock is gone with its connection, and another server may dial in.
  client.once('end', () => line?.release === release && stopRelayAgent());
  return release;
}

/** Whether a server of this database has the line, this one or another. */
export async function isLineHeld(): Promise<boolean> {
  const { rows } = await query<{ is_held: boolean }>(
    `SELECT EXISTS (
       SELECT FROM pg_locks WHERE locktype = 'advisory' AND classid = 0 AND objid = $1::bigint::oid AND granted
         AND database = (SELECT oid FROM pg_database WHERE datname = current_database())
     ) AS is_held`,
    [lineLock],
  );
  return rows[0]!.is_held;
}

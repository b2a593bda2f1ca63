import { type ConnectedClient, clientBooks } from '../places.ts';

/** Those that can be opened. Without an answer there are none: the own companies don't wait for them. */
export async function readClients(): Promise<{ clients: ConnectedClient[]; clientOnlyStaff: boolean }> {
  const answer = await clientBooks.content?.read().catch(() => null);
  return {
    clients: answer?.clients.filter((client) => client.is_active) ?? [],
    clientOnlyStaff: answer?.clientOnlyStaff ?? false,
  };
}

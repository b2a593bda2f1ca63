/*
 * Asks the server for the connected clients, for client mode, the settings sections and the area's
 * entry alike.
 */
import type { ConnectedClient } from '../../../frame/browser/places.ts';
import { request } from '../../../frame/browser/request.ts';

export interface ConnectedClients {
  clients: ConnectedClient[];
  clientOnlyStaff: boolean;
}

export const readConnectedClients = () => request<ConnectedClients>('GET', '/api/accountant-access/clients');

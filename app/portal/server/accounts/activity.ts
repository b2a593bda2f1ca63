// What customers did in the portal, as they and the company read it.
import type { Actor } from '../../../frame/server/audit.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { Call } from '../../../frame/server/routes.ts';

/** Who is signed in: all that routes of the portal know of their caller. */
export interface PortalCustomer {
  customerId: number;
  email: string;
  companyId: number;
  sessionId: number;
}

export interface PortalCall extends Call {
  customer: PortalCustomer;
}

/** As the company's own log names them. */
export function actorOf({ ip, customer }: PortalCall): Actor {
  return { id: 0, ip, label: `${customer.email} (customer portal)` };
}

const longestUserAgent = 500;

export function deviceOf({ ip, headers }: Call): { ip: string; userAgent: string } {
  return { ip, userAgent: headers['user-agent']?.slice(0, longestUserAgent) || 'Unknown' };
}

export async function logActivity(
  client: Runner,
  call: Call,
  { companyId, customerId }: Pick<PortalCustomer, 'companyId' | 'customerId'>,
  type: string,
  description: string,
): Promise<void> {
  const { ip, userAgent } = deviceOf(call);
  await client.query(
    `INSERT INTO customer_activity_log (company_id, customer_id, action_type, action_description, ip_address, user_agent)
     VALUES ($1, $2, $3, $4, $5, $6)`,
    [companyId, customerId, type, description, ip, userAgent],
  );
}

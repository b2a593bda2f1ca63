// The stand-in for the payment services, in a process of its own so that it takes no time of the server's.
import { startGateways } from '../testing/gateways.ts';

await startGateways();
process.send?.({ url: process.env.STRIPE_API_URL });
process.once('SIGTERM', () => process.exit());

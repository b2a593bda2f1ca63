// Which printer takes which kind of document, in the desktop program.
import { fieldsOf } from '../../frame/common/field-rules.ts';

export const ROUTABLE_PRINT_ACTIONS = ['invoice', 'check'] as const;
export type PrintAction = (typeof ROUTABLE_PRINT_ACTIONS)[number];

export interface PrintRoute {
  /** The name by which the system knows the printer. */
  printer: string;
  /** Prints without a dialog. */
  silent: boolean;
}

/** Documents without a route are printed by the usual dialog. */
export type PrintRoutes = Partial<Record<PrintAction, PrintRoute>>;

const longestName = 255;

export function sanitizePrintRoutes(given: unknown): PrintRoutes {
  const entries = fieldsOf(given);
  const routes: PrintRoutes = {};
  for (const action of ROUTABLE_PRINT_ACTIONS) {
    const { printer, silent } = fieldsOf(entries[action]);
    const name = typeof printer === 'string' ? printer.trim() : '';
    if (name) routes[action] = { printer: name.slice(0, longestName), silent: silent !== false };
  }
  return routes;
}

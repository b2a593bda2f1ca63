// What was sold for whom and by whom, and what agents earn: from the bookings, so that those of imported history count too.
import { database } from '../../../frame/server/database.ts';
import { type Route, readId } from '../../../frame/server/routes.ts';
import type { AgentSales, SupplierSales } from '../../common/reports.ts';
import {
  agentShareSql,
  bookingNamesSql,
  expandMonthBound,
  percentSql,
  reportDateSql,
  shareSql,
} from '../booking-sql.ts';

type Query = Record<string, string | undefined>;

/**
 * A condition shared by the reports. It expects the bookings under the alias `booking`, the
 * company as $1 and the dates as $2 and $3. Both dates are included, and one that is null leaves
 * that side open.
 */
const inRangeSql = `booking.company_id = $1 AND ($2::date IS NULL OR ${reportDateSql} >= $2)
  AND ($3::date IS NULL OR ${reportDateSql} <= $3)`;
/**
 * Gives $2 and $3 in this order, so it has to follow directly after the company's id in the
 * parameters.
 */
const rangeOf = ({ from, to }: Query) => [expandMonthBound(from, false), expandMonthBound(to, true)];

/**
 * Void bookings are counted in both numbers and their cost stays in the sales: of 5 bookings with
 * 1 void, `bookings` is 5, `void_bookings` 1, and gross_sales covers all 5.
 */
const countsSql = `count(*)::integer AS bookings, (count(*) FILTER (WHERE status = 'void'))::integer AS void_bookings,
  COALESCE(sum(gross_trip_cost), 0.00) AS gross_sales`;

async function readSupplierSales(companyId: number, query: Query): Promise<SupplierSales[]> {
  // The left joins keep bookings without a supplier, which appear under "Other" with a supplier
  // name of null. Grouping goes by name, so two suppliers of the same name in one category make
  // one row.
  const { rows } = await database.query<SupplierSales>(
    `SELECT COALESCE(category.name, 'Other') AS parent_name, supplier.name AS supplier_name, ${countsSql},
       COALESCE(sum(commission_amount), 0.00) AS commission
     FROM travel_bookings booking
       LEFT JOIN tracking_dimension_values supplier ON supplier.id = booking.supplier_value_id
       LEFT JOIN tracking_dimension_values category ON category.id = supplier.parent_id
     WHERE ${inRangeSql} GROUP BY category.name, supplier.name ORDER BY parent_name, gross_sales DESC, supplier_name`,
    [companyId, ...rangeOf(query)],
  );
  return rows;
}

async function readAgentSales(companyId: number, query: Query): Promise<AgentSales[]> {
  // The share is worked out for each booking by its own percent and then added up, as agents may
  // have different percents from trip to trip. Bookings without an agent share a row whose name is
  // null.
  const { rows } = await database.query<AgentSales>(
    `SELECT agent.name AS agent_name, agent.initials AS agent_initials, ${countsSql},
       COALESCE(sum(commission_amount), 0.00) AS total_commission,
       COALESCE(sum(${shareSql('agent_commission_percent')}), 0.00) AS agent_owed
     FROM travel_bookings booking LEFT JOIN sales_reps agent ON agent.id = booking.sales_rep_id
     WHERE ${inRangeSql} GROUP BY agent.name, agent.initials ORDER BY agent_owed DESC, agent_name`,
    [companyId, ...rangeOf(query)],
  );
  return rows;
}

/** Up to 80 % of a commission are the agent's base, what goes beyond it a bonus. Each is rounded by itself. */
const statementSql = `
  SELECT booking.id, booking_reference, commission_period, travel_end, ${reportDateSql} AS report_date,
    ${bookingNamesSql.columns}, status = 'void' AS is_void, commission_amount::text, agent_commission_percent::text,
    ${shareSql(`least(${percentSql}, 80)`)}::text AS base_payable,
    ${shareSql(`greatest(${percentSql} - 80, 0)`)}::text AS bonus_payable, ${agentShareSql}::text AS total_payable
  FROM travel_bookings booking ${bookingNamesSql.joins}
  WHERE ${inRangeSql} AND ($4::integer IS NULL OR booking.sales_rep_id = $4)`;

/**
 * The values for statementSql. Without a readable agent $4 is null and every agent is included.
 * For a commission of 1000.00, a percent of 85 gives a base of 800.00 and a bonus of 50.00, while
 * 60 gives 600.00 and 0.
 */
const statementOf = (companyId: number, query: Query) => [companyId, ...rangeOf(query), readId(query.sales_rep_id)];

/** JSON as the database writes it, in a part for each agent: for a hundred thousand rows made here everybody else would wait. */
async function readAgentStatement(companyId: number, query: Query): Promise<string> {
  // Each row holds one agent's trips as objects with commas between them, and joining the rows
  // gives one flat list: "{1},{2}" and "{3}" become "[{1},{2},{3}]". No rows give "[]".
  const { rows } = await database.query<{ trips: string }>(
    `SELECT string_agg(row_to_json(line)::text, ',' ORDER BY report_date, id) AS trips
     FROM (${statementSql}) line GROUP BY agent_name ORDER BY agent_name NULLS LAST`,
    statementOf(companyId, query),
  );
  return `[${rows.map(({ trips }) => trips).join()}]`;
}

/** The same as the screen draws it, a fifth as long: browsers take longer over such an answer than the database. */
async function readDrawnStatement(companyId: number, query: Query): Promise<string> {
  // Trips are arrays here, so the reader has to know the order of their six values. Agents without
  // a name go by their initials, and by a dash if they have none. The "C" collation sorts by
  // bytes, whatever the database's language.
  const { rows } = await database.query<{ head: string; trips: string }>(
    `SELECT json_build_object('agent', agent, 'void_trips', count(*) FILTER (WHERE is_void),
         'owed', COALESCE(sum(total_payable::numeric), 0)::text)::text AS head,
       string_agg(json_build_array(report_date, guest_name, supplier_name, base_payable, bonus_payable, total_payable)::text, ','
         ORDER BY report_date, id) AS trips
     FROM (SELECT *, COALESCE(agent_name, agent_initials, '—') AS agent FROM (${statementSql}) trip) line
     GROUP BY agent ORDER BY agent COLLATE "C"`,
    statementOf(companyId, query),
  );
  // The closing brace of `head` is cut off so that the trips can be added as a last field:
  // {"agent" : "Ann"} becomes {"agent" : "Ann", "trips": [...]}.
  return `[${rows.map(({ head, trips }) => `${head.slice(0, -1)}, "trips": [${trips}]}`).join()}]`;
}

export const reportRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/travel/reports/by-supplier',
    handle: ({ companyId, query }) => readSupplierSales(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/travel/reports/by-agent',
    handle: ({ companyId, query }) => readAgentSales(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/travel/reports/agent-statement',
    // Both readers return finished JSON text, so the content type is set by hand. Only the exact
    // value "true" picks the short form.
    handle: ({ companyId, query, reply }) => {
      reply.type('application/json; charset=utf-8');
      return query.drawn === 'true' ? readDrawnStatement(companyId, query) : readAgentStatement(companyId, query);
    },
  },
];

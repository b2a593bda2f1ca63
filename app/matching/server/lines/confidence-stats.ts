// How well each kind of match was received by the company's people.
import { database } from '../../../frame/server/database.ts';
import type { ConfidenceStats, MatchTypeStats } from '../../common/bank-review.ts';

/**
 * Only lines with a match_type count, and a type has a row only where it has lines, so total is at
 * least 1 when withAdvice divides by it. It takes in lines of every status: accepted and rejected
 * need not add up to it.
 */
export async function readConfidenceStats(companyId: number): Promise<ConfidenceStats> {
  const { rows } = await database.query<Omit<MatchTypeStats, 'accept_rate' | 'suggested_threshold'>>(
    `SELECT match_type, count(*)::integer AS total,
       count(*) FILTER (WHERE status = 'imported')::integer AS accepted,
       count(*) FILTER (WHERE status IN ('rejected', 'ignored'))::integer AS rejected,
       COALESCE(round(avg(match_confidence), 3), 0)::float AS avg_confidence,
       COALESCE(round(avg(match_confidence) FILTER (WHERE status = 'imported'), 3), 0)::float AS avg_accepted_confidence,
       COALESCE(round(avg(match_confidence) FILTER (WHERE status IN ('rejected', 'ignored')), 3), 0)::float
         AS avg_rejected_confidence
     FROM pending_transactions WHERE company_id = $1 AND match_type IS NOT NULL
     GROUP BY match_type ORDER BY total DESC, match_type`,
    [companyId],
  );
  // Without GROUP BY the aggregates answer one row even where there is no feedback, so patterns[0]
  // is there.
  const { rows: patterns } = await database.query<ConfidenceStats['feedback_patterns']>(
    `SELECT count(*)::integer AS total, COALESCE(sum(times_used), 0)::integer AS total_uses,
       COALESCE(round(avg(times_used), 1), 0)::float AS avg_uses
     FROM ai_categorization_feedback WHERE company_id = $1`,
    [companyId],
  );
  return { success: true, match_type_stats: rows.map(withAdvice), feedback_patterns: patterns[0]! };
}

/**
 * The threshold lies 0.05 above the average confidence of rejected lines, but not below 0.5: 0.82
 * gives (820 + 50) / 10 = 87, hence 0.87, while 0.3 gives 0.35 and is raised to 0.5.
 */
function withAdvice(stats: Omit<MatchTypeStats, 'accept_rate' | 'suggested_threshold'>): MatchTypeStats {
  const { total, accepted, rejected, avg_rejected_confidence: turnedDown } = stats;
  return {
    ...stats,
    accept_rate: Math.round((100 * accepted) / total),
    // Three decimals plus 0.05, rounded as people do: 0.625 is 0.63.
    suggested_threshold:
      rejected > 0 ? Math.max(Math.round((Math.round(turnedDown * 1000) + 50) / 10) / 100, 0.5) : 0.5,
  };
}

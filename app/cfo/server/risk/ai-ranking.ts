// The language model puts the first flags into an order and says a word about each. What is flagged decide the rules alone, and
// without the model everything else is the same.
import { hash } from 'node:crypto';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { getAgentConfig } from '../../../frame/server/language-model.ts';
import { getCachedReport, setCachedReport } from '../../../reports/server/engine/report-cache.ts';
import type { RiskView } from '../../common/risk/risk.ts';
import { boardroomAiComplete } from '../report-sources.ts';

const mostFlags = 15;
const longestNote = 400;

interface Ranking {
  status: Exclude<RiskView['ai']['status'], 'not_requested'>;
  ranked: { key: string; rank: number; note: string }[];
}

const system = `You review flags that accounting rules have raised for a small business. Put them into the order in which its owner should look at them, the most urgent first, and add one short sentence to each that says why or what to check. Go by what you are given alone.
Answer with nothing but a JSON object: {"ranked": [{"key": "<the flag's key>", "note": "<your sentence>"}]}`;

/** Nobody has asked for it, and it may use up a chat: the same flags are ranked once, and not at all where that is switched off. */
export async function withAiRanking(companyId: number, companyName: string, view: RiskView): Promise<RiskView> {
  const keys = view.flags.slice(0, mostFlags).map(({ key }) => key);
  if (keys.length === 0 || !(await getAgentConfig()).unasked_enabled) return { ...view, ai: { status: 'skipped' } };
  const digest = hash('sha1', keys.join('|')).slice(0, 16);
  const cacheKey = `riskai1_${view.asOf}_${view.window.days}_${digest}`;
  const kept = await getCachedReport<Ranking>(companyId, 'cfo-risk-ai', cacheKey);
  if (kept) return applyAiRanking(view, kept);
  const ranking = await rankWithAi(companyName, view);
  if (ranking.status === 'ok') await setCachedReport(companyId, 'cfo-risk-ai', cacheKey, ranking, 0);
  return applyAiRanking(view, ranking);
}

async function rankWithAi(companyName: string, view: RiskView): Promise<Ranking> {
  const flags = view.flags.slice(0, mostFlags).map(({ key, check, severity, title, explanation, ...flag }) => {
    const { amount, date, transaction_id } = flag;
    return { key, check, severity, title, detail: explanation, amount, date, transaction_id };
  });
  const question = {
    company: companyName,
    as_of: view.asOf,
    materiality: view.materiality,
    trailing_12_month_revenue: view.concentration.total_revenue,
    flags,
  };
  try {
    const prompt = `Rank and annotate these flags.\n\n${JSON.stringify(question)}`;
    const ranked = readRanking(
      await boardroomAiComplete({ system, prompt, maxTokens: 1800 }),
      new Set(flags.map(({ key }) => key)),
    );
    return { status: ranked.length > 0 ? 'ok' : 'unavailable', ranked };
  } catch {
    return { status: 'unavailable', ranked: [] };
  }
}

/** Models like to say something around what they were asked for. */
function readRanking(answer: string, known: Set<string>): Ranking['ranked'] {
  const [, json = answer] = /(\{.*\})/s.exec(answer) ?? [];
  const { ranked } = fieldsOf(JSON.parse(json));
  if (!Array.isArray(ranked)) return [];
  const kept: Ranking['ranked'] = [];
  for (const entry of ranked) {
    const { key, note } = fieldsOf(entry);
    // Each flag once, and none that it has made up.
    if (typeof key !== 'string' || !known.delete(key)) continue;
    const text = [...String(note ?? '')].map((letter) => (letter < ' ' ? ' ' : letter)).join('');
    kept.push({ key, rank: kept.length + 1, note: text.trim().slice(0, longestNote) });
  }
  return kept;
}

function applyAiRanking(view: RiskView, { status, ranked }: Ranking): RiskView {
  if (status !== 'ok') return { ...view, ai: { status } };
  const byKey = new Map(ranked.map((entry) => [entry.key, entry]));
  const first = ranked.flatMap(({ key, rank, note }) => {
    const flag = view.flags.find((each) => each.key === key);
    return flag ? [{ ...flag, ai_rank: rank, ai_note: note }] : [];
  });
  const others = view.flags.filter(({ key }) => !byKey.has(key));
  return { ...view, flags: [...first, ...others], ai: { status, ranked: first.length } };
}

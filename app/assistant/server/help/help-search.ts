// How the program works, in the words of its help pages, for the model to look up. `npm run build` gathers them into one file.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface HelpArticle {
  title: string;
  content: string;
}

interface HelpAnswer {
  results: { title: string; excerpt: string }[];
  note?: string;
}

/**
 * Four steps up lead from this folder to the root of the project, so the path breaks if this
 * module moves.
 */
const knowledgePath = join(import.meta.dirname, '../../../../dist/public/agent-knowledge.json');
const excerptBefore = 200;
const excerptLength = 1100;
const titleScore = 5;
/**
 * Caps what one term can earn from the text, so that a long article does not win by repetition
 * alone.
 */
const mostOccurrences = 10;

let loading: Promise<readonly HelpArticle[]> | undefined;

/** Read once, when somebody first asks for help. */
export function loadAgentKB(): Promise<readonly HelpArticle[]> {
  // The promise is kept, not its result, so requests that come at the same time share one reading.
  // A file that cannot be read counts as an empty list until the process restarts.
  loading ??= readFile(knowledgePath, 'utf8').then(
    (text) => JSON.parse(text).articles ?? [],
    (error) => {
      console.warn('Agent KB not available:', error.message);
      return [];
    },
  );
  return loading;
}

export async function searchHelp(query: string, limit = 3): Promise<HelpAnswer> {
  return findArticles(await loadAgentKB(), query, limit);
}

export function findArticles(articles: readonly HelpArticle[], query: string, limit: number): HelpAnswer {
  if (articles.length === 0) return { results: [], note: 'Help docs not available on this install.' };
  // Words of one or two letters are dropped; if none remain, nothing scores and the results are
  // empty, without a note.
  const terms = query
    .toLowerCase()
    .split(/\s+/)
    .filter((term) => term.length > 2);
  const found = articles
    .map((article) => ({ article, score: scoreOf(article, terms) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score);
  return {
    results: found
      .slice(0, limit)
      .map(({ article }) => ({ title: article.title, excerpt: excerptOf(article.content, terms) })),
  };
}

function scoreOf({ title, content }: HelpArticle, terms: readonly string[]): number {
  const [lowerTitle, lowerContent] = [title.toLowerCase(), content.toLowerCase()];
  // Terms match inside words too. One that is in the title and 12 times in the text earns 5 + 10 =
  // 15.
  return terms.reduce((score, term) => {
    const occurrences = Math.min(lowerContent.split(term).length - 1, mostOccurrences);
    return score + (lowerTitle.includes(term) ? titleScore : 0) + occurrences;
  }, 0);
}

function excerptOf(content: string, terms: readonly string[]): string {
  const lower = content.toLowerCase();
  const places = terms.map((term) => lower.indexOf(term)).filter((place) => place >= 0);
  // Starts 200 characters before the earliest term: a match at 500 starts at 300, one at 120
  // starts at 0, as does a match in the title alone.
  const start = Math.max(Math.min(...(places.length ? places : [0])) - excerptBefore, 0);
  return content.slice(start, start + excerptLength).trim();
}

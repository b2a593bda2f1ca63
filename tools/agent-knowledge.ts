// Gathers the help pages into the one file in which the assistant looks things up. It never fails the build, and where it finds nothing the
// file of the build before stays.
import { existsSync, globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Parser } from 'htmlparser2';

const helpPages = join(import.meta.dirname, '..', 'docs', 'help');
const otherPages = new Set(['index.html', '404.html', 'search.html']);
const shortestArticle = 40;

interface Article {
  id: string;
  title: string;
  source: 'Help Center';
  file: string;
  content: string;
  charCount: number;
}

/** The file's content; null where there is nothing to put into it. */
export function buildAgentKnowledge(folder = process.env.AGENT_KB_DOCS_DIR || helpPages): string | null {
  const files = existsSync(folder) ? globSync('*.html', { cwd: folder }).sort() : [];
  if (files.length === 0) {
    console.warn('[agent-knowledge] No help-docs source dir found — leaving existing agent-knowledge.json untouched.');
    return null;
  }
  const articles = files
    .filter((file) => !otherPages.has(file))
    .map((file) => readArticle(file, readFileSync(join(folder, file), 'utf8')))
    .filter(({ charCount }) => charCount >= shortestArticle);
  if (articles.length === 0) {
    console.warn(
      `[agent-knowledge] 0 articles parsed from ${folder} — leaving existing agent-knowledge.json untouched.`,
    );
    return null;
  }
  // The build's own time would make each build another one for the browsers that keep a copy of it.
  return JSON.stringify({ source: 'docs/help', articleCount: articles.length, articles });
}

const slugOf = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

const leftOut = new Set(['nav', 'footer', 'aside', 'header', 'script', 'style', 'head']);
const ownLines = /^(p|li|h[1-6]|div|tr|section|dt|dd)$/;

export function readArticle(file: string, page: string): Article {
  const hasMain = /<main[\s>]/.test(page);
  const open: string[] = [];
  let [title, content] = ['', ''];
  const parser = new Parser({
    onopentagname(name) {
      open.push(name);
      if (ownLines.test(name)) content += '\n';
      if (/^h[2-6]$/.test(name)) content += '## ';
    },
    onclosetag(name) {
      open.splice(open.lastIndexOf(name), 1);
    },
    ontext(text) {
      if (open.includes('title')) title += text;
      else if (!open.some((name) => leftOut.has(name)) && (!hasMain || open.includes('main'))) content += text;
    },
  });
  parser.end(page);
  const readable = content
    .split('\n')
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter((line) => line !== '' && line !== '##')
    .join('\n');
  return {
    id: slugOf(title) || slugOf(file.replace(/\.html$/, '')),
    title: title.trim(),
    source: 'Help Center',
    file,
    content: readable,
    charCount: readable.length,
  };
}

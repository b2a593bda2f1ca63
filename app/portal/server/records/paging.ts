/** A page of a list as portals ask for it. */
export interface Page {
  page: number;
  limit: number;
  offset: number;
}

const mostRows = 200;

export function readPage(query: Record<string, string | undefined>): Page {
  const page = Math.max(Number.parseInt(query.page ?? '', 10) || 1, 1);
  const limit = Math.min(Math.max(Number.parseInt(query.limit ?? '', 10) || 20, 1), mostRows);
  return { page, limit, offset: (page - 1) * limit };
}

export const pagesOf = (total: number, { limit }: Page): number => Math.ceil(total / limit);

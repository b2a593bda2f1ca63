// Lists that can grow are answered page by page.
import type { Pagination } from '../common/pagination.ts';

export type Paging = Pick<Pagination, 'page' | 'pageSize'>;

/** Reads `page` and `pageSize`, which lists also call `limit`; what can't be read is the first page of the usual size. */
export function readPaging(query: Record<string, string | undefined>, usualSize = 50, largestSize = 500): Paging {
  const page = Number.parseInt(query.page ?? '', 10);
  const pageSize = Number.parseInt(query.pageSize ?? query.limit ?? '', 10);
  return {
    page: Math.max(page || 1, 1),
    pageSize: Math.min(Math.max(Number.isNaN(pageSize) ? usualSize : pageSize, 10), largestSize),
  };
}

export function paginationOf(paging: Paging, totalCount: number): Pagination {
  return { ...paging, totalCount, totalPages: Math.ceil(totalCount / paging.pageSize) };
}

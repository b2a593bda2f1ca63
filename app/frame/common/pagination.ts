/** Where a list that is answered page by page stands, beside the rows of a page. */
export interface Pagination {
  page: number;
  pageSize: number;
  totalCount: number;
  totalPages: number;
}

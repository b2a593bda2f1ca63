/** Marks a row as the one selected row of its table. */
export function selectTableRow(row: HTMLTableRowElement): void {
  for (const other of row.closest('table')?.querySelectorAll('tr.selected') ?? []) other.classList.remove('selected');
  row.classList.add('selected');
}

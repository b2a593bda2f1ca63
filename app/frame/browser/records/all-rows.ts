// Long tables draw only the rows in sight. Whoever reads what a table says, as the assistant does, has it draw all of them first.
import { announcement } from '../announcement.ts';

export const [drawAllRows, onAllRowsWanted] = announcement();

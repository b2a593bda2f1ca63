import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { requestFile } from '../../../frame/browser/request.ts';

/** The window opens with the click; browsers allow none later. */
export async function printRevision(revisionId: number): Promise<void> {
  const paper = openPaper();
  if (!paper) return;
  const page = requestFile('GET', `/api/boardroom/revisions/${revisionId}/print`).then((file) => file.text());
  await printPage(paper, page);
}

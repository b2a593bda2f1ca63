// What the panel of an assisted migration shows. The server has the facts; a change ends with reading all of them anew.
import { announcement } from '../../../frame/browser/announcement.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { JobAnswer, MigrationJob, ThreadMessage, TieoutReport } from '../../common/migration/answers.ts';
import type { FileKindName } from '../../common/migration/file-kinds.ts';

interface PanelState extends Omit<JobAnswer, 'job' | 'cutover'> {
  /** With what was typed and isn't saved yet. */
  job: Partial<MigrationJob> | null;
  savedJob: MigrationJob | null;
  cutover: JobAnswer['cutover'] | null;
  step: number | null;
  messages: ThreadMessage[] | null;
  threadError: string | null;
  tieout: TieoutReport | null;
  /** The reports that the walk-through goes through, while one runs. */
  guideList: FileKindName[] | null;
  guideIndex: number;
  openHelp: FileKindName | null;
  uploading: boolean;
}

const empty = (): PanelState => ({
  ...{ job: null, savedJob: null, files: [], fileKinds: {}, cutover: null, access: { active: false }, accessDays: 7 },
  ...{ requiredImport: [], missingImport: [], requiredBaseline: [], missingBaseline: [] },
  ...{ step: null, messages: null, threadError: null, tieout: null },
  ...{ guideList: null, guideIndex: 0, openHelp: null, uploading: false },
});

export const wgState: PanelState = empty();

/** Reads the job anew, or only draws what is known. The panel follows both. */
export const [jobChanged, onJobChanged] = announcement();
export const [panelChanged, onPanelChanged] = announcement();

// Another company's files would be shown otherwise.
onCompanyChanged(() => Object.assign(wgState, empty()));

/** The server knows it. What was only typed is no job yet. */
export const isSaved = (): boolean => wgState.job?.id !== undefined;

export const isHandedOver = (): boolean =>
  isSaved() && !['intake', 'uploaded'].includes(wgState.job!.status ?? 'intake');

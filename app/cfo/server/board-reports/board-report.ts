// What a board pack gives a report that it asks for.
import type { BoardReport, FigureUnit, ReportFigure } from '../../../reports/common/board-packs/table-model.ts';
import type { Comparison, Dimension } from '../../common/profitability/profitability.ts';
import type { ReportSources } from '../report-sources.ts';

export interface BuilderEnvironment {
  companyId: number;
  periodStart: string;
  periodEnd: string;
  /** The end of the period, or later. */
  asOf: string;
  comparatives: readonly Comparison[];
  sources: ReportSources;
  reportLabel: string;
  /** Keys of figures begin with it. */
  figPrefix: string;
  /** Labels of figures end with it. */
  labelSuffix: string;
}

/** What somebody has chosen for the report in that pack. */
export interface ReportFilters {
  dimension?: Dimension | null;
  scenario_ids?: readonly number[];
}

export type BuildReport = (env: BuilderEnvironment, filters?: ReportFilters) => Promise<BoardReport>;

export function figureFor({ figPrefix, labelSuffix }: BuilderEnvironment) {
  return (key: string | number, label: string, value: number | null, unit: FigureUnit = 'currency'): ReportFigure => ({
    key: `${figPrefix}.${key}`,
    label: label + labelSuffix,
    value,
    unit,
  });
}

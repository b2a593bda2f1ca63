/** Which forecast and case are on screen, in the view and in the CFO center alike. */
export const shownForecast = {
  id: null as number | null,
  /** Null for the base case. */
  scenarioId: null as number | null,
};

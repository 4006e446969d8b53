// What the controls of the Team page call; it is there once the page was opened.
export { _tdActHtml, _tdActLoad, _tdActPick, _tdActRender, _tdAiHistory, _tdAiOpen, _tdAiSummary, _tdPanelHtml } from './activity.ts';
export { _tdDealGrades, _tdDealIx, _tdDealReport, _tdRatings, _tdStageRank, _TD_STAGES } from './deals.ts';
export {
  _tdRosterAddTyped,
  _tdRosterOpen,
  _tdRosterPost,
  _tdTargetsAddRep,
  _tdTargetsOpen,
  _tdTargetsSave,
  _tdTargetsSum,
  _tdTgtMetric,
  _tdTgtNames,
} from './people.ts';
export {
  _tdFc,
  _tdForecastHtml,
  _tdForecastLoad,
  _tdQbrApply,
  _tdQbrData,
  _tdQbrDiscard,
  _tdQbrDraft,
  _tdQbrHtml,
  _tdQbrLoad,
  _tdQbrPdf,
  _tdQbrRep,
  _tdQbrSetRep,
} from './pipeline.ts';
export { _tdAiReadHtml, _tdClSummary, _zvTeamCallsHtml, _zvTeamReadHtml } from './read.ts';
export {
  _tdApplyRep,
  _tdAskRecording,
  _tdClaimHub,
  _tdCustomApply,
  _tdCustomOpen,
  _tdExport,
  _tdFilterBar,
  _tdLens,
  _tdLoad,
  _tdMonthChart,
  _tdOpenRep,
  _tdOpenTab,
  _tdPullNow,
  _tdRender,
  _tdRepNames,
  _tdSetCallGroup,
  _tdSetRange,
  _tdSetRep,
} from './screen.ts';
export {
  _tdActMetric,
  _tdAgo,
  _tdCallGroup,
  _tdData,
  _tdDays,
  _tdFrom,
  _tdMoney,
  _tdRange,
  _tdRep,
  _tdTab,
  _tdTo,
  _tdViewQS,
} from './state.ts';

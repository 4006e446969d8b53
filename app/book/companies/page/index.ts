import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';
import './runs/index.ts';

comesLater<typeof handlers>({
  _analysisAudit: 1,
  _analysisFit: 1,
  _fmtIcpFit: 1,
  _icpPillClick: 1,
  _coFieldsCandidates: 1,
  _coFieldsManageSave: 1,
  _aiDescribeInto: 1,
  _coAiDescribe: 1,
  _coDetailsSave: 1,
  _coExtraRows: 1,
  _coFieldInput: 1,
  _coOrgLink: 1,
  _coOrgPick: 1,
  _coOrgPickSearch: 1,
  _coDetailsMenu: 1,
  openNewCompanyModal: 1,
  _newsCardFetch: 1,
  _newsWatchSave: 1,
  _newsItemsHtml: 1,
  _newsMountPaint: 1,
  _newsStatusLine: 1,
  _techAddRow: 1,
  _techSave: 1,
  _techToggle: 1,
  _splitTech: 1,
});

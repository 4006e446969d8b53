export { _analysisAudit, _analysisFit, _fmtIcpFit, _icpPillClick } from './analysis/fit.ts';
export { _coFieldsCandidates, _coFieldsManageSave } from './details/choice.ts';
export { _aiDescribeInto, _coAiDescribe } from './details/describe.ts';
export { _coDetailsSave, _coExtraRows, _coFieldInput } from './details/form.ts';
export { _coOrgLink, _coOrgPick, _coOrgPickSearch } from './details/group.ts';
export { _coDetailsMenu } from './details/section.ts';
export { COMPANY_CORE_FIELDS } from '../shared/core-fields.ts';

export { _zvEngagementOpen, _zvEngagementShow } from './accounts.ts';
export { _zvEbEx, _zvEbMain, _zvEbPreset, _zvEbSave, _zvEbSet, _zvEbStep, _zvEbWith, _zvEngBaseline } from './baseline.ts';
export { _zvEngageCheck, _zvEngageReturns, _zvErAct } from './returns.ts';

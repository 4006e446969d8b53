export { _dlvChip } from './draw.ts';
export { _epMoreToggle, _epRateCell, _epSeqToggle, _epTable, _rzCol } from './report.ts';
export { _dlvLoad, _epLoad, _epRender, _epSetAcct, _epSetSeq, _epSync } from './load.ts';

export { _drFetchRich, _drPaint, _drRun, _drState, _ofCopy, _ofFetchRich, _ofHtml, _ofPaint, _ofRun, _ofState } from './written.ts';
export { _pcPaint, _pcRun, _pcState } from './price.ts';

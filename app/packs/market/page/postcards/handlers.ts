export { _mlrBody, _mlrState } from './state.ts';
export { _mlrAgain, _mlrBuild, _mlrClose, _mlrPaint, _mlrPaintSide, _mlrPreview, _mlrReveal, _mlrSet } from './window.ts';

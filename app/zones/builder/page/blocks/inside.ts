// What the controls of the blocks call by name.
export * from './about.ts';
export * from './buyers.ts';
export * from './calls.ts';
export * from './data.ts';
export {
  _rbDocClear,
  _rbDocName,
  _rbDocPickRows,
  _rbDocPreviewPick,
  _rbDocSlidesPick,
  _rbOrgAdd,
  _rbOrgBlock,
  _rbOrgPick,
  _rbPagesRender,
  _rbRepoAttach,
  _rbRepoDocs,
  _rbRepoPick,
  _rbSlidesApply,
} from './documents.ts';
export * from './embed.ts';
export * from './examples.ts';
export * from './formatter.ts';
export { _pdfBackfillThumbs, _pdfLib, _pdfMakeThumb, _pdfPagesFromBuf, _pdfThumbFromBuf } from './pdf.ts';
export { _rbPickFile, _rbShrinkImage } from './pictures.ts';
export * from './pricing.ts';
export * from './questions.ts';

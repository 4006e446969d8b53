export { _captureClipperClick, _captureCommit, _captureExtract, _captureOpen, _captureSaveAsList } from './capture.ts';
export { _captureBookmarkletStr, _captureClipperDrag, _captureCopyBookmarklet } from './clipper.ts';
export { _captureCounts, _captureRenderPreview, _captureTick, _captureUpdateFooter } from './preview.ts';
export { _captureCheckUrl } from './start-up.ts';

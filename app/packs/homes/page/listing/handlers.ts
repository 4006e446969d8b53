export { _faqClip, _faqClipFilter, _faqClipPick } from './clip.ts';
export { _lfqAdd, _lfqDrop, _lfqNorm, _lfqOpen, _lfqRepaint, _lfqRows, _lfqSave, _lfqState, _lfqType } from './faq.ts';

export { mailFrame } from './history/frame.ts';
export { _ehPictures, _ehToggle } from './history/reader.ts';
export { _ehOpen } from './history/section.ts';
export { _ZV_MAIL_BANNER, _zvMailStripBanner, _zvMailTrimQuote } from './threads/own-words.ts';
export {
  _zvMailAddrOf,
  _zvMailHeaderName,
  _zvMailIsCorrespondence,
  _zvMailIsMine,
  _zvMailThreadDetailHtml,
  _zvMailThreadKey,
  _zvMailThreads,
} from './threads/threads.ts';

export { _ZV_MAIL_BANNER, _zvMailStripBanner, _zvMailTrimQuote } from './threads/own-words.ts';
export { _zvMailAddrOf, _zvMailHeaderName, _zvMailIsCorrespondence, _zvMailIsMine, _zvMailThreadDetailHtml, _zvMailThreadKey, _zvMailThreads } from './threads/threads.ts';

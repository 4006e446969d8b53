export { _sdAddPlacesToDay } from './add-to-day.ts';
export { _sdfCopyLink } from './copy-link.ts';
export { _sdSetStatus } from './status.ts';

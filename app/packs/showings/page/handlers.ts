export { _sdfCopyLink } from './copy-link.ts';
export { _sdSetStatus } from './status.ts';

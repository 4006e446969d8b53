export { _ccmConfirm, _ccmNavigateToRecord, _ccmReject } from './decide.ts';
export { _ccmOpen } from './modal.ts';

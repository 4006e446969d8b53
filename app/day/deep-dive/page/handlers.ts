export { _ddCloseModal, _ddModal } from './modal.ts';
export { _ddState } from './state.ts';

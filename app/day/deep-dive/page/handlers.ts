export { _ddCloseModal, _ddModal } from './modal.ts';
export { _zvAccountHeaderChips } from './score-chips.ts';
export { _ddState } from './state.ts';

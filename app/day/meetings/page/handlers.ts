export { _zvShowModal } from './show-modal.ts';

export { _zvsSf, _zvsSfDown, _zvsSfEmail, _zvsSfGo, _zvsSfPick, _zvsSfShow, _zvsSfStep, _zvsSpDown, _zvsSpOpen } from './seller-page.ts';

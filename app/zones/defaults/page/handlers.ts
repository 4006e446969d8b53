export { _zvZdAll, _zvZdDirty, _zvZdDraw, _zvZdFilter, _zvZdRead, _zvZdSave, _zvZdShow, _zvZdToggle } from './card.ts';

export { _zvZdAll, _zvZdDirty, _zvZdDraw, _zvZdFilter, _zvZdRead, _zvZdSave, _zvZdToggle } from './card.ts';

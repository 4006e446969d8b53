export {
  _zvSiteLookDelete,
  _zvSiteLookKey,
  _zvSiteLookMatch,
  _zvSiteLookMine,
  _zvSiteLookPick,
  _zvZoneLookMine,
  _zvZoneLookPick,
  _zvZoneLookRepaint,
  _zvZoneLookRow,
  _zvZoneLookVal,
} from './look-rows.ts';

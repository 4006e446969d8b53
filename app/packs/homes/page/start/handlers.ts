export {
  _zvsAp,
  _zvsApFind,
  _zvsApGo,
  _zvsApHome,
  _zvsApMail,
  _zvsApMailSend,
  _zvsApPick,
  _zvsApStep,
  _zvsApText,
  _zvsApTo,
} from './person.ts';
export { _zvsLBuyers, _zvsMAgain, _zvsMatches, _zvsMBack, _zvsMFilter, _zvsMRedrawCards, _zvsMSel, _zvsMSend } from './matches.ts';
export { _zvsSf, _zvsSfDown, _zvsSfEmail, _zvsSfGo, _zvsSfPick, _zvsSfShow, _zvsSfStep, _zvsSpDown, _zvsSpOpen } from './seller-page.ts';
export { _zvsZoneAll, _zvsZoneAnswer, _zvsZoneBrief, _zvsZoneCheck, _zvsZoneEdit, _zvsZoneTab } from './zone.ts';
export { _zvsOh, _zvsOhGo, _zvsOhKind, _zvsOhPick, _zvsOhStep, _zvsOhTick } from './open-house.ts';

export { _zvsLBuyers, _zvsMAgain, _zvsMatches, _zvsMBack, _zvsMFilter, _zvsMRedrawCards, _zvsMSel, _zvsMSend } from './matches.ts';
export { _zvsSf, _zvsSfDown, _zvsSfEmail, _zvsSfGo, _zvsSfPick, _zvsSfShow, _zvsSfStep, _zvsSpDown, _zvsSpOpen } from './seller-page.ts';
export { _zvsZoneAll, _zvsZoneAnswer, _zvsZoneBrief, _zvsZoneCheck, _zvsZoneEdit, _zvsZoneTab } from './zone.ts';

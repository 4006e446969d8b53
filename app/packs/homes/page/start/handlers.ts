export {
  _zvsAp,
  _zvsApFind,
  _zvsApForm,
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
export { _zvsZoneAll, _zvsZoneAnswer, _zvsZoneBrief, _zvsZoneChanged, _zvsZoneCheck, _zvsZoneTab, _zvsZoneTake } from './zone.ts';
export { _zvsOh, _zvsOhGo, _zvsOhKind, _zvsOhPick, _zvsOhStep, _zvsOhTick } from './open-house.ts';
export { _zeAfter, _zeTabs } from '../zone-edit/index.ts';
export {
  _zeDelete,
  _zeFind,
  _zeLink,
  _zeNew,
  _zeRec,
  _zeReopen,
  _zeSave,
  _zeSettings,
  _zeTyped,
  _zeUnlink,
} from '../zone-edit/settings.ts';
export * from '../zone-edit/talk/index.ts';
export { _bzActivity, _bzAnswer, _bzAnswerTyped, _bzEditToggle, _bzPull, _bzRepaint, _bzSignIn } from '../zone-card/card.ts';
export { _bzDraft, _bzLoad, _bzRec } from '../zone-card/in-hand.ts';
export {
  _bzStage,
  _bzStageNow,
  _bzSteps,
  _bzStepMove,
  _bzStepsClose,
  _bzStepsOpen,
  _bzStepsPaint,
  _bzStepsSave,
  _bzStepTyped,
} from '../zone-card/process.ts';

// What the controls of the screens call by name.
export { guessRole } from '../shared/role.ts';
export {
  _wzAdd,
  _wzDropSave,
  _wzDropShow,
  _wzFind,
  _wzInvite,
  _wzLink,
  _wzNotify,
  _wzRemove,
  _wzSlack,
  _wzUnpublish,
  _wzUpdate,
} from './panel/actions.ts';
export { _zvWorkAcksHtml } from './panel/from-reader.ts';
export { _tzAddFree, _tzPick, _tzReaders, _tzSearch, _tzShare } from './sheet/sheet.ts';
export * from './written/about.ts';
export * from './written/demo-plan.ts';
export {
  _wzwAccount,
  _wzwFind,
  _wzwGo,
  _wzwInvite,
  _wzwOther,
  _wzwPick,
  _wzwPut,
  _wzwSet,
  _wzwSift,
  _wzwTell,
  _wzwTick,
} from './walk/walk.ts';

export {
  _msgvAdd,
  _msgvAddRest,
  _msgvAddTake,
  _msgvBody,
  _msgvBoxes,
  _msgvClear,
  _msgvCtx,
  _msgvHash,
  _msgvKey,
  _msgvLineLead,
  _msgvOpenComposer,
  _msgvRemove,
  _msgvRepaint,
  _msgvStatus,
  _msgvSubject,
  _msgvToList,
} from './box.ts';
export * from './eml.ts';
export * from './logos.ts';
export * from './quote.ts';
export { _msgFirstNames, _msgRecipients, _msgvCompanyId, _msgvPerson } from './recipients.ts';
export * from './send.ts';

export { _rcxMapKeep, _sdfConf, _sdfDayAgain, _sdfOpenRecord, _sdfPublish } from './day.ts';
export {
  _sdfAgain,
  _sdfAsk,
  _sdfBreak,
  _sdfBreakOff,
  _sdfBuyer,
  _sdfEnd,
  _sdfGo,
  _sdfNext,
  _sdfNote,
  _sdfPick,
  _sdfQ,
  _sdfSearch,
  _sdfSet,
  _sdfStart,
  _sdfTab,
  _sdfTakeUp,
} from './flow.ts';
export { _sdfClose } from './state.ts';

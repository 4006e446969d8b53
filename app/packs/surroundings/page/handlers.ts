export { _liCopy, _liEmail, _liFetchRich, _liPaint, _liRun, _liSaveKey, _liSection, _liState } from './around.ts';

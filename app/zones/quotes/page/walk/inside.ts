// What the walk's own controls call by name.
export { _qwBuild, _qwClose, _qwDeal, _qwGo, _qwHandled, _qwMail, _qwPdf } from './walk.ts';

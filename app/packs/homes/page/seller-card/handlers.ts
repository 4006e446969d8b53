export {
  _szCode,
  _szDocs,
  _szEmail,
  _szMayAnswer,
  _szNote,
  _szPaint,
  _szPublish,
  _szSettings,
  _szTicked,
  _szTyped,
  _szUnpublish,
} from './deeds.ts';
export { _szState } from './state.ts';

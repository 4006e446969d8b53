export { _nbhLoad, _nbhPaint, _nbhState } from './card.ts';
export { _acsFigHtml, _acsHtml, _nbhAgo, _nbhBig } from './draw.ts';

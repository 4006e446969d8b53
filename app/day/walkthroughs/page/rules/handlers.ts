export { _zvsRu, _zvsRuGo, _zvsRuStep } from './rules.ts';

export { _cfOpenClaude, _cfSaveSetting, _cfWriteNow, _zvClaudeFirstKit, _zvClaudeWait } from './claude-first.ts';
export { _connAllow, _connCd } from './claude-desktop.ts';
export { _connAdd, _connCheck, _connConnect, _connGo, _connImport, _connOp, _connState, marker as _connMarker } from './connections.ts';

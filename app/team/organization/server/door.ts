export { _tsDecrypt, _tsEncrypt, _tsInviteParse, _tsPairingParse } from './key.ts';

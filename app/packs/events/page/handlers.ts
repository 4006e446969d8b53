export { _zvInvEvState, _zvInviteToEvent, _zvInviteToEventPick } from './invite/invite.ts';

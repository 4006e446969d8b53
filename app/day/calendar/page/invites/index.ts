/** Invitations: the windows are loaded when they are opened. */
import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { guardDeletes } from './accepted.ts';
import * as atOnce from './at-once.ts';

const invite: Loader<typeof import('./new.ts')> = loader(() => import('./new.ts'));
const ofInvite = [
  '_inboxCreateInvite',
  '_zvInviteFor',
  '_zvInviteFree',
  '_zvInviteGuestOff',
  '_zvInviteGuestPick',
  '_zvInviteGuestType',
  '_zvInviteGuestTyped',
  '_zvInviteHow',
  '_zvInviteNew',
  '_zvInviteSend',
] as const;
const answers: Loader<typeof import('./answer.ts')> = loader(() => import('./answer.ts'));
const ofAnswers = ['_zvRsvpGo', '_zvRsvpOpen', '_zvRsvpSettings'] as const;
const guests: Loader<typeof import('../google/guests.ts')> = loader(() => import('../google/guests.ts'));
const ofGuests = ['_zvGcalGuestAdd', '_zvGcalGuestOff', '_zvGcalGuests'] as const;

type AtOnce = typeof atOnce;
type Invite = LaterOf<typeof invite, (typeof ofInvite)[number]>;
type Answers = LaterOf<typeof answers, (typeof ofAnswers)[number]>;
type Guests = LaterOf<typeof guests, (typeof ofGuests)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends AtOnce, Invite, Answers, Guests {}
}
expose({ ...atOnce, ...later(invite, ofInvite), ...later(answers, ofAnswers), ...later(guests, ofGuests) });

guardDeletes();

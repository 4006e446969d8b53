import { ask, noServer } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { sendInvite } from '../shared/routes.ts';

/** Mails a team invite; `done` is given what went wrong, or the address it went to. */
export async function _zvTeamInviteSend(
  { invite, email, name = '', it = false }: { invite: string; email: string; name?: string; it?: boolean },
  done: (error: string, to?: string) => void,
): Promise<void> {
  const answer = await ask(sendInvite, { invite, email, name, it });
  if (!answer.ok && answer.error === noServer) return done('Could not reach zovira. Copy the invite and send it yourself.');
  if (!answer.ok) return done(answer.error || 'The invite was not sent. Copy it and send it yourself.');
  on.showToast({ kind: 'success', title: 'Invite sent', msg: `zovira emailed it to ${answer.to}.` });
  done('', answer.to);
}

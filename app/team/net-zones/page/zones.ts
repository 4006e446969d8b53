// What an owner and a partner do with a connected zone from the list.
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { takeOff } from '#core/page/take-off.ts';
import { counted } from '#core/shared/counted.ts';
import { acceptZone, allowPartner, declineZone, disconnectZone, listNetZones, updatePage } from '../shared/net-zone.ts';
import { paintBox } from './box.ts';
import { tellNews } from './notices.ts';
import { _zvNz, sayRefused, whilePressed } from './state.ts';

/** What can't be read stays as it was read last. */
export async function _zvNzLoad(): Promise<void> {
  const answer = await ask(listNetZones, {});
  const before = _zvNz.zones.length;
  if (answer.ok) _zvNz.zones = answer.zones;
  paintBox();
  tellNews(_zvNz.zones);
  if (before !== _zvNz.zones.length) on._zvSharesTidy();
}

export function _zvNzAnswer(id: string, yes: boolean): Promise<void> {
  return takeOff(id, async () => {
    const answer = await ask(yes ? acceptZone : declineZone, { id });
    if (!answer.ok) {
      sayRefused('Not sent', answer);
      return false;
    }
    on.showToast(
      yes
        ? { kind: 'success', title: 'Accepted', msg: 'The zone opens here once they allow this computer.' }
        : { kind: 'info', title: 'Declined' },
    );
    return _zvNzLoad();
  });
}

export async function _zvNzAllow(id: string, email: string, pressed?: Element | null, code?: string, name?: string): Promise<void> {
  const [question, ...lines] = code
    ? [
        `Before you allow, ask ${name || email} to read you the safety code under this zone in their app.`,
        `Yours: ${code}`,
        'The same 12 digits mean the page goes only to their computer. If they differ, do not allow.',
      ]
    : [
        'Their computer’s key is not published yet, so there is no safety code to compare. The page waits, sealed, until it is. Allow anyway?',
      ];
  if (!(await showConfirm(question, lines, 'They match — allow'))) return;
  const answer = await whilePressed(pressed, ask(allowPartner, { id, email }), 'Sending…');
  if (!answer.ok) return sayRefused('Not allowed', answer);
  if (answer.sent) on.showToast({ kind: 'success', title: 'Sent', msg: `The zone is on its way to ${email}, sealed to their computer.` });
  else
    on.showToast({ kind: 'warn', title: 'Allowed, but not sent', msg: 'The page did not go out. Press “Update page” to send it again.' });
  await _zvNzLoad();
}

export async function _zvNzUpdate(id: string, pressed?: Element | null): Promise<void> {
  const answer = await whilePressed(pressed, ask(updatePage, { id }), 'Updating…');
  if (!answer.ok) return sayRefused('Not updated', answer);
  const { sentTo, zone } = answer;
  const unsent = zone.members.filter(({ status }) => status === 'allowed').length - sentTo;
  const msg = sentTo ? `Sent to ${counted(sentTo, 'partner')}.` : 'No one is connected yet.';
  if (unsent > 0)
    on.showToast({ kind: 'warn', title: 'Page updated', msg: `It did not go out to ${counted(unsent, 'partner')}. Try again.` });
  else on.showToast({ kind: 'success', title: 'Page updated', msg });
  await _zvNzLoad();
}

export async function _zvNzDisconnect(id: string, email?: string): Promise<void> {
  const zone = _zvNz.zones.find((one) => one.id === id);
  if (!zone) return;
  const [question, line, yes] =
    zone.role === 'owner'
      ? [
          `Disconnect ${email ?? 'everyone'} from “${zone.title}”?`,
          'It closes in their app, and no further change reaches them.',
          'Disconnect',
        ]
      : [`Leave “${zone.title}”?`, 'It goes from your list, and only a new invite brings it back.', 'Leave'];
  if (zone.status !== 'removed' && !(await showConfirm(question, [line], yes))) return;
  const answer = await ask(disconnectZone, { id, email });
  if (!answer.ok) return sayRefused('Not disconnected', answer);
  await _zvNzLoad();
}

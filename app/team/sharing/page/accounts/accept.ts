// Accepting what somebody shared, with or without a copy of one's own.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { radio } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { acceptRoom, type AcceptResult } from '../../shared/share-routes.ts';
import { closeDialog, say, showDialog, ticksIn } from '../pieces.ts';

const idsIn = (roomsCsv: string): string[] => roomsCsv.split(',').filter(Boolean);

/** `ctx` is `inbox` where a list is to be drawn again afterwards. */
export function _roomAcceptFromModal(roomsCsv: string, ctx = ''): void {
  const body = html`<div class="share-ticks">${radio({ label: 'Keep the shared version only', name: 'acCopy', value: 'shared', checked: true })}
    ${radio({ label: 'Also save my own copy', name: 'acCopy', value: 'own' })}</div>
    <p class="muted">You work on it live with them either way. A copy adds the account, its contacts and its notes to your own records, and can be made later too.</p>`;
  const title = `Accept ${counted(idsIn(roomsCsv).length, 'share')}`;
  showDialog({ id: 'roomAcceptModal', title, width: 440, body }, { label: 'Accept', press: call('_acceptModalGo', roomsCsv, ctx) });
}

export async function _acceptModalGo(roomsCsv: string, ctx = ''): Promise<void> {
  const [ids, copyToOwn] = [idsIn(roomsCsv), ticksIn('roomAcceptModal')[0]?.value === 'own'];
  closeDialog('roomAcceptModal');
  say('info', `Accepting ${copyToOwn ? '+ copying ' : ''}${counted(ids.length, 'share')}…`);
  const [results, failures]: [AcceptResult[], string[]] = [[], []];
  for (const roomId of ids) {
    const answer = await ask(acceptRoom, { roomId, copyToOwn, merge: copyToOwn });
    if (answer.ok) results.push(answer.result);
    else failures.push(answer.error);
  }
  const sum = (key: keyof AcceptResult): number => results.reduce((total, result) => total + result[key], 0);
  const told = copyToOwn
    ? `${sum('accountsCreated')} added, ${counted(sum('contacts'), 'contact')}.`
    : 'Shared view added — collaborate live; nothing copied to your CRM.';
  const [only = '', ...more] = ids;
  const staysInList = ctx === 'inbox' || more.length > 0;
  // The account has left the list that stays open, and stands on another page.
  const open = staysInList && !more.length && { actionLabel: 'Open', onclickJs: call('_saOpenRoom', only) };
  if (results.length) on.showToast({ kind: 'success', title: 'Accepted', msg: told, ...open });
  if (failures.length) say('error', `Could not accept ${counted(failures.length, 'share')}`, failures[0]);
  if (!staysInList) await (on._roomMountFor(roomsCsv) ? on.loadSharedRoom(roomsCsv) : on._saOpenRoom(roomsCsv));
  else await (on._activePanel === 'shared' ? on.loadSharesInbox() : on._saBackToList());
}

export async function _roomCopyToOwn(roomId: string): Promise<void> {
  const effect =
    'The company, its contacts, notes and related records become records you own. You keep collaborating in the shared view either way.';
  if (!roomId || !(await showConfirm('Copy this shared account into your own CRM?', [effect], 'Copy'))) return;
  say('info', 'Copying to your CRM…');
  const answer = await ask(acceptRoom, { roomId, copyToOwn: true, merge: true });
  if (!answer.ok) return say('error', 'Could not copy', answer.error || 'copy failed');
  say('success', 'Copied to your CRM', `${answer.result.accountsCreated} added, ${counted(answer.result.contacts, 'contact')}`);
  await on.loadSharedRoom(roomId);
}

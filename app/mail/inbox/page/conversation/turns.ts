import { ownNames } from '#core/shared/self.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _zvBareAddr, _zvNameFlip, _zvRicherName, domainOf, writtenName } from '../../shared/turns/names.ts';
import { nameKey, threadTurns, type Turn } from '../../shared/turns/turns.ts';
import { inbox } from '../state.ts';
import { _msgDisplayName, _zvOrgOfDomain, _zvSelfEmailFor, ownAddresses, userName } from './identity.ts';
import { _inboxPeopleFromMsgs, type ThreadPerson } from './people.ts';

/** A turn with its speaker as the screens show them. */
export interface NamedTurn extends Turn {
  _name: string;
  _email: string;
  _company: string;
  /** The colleague who said it, on the user's side. */
  whoOut?: string;
}

/** The address of the one person of a thread who bears a name: a quote's header often gives the name alone. */
export function _emailForName(name: string, people: Record<string, ThreadPerson>): string {
  const wanted = nameKey(name);
  const bearers = Object.values(people).filter((person) => wanted && nameKey(person.name) === wanted);
  return bearers.length === 1 ? bearers[0]!.email : '';
}

/** What the user is called, also by the mail programs that they wrote these messages with. */
function ownNameKeys(messages: readonly Partial<InboxMessage>[]): Set<string> {
  const sentFrom = messages.flatMap(({ from = '' }) => (ownAddresses().includes(_zvBareAddr(from)) ? from : []));
  return new Set(['you', ...ownNames(inbox._zvCfgCache ?? {}), ...sentFrom].map(nameKey));
}

/** A colleague's mail counts as sent, but they said it. Their name tells, for the user may have written from other addresses. */
function colleagueOf({ dir, who, email, mFrom }: Turn, own: ReadonlySet<string>): { name: string; address: string } | undefined {
  const header = nameKey(who) && nameKey(who) !== 'you' ? who : mFrom;
  const [name, address] = [_zvNameFlip(writtenName(header)), email || _zvBareAddr(header)];
  const isColleague = dir === 'out' && nameKey(name) && !own.has(nameKey(name)) && !ownAddresses().includes(address);
  return isColleague ? { name, address } : undefined;
}

/** The turns of a thread, the newest first. The reader, the timelines and the reply's quote all draw from these. */
export function _mailThreadTurns(messages: readonly Partial<InboxMessage>[]): NamedTurn[] {
  const people = _inboxPeopleFromMsgs(messages);
  const [self, own] = [_zvSelfEmailFor(messages), ownNameKeys(messages)];
  return threadTurns(messages, { addresses: ownAddresses(), names: [userName()] }).map((turn) => {
    const colleague = colleagueOf(turn, own);
    if (colleague) {
      const { name, address } = colleague;
      return { ...turn, _name: name, whoOut: name, _email: address, _company: _zvOrgOfDomain(domainOf(address)) };
    }
    const isOwn = turn.dir === 'out';
    const _email = turn.email || (isOwn ? self : _emailForName(turn.who, people));
    const written = nameKey(turn.who) ? _msgDisplayName(turn.who) : people[_email]?.name || _msgDisplayName(_email);
    const _name = (isOwn && userName()) || _zvRicherName(written, (_email && inbox._zvPeopleInfo[_email]?.name) || '');
    return { ...turn, _name, _email, _company: _zvOrgOfDomain(domainOf(_email)) };
  });
}

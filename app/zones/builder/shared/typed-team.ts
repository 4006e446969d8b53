import { _emailHeaderAddrs, isFullAddress } from '#core/shared/header-addresses.ts';
import type { TeamPerson } from '#zones/hub/shared/payload.ts';

type Teammate = Required<Pick<TeamPerson, 'name' | 'role' | 'email'>>;

function onLine(line: string): Teammate[] {
  const hasBars = line.includes('|');
  if (!hasBars && line.includes('<')) return _emailHeaderAddrs(line).map(({ name, email }) => ({ name: name || email, role: '', email }));
  const parts = line.split(hasBars ? '|' : /[,;\t]/).map((part) => part.trim());
  const email = parts.find(isFullAddress);
  if (!email) {
    const [name = '', role = '', third = ''] = hasBars ? parts : [line.trim()];
    return name ? [{ name, role, email: third }] : [];
  }
  const [name = email, role = ''] = parts.filter((part) => part && part !== email);
  return [{ name, role, email }];
}

/** Teammates as people type them, one a line: name, role and address between bars; or as they stand in a mail, which may be several. */
export function typedTeam(text: string): Teammate[] {
  return text.split('\n').flatMap(onLine);
}

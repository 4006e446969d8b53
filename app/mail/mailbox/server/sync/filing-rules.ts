import type { Store } from '#core/server/store.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import type { EmailRule } from '../../shared/email-rule.ts';

/** Gives the place that the user's rules name for an address, or empty text. */
export interface Matcher {
  (address: string): string;
  any: boolean;
}

/** Inbox groups that mail of an address or a domain goes to. */
export function _mailRouteRules(store: Pick<Store, 'getAll'>): Matcher {
  return makeMatcher(rulesOf(store), 'route', 'groupId');
}

/** Inbox folders that mail of an address or a domain is filed into. */
export function _mailFolderRules(store: Pick<Store, 'getAll'>): Matcher {
  return makeMatcher(rulesOf(store), 'folderRoute', 'folderId');
}

function rulesOf(store: Pick<Store, 'getAll'>): EmailRule[] {
  try {
    return store.getAll('email_rule');
  } catch {
    return [];
  }
}

/** A rule for the very address comes before one for its domain, and that means no subdomain. */
function makeMatcher(rules: EmailRule[], kind: string, place: 'groupId' | 'folderId'): Matcher {
  const byAddress = new Map<string, string>();
  const byDomain = new Map<string, string>();
  for (const rule of rules) {
    if (rule.kind !== kind || !rule.key || !rule[place]) continue;
    (rule.match === 'domain' ? byDomain : byAddress).set(rule.key.trim().toLowerCase(), rule[place]);
  }
  const match = (text: string): string => {
    const whole = firstAddress(text);
    return byAddress.get(whole) ?? byDomain.get(whole.replace(/^.*@/, '')) ?? '';
  };
  return Object.assign(match, { any: byAddress.size + byDomain.size > 0 });
}

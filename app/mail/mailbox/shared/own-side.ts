export interface Person {
  name: string;
  role?: string;
}

/** Who is on the user's side of a conversation, each map by name key. */
export interface Sides {
  org: ReadonlyMap<string, Person>;
  partner: ReadonlyMap<string, Person>;
  /** Single words that name the user's organization. */
  orgWords: ReadonlySet<string>;
}

function nameKey(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s'-]+/gu, ' ')
    .trim()
    .replace(/\s+/g, ' ');
}

/** A first name alone is nobody's identity. */
export function _ownSideOf(sides: Sides, name: string): { side: 'org' | 'partner'; who: Person } | undefined {
  const key = nameKey(name);
  if (!key.includes(' ')) return undefined;
  const colleague = sides.org.get(key);
  if (colleague) return { side: 'org', who: colleague };
  const partner = sides.partner.get(key);
  if (partner) return { side: 'partner', who: partner };
  const isNamed = sides.orgWords.has(key.slice(key.lastIndexOf(' ') + 1));
  return isNamed ? { side: 'org', who: { name, role: 'named with your company' } } : undefined;
}

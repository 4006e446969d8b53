export interface RobotsRule {
  allow: boolean;
  path: string;
}

/** The rules that a robots.txt gives to every program. */
export function robotsRules(text: string): RobotsRule[] {
  const rules: RobotsRule[] = [];
  let [applies, readsAgents] = [false, false];
  for (const line of text.split(/\r?\n|\r/)) {
    const [, name, rest = ''] = /^([^#:]*):([^#]*)/.exec(line) ?? [];
    if (name === undefined) continue;
    const [key, value] = [name.trim().toLowerCase(), rest.trim()];
    if (key === 'user-agent') applies = (readsAgents && applies) || value === '*';
    else if (applies && value && (key === 'allow' || key === 'disallow')) rules.push({ allow: key === 'allow', path: value });
    readsAgents = key === 'user-agent';
  }
  return rules;
}

/** Piece by piece and not as a regular expression, which a rule of many stars would keep busy for ever. */
function matches(pattern: string, path: string): boolean {
  const isAnchored = pattern.endsWith('$');
  const [first = '', ...pieces] = (isAnchored ? pattern.slice(0, -1) : pattern).split('*');
  if (!path.startsWith(first)) return false;
  const last = isAnchored ? pieces.pop() : undefined;
  let at = first.length;
  for (const piece of pieces) {
    const found = path.indexOf(piece, at);
    if (found < 0) return false;
    at = found + piece.length;
  }
  if (!isAnchored) return true;
  return last === undefined ? at === path.length : path.length - last.length >= at && path.endsWith(last);
}

/** The longest rule that matches decides, and of two as long the one that allows. */
export function robotsAllows(rules: readonly RobotsRule[], pathAndQuery: string): boolean {
  const matching = rules.filter(({ path }) => matches(path, pathAndQuery));
  return matching.toSorted((a, b) => b.path.length - a.path.length || Number(b.allow) - Number(a.allow))[0]?.allow ?? true;
}

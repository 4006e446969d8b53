const deepestTeam = 5;

/** By a manager's install: their direct reports, or everyone. */
export type Teams = Record<string, string[] | '*' | undefined>;

/** Everyone below a manager; nothing for somebody who manages nobody. */
export function expandTeam(teams: Teams, id: string): Set<string> | '*' | undefined {
  const own = teams[id];
  if (!Array.isArray(own)) return own === '*' ? own : undefined;
  const reached = new Set([id]);
  let level = own;
  for (let depth = 0; depth < deepestTeam; depth += 1) {
    const members = level.filter((member) => !reached.has(member));
    if (members.some((member) => teams[member] === '*')) return '*';
    for (const member of members) reached.add(member);
    level = members.flatMap((member) => (Array.isArray(teams[member]) ? teams[member] : []));
  }
  reached.delete(id);
  return reached;
}

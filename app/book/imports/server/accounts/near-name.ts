import { _coNameCanon } from '#book/companies/shared/company-name.ts';

/** Words that tell nothing of which firm is meant. */
export const _STOP_T: ReadonlySet<string> = new Set(
  (
    'the of and group groups holding holdings international global worldwide company companies enterprise enterprises services service solutions ' +
    'systems industries partners associates usa us uk europe america north co inc llc ltd gmbh corp'
  ).split(' '),
);

const lengthOf = (name: string): number => name.replaceAll(' ', '').length;

function isNear(wanted: string, known: string): boolean {
  const [short, long] = wanted.length < known.length ? [wanted, known] : [known, wanted];
  if (wanted === known || lengthOf(short) < 5 || !long.startsWith(`${short} `)) return false;
  const rest = long.slice(short.length + 1).split(' ');
  if (rest.every((word) => _STOP_T.has(word))) return true;
  return lengthOf(short) >= 6 && (rest.length === 1 || (short === wanted && rest.length <= 3));
}

/** Whether two names differ by nothing but such words: "Harlow" and "Harlow Group". */
export function isSameCore(name: string, other: string): boolean {
  const [one, two] = [name, other].map((text) =>
    _coNameCanon(text)
      .split(' ')
      .filter((word) => !_STOP_T.has(word))
      .join(' '),
  );
  return one === two;
}

/** The one name on file that a sheet's name is close to; nothing when several are, for a guess would mix up two firms. */
export function nearHit(name: string, known: Iterable<string>): string | null {
  const wanted = _coNameCanon(name);
  let found: string | null = null;
  for (const other of wanted ? known : []) {
    if (!isNear(wanted, other)) continue;
    if (found) return null;
    found = other;
  }
  return found;
}

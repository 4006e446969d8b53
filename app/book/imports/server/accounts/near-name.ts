import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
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

/**
 * Finds the one name on file that a sheet's name is close to; nothing when several are, for a guess would mix up two firms. One of two
 * such names begins with the other, so a name is looked up by its first words, however many are on file.
 */
export async function nearNames(known: readonly string[]): Promise<(name: string) => string | null> {
  const names = new Set(known);
  const longer = new LargeMap<string[]>();
  await eachInSteps(known, (name) => {
    for (const start of beginningsOf(name)) {
      const others = longer.get(start);
      if (others) others.push(name);
      else longer.set(start, [name]);
    }
  });
  return (name) => {
    const wanted = _coNameCanon(name);
    const shorter = beginningsOf(wanted).filter((start) => names.has(start));
    const [found, another] = [...shorter, ...(longer.get(wanted) ?? [])].filter((other) => isNear(wanted, other));
    return another ? null : (found ?? null);
  };
}

/** The first words of a name that tell enough to find it by. */
function beginningsOf(name: string): string[] {
  const words = name.split(' ');
  return words.slice(1).flatMap((_, at) => {
    const start = words.slice(0, at + 1).join(' ');
    return lengthOf(start) < 5 ? [] : start;
  });
}

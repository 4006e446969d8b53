// What a host marks at the door, until the service has it: a hall may be without a connection for a while.
import type { CheckinPerson } from '../../shared/evening/hosted.ts';
import type { GuestOperations } from '../../shared/function.ts';

type Sent<Op extends keyof GuestOperations> = Omit<GuestOperations[Op][0], 'eventToken' | 'key'>;
export type Mark =
  | { operation: 'checkinSave'; sent: Sent<'checkinSave'>; refused?: string }
  | { operation: 'checkinWalkIn'; sent: Sent<'checkinWalkIn'>; refused?: string };

/** The oldest first. They outlive the page, which a phone may drop while it is out of sight. */
export interface WaitingMarks {
  readonly all: readonly Mark[];
  add(mark: Mark): void;
  /** The oldest one has arrived, or was refused. */
  settle(): void;
}

export function waitingMarks(place: string): WaitingMarks {
  const all = stored(place);
  const keep = (): void => {
    try {
      localStorage.setItem(place, JSON.stringify(all));
    } catch {
      // A private window keeps them for as long as it is open.
    }
  };
  return {
    all,
    add: (mark) => {
      all.push(mark);
      keep();
    },
    settle: () => {
      all.shift();
      keep();
    },
  };
}

function stored(place: string): Mark[] {
  try {
    return JSON.parse(localStorage.getItem(place) ?? '[]') as Mark[];
  } catch {
    return [];
  }
}

/** The list as the host knows it, with what the service has yet to hear. */
export function withMarks(people: readonly CheckinPerson[], marks: readonly Mark[], host: string): CheckinPerson[] {
  const known = new Map(people.map((one) => [one.id, one]));
  for (const { operation, sent } of marks) {
    if (operation === 'checkinSave') {
      const person = known.get(sent.id);
      if (person) known.set(person.id, marked(person, sent, host));
    } else {
      const { entry, name, email, company } = sent;
      const person = { id: `walk-${entry}`, name, email, company, walkIn: true, attended: true, markedBy: host, ratings: [], notes: [] };
      known.set(person.id, marked(person, sent, host));
    }
  }
  return [...known.values()];
}

function marked(person: CheckinPerson, given: Partial<Sent<'checkinSave'>>, host: string): CheckinPerson {
  const { attended = person.attended, rating, note } = given;
  const [own, others] = [{ byEmail: '', byName: host }, ({ byName }: { byName: string }) => byName !== host];
  return {
    ...person,
    attended,
    ratings: rating === undefined ? person.ratings : [...person.ratings.filter(others), { ...own, rating }],
    notes: note === undefined ? person.notes : [...person.notes.filter(others), { ...own, by: '', text: note }],
  };
}

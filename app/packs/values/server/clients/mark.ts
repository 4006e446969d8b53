import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { byApp, candidates, type Candidate } from './candidates.ts';

const HV_PAST = 'Past client';
const soonMs = 2000;

export interface ClientMarks {
  /** Gives the contacts who were bought a home their status, and takes it from those who no longer have one. */
  _hvMarkClients(): Promise<{ set: number; cleared: number; busy?: true }>;
  /** The same soon, apart from the caller. */
  _hvMarkSoon(): void;
}
export const clientMarks: Service<ClientMarks> = service('the marks of past clients');

type Marks = Pick<Contact, 'clientStatus' | 'pastClientSince' | 'pastClientHome' | 'pastClientBy'>;
const noMarks: Marks = { clientStatus: '', pastClientSince: '', pastClientHome: '', pastClientBy: '' };

export function makeClientMarks(app: App): ClientMarks {
  const { store } = app;
  let _hvMarkBusy = false;
  let isPlanned = false;

  function marksOf({ clientStatus, pastClientBy }: Contact, homes: readonly Candidate[]): Marks {
    const addresses = new Set(
      homes.flatMap(({ propertyId }) => firstText(store.get('property', propertyId) ?? {}, 'address', 'name') || []),
    );
    // What the agent typed stays theirs: its details are kept current, and it is never taken back.
    const isOwn = text(clientStatus) === HV_PAST && text(pastClientBy) !== byApp;
    return {
      clientStatus: HV_PAST,
      pastClientSince: homes.flatMap(({ date }) => date || []).toSorted()[0] ?? '',
      pastClientHome: [...addresses].slice(0, 3).join('; '),
      pastClientBy: isOwn ? text(pastClientBy) : byApp,
    };
  }
  async function write(contact: Contact, marks: Marks): Promise<number> {
    if (Object.entries(marks).every(([key, value]) => text(contact[key as keyof Marks]) === value)) return 0;
    await store.patch('contact', contact.id, marks, { actor: 'system', reason: 'past clients' });
    return 1;
  }

  async function mark(): Promise<{ set: number; cleared: number }> {
    const done = { set: 0, cleared: 0 };
    const byContact = Map.groupBy((await app.use(candidates)()).rows, ({ contactId }) => contactId);
    for (const [id, homes] of byContact) {
      await pause();
      const contact = store.get('contact', id);
      // A colleague's install marks theirs. Another status is the agent's word, also on somebody whom the app had marked before.
      if (!contact || contact.syncedFromInstall || !['', HV_PAST].includes(text(contact.clientStatus))) continue;
      done.set += await write(contact, marksOf(contact, homes));
    }
    const gone: string[] = [];
    await eachInSteps(
      await store.findLiteSoon('contact', ['pastClientBy', 'syncedFromInstall']),
      ({ id, pastClientBy, syncedFromInstall }) =>
        void (pastClientBy === byApp && !syncedFromInstall && !byContact.has(id) && gone.push(id)),
    );
    for (const id of gone) {
      await pause();
      const contact = store.get('contact', id);
      if (!contact) continue;
      const clientStatus = text(contact.clientStatus) === HV_PAST ? '' : text(contact.clientStatus);
      done.cleared += await write(contact, { ...noMarks, clientStatus });
    }
    if (done.set || done.cleared) app.log(`[past-clients] marked ${done.set}, cleared ${done.cleared}`);
    return done;
  }

  async function _hvMarkClients(): Promise<{ set: number; cleared: number; busy?: true }> {
    if (_hvMarkBusy) return { set: 0, cleared: 0, busy: true };
    _hvMarkBusy = true;
    try {
      return await mark();
    } catch (error) {
      app.log(`[past-clients] ${reasonOf(error)}`);
      return { set: 0, cleared: 0 };
    } finally {
      _hvMarkBusy = false;
    }
  }
  return {
    _hvMarkClients,
    _hvMarkSoon() {
      if (isPlanned) return;
      isPlanned = true;
      app.after('marking past clients', soonMs, () => {
        isPlanned = false;
        return _hvMarkClients();
      });
    },
  };
}

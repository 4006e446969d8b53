/** Keeps the agent in touch with the people whom they put in a home: what it is worth, once a month. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { greetedAs } from '#book/contacts/shared/called-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { plainAddress } from '#mail/mailbox/shared/account-query.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { sendQueue, whyNoMail } from '#outreach/sequences/server/door.ts';
import { signedBy } from '#packs/homes/server/door.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { neighbourhoodOf } from '#packs/market/shared/neighbourhood.ts';
import { turns } from '#zones/hub/server/door.ts';
import type { HomeValueBoard, HomeValueRow, UnusedTransaction } from '../../shared/home-value.ts';
import { _hvDay } from '../../shared/loan.ts';
import { subjectOf } from '../reads/homes.ts';
import { candidates, type Candidate } from './candidates.ts';
import { homeValueMail } from './mail.ts';
import { clientMarks } from './mark.ts';
import { type LoanMarket, makeReport, monthOf, monthsReport, readLoanMarket, reportFor } from './report.ts';

const byName = new Intl.Collator();
/** Counties record a deed weeks after its closing. */
const lateDeedMs = 120 * 86_400_000;

/** Whether somebody else bought the home after them, by the sales on file or by its county. */
function hasMoved({ hasSold, source, date }: Candidate, { lastName }: Contact, { owner, purchaseDate }: Property): boolean {
  const isLater = Date.parse(_hvDay(purchaseDate)) - Date.parse(date) > lateDeedMs;
  // Counties write no accents.
  const isOthers = text(owner) !== '' && !comparableName(owner).includes(comparableName(lastName));
  return hasSold || (source === 'transaction' && isLater && isOthers);
}

export interface QueuedValues {
  queued: { name: string; noValue: string }[];
  skipped: UnusedTransaction[];
}
export interface HomeValues {
  /** All past clients, from what is stored: it reads nothing from outside. */
  _hvBoard(): Promise<HomeValueBoard>;
  /** Works out the values of these rows, or of all; gives those that failed. */
  refresh(keys: readonly string[] | null): Promise<UnusedTransaction[]>;
  /** Holds a mail for each of these clients, for the agent to look at; one a month and home. */
  _hvQueue(keys: readonly string[]): Promise<QueuedValues>;
  /** Marks past clients, then holds the mails that are due this month. */
  _hvMonthlyTick(): Promise<void>;
  /** The mails that go only once the agent has read them. */
  unread(): Promise<{ title: string; sub: string }[]>;
}
export const homeValues: Service<HomeValues> = service('what past clients’ homes are worth');

export function makeHomeValues(app: App): HomeValues {
  const { store } = app;
  let _hvTickBusy = false;
  const _hvName = (contactId: string): string => {
    const contact = store.get('contact', contactId);
    return (contact && displayName('contact', contact)) || 'A client';
  };
  const addressOf = (propertyId: string): string => firstText(store.get('property', propertyId) ?? {}, 'address', 'name');
  const named = async (keys: readonly string[] | null): Promise<Candidate[]> => {
    const wanted = keys && new Set(keys);
    return (await app.use(candidates)()).rows.filter(({ key }) => !wanted || wanted.has(key));
  };

  function rowOf(client: Candidate): HomeValueRow {
    const { txId: _deal, hasSold: _sold, ...row } = client;
    const { contactId, propertyId } = client;
    const [contact, property] = [store.get('contact', contactId), store.get('property', propertyId)];
    const { contactId: _owner, ...report } = reportFor(app, client) ?? { contactId };
    return {
      ...row,
      name: _hvName(contactId),
      email: text(contact?.email),
      address: addressOf(propertyId),
      city: text(property?.city),
      monthly: property?.hvMonthly === true && property.hvMonthlyFor === contactId,
      queuedThisMonth: property?.hvQueuedMonth === monthOf(app.now()) && property.hvQueuedFor === contactId,
      report: 'at' in report ? report : null,
    };
  }

  /** Whether this month's mail to their address waits or went out, which a couple may share; one that was cancelled is no mail. */
  async function hasMail({ contactId, propertyId }: Candidate): Promise<boolean> {
    const { hvQueuedMonth, hvQueuedFor = '' } = store.get('property', propertyId) ?? {};
    const [address, mailed] = [contactId, hvQueuedFor].map((id) => plainAddress(store.get('contact', id)?.email));
    if (hvQueuedMonth !== monthOf(app.now()) || address !== mailed) return false;
    const rows = await store.find('scheduled_email', { contactId: hvQueuedFor });
    return rows.some(
      ({ kind, status, createdAt }) =>
        kind === 'home_value' && !/cancel|error/.test(status ?? '') && monthOf(createdAt) >= monthOf(app.now()),
    );
  }

  async function queueOne(client: Candidate, market: LoanMarket): Promise<{ noValue: string } | { why: string }> {
    const { contactId, propertyId } = client;
    const [contact, property] = [store.get('contact', contactId), store.get('property', propertyId)];
    if (!contact || !property) return { why: 'not on file any more' };
    if (hasMoved(client, contact, property)) return { why: 'sold this home since' };
    // Its seller has another figure before them, from the same agent.
    if ((await subjectOf(app, 'property', propertyId)).offer) return { why: 'this home is for sale now' };
    if (!text(contact.email)) return { why: 'no email address on file' };
    const barred = await whyNoMail(app, plainAddress(contact.email));
    if (barred) return { why: barred };
    if (await hasMail(client)) return { why: 'this month’s mail is there already' };
    const report = await monthsReport(app, client, market);
    const around =
      !report.value && app.answers(neighbourhoodOf) ? await app.api(neighbourhoodOf, { propertyId }).catch(() => undefined) : undefined;
    const hood = around?.ok ? (around.hood ?? undefined) : undefined;
    const address = addressOf(propertyId);
    const mail = homeValueMail({ first: greetedAs(contact), address, report, hood, signature: signedBy(app.loadConfig()) });
    // One that still waits to be read is out of date.
    await app.use(sendQueue).cancel(await waiting({ contactId, propertyId }), 'a newer one was written');
    // Marked first: a stop in between leaves one mail out, and never sends two.
    await store.patch(
      'property',
      propertyId,
      { hvQueuedMonth: monthOf(app.now()), hvQueuedFor: contactId },
      { actor: 'system', reason: 'home value' },
    );
    await app.use(sendQueue).add({
      contactId,
      dueAt: new Date(app.now()).toISOString(),
      status: 'paused',
      pauseReason: 'Held for your review',
      kind: 'home_value',
      propertyId,
      followupId: '',
      inlineSubject: mail.subject,
      inlineBody: mail.body,
    });
    return { noValue: report.value ? '' : report.noValue || 'no value this month' };
  }

  async function queue(keys: readonly string[]): Promise<QueuedValues> {
    const done: QueuedValues = { queued: [], skipped: [] };
    const market = await readLoanMarket(app);
    for (const client of await named(keys)) {
      await pause();
      const name = _hvName(client.contactId);
      try {
        const result = await queueOne(client, market);
        if ('why' in result) done.skipped.push({ name, why: result.why });
        else done.queued.push({ name, ...result });
      } catch (error) {
        done.skipped.push({ name, why: reasonOf(error) });
      }
    }
    return done;
  }
  // In turn, so that two presses write no mail twice.
  const _hvQueue = (keys: readonly string[]): Promise<QueuedValues> => app.use(turns)('home value mail', () => queue(keys));

  const waiting = async (filter: object): Promise<ScheduledEmail[]> =>
    (await store.find('scheduled_email', { kind: 'home_value', ...filter })).filter(({ status }) => status === 'paused');

  /** What waits to be read about a home that is no longer theirs must not go. */
  async function dropSold(clients: readonly Candidate[]): Promise<void> {
    const theirs = new Set(clients.flatMap((one) => (one.hasSold ? [] : one.key)));
    const sold = (await waiting({})).filter(({ contactId, propertyId }) => propertyId && !theirs.has(`${contactId}|${propertyId}`));
    if (sold.length) await app.use(sendQueue).cancel(sold, 'this home is no longer theirs');
  }

  async function tick(): Promise<void> {
    await app.use(clientMarks)._hvMarkClients();
    const month = monthOf(app.now());
    const all = await named(null);
    await dropSold(all);
    const due = all.filter(({ contactId, propertyId }) => {
      const property = store.get('property', propertyId);
      // A colleague's client hears from them.
      if (store.get('contact', contactId)?.syncedFromInstall) return false;
      return property?.hvMonthly === true && property.hvMonthlyFor === contactId && property.hvQueuedMonth !== month;
    });
    if (!due.length) return;
    const { queued, skipped } = await _hvQueue(due.map(({ key }) => key));
    const left = skipped.map(({ name, why }) => `${name} (${why})`).join('; ');
    app.log(`[home-value] monthly: ${queued.length} held for review${left && `, ${skipped.length} left out: ${left}`}`);
  }

  return {
    async _hvBoard() {
      app.use(clientMarks)._hvMarkSoon();
      const { rows, notes } = await app.use(candidates)();
      const shown: HomeValueRow[] = [];
      await eachInSteps(rows, (client) => void shown.push(rowOf(client)));
      return { rows: shown.toSorted((a, b) => byName.compare(a.name, b.name)), notes: [...notes] };
    },
    async refresh(keys) {
      const failed: UnusedTransaction[] = [];
      const market = await readLoanMarket(app);
      for (const client of await named(keys)) {
        await pause();
        await makeReport(app, client, market).catch((error: unknown) =>
          failed.push({ name: _hvName(client.contactId), why: reasonOf(error) }),
        );
      }
      return failed;
    },
    _hvQueue,
    async _hvMonthlyTick() {
      // Behind the App Lock a home's value can't be looked up, and the month's mail would go without it.
      if (_hvTickBusy || app.config.isLocked()) return;
      _hvTickBusy = true;
      try {
        await tick();
      } catch (error) {
        app.log(`[home-value] monthly: ${reasonOf(error)}`);
      } finally {
        _hvTickBusy = false;
      }
    },
    unread: async () =>
      (await waiting({})).map(({ contactId = '', inlineSubject = '' }) => ({ title: _hvName(contactId), sub: inlineSubject })),
  };
}

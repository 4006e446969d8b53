import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, tableName, type Table } from '#core/shared/records.ts';
import { _listTypeIsListish } from '#book/lists/shared/list-type.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { AutoErase, DuePerson, RetentionSettings } from '../shared/privacy.ts';
import { parsed, people, type Person } from './people.ts';
import { _privacy } from './person.ts';
import { addressesIn } from './verdict.ts';

/** In months. */
export const PERIODS = [12, 24, 36, 60, 84, 120] as const;
/** How long a person stays due before they are erased without a press. */
export const GRACE_DAYS = 30;
/** The most people that one sweep erases by itself. */
export const MAX_AUTO = 25;
const dayMs = 86_400_000;

export interface Retention {
  settings(): RetentionSettings;
  /** The latest day on which each person id, and each address, took part in anything. */
  lastSeen(): Promise<Map<string, string>>;
  due(months: number): Promise<{ list: DuePerson[]; undated: number }>;
  sweep(): Promise<{ ok: boolean; due?: number; auto?: AutoErase | undefined; busy?: true; error?: string }>;
  keep(ids: readonly string[], reason?: string, until?: string): Promise<number>;
}
export const retention: Service<Retention> = service('retention');

interface Source {
  table: Table;
  ids: string[];
  addresses?: string[];
  /** Each with the field that stands in for it. */
  days: string[][];
}
const sources: Source[] = [
  { table: 'note', ids: ['entityId', 'contactId', 'mentions', 'taggedContacts'], days: [['date', 'createdAt']] },
  {
    table: 'activity',
    ids: ['entityId', 'contactId', 'contactIds'],
    // Whoever is to be called next month is not forgotten.
    days: [['date', 'createdAt'], ['meetingStart'], ['dueDate'], ['completedAt']],
  },
  { table: 'email_send', ids: ['contactId'], addresses: ['contactEmail', 'to', 'cc', 'from'], days: [['sentAt', 'createdAt']] },
  { table: 'email', ids: ['contactId'], addresses: ['addr', 'to', 'cc'], days: [['date', 'createdAt']] },
  { table: 'email_track', ids: ['contactId'], days: [['lastOpenAt'], ['lastClickAt']] },
];

const isDay = (text: string): boolean => /^\d{4}-\d\d-\d\d$/.test(text);
const dayOf = (value: unknown): string => (isDay(String(value ?? '').slice(0, 10)) ? String(value).slice(0, 10) : '');
const idsIn = (value: unknown): string[] => {
  const list = typeof value === 'string' && value.startsWith('[') ? parsed(value) : value;
  const idOf = (one: unknown): unknown => (typeof one === 'object' ? (one as { id?: unknown } | null)?.id : one);
  return (Array.isArray(list) ? list : [list]).flatMap((one: unknown) => (idOf(one) ? String(idOf(one)) : []));
};

export function makeRetention(app: App): Retention {
  const { store } = app;
  let isSweeping = false;
  const today = (): string => localDay(new Date(app.now()));

  function settings(): RetentionSettings {
    const { months, mode } = app.loadConfig().privacyRetention ?? {};
    return { months: PERIODS.find((period) => period === months) ?? 0, mode: mode === 'auto' ? 'auto' : 'review' };
  }

  async function lastSeen(): Promise<Map<string, string>> {
    const seen = new Map<string, string>();
    const see = (key: string, day: string): void => {
      if (key && day > (seen.get(key) ?? '')) seen.set(key, day);
    };
    for (const { table, ids, addresses = [], days } of sources) {
      await eachInSteps(await store.findLiteSoon(table, [...ids, ...addresses, ...days.flat()]), (row: Fields) => {
        const day = days.map((fields) => dayOf(fields.map((field) => row[field]).find(Boolean))).reduce((a, b) => (a > b ? a : b));
        if (!day) return;
        for (const field of ids) for (const id of idsIn(row[field])) see(id, day);
        for (const field of addresses) for (const address of addressesIn(row[field])) see(address, day);
      });
    }
    return seen;
  }

  /** The deals, whatever their stage, with the companies, partners, people and addresses that they name. */
  async function dealt(): Promise<Set<string>> {
    const found = new Set<string>();
    await eachInSteps(await store.findLiteSoon('opportunity', ['companyId', 'partnerId', 'contactId', 'contactEmail']), (deal) => {
      for (const key of [deal.id, deal.companyId, deal.partnerId, deal.contactId, String(deal.contactEmail ?? '').toLowerCase()])
        if (key) found.add(String(key));
    });
    return found;
  }

  /**
   * The latest day that each record of the user's own types names, such as the end of a lease or a day of showings: until then
   * its people are dealt with, also without a mail. Being gathered on a list is no such thing.
   */
  async function ownRecords(): Promise<Map<string, string>> {
    const found = new Map<string, string>();
    for (const [type, definition] of app.use(customTypes).all()) {
      if (!isTableName(type) || _listTypeIsListish(type, definition)) continue;
      const { fieldTypes = {} } = definition;
      const days = ['createdAt', ...Object.keys(fieldTypes).filter((field) => fieldTypes[field] === 'date')];
      await eachInSteps(await store.findLiteSoon(tableName(type), days), (row: Fields) => {
        const latest = days.map((field) => dayOf(row[field])).reduce((a, b) => (a > b ? a : b));
        if (latest) found.set(String(row['id']), latest);
      });
    }
    return found;
  }

  const isKept = ({ row }: Person): boolean => {
    const kept = parsed(row['retentionKeep']) as { until?: string } | null | undefined;
    return Boolean(kept) && (!kept?.until || kept.until > today());
  };

  async function due(months: number): Promise<{ list: DuePerson[]; undated: number }> {
    if (!months) return { list: [], undated: 0 };
    const own = _ownMailIdentity(app.loadConfig());
    const [ownEmails, ownDomains] = [new Set(own.emails), new Set(own.domains)];
    const before = localDay(new Date(app.now() - months * 30.44 * dayMs));
    const [seen, deals, dated, all] = [await lastSeen(), await dealt(), await ownRecords(), await app.use(people).all()];
    const isErrand = await app.use(wall).errands();
    /** Family, friends and whom the user's own places brought are no business of the company's, however long one heard nothing of them. */
    const isOwnLife = ({ id, row }: Person): boolean =>
      isErrand({ ...row, id }) || Boolean(row['teamSyncOff'] && !firstText(row, 'companyId', 'partnerId'));
    let undated = 0;
    /** An erase takes every record with one of the addresses, so whoever shares one with a person who stays, stays too. */
    const staying = new Set<string>();
    let found: { person: Person; last: string }[] = [];

    /** The day last seen of a person who may be due; empty for one who stays. */
    const dueSince = (person: Person): string => {
      const { id, emails, row } = person;
      // When a colleague last heard of somebody stands in their mailbox, and not in this one.
      if (
        row['syncedFromInstall'] ||
        isKept(person) ||
        isOwnLife(person) ||
        emails.some((address) => ownEmails.has(address) || ownDomains.has(_domainFromEmail(address)))
      )
        return '';
      const start = dayOf(row['createdAt']);
      const last = [id, ...emails].map((key) => seen.get(key) ?? '').reduce((a, b) => (a > b ? a : b), start);
      if (!last) undated += 1;
      if (!last || last >= before) return '';
      const hasDeal = [id, ...emails, String(row['companyId'] ?? ''), String(row['partnerId'] ?? '')].some((key) => deals.has(key));
      return hasDeal || store.getLinked(id).some((linked) => deals.has(linked) || (dated.get(linked) ?? '') >= before) ? '' : last;
    };
    await eachInSteps(all, (person) => {
      const last = dueSince(person);
      if (last) found.push({ person, last });
      else for (const address of person.emails) staying.add(address);
    });
    for (let before_ = -1; before_ !== found.length;) {
      before_ = found.length;
      const left: typeof found = [];
      await eachInSteps(found, (one) => {
        if (!one.person.emails.some((address) => staying.has(address))) left.push(one);
        else for (const address of one.person.emails) staying.add(address);
      });
      found = left;
    }
    const list = found
      .toSorted((a, b) => (a.last < b.last ? -1 : a.last > b.last ? 1 : 0))
      .map(({ person: { type, id, name, emails, company }, last }) => ({ type, id, name, email: emails[0] ?? '', company, last }));
    return { list, undated };
  }

  async function eraseBySelf(ids: string[], months: number): Promise<AutoErase> {
    const answer = await app.use(_privacy).erase({ ids }, { by: 'retention', ref: `No activity in ${months} months` });
    return { at: new Date(app.now()).toISOString(), people: ids.length, ok: 'receipt' in answer };
  }

  async function sweepNow(): Promise<{ ok: true; due: number; auto?: AutoErase | undefined }> {
    const { months, mode } = settings();
    const before = store.get('privacy_state', 'retention');
    const { list, undated } = await due(months);
    const now = new Date(app.now()).toISOString();
    const firstDue = Object.fromEntries(list.map(({ id }) => [id, before?.firstDue?.[id] || now]));
    const ripe = new Date(app.now() - GRACE_DAYS * dayMs).toISOString();
    // Whoever was only listed until now has their days of grace as well.
    const isAuto = mode === 'auto' && (app.loadConfig().privacyRetention?.autoSince ?? '') <= ripe;
    const over = months && isAuto ? list.filter(({ id }) => firstDue[id]! <= ripe).slice(0, MAX_AUTO) : [];
    const auto = over.length
      ? await eraseBySelf(
          over.map(({ id }) => id),
          months,
        )
      : undefined;
    if (auto?.ok) for (const { id } of over) delete firstDue[id];
    const count = Object.keys(firstDue).length;
    const state = { ...before, id: 'retention', firstDue, due: count, undated, lastSweepAt: now, lastAuto: auto ?? before?.lastAuto };
    await store.put('privacy_state', state, { actor: 'privacy' }).catch((error: unknown) => app.log(`[privacy] ${reasonOf(error)}`));
    return { ok: true, due: count, auto };
  }

  return {
    settings,
    lastSeen,
    due,
    async sweep() {
      if (isSweeping) return { ok: true, busy: true };
      isSweeping = true;
      try {
        return await sweepNow();
      } catch (error) {
        app.log(`[privacy] the retention sweep failed: ${reasonOf(error)}`);
        return { ok: false, error: reasonOf(error) };
      } finally {
        isSweeping = false;
      }
    },
    async keep(ids, reason = '', until = '') {
      const wanted = new Set(ids);
      const retentionKeep = { at: new Date(app.now()).toISOString(), reason: reason.slice(0, 200), until: isDay(until) ? until : '' };
      let kept = 0;
      for (const { type, id } of (await app.use(people).all()).filter((person) => wanted.has(person.id))) {
        try {
          if (await store.patch(type, id, { retentionKeep }, { actor: 'privacy', reason: 'kept past the retention period' })) kept += 1;
        } catch (error) {
          app.log(`[privacy] a person could not be kept: ${reasonOf(error)}`);
        }
        await pause();
      }
      return kept;
    },
  };
}

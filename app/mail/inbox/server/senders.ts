/** Senders whose mail is hidden, and those whose mail goes into a folder by itself. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { ErasedPerson } from '#team/privacy/server/door.ts';
import { assignFolder, mutedSenders, muteSender, unmuteSender } from '../shared/senders.ts';
import { _zvBareAddr, domainOf } from '../shared/turns/names.ts';
import { changeMail, noMail, type Change } from './mail.ts';
import { placesOf } from './messages.ts';

const idsOf = (mails: readonly IndexedMail[]): string[] => mails.map(({ id }) => id);

async function receivedFrom({ use }: App, address: string): Promise<string[]> {
  return idsOf((await use(mailIndex).mails()).filter(({ dir, addr }) => dir === 'in' && addr === address));
}

/** What a mute hides carries its time, so that only that comes back. */
const hidden =
  (mutedAt: string): Change =>
  ({ inboxHidden }) =>
    !inboxHidden && { inboxHidden: true, mutedAt };
const shown: Change = ({ mutedAt, deletedAt, isBounce }) =>
  Boolean(mutedAt) && { mutedAt: undefined, inboxHidden: Boolean(deletedAt) || isBounce || undefined };

async function mute(app: App, email: string): Promise<number> {
  const mutedAt = new Date(app.now()).toISOString();
  // First, so that what comes meanwhile is hidden too.
  await app.saveConfig(({ mutedSenders: before = [] }) => ({
    mutedSenders: [...before.filter((one) => one.email !== email), { email, mutedAt }],
  }));
  return (await changeMail(app, await receivedFrom(app, email), hidden(mutedAt))).updated;
}

/** A new rule for an address or a domain takes the place of its old one. Gives the number of other mails that it files. */
async function learn(app: App, address: string, folderId: string, how: 'sender' | 'domain'): Promise<number> {
  const [key, match] = how === 'domain' ? [domainOf(address), 'domain'] : [address, 'address'];
  const rules = app.store.getAll('email_rule').filter(({ kind }) => kind === 'folderRoute');
  const old = rules.find((rule) => rule.key === key && (rule.match === 'domain') === (match === 'domain'));
  await app.store.put('email_rule', { id: old?.id ?? newId('rule_'), kind: 'folderRoute', match, key, folderId });
  // Whoever has a rule of their own stays in its folder, where their next mail goes too.
  const apart = new Set(how === 'domain' ? rules.flatMap((rule) => (rule.match === 'domain' ? [] : rule.key)) : []);
  const isTheirs = (addr: string): boolean => !apart.has(addr) && (how === 'domain' ? domainOf(addr) : addr) === key;
  const theirs = (await app.use(mailIndex).mails()).filter(({ dir, addr }) => dir === 'in' && isTheirs(addr));
  return (await changeMail(app, idsOf(theirs), ({ inboxFolder }) => inboxFolder !== folderId && { inboxFolder: folderId })).updated;
}

/** Somebody who was erased is on no list of senders either. */
export async function forgetSender({ loadConfig, saveConfig }: App, _rows: unknown, { emails }: ErasedPerson): Promise<void> {
  const listed = ({ mutedSenders = [], trustedSenders = [] }: Config): string[] => [
    ...mutedSenders.map((one) => one.email),
    ...trustedSenders,
  ];
  if (!listed(loadConfig()).some((address) => emails.has(address.toLowerCase()))) return;
  await saveConfig(({ mutedSenders = [], trustedSenders = [] }) => ({
    mutedSenders: mutedSenders.filter((one) => !emails.has(one.email.toLowerCase())),
    trustedSenders: trustedSenders.filter((address) => !emails.has(address.toLowerCase())),
  }));
}

const email = z
  .string()
  .transform(_zvBareAddr)
  .refine((address) => address !== '', 'That is no address.');

export const senderRoutes: Answered[] = [
  answer(muteSender, { email }, async ({ email: address }, app) => {
    if (_ownMailIdentity(app.loadConfig()).emails.includes(address)) return refuse(400, 'That is an address of your own.');
    return { ok: true, hidden: await mute(app, address) };
  }),
  answer(mutedSenders, {}, (_, app) => ({ ok: true, muted: app.loadConfig().mutedSenders ?? [] })),
  answer(unmuteSender, { email }, async ({ email: address }, app) => {
    await app.saveConfig(({ mutedSenders: before = [] }) => ({ mutedSenders: before.filter((one) => one.email !== address) }));
    return { ok: true, shown: (await changeMail(app, await receivedFrom(app, address), shown)).updated };
  }),
  answer(
    assignFolder,
    { emailId: z.string(), folderId: z.string(), learn: z.enum(['', 'sender', 'domain']).optional() },
    async ({ emailId, folderId, learn: how }, app) => {
      const config = app.loadConfig();
      if (!config.inboxFolders?.some(({ id }) => id === folderId)) return refuse(404, 'That folder is not there any more.');
      const { found } = await changeMail(app, [emailId], ({ inboxFolder }) => inboxFolder !== folderId && { inboxFolder: folderId });
      if (!found) return noMail();
      const [place] = how ? await placesOf(app, [emailId]) : [];
      // The user's own mail tells nothing about a sender, and a domain where anybody has an address nothing about a firm.
      const isTelling = place?.dir === 'in' && place.addr && !_ownMailIdentity(config).emails.includes(place.addr);
      if (!how || !isTelling || (how === 'domain' && isFreeMail(domainOf(place.addr)))) return { ok: true };
      return { ok: true, routed: await learn(app, place.addr, folderId, how) };
    },
  ),
];

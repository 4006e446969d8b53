/** The mails that went: put on file, and what came of them. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownName } from '#core/shared/self.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { named } from '#mail/mailbox/shared/outgoing.ts';
import { beginningOf } from '#mail/mailbox/shared/reading/segments.ts';
import { _trackOpenSuspect } from '#outreach/tracking/shared/open-suspect.ts';
import type { Campaign, SeriesMail, Step, Track } from '../shared/campaign.ts';
import { STEPS } from '../shared/plan.ts';
import type { SeriesAct } from './door.ts';
import { accountOf } from './world.ts';
import { iso, type Place, changeStep } from './step.ts';

/** One mail has one row, however often it is filed. */
const rowId = ({ roomId, ref, key }: Place): string => `snd_zc_${roomId}_${ref}_${key}`;

/**
 * What somebody was sent by a series that is not here any more, such as one of a computer that was lost: its mails are on file,
 * and nobody gets them twice.
 */
export function sentBefore({ store }: App, roomId: string, ref: string): Step[] {
  return STEPS.flatMap(({ key, name }): Step[] => {
    const row = store.get('email_send', rowId({ roomId, ref, key }));
    if (row?.status !== 'sent') return [];
    const { subject = '', html = '', bodyText: text = '', sentAt = row.createdAt ?? '', via, trackId, messageId } = row;
    const ids = { ...(trackId && { trackToken: trackId }), ...(messageId && { messageId }) };
    return [{ key, name, subject, html, text, status: 'sent', sentAt, via: via === 'own' ? via : 'relay', ...ids, logged: true }];
  });
}

async function fileMail(app: App, { roomId, ref, key }: Place, { email, name }: Track, step: Step): Promise<void> {
  const { store, use } = app;
  const zone = store.get('prospect_room', roomId);
  const contactId = (await use(addressIndex)()).withAddress(email).find(({ type }) => type === 'contact')?.id ?? '';
  const companyId = (zone && accountOf(zone)) || store.get('contact', contactId)?.companyId || '';
  const { subject, html, text, sentAt, via, trackToken, messageId } = step;
  const config = app.loadConfig();
  const fromAddr = config.userEmail ?? '';
  await store.put(
    'email_send',
    {
      id: rowId({ roomId, ref, key }),
      status: 'sent',
      // Timelines show it as it stands.
      kind: 'Email series',
      to: email,
      email,
      contactEmail: email,
      contactName: name,
      contactId,
      companyId,
      subject,
      html,
      bodyText: text,
      snippet: beginningOf(text),
      from: named(fromAddr, ownName(config)),
      fromAddr,
      via: via ?? 'relay',
      ...(sentAt && { sentAt }),
      ...(trackToken && { trackId: trackToken }),
      ...(messageId && { messageId }),
    },
    { actor: 'system' },
  );
  app.broadcast({ type: 'mail_changed' });
}

/** Puts every mail that went on file, once; what fails is tried again with the next pass. */
export async function logSent(app: App, campaign: Campaign): Promise<void> {
  for (const track of Object.values(campaign.tracks))
    for (const step of track.steps) {
      if (step.status !== 'sent' || step.logged) continue;
      const place = { roomId: campaign.roomId, ref: track.ref, key: step.key };
      try {
        await fileMail(app, place, track, step);
        await changeStep(app, place, (now) => (now.logged = true));
      } catch (error) {
        app.log(`[campaign] log: ${reasonOf(error)}`);
      }
    }
}

const timeOf = (time: unknown): string => (typeof time === 'number' ? iso(time) : typeof time === 'string' ? time : '');

/** The mails that a zone's series sent and what came of them, the oldest first. */
export function sentFor({ store }: App, campaign: Campaign | null): SeriesMail[] {
  const rows = Object.values(campaign?.tracks ?? {}).flatMap(({ ref, name, steps }) =>
    steps.flatMap(({ key, name: title, subject, status, sentAt = '', via = 'own', trackToken }): SeriesMail[] => {
      if (status !== 'sent') return [];
      const track = store.get('email_track', trackToken ?? '');
      const send = track?.clickSuspect ? null : track;
      const isOpen = send && !_trackOpenSuspect(send);
      return [
        {
          ref,
          name,
          key,
          title,
          subject,
          sentAt,
          via,
          openAt: isOpen ? timeOf(send.firstOpenAt) : '',
          opens: (isOpen && send.openCount) || 0,
          clickAt: timeOf(send?.firstClickAt),
          clicks: send?.clickCount ?? 0,
        },
      ];
    }),
  );
  return rows.sort((a, b) => a.sentAt.localeCompare(b.sentAt));
}

/** What happened in a series after a moment, for the zone's digest. */
export function digestActs(mails: readonly SeriesMail[], since: string): SeriesAct[] {
  return mails.flatMap(({ ref, name, title, subject, sentAt, openAt, clickAt }) => {
    const label = title + (subject && `: ${subject}`);
    const times = { series_sent: sentAt, series_open: openAt, series_click: clickAt };
    return Object.entries(times).flatMap(([kind, at]) => (at > since ? { kind: kind as SeriesAct['kind'], label, name, ref, at } : []));
  });
}

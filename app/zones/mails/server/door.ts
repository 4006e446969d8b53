import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Viewer } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Logos } from '../shared/invite.ts';
import type { Letter } from '../shared/markup.ts';

export interface LogoCandidate {
  /** A data address or a web address of a picture. */
  v?: string | undefined;
  /** Where it came from, for the log. */
  from: string;
  /** Whose favicon will do when no candidate does. */
  domain?: string | undefined;
}

/** The inline logos of one mail. */
export interface MailAssets {
  attachments: { cid: string; mime: string; b64: string }[];
  logos: Logos;
  /** Attaches the first candidate that a mail can show, and never throws. `zvlogo1` is the reader's company, `zvlogo2` the sender's. */
  _logoTry(candidates: LogoCandidate[], cid: string, side: string): Promise<boolean>;
}
export const zoneMails: Service<{ _zoneMailAssets(): MailAssets }> = service('the logos of zone mails');

export interface WorkFacts {
  /** `off` where its readers are to get no emails. */
  notify?: string;
  updates?: { account?: string; text?: string; gone?: unknown }[];
}
/** What a reminder says of a Work Zone; without a feature that provides it, what the published page holds. */
export const workZoneFacts: Service<(zone: Zone) => Promise<{ record?: WorkFacts; accounts: string[] }>> =
  service('a Work Zone’s record and accounts');
/** The first mail to a Work Zone's reader; without a feature that provides it, they get the invite of a customer. */
export const workZoneInvites: Service<(zone: Zone, reader: Viewer, url: string) => Letter | Promise<Letter>> =
  service('the invites of Work Zones');

/** Notes when a reader was sent their link, and gives what was noted before. */
export function noteInvite({ store }: Pick<App, 'store'>, id: string, ref: string, at: string | undefined): string | undefined {
  const { inviteLog = {} } = store.get('prospect_room', id) ?? {};
  void store.patch('prospect_room', id, { inviteLog: { ...inviteLog, [ref]: { ...inviteLog[ref], at } } });
  return inviteLog[ref]?.at;
}

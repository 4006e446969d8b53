import type { App } from '#core/server/app.ts';
import { ownName } from '#core/shared/self.ts';
import { xmlText as e } from '#core/shared/xml-text.ts';
import type { workZoneInvites } from '#zones/mails/server/door.ts';
import { boxed, mailButton, mailPage, muted, table } from '#zones/mails/shared/markup.ts';
import * as invite from '../shared/invite.ts';
import { workZones } from './door.ts';

const small = (words: string): string => words && `<p style="font-size:13px;${muted}">${e(words)}</p>`;

function tiles(): string {
  const cells = invite.TILES.map(
    ([title, line]) =>
      `<td width="50%" valign="top" style="padding:4px"><div style="${boxed}"><b>${e(title)}</b><br><span style="font-size:12px;${muted}">${e(line)}</span></div></td>`,
  );
  return table([cells.slice(0, 2), cells.slice(2)]);
}

/** The words of the invite, as text and around its tiles. */
export function makeInvites(app: App): NonNullable<(typeof workZoneInvites)['type']> {
  return (zone, reader, url) => {
    const accounts = zone.content?.work?.accounts?.filter(({ status }) => status !== 'previous') ?? [];
    const sent: invite.Invite = {
      senderName: ownName(app.loadConfig()),
      readerName: reader.name,
      lens: app.use(workZones).get(zone.entityId ?? '')?.lens,
      accounts: accounts.map(({ name }) => name),
      url,
      hasPassword: zone.passwordSet,
    };
    const words = invite.lines(sent);
    const html = [
      `<p><b>${e(words.opening)}</b></p><p>${e(words.about)}</p>`,
      words.accounts && `<p>${e(words.accounts)}</p>`,
      tiles(),
      `<p style="margin:20px 0">${mailButton('Open your Work Zone', url)}</p>`,
      ...[words.current, words.password, words.reply].map(small),
    ].join('');
    return { subject: invite.subject(sent), text: invite.text(sent), html: mailPage(html, 'work_zone_invite') };
  };
}

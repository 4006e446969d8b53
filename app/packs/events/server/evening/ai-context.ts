import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import {
  _evAttendanceStats,
  _evHostsFromRoster,
  _evRollupRating,
  missedIt,
  onRoster,
  rlOf,
  ZV_RATE_LABEL,
} from '../../shared/evening/ratings.ts';
import { _evRecById } from '../records.ts';

const most = 60;

/** Who ran an event and who came to it: whoever signs a note from the door is a host, and no guest to win back. */
export async function eventContext(_type: string, id: string, app: App): Promise<string> {
  const event = _evRecById(app, id)?.rec;
  if (!event) return '';
  const leads = (await app.store.find('lead', { eventId: id })).filter(onRoster);
  const { hosts } = _evHostsFromRoster(app.loadConfig(), leads);
  const { registered, attended, noShow, quality } = _evAttendanceStats(leads);
  const named = hosts.map(({ name, email }) => name + phrase(' <', email === name ? '' : email, '>'));
  const guests = leads.slice(0, most).map((lead) => {
    const rating = _evRollupRating(rlOf(lead));
    const state = lead.attended === true ? 'came' : missedIt(lead) ? 'did not come' : 'registered';
    const notes = (lead.eventNoteList ?? []).map(({ text, byName }) => `${byName || 'a host'}: ${text.replaceAll('\n', ' ')}`);
    const thought = [ZV_RATE_LABEL[rating]?.toLowerCase(), ...notes].filter(Boolean).join('; ');
    return `${displayName('lead', lead)}${phrase(', ', lead.company)}: ${state}${phrase('; ', thought, ' (internal)')}`;
  });
  const lines = [
    named.length ? `Hosts, who are no guests: ${named.join(', ')}` : '',
    registered
      ? `${registered} registered, ${attended} came, ${noShow} did not${quality === null ? '' : `; lead quality ${quality} of 100`}.`
      : '',
    ...guests,
  ];
  return registered || event.teamRoles ? `=== THE EVENT'S HOSTS AND GUESTS ===\n${lines.filter(Boolean).join('\n')}` : '';
}

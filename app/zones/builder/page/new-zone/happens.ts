/** What must be there before a step, and what the press will do. */
import { counted } from '#core/shared/counted.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { hasAudience, type Block } from '#zones/hub/shared/blocks.ts';
import { titleOf } from '#zones/hub/shared/tabs.ts';
import { onlyFor, partnersOf, teamOf, type ZnView } from './state.ts';

const isDay = (text: string): boolean => /^\d{4}-\d\d-\d\d$/.test(text);
const isWeb = (text: string): boolean => /^https?:\/\/\S+\.\S+/i.test(text.trim());
export const longDay = (day: string): string =>
  new Date(`${day}T12:00`).toLocaleDateString(undefined, { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' });

/** The step to go back to, and the sentence that is said there. */
export function znErr({ ent, o }: Pick<ZnView, 'ent' | 'o'>, to: number): { step: number; error: string } | undefined {
  const checks: [from: number, fails: boolean, step: number, error: string][] = [
    [2, !ent, 1, 'Who is it for? Pick a company or a person.'],
    [2, !o.title.trim(), 1, 'Give the zone a title.'],
    [5, o.goalDate !== '' && !isDay(o.goalDate), 4, 'The goal date is not a day. Pick one, or leave it empty.'],
    [5, o.expires !== '' && o.expires < _zvTodayLocal(), 4, 'That expiry date has passed — the link would open to an “expired” notice.'],
    [5, o.pwMode === 'new' && !o.password.trim(), 4, 'Type the password, or choose “Anyone with the link”.'],
    [6, o.privacyUrl.trim() !== '' && !isWeb(o.privacyUrl), 5, 'The privacy link should start with https://'],
    [6, o.blocks.every(({ hidden }) => hidden), 3, 'The page has nothing on it. Add a block.'],
  ];
  const failed = checks.find(([from, fails]) => to >= from && fails);
  return failed && { step: failed[2], error: failed[3] };
}

function blockWords(block: Block, view: Pick<ZnView, 'pf' | 'o'>): string {
  const steps = block.kind === 'tasks' ? (block.rows ?? []).filter(({ label }) => label?.trim()).length : 0;
  return [
    titleOf(block),
    block.kind === 'tasks' && ` (${counted(steps, 'step')})`,
    block.col === 'side' && ' — side',
    hasAudience(block) && ` — ${onlyFor(view, block)}`,
  ]
    .filter(Boolean)
    .join('');
}

export function znHappens({ ent, pf, o, live }: Pick<ZnView, 'ent' | 'pf' | 'o' | 'live'>): string[] {
  const theirs = (pf?.contacts ?? []).filter(({ id }) => o.cons[id]);
  const [first, more] = [theirs.slice(0, 4).map(({ name }) => name), theirs.length - 4];
  const ours = teamOf(o).length;
  const partners = partnersOf({ ...(pf && { pf }), o }).length;
  const sides = [ours && `${ours} from your side`, partners && `${partners} from partners`].filter(Boolean);
  const password = {
    new: 'It needs a password to open. You send the password separately — it is never in the invite.',
    keep: 'Its password stays as it is.',
    clear: 'Its password comes off: anyone with the link can open it.',
    '': 'No password: anyone with the link can open it.',
  };
  return [
    live
      ? `“${o.title.trim()}” is already live. Its page becomes the one below; the link and everyone’s own links stay the same.`
      : `“${o.title.trim()}” goes live at a link of its own, for ${ent?.name}.`,
    theirs.length
      ? `${theirs.length} on their side — ${first.join(', ')}${more > 0 ? ` and ${more} more` : ''} — each get${theirs.length === 1 ? 's' : ''} a link of their own: the page greets them by name and what they do is signed.`
      : 'Nobody on their side is ticked, so there are no personal links — only the one link.',
    sides.length > 0 && `${sides.join(' and ')} in the zone.`,
    `Their page, top to bottom: ${o.blocks
      .filter(({ hidden }) => !hidden)
      .map((block) => blockWords(block, { ...(pf && { pf }), o }))
      .join(' · ')}.`,
    o.goalDate && `A countdown to ${longDay(o.goalDate)}${o.goalLabel ? ` — “${o.goalLabel}”` : ''} at the top.`,
    o.agenda.trim() && 'The agenda shows as its own card.',
    o.expires && `After ${longDay(o.expires)} the link shows an “expired” notice.`,
    password[o.pwMode],
    'Nobody is emailed yet. When it is live you choose who gets an invite.',
  ].filter((line) => typeof line === 'string' && line !== '') as string[];
}

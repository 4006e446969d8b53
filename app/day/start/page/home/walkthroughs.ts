/** The walkthroughs in groups, and beside them what the morning brief has ready. */
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon, type IconKey, sectionHead } from '#core/page/kit.ts';
import type { MorningBrief } from '#day/briefs/shared/morning-brief.ts';
import type { HowTo } from '../../shared/home.ts';
import { canAct } from '../stage/actions.ts';
import { _zvsSetupDone, drawHomeAgain, freshMs } from './needs.ts';
import { iconOf } from './pieces.ts';

type Grid = 'drafts' | 'hot' | 'stalling' | 'closing' | 'linkedin';
const live: readonly { k: Grid; title: string; sub: string; icon: IconKey }[] = [
  { k: 'drafts', title: 'Drafts to send', sub: 'Written for you, waiting for your yes', icon: 'mail' },
  { k: 'hot', title: 'Hot people', sub: 'They opened, clicked or answered', icon: 'zap' },
  { k: 'stalling', title: 'Quiet deals', sub: 'Open deals without any work lately', icon: 'clock' },
  { k: 'closing', title: 'Closing soon', sub: 'Deals that are due this week', icon: 'flag' },
  { k: 'linkedin', title: 'LinkedIn touches', sub: 'Steps of sequences that only you can take', icon: 'link' },
];

const counts = (brief: MorningBrief | undefined): string => live.map(({ k }) => brief?.[k].length ?? 0).join();

/** Reads the brief behind the drawing, and draws again only when there is more or less in it. */
function follow(drawn: MorningBrief | undefined): void {
  if (on._zvBriefAge() < freshMs) return;
  const compare = (brief: MorningBrief | undefined): void => {
    if (counts(brief) !== counts(drawn)) drawHomeAgain();
  };
  void (drawn ? on._zvBriefRefresh(compare) : on._zvBriefLoad(compare));
}

function liveTiles(): Html[] {
  const brief = on._zvBriefCached();
  follow(brief);
  return live
    .filter(({ k }) => brief?.[k].length)
    .map(
      ({ k, title, sub, icon: key }) =>
        html`<button type="button" class="zvs-tile" title="${sub}" onclick="${call('_zvTeeUp', k)}">${icon(key)}<span>${title}</span><span class="num muted">${brief?.[k].length}</span></button>`,
    );
}

const groups: readonly { label: string; ids: readonly string[] }[] = [
  { label: 'Set up', ids: ['connect_mail', 'rules', 'targets', 'backup', 'automations'] },
  { label: 'Find', ids: ['find_execs', 'target_list', 'make_list', 'competitors'] },
  { label: 'Follow through', ids: ['meeting_prep', 'after_meeting', 'after_event', 'close_week'] },
];

const square = ({ id, icon: name, title, sub }: HowTo): Html =>
  html`<button type="button" class="zvs-tile" title="${sub}" onclick="${call('_zvsChip', id)}">${iconOf(name, 'steps')}<span>${title}</span></button>`;

const group = (label: string, tiles: Html[]): Html | '' =>
  tiles.length > 0 ? html`<section class="zvs-group">${sectionHead({ title: label })}<div>${tiles}</div></section>` : '';

/** Those that are there; what was set up already is not offered again. */
export function walkthroughGroups(howto: readonly HowTo[]): Html {
  const there = howto.filter(({ id }) => canAct(id));
  const known = new Set(groups.flatMap(({ ids }) => ids));
  const drawn = groups.map(({ label, ids }) => {
    const own = there.filter(({ id }) => ids.includes(id) && !(label === 'Set up' && _zvsSetupDone(id)));
    return group(label, [...(label === 'Follow through' ? liveTiles() : []), ...own.map(square)]);
  });
  return html`<div class="zvs-groups">${drawn}${group('More', there.filter(({ id }) => !known.has(id)).map(square))}</div>`;
}

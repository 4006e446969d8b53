import type { Prefill } from './routes.ts';

const mostPartners = 3;

/** The title that the user typed, else one made of the parties' names. */
export function _roomDefaultTitle(
  { about, company, sharedBy = {}, partnerRoster = [], room }: Partial<Prefill>,
  variant: string = '',
): string {
  const prospect = about ?? company?.name ?? '';
  const mine = sharedBy.company || sharedBy.name || 'zovira';
  const named = ['', mine.toLowerCase(), prospect.toLowerCase()];
  const partners = [...new Set(partnerRoster.map(({ org }) => org.trim()))].filter((org) => !named.includes(org.toLowerCase()));
  const parties = [prospect, mine, ...partners.slice(0, mostPartners)].filter(Boolean);
  const fresh = variant === 'team' ? `${prospect || 'Account'} — Team Zone` : parties.join(' × ');
  const olderDefaults = [[sharedBy.name, sharedBy.company].filter(Boolean).join(' · ') || 'zovira', sharedBy.name ?? ''];
  const title = room?.title?.trim() ?? '';
  // One that was made of the names follows the account to its new one.
  const before = (!about && room?.content?.companyName) || prospect;
  const isMade = title.startsWith(`${before} × ${mine}`) || title === `${before} — Team Zone`;
  const saved = isMade ? prospect + title.slice(before.length) : title;
  return !saved || olderDefaults.some((seller) => saved === `${prospect} × ${seller}`.trim()) ? fresh : saved;
}

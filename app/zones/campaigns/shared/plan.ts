// The plan of a series, and the readers that its mails are framed for.
import type { Lens, LensKey, PlannedStep, StepKey } from './campaign.ts';

export const STEPS: readonly PlannedStep[] = [
  { key: 'fit', name: 'Why it fits', day: 0 },
  { key: 'ready', name: 'What is ready for them', day: 3 },
  { key: 'examples', name: 'Customer examples', day: 6 },
  { key: 'unseen', name: 'What they have not opened yet', day: 10 },
  { key: 'pricing', name: 'Pricing', day: 13 },
];
export const stepNamed: (key: StepKey) => PlannedStep = (key) => STEPS.find((step) => step.key === key)!;

export const LENSES: Readonly<Record<LensKey, Lens>> = {
  general: { label: 'General business', frame: 'what it changes in their daily work, in plain words' },
  executive: { label: 'Executive', frame: 'the outcome for the business, the risk of waiting and how soon it pays' },
  finance: { label: 'Finance', frame: 'cost, payback, and what becomes predictable' },
  technical: { label: 'Technical', frame: 'how it works with what they run, security, and the effort to set it up' },
  operations: { label: 'Operations', frame: 'less manual work, fewer errors and a smoother day for the team' },
  sales: { label: 'Sales and marketing', frame: 'more time with customers, and knowing who is ready to buy' },
  purchasing: { label: 'Purchasing', frame: 'terms, what is included, and how suppliers compare' },
};

/** The first that fits decides: a VP of finance reads as finance, a CEO as an executive. */
const roles: [LensKey, RegExp][] = [
  ['purchasing', /\b(?:procurement|purchas\w*|buyer|sourcing|legal|counsel|contracts?)\b/],
  ['finance', /\b(?:cfo|financ\w*|account(?:ing|ant)|controller|treasur\w*|bookkeep\w*)\b/],
  ['technical', /\b(?:cto|cio|ciso|it|engineer\w*|developer|architect|technical|technology|security|data|systems?|software|admin)\b/],
  ['sales', /\b(?:cro|cmo|sales|marketing|revenue|business development|account (?:executive|manager)|customer success|growth)\b/],
  [
    'operations',
    /\b(?:coo|operations?|ops|logistics|supply|plant|production|warehouse|facilit\w*|service|support|project|program|office)\b/,
  ],
  ['executive', /\b(?:ceo|founder|owner|president|chief|partner|principal|managing director|vp|vice president|chair\w*|board)\b/],
];
const wordsThatBegin = (...stems: string[]): RegExp => new RegExp(String.raw`(?<!\p{L})(?:${stems.join('|')})`, 'u');
/** How roles begin in German and French, whose words are often one with others: "Einkaufsleiterin". */
const rolesAbroad: [LensKey, RegExp][] = [
  ['purchasing', wordsThatBegin('einkauf', 'einkäuf', 'beschaffung', 'achat', 'achet')],
  ['finance', wordsThatBegin('finan', 'buchhalt', 'kaufmännisch', 'comptab')],
  ['technical', wordsThatBegin('techni', 'entwickl', 'informati')],
  ['sales', wordsThatBegin('vertrieb', 'verkauf', 'verkäuf', 'commercial', 'ventes')],
  ['operations', wordsThatBegin('betrieb', 'produktion', 'lager', 'logisti', 'werk')],
  [
    'executive',
    wordsThatBegin(
      'geschäftsführ',
      'inhaber',
      'vorst[aä]nd',
      'gründer',
      'gérant',
      'dirigeant',
      'pdg',
      'directeur général',
      'directrice générale',
    ),
  ],
];
export function lensOf(role: string = ''): LensKey {
  return [...roles, ...rolesAbroad].find(([, words]) => words.test(role.toLowerCase()))?.[0] ?? 'general';
}
export const isLens = (key: unknown): key is LensKey => typeof key === 'string' && Object.hasOwn(LENSES, key);

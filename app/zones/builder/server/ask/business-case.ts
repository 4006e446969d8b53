// The short form of a customer's page, for whoever has to be won over on their side.
import { componentText, items, lead, pickExamples, plainLead } from '#zones/campaigns/shared/items.ts';
import { hasAudience, isShownToday, type Block } from '#zones/hub/shared/blocks.ts';
import type { PublishedComponent } from '#zones/hub/shared/component.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { CaseKit } from '#zones/hub/shared/extras.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { headingIn } from '#zones/hub/shared/quote-fields.ts';
import type { Surroundings } from './context.ts';

/** What every reader of a page sees. */
export function openPart(content: ZonePayload): ZonePayload {
  return { ...content, blocks: (content.blocks ?? []).filter((block) => isShownToday(block) && !hasAudience(block)) };
}

type Point = NonNullable<CaseKit['points']>[number];

function pricingOf({ note, rows = [], quoteFields = [], quoteLocked }: Block): NonNullable<CaseKit['pricing']> {
  const priced = rows.filter(({ item, label }) => item || label).slice(0, 8);
  return {
    note: cut(note, 300),
    rows: priced.map((row) => ({ item: cut(row.item || row.label, 120), price: cut(row.price, 60), note: cut(row.note, 160) })),
    asks: quoteLocked ? 0 : quoteFields.filter((field) => headingIn(field) === undefined).length,
  };
}

/** Nothing where the page has neither a point, nor an example, nor a price. */
export function caseKit(payload: ZonePayload, context: Surroundings): CaseKit | undefined {
  const content = openPart(payload);
  const sections = items({ content });
  const ofKind = (kind: string): (typeof sections)[number][] => sections.filter((one) => one.kind === kind);
  const blockOf = (kind: string): Block | undefined => content.blocks?.find((block) => block.kind === kind);
  const { industry, industryOf, sums = {} } = context;

  const components = blockOf('component');
  const measured = firstOf(components?.items as PublishedComponent[], Infinity)
    .filter(({ title }) => title)
    .map(({ title, summary, data }): Point => {
      // What was typed in the app has no summary.
      return { title: cut(title, 70), text: summary ? lead(summary, 220) : plainLead(componentText({ data }), 220) };
    });
  const told = [...ofKind('overview'), ...ofKind('about')]
    .slice(0, 2)
    .map(({ key, title, source }): Point => ({ title, text: cut(sums[key] || plainLead(source, 260), 300) }))
    .filter(({ text }) => text);
  const points = measured.length ? measured.slice(0, 4) : told;

  const [cases] = ofKind('cases');
  const examples = pickExamples(cases?.rows ?? [], industry, industryOf, 2).map((one) => ({
    label: one.label ?? '',
    headline: one.headline ?? '',
    blurb: one.blurb ?? '',
    industry: one.industry,
  }));
  const priced = blockOf('pricing');
  const pricing = priced ? pricingOf(priced) : null;
  if (!points.length && !examples.some(({ label, headline }) => label || headline) && !pricing?.rows.length) return undefined;

  const [overview] = ofKind('overview');
  return {
    v: 1,
    product: cut(context.product, 80),
    their: cut(payload.companyName, 80),
    seller: { name: cut(context.seller, 80), company: cut(context.company, 80), email: cut(context.email, 120) },
    why: overview ? cut(sums[overview.key] || plainLead(overview.source, 320), 360) : '',
    points,
    pointsTitle: measured.length ? cut(components?.title?.trim() || 'What it changes', 60) : 'What it changes',
    examples,
    pricing,
    steps: ofKind('tasks')[0]?.parts.slice(0, 4) ?? [],
  };
}

import { rawLines } from '#core/shared/raw-lines.ts';

interface Told {
  competition?: unknown;
  competitor?: unknown;
  dealSummary?: unknown;
}

/** Where a deal names its competitors: its seller writes them into the summary, imports into a field. Lists hold the summary as its JSON text. */
export function _oppCompetitionText(deal: object): string {
  const { competition, competitor, dealSummary }: Told = deal;
  const holds = typeof dealSummary !== 'string' || dealSummary.includes('"competition"');
  const summary = (typeof dealSummary === 'string' && holds ? JSON.parse(dealSummary) : dealSummary) as Told | undefined;
  return [holds && summary?.competition, competition, competitor].filter(Boolean).join('\n');
}

const nobody = new RegExp(
  rawLines`
    ^(?:
      (?:n/?a|unknown|unclear|no|none|not)(?:\s+(?:known|named|other|direct|specific))*
      (?:\s+(?:competitors?|competition|alternatives?|vendors?))?(?:\s+(?:was|were|is|are|has been|have been))?
      (?:\s+(?:named|mentioned|identified|known|noted|listed|discussed))?
    )(?:\s+(?:yet|so far))?(?:\s+(?:in|on) (?:the |any )?(?:notes?|file|records?|material))?$
  `,
  'i',
);
/** Whether somebody wrote in this place that there is no competitor. */
export const namesNobody = (text: string): boolean => nobody.test(text.trim());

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

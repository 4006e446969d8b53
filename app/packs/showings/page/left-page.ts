/** The page that was up before a showing day took its place, and comes back after it. */
export const leftPage: { key: string } = { key: 'summary' };
